"""Prints the CID, the GCID and the BCIDs of each file named, one to a line. It shares no code with the client."""
import hashlib
import os
import sys

for path in sys.argv[1:]:
    size = os.path.getsize(path)
    block = 256 << 10
    while size > 512 * block and block < 2 << 20:
        block *= 2
    with open(path, "rb") as file:
        bcids = [hashlib.sha1(data).digest() for data in iter(lambda: file.read(block), b"")]
        samples = [(0, size)] if size < 76800 else [(at, 25600) for at in (0, size // 3, size - 25600)]
        cid = hashlib.sha1(b"".join(os.pread(file.fileno(), length, at) for at, length in samples)).digest()
    for digest in [cid, hashlib.sha1(b"".join(bcids)).digest(), *bcids]:
        print(digest.hex())

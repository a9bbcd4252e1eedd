"""The packets of the sync protocol: a header of 39 bytes, and a body that may be compressed and enciphered.

Integers are big-endian; a text is its length in 32 bits and then its bytes. Anything else is refused with a
WireError that gives the reason, which client developers can read in the service's log.
"""

import enum
import struct
import zlib
from dataclasses import dataclass, replace

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

MAGIC = 0x67
COMPRESSED = 1
ENCIPHERED = 2
MAX_BODY = 16 << 20  # bytes, on the wire and unpacked: the chunk list of a file of two terabytes

HEADER = struct.Struct(">BBIIQ16sBI")  # magic, code, sequence, release id, user id, peer id, flags, body length


class Result(enum.IntEnum):
    """Results that clients act on, and MALFORMED for what no client should have sent."""

    OK = 0
    MALFORMED = 10100
    NAME_TAKEN = 10201
    UNKNOWN_ACCOUNT = 10211  # or the password is wrong
    UNKNOWN_SESSION = 10301  # the client logs in again
    OLD_ROOT_VERSION = 10501
    STALE_REMOVAL = 10602
    NO_SPACE = 10801
    CHUNK_OVER_QUOTA = 10803
    CHUNKS_MISSING = 10903
    CONTENT_MISSING = 10905
    CHECK_AGAIN = 10906


class Refused(Exception):
    """A request that is answered with a result other than 0."""

    def __init__(self, result, reason=""):
        super().__init__(reason)
        self.result = result


class WireError(Refused):
    """The received data violates the protocol."""

    def __init__(self, reason):
        super().__init__(Result.MALFORMED, reason)


@dataclass(frozen=True)
class Packet:
    code: int
    sequence: int
    user_id: int
    peer_id: bytes
    flags: int
    body: bytes  # as on the wire
    release_id: int = 0

    def pack(self):
        return HEADER.pack(MAGIC, self.code, self.sequence, self.release_id, self.user_id, self.peer_id,
                           self.flags, len(self.body)) + self.body


def parse_header(header):
    """Returns the packet without its body, and the number of bytes that this has."""
    if len(header) < HEADER.size:
        raise WireError(f"{len(header)} bytes are no command")
    magic, code, sequence, release_id, user_id, peer_id, flags, length = HEADER.unpack(header)
    if magic != MAGIC:
        raise WireError(f"first byte is {magic:#x}")
    if flags & ~(COMPRESSED | ENCIPHERED):
        raise WireError(f"unknown flags {flags:#x}")
    if length > MAX_BODY:
        raise WireError(f"body of {length} bytes")
    return Packet(code, sequence, user_id, peer_id, flags, b"", release_id), length


def parse(data):
    packet, length = parse_header(data[:HEADER.size])
    if length != len(data) - HEADER.size:
        raise WireError(f"body of {len(data) - HEADER.size} bytes, announced as {length}")
    return replace(packet, body=data[HEADER.size:])


def seal(body, flags, key=None):
    """Returns the wire form of a plain body under these flags."""
    if not body:
        return b""
    if flags & COMPRESSED:
        packer = zlib.compressobj(wbits=31)
        body = packer.compress(body) + packer.flush()
    if flags & ENCIPHERED:
        cipher = Cipher(algorithms.AES(key), modes.ECB()).encryptor()
        padded = body.ljust(-(-len(body) // 16) * 16, b" ")
        body = struct.pack(">II", len(body), zlib.crc32(body)) + cipher.update(padded) + cipher.finalize()
    return body


def unseal(body, flags, key=None, limit=MAX_BODY):
    """Returns the plain body of a wire form under these flags. One that unpacks to more than the limit is refused."""
    if not body:
        return b""
    if flags & ENCIPHERED:
        body = _decipher(body, key)
    if flags & COMPRESSED:
        unpacker = zlib.decompressobj(wbits=31)
        try:
            body = unpacker.decompress(body, limit)
        except zlib.error as error:
            raise WireError(f"body does not unpack: {error}") from error
        if not unpacker.eof:
            raise WireError("compressed body is cut short, or too long")
    return body


def _decipher(body, key):
    if key is None:
        raise WireError("enciphered where it must not be")
    if len(body) < 8 or len(body) % 16 != 8:
        raise WireError(f"enciphered body of {len(body)} bytes")
    length, checksum = struct.unpack_from(">II", body)
    cipher = Cipher(algorithms.AES(key), modes.ECB()).decryptor()
    padded = cipher.update(body[8:]) + cipher.finalize()
    plain = padded[:length]
    if zlib.crc32(plain) != checksum:
        raise WireError("checksum does not match: another password, or a damaged body")
    if len(plain) != length or padded[length:] != b" " * (-length % 16):
        raise WireError("enciphered body is not padded with blanks to the next 16 bytes")
    return plain


def text(value):
    return struct.pack(">I", len(value)) + value


class Reader:
    """Reads the fields of a plain body, front to back."""

    def __init__(self, body):
        self._body = body
        self._position = 0

    def u8(self):
        return self._number(">B")

    def u16(self):
        return self._number(">H")

    def u32(self):
        return self._number(">I")

    def i32(self):
        return self._number(">i")

    def u64(self):
        return self._number(">Q")

    def count(self, most):
        """Returns the number of items that follow. More than `most` are refused."""
        count = self.u32()
        if count > most:
            raise WireError(f"{count} items where clients send at most {most}")
        return count

    def text(self):
        return self._take(self.u32())

    def records(self, form):
        """Returns an iterator over a list of records of this Struct, which begins with their number."""
        return form.iter_unpack(self._take(self.u32() * form.size))

    def end(self):
        left = len(self._body) - self._position
        if left:
            raise WireError(f"{left} bytes after the last field")

    def _number(self, form):
        return struct.unpack(form, self._take(struct.calcsize(form)))[0]

    def _take(self, count):
        if count > len(self._body) - self._position:
            raise WireError(f"field of {count} bytes at {self._position}, body of {len(self._body)}")
        start = self._position
        self._position += count
        return self._body[start:self._position]

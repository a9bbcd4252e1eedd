"""What one account asks of the service must not hold up the others, however large it is."""

import contextlib
import sqlite3
import struct
import unittest
from hashlib import sha1

from client import CHUNK, content_id, hash_of  # finds the service's modules
from test_service import ADD, ServiceTest, added

from wire import COMPRESSED, ENCIPHERED, Result, text


class BusyService(ServiceTest):
    def test_nobody_waits_for_the_transaction_of_another(self):
        anna = self.user()
        anna.upload(b"one")
        anna.commit(added("/a", b"one"))
        with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db", isolation_level=None)) as other:
            other.execute("BEGIN IMMEDIATE")
            self.assertEqual(anna.ping()[0], anna.root_version)
            anna.root_version = 0
            self.assertEqual(set(anna.update()), {"/a"})
            self.assertEqual(anna.download(content_id(b"one"))[2], b"one")

    def test_as_much_at_once_as_clients_send(self):
        anna = self.user()
        folders = [(ADD, f"/{number}", 1, b"", b"") for number in range(251)]
        files = [b"%d" % number for number in range(501)]
        self.assertEqual(anna.commit(*folders), Result.MALFORMED)
        self.assertEqual(anna.commit(*folders[:250]), [0] * 250)
        self.assertEqual(anna.check(*files), Result.MALFORMED)
        self.assertEqual(anna.check(*files[:500]), [[0]] * 500)

    def test_a_sparse_file_of_a_terabyte(self):
        size, chunk = 1 << 40, bytes(CHUNK)
        count, one = size // CHUNK, hash_of(chunk)
        whole = sha1(one * count).digest()
        anna = self.user()

        def check():
            """Returns the result for the file, and the number of its missing chunks."""
            chunks = b"".join(struct.pack(">I", index) + text(one) for index in range(count))
            result, reader = anna.command(9, struct.pack(">I", 1) + text(whole) + struct.pack(">Q", size) + text(b"id")
                                          + struct.pack(">I", count) + chunks, COMPRESSED)
            self.assertEqual((result, reader.u32(), reader.text(), reader.text()), (0, 1, b"id", whole))
            result = reader.u16()
            return result, reader.u32() if result else 0

        def upload():
            return anna.upload_chunk(chunk, 0, filesize=size, gcid=whole.hex(), chunkCount=count)

        self.assertEqual(check(), (Result.CHUNKS_MISSING, count))
        self.service.switch(f"quota {size - 1}")
        self.assertEqual(upload(), Result.CHUNK_OVER_QUOTA)
        self.service.switch(f"quota {size}")
        self.assertEqual(upload(), 0)
        self.assertEqual(check(), (0, 0))
        record = text(b"id") + b"\1\0" + text(b"/disk") + text(b"") * 2 + text(whole) + struct.pack(">Q", size)
        anna.command(7, text(anna.session) + text(b"") + struct.pack(">iI", 0, 1) + record, ENCIPHERED | COMPRESSED)
        self.assertEqual(anna.ping()[1:], (size, size))
        self.assertEqual(anna.download(whole, "-5")[2], bytes(5))


if __name__ == "__main__":
    unittest.main()

"""The service on a disk that takes nothing more, which a limit of its process stands for."""

import contextlib
import resource
import sqlite3
import unittest
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path

from client import TIMEOUT, content_id  # finds the service's modules
from test_service import ADD, ServiceTest, added

from database import Database
from wire import Result

ONE_LINE = 16  # bytes, for the number of the service's process


@contextlib.contextmanager
def limited(process, size):
    """Lets a process write no file beyond this size for the length of a block."""
    soft, hard = resource.prlimit(process, resource.RLIMIT_FSIZE)
    resource.prlimit(process, resource.RLIMIT_FSIZE, (size, hard))
    try:
        yield
    finally:
        resource.prlimit(process, resource.RLIMIT_FSIZE, (soft, hard))


class FullDisk(ServiceTest):
    def setUp(self):
        super().setUp()
        self.anna = self.user()
        self.anna.upload(b"one")
        self.assertEqual(self.anna.commit(added("/a", b"one")), [0])

    def process(self):
        return int(Path(self.service.folder, "lock").read_text())

    def expect_service(self):
        """Checks what works without a byte, and what is refused until there is room again."""
        second = self.client(peer_id=b"FEDCBA9876543210")
        self.assertEqual(second.log_in(), 0)
        self.assertEqual(set(second.update()), {"/a"})
        self.assertEqual(second.download(content_id(b"one"))[2], b"one")
        link = self.link(second)
        link.keep_alive()
        self.assertEqual(second.check(b"two"), [[0]])
        self.assertEqual(second.commit((ADD, "/folder", 1, b"", b"")), [Result.NO_SPACE])
        self.assertEqual(second.root_version, self.anna.root_version)
        self.assertEqual(self.client("boris").register()[1], b'{"ERRNO": "10801"}')
        return second

    def expect_upload(self, client):
        """Checks that a client gets its file through whose upload check was not stored."""
        self.assertEqual(client.upload_chunk(b"two", 0), 0)
        self.assertEqual(client.commit(added("/b", b"two")), [Result.CONTENT_MISSING])
        self.assertEqual(client.check(b"two"), [[]])
        self.assertEqual(client.commit(added("/b", b"two")), [0])

    def test_it_fills_up_while_the_service_runs(self):
        with limited(self.process(), 0):
            second = self.expect_service()
        self.expect_upload(second)

    def test_it_is_full_when_the_service_starts(self):
        self.service.kill()
        with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db")) as db:
            db.execute("DROP TABLE first_versions")  # as if the database were from before it
        with limited(0, ONE_LINE):
            self.service.start()
        self.anna.connect()
        self.assertEqual(self.anna.ping()[0], self.anna.root_version)
        second = self.expect_service()
        with limited(self.process(), resource.RLIM_INFINITY):
            self.expect_upload(second)

    def test_many_read_at_once_when_there_is_room_again(self):
        self.service.kill()
        with limited(0, ONE_LINE):
            database = Database(Path(self.service.folder, "service.db"))
        self.addCleanup(database.close)

        def count_accounts():
            with database.reading() as db:
                return db.execute("SELECT count(*) FROM accounts").fetchone()

        with ThreadPoolExecutor(1) as another, database:
            self.assertEqual(another.submit(count_accounts).result(TIMEOUT), (1,))


if __name__ == "__main__":
    unittest.main()

"""What one account asks of the service must not hold up the others, however large it is."""

import contextlib
import sqlite3
import unittest

from client import content_id  # finds the service's modules
from test_service import ServiceTest, added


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


if __name__ == "__main__":
    unittest.main()

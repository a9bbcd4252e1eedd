"""Whatever fails on the way, all changes arrive in the end."""

import itertools

from edits import CHUNK, make_tree, write
from sync_test import SyncTest, main
from trees import read_folder

SPACE_SHORT, SPACE_FREE_AGAIN = 6, 8  # notices


class Faults(SyncTest):
    def edit(self):
        """Makes a few changes of each kind, most of them to the same paths every time."""
        write(self.folder / "long", CHUNK + 100)
        write(self.folder / "in" / "a")
        (self.folder / "in" / "a").rename(self.folder / "b")
        write(self.folder / "new" / str(next(self.number)))
        if (self.folder / "empty").exists():
            (self.folder / "empty").rmdir()
        else:
            (self.folder / "empty").mkdir()

    def setUp(self):
        super().setUp()
        self.number = itertools.count()
        make_tree(self.folder)
        self.expect_synced()

    def test_requests_that_fail(self):
        for faults in (["check error 10906 x2", "upload error 10100 x2", "commit error 10301 x2"],
                       ["check drop x2", "upload drop x2", "commit drop x2"],
                       ["check late 200 x2", "upload late 200 x2", "commit late 200 x2"],
                       ["entry error 10905 x2"]):
            with self.subTest(faults):
                self.service.switch(*faults)
                for _ in zip(range(5), self.driver.statuses()):
                    self.edit()
                with self.paused():
                    self.edit()
                self.expect_synced()

    def test_kills(self):
        self.service.switch("upload delay 50")
        for moment in range(8):
            self.edit()
            for _ in zip(range(moment), self.driver.statuses()):
                pass  # it notices the changes, hashes files, uploads them and commits
            self.driver.close()
            self.edit()
            left = read_folder(self.folder)
            self.driver = self.start_syncing()
            while "Scanning" not in self.driver.expect("status")[3]:
                pass
            if moment % 2:
                self.driver.close()
                self.driver = self.start_syncing()
        self.service.switch()
        self.expect_synced()
        self.assertEqual(read_folder(self.folder), left)

    def test_a_full_account(self):
        self.service.switch(f"quota {11 * CHUNK}")
        for number in range(4):
            write(self.folder / f"large {number}", 3 * CHUNK)
        write(self.folder / "small")
        self.driver.expect("notice", SPACE_SHORT)
        self.edit()
        (self.folder / "large 0").unlink()
        self.driver.expect("notice", SPACE_FREE_AGAIN)
        self.expect_synced()

    def test_a_removal_that_the_service_refuses_twice(self):
        """It must hold a version that the removal does not name, and keeps it."""
        self.service.switch("entry error 10602 x2")
        (self.folder / "a").unlink()
        self.expect_told("/a")
        write(self.folder / "later")
        self.expect_synced(left_out=["/a"])


if __name__ == "__main__":
    main()

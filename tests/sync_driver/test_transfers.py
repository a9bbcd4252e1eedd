"""Only what the service lacks is sent."""

import shutil

from edits import CHUNK, write
from sync_test import SyncTest, main


class Transfers(SyncTest):
    def setUp(self):
        super().setUp()
        self.service.switch("upload late 0")  # which logs every chunk, and changes nothing
        write(self.folder / "a", 2 * CHUNK + 100)
        self.expect_chunks(3)

    def expect_chunks(self, count):
        """Waits until all is synced, which must have taken so many chunks since the last call."""
        before = getattr(self, "sent", 0)
        self.expect_synced()
        self.sent = self.service.log().count("upload: the answer is late")
        self.assertEqual(self.sent - before, count)

    def test_known_content(self):
        shutil.copy(self.folder / "a", self.folder / "copy")
        (self.folder / "a").rename(self.folder / "renamed")
        self.expect_chunks(0)
        (self.folder / "copy").unlink()
        self.expect_chunks(0)
        shutil.copy(self.folder / "renamed", self.folder / "again")
        self.expect_chunks(0)

    def test_new_files_of_one_content(self):
        write(self.folder / "b", CHUNK + 1)
        for number in range(5):
            shutil.copy(self.folder / "b", self.folder / str(number))
        self.expect_chunks(2)

    def test_a_file_that_grows(self):
        with open(self.folder / "a", "ab") as file:
            file.write(bytes(CHUNK))
        self.expect_chunks(2)
        with open(self.folder / "a", "r+b") as file:
            file.write(b"changed")
        self.expect_chunks(1)


if __name__ == "__main__":
    main()

"""The icons that the file manager draws on files."""

import shutil
import struct

from edits import make_tree, write
from icon_pipe import ASK_STATE, ERROR_REPLY, IconPipe
from sync_test import SyncTest, main
from team import TeamTest
from test_left_out import AS_ORDINARY_USER, make_socket

NONE, SYNCING, SYNCED, ERROR = range(4)


class Icons(SyncTest):
    def setUp(self):
        super().setUp()
        self.pipe = self.closed_later(IconPipe(self.computer))

    def start_syncing(self):
        return super().start_syncing(through=AS_ORDINARY_USER)

    def expect(self, states):
        """Waits until these paths have these states."""
        def read():
            return {path: self.pipe.state(self.folder / path) for path in states}

        self.wait_until(lambda _: read() == states, lambda: f"The icons are {read()}.")

    def test_a_file_and_its_folder_while_they_are_synced(self):
        self.assertEqual(self.pipe.root(), "c:\\norvek")
        self.service.switch("commit drop")
        make_tree(self.folder)
        self.expect({"a": SYNCING, "in": SYNCING, "in/a": SYNCING})
        self.service.switch()
        self.expect_synced()
        self.expect({"a": SYNCED, "in": SYNCED, "in/a": SYNCED, ".norvek.cache": NONE, "no such file": NONE})

    def test_a_file_that_cannot_be_read(self):
        make_tree(self.folder)
        self.expect_synced()
        write(self.folder / "in" / "a")
        (self.folder / "in" / "a").chmod(0)
        self.expect({"a": SYNCED, "in": ERROR, "in/a": ERROR})
        (self.folder / "in" / "a").chmod(0o600)
        self.expect_synced()
        self.expect({"in": SYNCED, "in/a": SYNCED})

    def test_what_has_taken_the_place_of_something_synced(self):
        for name in "moved", "Renamed", "first", "socket":
            make_tree(self.folder / name)
        self.expect_synced()
        (self.folder / "moved").rename(self.computer.home / "moved")
        (self.folder / "moved").symlink_to(self.computer.home / "moved")
        (self.folder / "Renamed").rename(self.folder / "renamed")
        make_tree(self.folder / "FIRST")
        (self.folder / "socket" / "a").unlink()
        make_socket(self.folder / "socket" / "a")
        self.expect({"moved": NONE, "moved/a": NONE, "renamed": SYNCED, "renamed/in/a": SYNCED, "first/a": SYNCED,
                     "FIRST": NONE, "FIRST/a": NONE, "socket/a": NONE, "socket/b": SYNCED})

    def test_malformed_requests(self):
        for request in (b"\7", bytes([ASK_STATE]), struct.pack("<BI", ASK_STATE, 0),
                        struct.pack("<BI", ASK_STATE, 4096), bytes(5000)):
            with self.subTest(request[:5]):
                self.assertEqual(self.pipe.ask(request), ERROR_REPLY)


class RefusedRemoval(TeamTest):
    options = {"through": AS_ORDINARY_USER}

    def test_shows_an_error(self):
        folder = self.other.folder / "read-only"
        write(folder / "a")
        self.team.rest()
        folder.chmod(0o555)
        shutil.rmtree(self.one.folder / folder.name)
        pipe = self.closed_later(IconPipe(self.other.computer))
        self.other.wait_for(lambda _: pipe.state(folder) == pipe.state(folder / "a") == ERROR)
        folder.chmod(0o755)
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), {})


if __name__ == "__main__":
    main()

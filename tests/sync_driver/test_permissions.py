"""Permissions are not synced. What arrives has those of its place, and what made room for it is its owner's only."""

import os
import stat
import struct

from edits import write
from sync_test import main
from team import TeamTest
from trees import CACHE_FOLDER

# The access control list "u::rwx,u:4711:rx,g::-,m::rx,o::-" as the kernel takes it.
NOBODY = 0xffffffff
SHARED = struct.pack("<I" + 5 * "HHI", 2, 1, 7, NOBODY, 2, 5, 4711, 4, 0, NOBODY, 16, 5, NOBODY, 32, 0, NOBODY)
OF_FILE, OF_NEW_ONES = "system.posix_acl_access", "system.posix_acl_default"


def access(path):
    status = path.stat()
    return oct(status.st_mode), status.st_gid, {name: os.getxattr(path, name) for name in os.listxattr(path)}


class Permissions(TeamTest):
    def test_what_arrives_has_those_of_its_place(self):
        here, there = self.one.folder, self.other.folder
        for name in "edited", "script", "diary", "open/old":
            write(here / name)
        (here / "shared").mkdir()
        self.team.rest()
        os.setxattr(there / "edited", OF_FILE, SHARED)
        os.setxattr(there / "shared", OF_NEW_ONES, SHARED)
        (there / "script").chmod(0o755)
        (there / "diary").chmod(0o600)
        edited = access(there / "edited")

        write(here / "edited", 200)
        write(here / "shared" / "new")
        write(here / "shared" / "empty", 0)
        write(here / "shared" / "folder" / "new")
        for name in "script", "diary":
            (here / name).rename(here / "shared" / name)
        write(here / "open" / "new")
        self.team.rest()
        self.team.expect_equal()

        self.assertEqual(access(there / "edited"), edited)
        for folder in "shared", "shared/folder", "open":
            write(there / folder / "saved here")
            self.assertEqual(access(there / folder / "new"), access(there / folder / "saved here"), folder)
        self.assertEqual(access(there / "shared" / "empty"), access(there / "shared" / "saved here"))
        self.assertEqual((there / "shared" / "script").stat().st_mode & 0o777, 0o750)
        self.assertEqual((there / "shared" / "diary").stat().st_mode & 0o777, 0o600)

    def test_old_versions_are_their_owners_only(self):
        cache = self.other.folder / CACHE_FOLDER
        self.assertEqual(stat.S_IMODE(cache.stat().st_mode), 0o700)
        self.other.quit()
        cache.chmod(0o755)  # as earlier versions have made it
        self.other.start()
        self.team.rest()
        self.assertEqual(stat.S_IMODE(cache.stat().st_mode), 0o700)


if __name__ == "__main__":
    main()

"""Sync folders on volumes of their own, which are pulled out and put back, and edits that all such volumes can hold.
They need Debian's packages exfat-fuse, exfatprogs and ntfs-3g. And disks that are full at times. All of it needs root.
"""

import errno
import itertools
import os
import shutil
import subprocess
import sys

from edits import CHUNK
from mounts import enter_own_mounts, unmount
from random_edits import RandomEdits

VOLUMES = (("exfat-fuse", "mkfs.exfat"), ("ntfs-3g", "mkfs.ntfs", "--quick", "--force"), ("ext4", "mkfs.ext4", "-q"))
SIZE = 1 << 30
OWN_NAMES = "жüœñ"
SMALL_SIZE = 10 << 20
BLOCK = 4096


def expect_volumes():
    """Ends the script if this machine has no such volumes, and otherwise gives it mounts of its own."""
    for driver, make, *_ in VOLUMES:
        if not (shutil.which(make) and (driver == "ext4" or shutil.which(f"mount.{driver}"))):
            sys.exit("Sticks need Debian's packages exfat-fuse, exfatprogs and ntfs-3g.")
    if not enter_own_mounts():
        sys.exit("Sticks need root, for volumes of their own.")


class Stick:
    """A volume whose top folder is a member's sync folder."""

    def __init__(self, member, number):
        self._driver, *make = VOLUMES[number % len(VOLUMES)]
        self._folder = member.folder
        self._image = member.computer.home.with_name("stick")
        self._image.touch()
        os.truncate(self._image, SIZE)
        subprocess.run([*make, self._image], check=True, capture_output=True)
        self.plug()
        for folder in self._folder.iterdir():  # "lost+found"
            folder.rmdir()

    def plug(self):
        """Fails if anything lies where the volume belongs: some refuse to be mounted then, as vaults do."""
        mount = "mount", "-t", self._driver, "-o", "loop", self._image, self._folder
        if os.listdir(self._folder) or subprocess.run(mount).returncode:
            raise AssertionError(f"The stick cannot be put back over {os.listdir(self._folder)}")

    def unplug(self):
        unmount(self._folder)

    def is_plugged(self):
        return os.path.ismount(self._folder)

    def close(self):
        if self.is_plugged():
            subprocess.run(["umount", "--lazy", self._folder], check=True)


class SmallDisk:
    """What a computer's folder, databases and old versions must share."""

    def __init__(self, member):
        self._home = member.computer.home
        subprocess.run(["mount", "-t", "tmpfs", "-o", f"size={SMALL_SIZE}", "none", self._home], check=True)
        for folder in member.folder, member.outside:
            folder.mkdir()

    def grow(self):
        subprocess.run(["mount", "-o", f"remount,size={SIZE}", self._home], check=True)

    def close(self):
        subprocess.run(["umount", "--lazy", self._home], check=True)


class SmallDiskEdits(RandomEdits):
    """Empties no file in vain: others keep the old version of such a one, under a conflict name."""

    def _new_content(self, size):
        self._expect_room(size)
        return super()._new_content(size)

    def _copy(self, path, to):
        self._expect_room(path.stat().st_size)
        super()._copy(path, to)

    def _expect_room(self, size):
        if shutil.disk_usage(self._folder).free < size + BLOCK:
            raise OSError(errno.ENOSPC, os.strerror(errno.ENOSPC))


class StickEdits(RandomEdits):
    """Each computer has a name at the top that nobody else uses, and changes the case of its letter.

    So no two names that only some volumes tell apart ever meet. And as some keep times to the second, each content has
    a size of its own.
    """

    _number = itertools.count(1)

    def __init__(self, number, *arguments):
        super().__init__(*arguments)
        self._own_name = OWN_NAMES[number]

    def draw(self):
        line = super().draw()
        return f"change_case {self._own_name}" if line.startswith("change_case") else line

    def _any_path(self):
        path = super()._any_path()
        return self._chance.choice((path, path, self._own_name + path[1:]))

    def make(self, line):
        """The own name has its small letter in a line, and either one in the folder."""
        capital = self._own_name.upper()
        return super().make(line.replace(self._own_name, capital) if capital in os.listdir(self._folder) else line)

    def _change_case(self, path):
        path.rename(path.with_name(path.name.swapcase()))

    def _new_content(self, size):
        return os.urandom(size // CHUNK * CHUNK + next(self._number))

"""File systems for a test, seen by nobody but its process and those that it starts."""

import ctypes
import fcntl
import os
import struct
import subprocess
import time

CLONE_NEWNS = 0x20000
EXT4_IOC_SHUTDOWN, WITHOUT_JOURNAL_FLUSH = 0x8004587d, 2


def enter_own_mounts():
    """Gives this process its own set of mounts, which vanish with it. Returns False if it may not mount anything."""
    if os.geteuid() != 0 or ctypes.CDLL(None).unshare(CLONE_NEWNS) != 0:
        return False
    subprocess.run(["mount", "--make-rprivate", "/"], check=True)
    return True


def mount(test, kind, folder, *options):
    """Mounts a new and empty file system until the test ends, or until it is unmounted."""
    _mount(test, "-t", kind, *options, "none", folder)


def mount_again(test, folder, at):
    """Shows a folder at a second place too, as long."""
    _mount(test, "--bind", folder, at)


def mount_encrypted(test, folder):
    """Mounts a new ext4 volume on which folders can be encrypted, as long."""
    image = folder.with_name("image")
    image.touch()
    os.truncate(image, 50 << 20)
    subprocess.run(["mkfs.ext4", "-q", "-O", "encrypt", image], check=True)
    _mount(test, "-o", "loop", image, folder)


def _mount(test, *arguments):
    subprocess.run(["mount", *arguments], check=True)
    test.addCleanup(subprocess.run, ["umount", "--lazy", arguments[-1]], stderr=subprocess.DEVNULL)


def unmount(folder):
    """Waits while somebody has it open, as a user would."""
    while subprocess.run(["umount", folder], stderr=subprocess.DEVNULL).returncode:
        time.sleep(0.01)


class Disk:
    """An ext4 volume at a folder, with an image file beside that. Its power can fail."""

    def __init__(self, folder):
        self._folder = folder
        self._image = folder.with_name(folder.name + ".image")
        self._image.touch()
        os.truncate(self._image, 100 << 20)
        subprocess.run(["mkfs.ext4", "-q", self._image], check=True, env=os.environ | {"PATH": "/usr/sbin:/usr/bin"})
        self._mount()
        (folder / "lost+found").rmdir()
        self.flush_names()

    def _mount(self):
        subprocess.run(["mount", "-o", "loop", self._image, self._folder], check=True)

    def flush_names(self):
        """Brings all names and sizes to the disk, but hardly any content. That happens every few seconds anyway."""
        file = os.open(self._folder, os.O_TMPFILE | os.O_RDWR)
        os.fsync(file)
        os.close(file)

    def fail(self):
        """Loses all that is not on the disk, and starts again. Nobody may have a file open."""
        folder = os.open(self._folder, os.O_RDONLY)
        fcntl.ioctl(folder, EXT4_IOC_SHUTDOWN, struct.pack("I", WITHOUT_JOURNAL_FLUSH))
        os.close(folder)
        unmount(self._folder)
        self._mount()

    def close(self):
        subprocess.run(["umount", "--lazy", self._folder], check=True)

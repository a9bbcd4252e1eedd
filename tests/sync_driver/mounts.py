"""File systems for a test, seen by nobody but its process and those that it starts."""

import ctypes
import os
import subprocess
import time

CLONE_NEWNS = 0x20000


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

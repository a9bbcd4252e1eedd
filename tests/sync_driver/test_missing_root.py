"""A sync folder that is gone is no deletion: nothing is committed until it is back."""

import contextlib
import shutil

from edits import make_tree, write
from encryption import EncryptedFolder
from mounts import enter_own_mounts, mount, mount_again, mount_encrypted, unmount
from sync_test import WARNING, SyncTest, main
from trees import CACHE_FOLDER


class MissingRoot(SyncTest):
    ping_period = 3000  # until the first scan only pings cause a status

    def expect_nothing_is_lost(self, gone):
        """Lets the folder be gone for the length of the block `gone`: while the driver runs, and between two runs."""
        make_tree(self.folder)
        self.expect_synced()
        with gone():
            self.expect_warning()
        self.expect_only_a_new_file("first")

        self.quit(self.driver)
        with gone():
            self.driver = self.start_syncing()
            self.expect_warning()
        self.expect_only_a_new_file("second")

    def expect_warning(self):
        self.wait_until(lambda icon: icon == WARNING, lambda: "There is no warning.")
        self.expect_told(self.folder.name)
        self.expect_no_commit()

    def expect_only_a_new_file(self, name):
        write(self.folder / name)
        self.assertEqual(self.expect_synced(), {f"/{name}"})

    @contextlib.contextmanager
    def moved_away(self):
        away = self.folder.with_name("away")
        self.folder.rename(away)
        yield
        self.assertFalse(self.folder.exists())
        away.rename(self.folder)

    @contextlib.contextmanager
    def made_anew(self):
        with self.moved_away():
            make_tree(self.folder)
            yield
            self.assertFalse((self.folder / CACHE_FOLDER).exists())
            shutil.rmtree(self.folder)


class MovedRoot(MissingRoot):
    def test_moved_away(self):
        self.expect_nothing_is_lost(self.moved_away)

    def test_moved_away_and_made_anew(self):
        self.expect_nothing_is_lost(self.made_anew)


class MountedRoot(MissingRoot):
    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.volume = self.computer.home / "volume"
        self.volume.mkdir()


class UnmountedRoot(MountedRoot):
    def prepare(self):
        super().prepare()
        mount(self, "tmpfs", self.volume)
        mount_again(self, self.volume, self.folder)

    @contextlib.contextmanager
    def unmounted(self):
        unmount(self.folder)
        yield
        mount_again(self, self.volume, self.folder)

    def test_unmounted(self):
        self.expect_nothing_is_lost(self.unmounted)


class RootWithoutBirthTime(MountedRoot):
    def prepare(self):
        super().prepare()
        mount(self, "ramfs", self.volume)
        self.folder = self.volume / "Norvek"
        self.folder.mkdir()

    def test_moved_away_and_made_anew(self):
        self.expect_nothing_is_lost(self.made_anew)


class EncryptedRoot(MountedRoot):
    inside = "."

    def prepare(self):
        super().prepare()
        mount_encrypted(self, self.volume)
        self.folder = self.volume / "Norvek"
        try:
            self.encrypted = EncryptedFolder(self.folder / self.inside)
        except OSError:
            self.skipTest("encrypts a folder, which this kernel cannot")

    def test_locked(self):
        self.expect_nothing_is_lost(self.encrypted.locked)


class EncryptedFolderInside(EncryptedRoot):
    inside = "in"

    def expect_warning(self):
        self.expect_no_commit()


if __name__ == "__main__":
    main()

"""Disks that are full or lose their power, folders that cannot be written, and roots that vanish: nothing is lost, and
syncing goes on.
"""

import contextlib
import random
import shutil
import subprocess
import time
from pathlib import Path

from edits import CHUNK, make_tree, write
from mounts import Disk, enter_own_mounts, mount, mount_again, unmount
from sync_test import WARNING, main
from team import STATUS_PERIOD, TeamTest
from test_left_out import AS_ORDINARY_USER
from trees import CACHE_FOLDER, FOLDER, read_folder

ACCOUNT_SHORT, SPACE_SHORT, SPACE_FREE_AGAIN = 6, 7, 8  # notices


class VolumeTest(TeamTest):
    """The other side's folder is a volume of its own."""

    mount_options = ()

    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.volume = self.other.computer.home / "volume"
        self.volume.mkdir()
        mount(self, "tmpfs", self.volume, *self.mount_options)
        mount_again(self, self.volume, self.other.folder)


class FullDisk(VolumeTest):
    mount_options = "-o", "size=10M"

    def test_a_full_volume(self):
        filler = self.other.folder / "~$filler"  # its name is never synced
        write(filler, CHUNK)
        write(self.one.folder / "small")
        write(self.one.folder / "large", 2 * CHUNK)
        self.other.driver.expect("notice", SPACE_SHORT)
        self.other.wait_for(lambda icon: icon == WARNING)
        filler.unlink()
        self.other.driver.expect("notice", SPACE_FREE_AGAIN)
        self.team.rest()
        self.team.expect_equal()

    def test_a_renamed_folder(self):
        """Its files are kept for 30 days under their old names, and so fill the disk if they are copied."""
        for number in range(3):
            write(self.one.folder / "photos" / str(number), 2_500_000 + number)
        self.team.rest()
        (self.one.folder / "photos").rename(self.one.folder / "album")
        write(self.one.folder / "letter")
        self.team.rest()
        self.assertEqual(len(self.team.expect_equal()), 5)
        self.assertNotIn(["notice", str(SPACE_SHORT)], [line[:2] for line in self.other.driver.lines])

    def test_a_growing_mailbox(self):
        """Each message leaves a whole old version, of which only the newest is sure to stay."""
        mailbox = self.one.folder / "Inbox"
        for message in range(8):
            write(mailbox, 2_000_000 + message)
            self.team.rest()
            self.team.expect_equal()
        sizes = [kept.stat().st_size for kept in (self.other.folder / CACHE_FOLDER).rglob("*_Inbox")]
        self.assertEqual(max(sizes), 2_000_006)


def fill(folder):
    with contextlib.suppress(OSError), open(folder / "filler", "wb", buffering=0) as filler:
        while True:
            filler.write(bytes(4096))


class FullDatabases(TeamTest):
    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.data = self.other.computer.home / ".config"
        self.data.mkdir()
        mount(self, "tmpfs", self.data, "-o", "size=2M")

    def test_changes_of_both_sides(self):
        make_tree(self.one.folder / "tree")
        self.team.rest()
        fill(self.data)
        for number in range(100):
            write(self.one.folder / "one" / str(number))
            write(self.other.folder / "other" / str(number))
        (self.one.folder / "tree" / "a").unlink()
        (self.other.folder / "tree" / "b").unlink()
        self.other.driver.expect("notice", SPACE_SHORT)
        for _ in range(60_000 // STATUS_PERIOD):
            self.other.next_status()
        self.other.wait_for(lambda icon: icon == WARNING)
        (self.data / "filler").unlink()
        self.other.driver.expect("notice", SPACE_FREE_AGAIN)
        self.team.rest()
        tree = self.team.expect_equal()
        self.assertEqual(sum(content is not FOLDER for content in tree.values()), 203)

        self.other.quit()
        for name in "one", "other":
            shutil.rmtree(self.other.folder / name)
        self.other.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), {path for path in tree if path.startswith("/tree")})


class FullService(TeamTest):
    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.service.kill()
        self.incoming = Path(self.service.folder, "incoming")
        mount(self, "tmpfs", self.incoming, "-o", "size=1M")
        self.service.start()

    def test_its_disk_has_room_again(self):
        write(self.one.folder / "file", CHUNK)
        self.one.driver.expect("notice", ACCOUNT_SHORT)
        unmount(self.incoming)
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), {"/file"})


class FullServiceDisk(TeamTest):
    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.service.kill()
        self.service.save()
        self.folder = Path(self.service.folder)
        mount(self, "tmpfs", self.folder, "-o", "size=64M")
        shutil.copytree(self.service.backup, self.folder, dirs_exist_ok=True)
        self.service.start()

    def test_without_a_byte(self):
        """Others have filled it. The one computer hears of it, and the other gets its files nevertheless."""
        self.other.quit()
        make_tree(self.one.folder / "tree")
        self.team.rest([self.one])
        self.service.kill()
        fill(self.folder)
        self.service.start()
        write(self.one.folder / "photo")
        self.one.driver.expect("notice", ACCOUNT_SHORT)
        self.other.start()
        self.other.wait_for(lambda _: (self.other.folder / "tree" / "a").exists())
        (self.folder / "filler").unlink()
        self.team.rest()
        self.assertIn("/photo", self.team.expect_equal().keys())


class PowerCut(TeamTest):
    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.disk = self.closed_later(Disk(self.one.folder))

    def test_right_after_files_were_synced(self):
        """The databases are on another disk, and know of them all."""
        folder = self.one.folder
        for name in "written over", "saved":
            write(folder / name)
        self.team.rest()
        with open(folder / "written over", "r+b") as file:
            file.write(b"new")
        write(folder / "~$new")
        (folder / "~$new").rename(folder / "saved")
        make_tree(folder / "tree")
        (folder / "empty").touch()
        self.team.rest()
        synced = self.team.expect_equal()
        self.one.kill()
        self.disk.fail()
        self.one.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), synced)

    def test_during_a_download(self):
        """Whatever was left is continued or replaced, under the same name."""
        self.service.switch("download cut 3000000")
        write(self.other.folder / "film", 3 * CHUNK)
        film, unfinished = self.one.folder / "film", self.one.folder / CACHE_FOLDER
        for _ in range(5):
            while not film.exists() and not list(unfinished.glob("*.vq.cfg")):
                time.sleep(0.001)
            time.sleep(random.choice((0, 0.01, 0.1, 0.5)))
            self.one.kill()
            self.disk.fail()
            self.assertEqual(list(unfinished.glob("*(*")), [])
            self.one.start()
        self.team.rest()
        self.service.switch()
        self.assertEqual(self.team.expect_equal().keys(), {"/film"})
        self.assertEqual(list(unfinished.glob("*.vq*")), [])


class VanishingRoot(VolumeTest):
    def let_vanish(self, gone):
        """Lets the folder be gone for the length of a block while a file arrives, which is large and comes slowly."""
        make_tree(self.one.folder / "tree")
        self.team.rest()
        before = self.team.expect_equal().keys()
        self.service.switch("download late 500 x1")
        write(self.one.folder / "file", 2 * CHUNK)
        self.service.wait_for_log("download: the answer is late")
        with gone():
            self.other.wait_for(lambda icon: icon == WARNING)
            for _ in range(10):
                self.other.next_status()
            self.assertFalse((self.other.folder / CACHE_FOLDER).exists())
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), before | {"/file"})

    @contextlib.contextmanager
    def unmounted(self):
        unmount(self.other.folder)
        yield
        mount_again(self, self.volume, self.other.folder)

    def test_unmounted_during_a_download(self):
        self.let_vanish(self.unmounted)


class MovedRoot(TeamTest):
    let_vanish = VanishingRoot.let_vanish

    @contextlib.contextmanager
    def moved_away(self):
        away = self.other.folder.with_name("away")
        self.other.folder.rename(away)
        yield
        away.rename(self.other.folder)

    def test_moved_away_during_a_download(self):
        self.let_vanish(self.moved_away)

    def test_replaced_by_its_copy_between_runs(self):
        """Nobody knows how old the copy is, so nothing that it lacks is removed."""
        make_tree(self.one.folder / "tree")
        self.team.rest()
        self.other.quit()
        folder, copy = self.other.folder, self.other.folder.with_name("copy")
        subprocess.run(["cp", "-a", folder, copy], check=True)
        shutil.rmtree(folder)
        copy.rename(folder)
        (folder / "tree" / "a").unlink()
        write(folder / "new")
        expected = self.team.account.tree().keys() | {"/new"}
        self.other.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), expected)


class Unwritable(TeamTest):
    options = {"through": AS_ORDINARY_USER}

    def begin(self):
        make_tree(self.one.folder / "tree")
        self.team.rest()
        folder = self.other.folder / "tree"
        folder.chmod(0o500)
        return folder

    def test_an_unwritable_folder(self):
        folder = self.begin()
        write(self.one.folder / "tree" / "new")
        (self.one.folder / "tree" / "a").unlink()
        write(self.one.folder / "beside")
        self.other.wait_for_text("new")
        self.other.wait_for(lambda _: (self.other.folder / "beside").exists())
        self.other.wait_for_text("tree/a")
        self.other.wait_for(lambda icon: icon == WARNING)
        self.assertIn("/tree/a", read_folder(self.other.folder))
        folder.chmod(0o700)
        self.team.rest()
        self.team.expect_equal()

    def test_an_unwritable_folder_that_is_removed(self):
        folder = self.begin()
        (self.one.folder / "tree").rename(self.one.outside / "tree")
        self.other.wait_for(lambda icon: icon == WARNING)
        folder.chmod(0o700)
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), {})
        texts = [line[1] for line in self.other.driver.lines if line[0] == "text"]
        self.assertEqual([text.endswith("/tree") for text in texts], [True], texts)


if __name__ == "__main__":
    main()

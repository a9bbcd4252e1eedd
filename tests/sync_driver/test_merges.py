"""Folder and account are merged when the service is restored from an older copy: nothing is removed or replaced.

After an update of the program they are compared, but not merged: what was removed stays so.
"""

import contextlib
from pathlib import Path

from edits import CHUNK, make_tree, write
from sync_test import SYNCED, main
from team import PING_PERIOD, STATUS_PERIOD, TeamTest
from trees import read_folder

from client import Client


class Restored(TeamTest):
    def restart_service(self, meanwhile):
        self.service.kill()
        meanwhile()
        self.service.start()
        self.team.open_account()

    def test_a_computer_that_was_off(self):
        """It starts only when the others' new commits have taken the service past all that it had lost."""
        write(self.one.folder / "old")
        self.team.rest()
        self.restart_service(self.service.save)
        for member in self.team.members:
            write(member.folder / "lost")
            self.team.rest()
        expected = self.team.expect_equal()
        lost_version = self.team.account.root_version
        self.other.quit()
        write(self.other.folder / "written while it was off")

        self.restart_service(self.service.restore)
        self.team.rest([self.one])
        count = 0
        while self.team.account.root_version <= lost_version or count < 2:
            write(self.one.folder / f"new {count}")
            count += 1
            self.team.rest([self.one])
        self.other.start()
        self.team.rest()
        merged = self.team.expect_equal()
        self.assertLessEqual(expected.items(), merged.items())
        self.assertEqual(len(merged), len(expected) + count + 1)

    def test_a_computer_that_was_updated(self):
        """It has the only copy of what the service has lost."""
        write(self.one.folder / "old")
        self.team.rest()
        self.restart_service(self.service.save)
        write(self.one.folder / "lost")
        self.team.rest()
        for member in self.team.members:
            member.quit()
        self.other.age()
        self.restart_service(self.service.restore)
        self.other.start()
        self.team.rest([self.other])
        self.assertEqual(self.team.expect_equal([self.other]).keys(), {"/old", "/lost"})
        self.one.start()

    def test_twice_in_a_row(self):
        """The second time comes before the service has confirmed any version since the first."""
        write(self.one.folder / "old")
        self.team.rest()
        self.restart_service(self.service.save)
        (self.one.folder / "lost").mkdir()
        self.team.rest()
        self.other.quit()
        with self.one.frozen():
            self.restart_service(self.service.restore)
            self.service.switch("update held")  # with which the merge begins
        self.service.wait_for_log("update: the answer is late")
        self.service.switch("ping drop", "commit late 0")  # which logs that "lost" is there again
        self.service.wait_for_log("commit: the answer is late")
        for _ in range(3):
            self.one.next_status()  # meanwhile it hears that
        self.restart_service(self.service.restore)
        write(self.one.folder / "new")
        self.other.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), {"/old", "/lost", "/new"})

    def test_what_all_have_is_left_alone(self):
        make_tree(self.one.folder / "tree")
        write(self.one.folder / "large", CHUNK + 1000)
        lost = self.one.folder / "lost"
        lost.mkdir()
        self.team.rest()
        lost.rmdir()  # which is the service's last news of it
        self.team.rest()
        self.restart_service(self.service.save)
        lost.mkdir()
        self.team.rest()
        before = [{path: path.stat() for path in member.folder.rglob("*")} for member in self.team.members]
        for member in self.team.members:
            member.driver.lines.clear()

        with self.one.frozen(), self.other.frozen():
            self.restart_service(self.service.restore)
            self.service.switch("upload late 0", "download late 0")  # which logs each, and changes nothing
        self.team.rest()
        self.assertNotRegex(self.service.log(), "(up|down)load: ")
        self.assertIn("/lost", self.team.expect_equal().keys())
        for member, files in zip(self.team.members, before):
            self.assertEqual({path: path.stat().st_ino for path in files}, {path: files[path].st_ino for path in files})
            self.assertEqual([line for line in member.driver.lines if line[0] in ("notice", "text")], [])

    def test_a_service_that_never_keeps_its_versions(self):
        """It causes a few merges, not one after the other."""
        make_tree(self.one.folder)
        self.team.rest()
        self.service.switch("ping old")
        self.team.rest()
        self.service.switch("ping old", "update late 0")  # which logs each update, and every merge begins with one
        for _ in range(5 * PING_PERIOD // STATUS_PERIOD):
            self.one.next_status()
        self.assertNotIn("update: ", self.service.log())
        self.service.switch()
        write(self.one.folder / "new")
        self.team.rest()
        self.team.expect_equal()


class WithoutContents(TeamTest):
    """The service has names without their contents, as after a restore from a backup that was made while it ran."""

    def prepare(self):
        self.chunks = Path(self.service.folder, "chunks")
        self.away = self.chunks.with_name("away")

    def lose_contents(self):
        self.chunks.rename(self.away)
        self.chunks.mkdir()

    def wait_for_equal_folders(self):
        self.other.wait_for(lambda _: read_folder(self.other.folder) == read_folder(self.one.folder))
        self.team.open_account()
        self.team.rest()
        return self.team.expect_equal()

    def test_a_computer_that_has_them_sends_them_again(self):
        write(self.one.folder / "old")
        self.team.rest()
        self.other.quit()
        make_tree(self.one.folder / "tree")
        write(self.one.folder / "film", 2 * CHUNK)
        self.team.rest([self.one])
        expected = self.team.expect_equal([self.one])
        self.lose_contents()
        self.other.start()
        self.assertEqual(self.wait_for_equal_folders(), expected)
        self.assertEqual(self.service.log().count("files lack their contents"), 1)

    def test_what_only_the_service_had_comes_back_with_them(self):
        write(self.one.folder / "file")
        self.team.rest()
        for member in self.team.members:
            member.quit()
        with contextlib.closing(Client(self.service, "anna", "secret")) as third:
            third.log_in()
            third.update()
            third.upload(b"from a third computer")
            self.assertEqual(third.commit((1, "/letter", 0, b"", b"from a third computer")), [0])
        self.lose_contents()
        for member in self.team.members:
            member.start()
        self.service.wait_for_log("files lack their contents")
        for member in self.team.members:
            member.wait_for(lambda icon: icon == SYNCED)
        write(self.one.folder / "new")
        self.assertEqual(self.wait_for_equal_folders().keys(), {"/file", "/new"})

        self.service.kill()
        for chunk in self.away.iterdir():
            chunk.replace(self.chunks / chunk.name)
        self.service.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal().keys(), {"/file", "/new", "/letter"})


class Updated(TeamTest):
    def test_goes_on_with_its_journal(self):
        """And gets the files that the earlier version could not tell from others."""
        names = "いつ人溺六免八克十卡图盾"
        for name in names:
            write(self.one.folder / "名" / name)
        self.team.rest()
        self.other.quit()
        self.other.age()
        missing = read_folder(self.one.folder).keys() - read_folder(self.other.folder).keys()
        self.assertEqual(len(missing), len(names) / 2)

        here, there = self.other.folder / "名", self.one.folder / "名"
        removed, edited, removed_there, edited_there, *_ = (path.name for path in here.iterdir())
        (here / removed).unlink()
        write(here / edited)
        (there / removed_there).unlink()
        write(there / edited_there)
        expected = read_folder(self.one.folder) | {f"/名/{edited}": (here / edited).read_bytes()}
        del expected[f"/名/{removed}"]
        self.team.rest([self.one])
        self.other.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), expected)


if __name__ == "__main__":
    main()

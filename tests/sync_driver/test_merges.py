"""Folder and account are merged when the service is restored from an older copy: nothing is removed or replaced."""

from edits import CHUNK, make_tree, write
from sync_test import main
from team import PING_PERIOD, STATUS_PERIOD, TeamTest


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

        self.restart_service(self.service.restore)
        self.service.switch("upload late 0", "download late 0")  # which logs each, and changes nothing
        self.team.rest()
        self.assertNotRegex(self.service.log(), "(up|down)load: ")
        self.assertIn("/lost", self.team.expect_equal().keys())
        for member, files in zip(self.team.members, before):
            self.assertEqual({path: path.stat().st_ino for path in files}, {path: files[path].st_ino for path in files})
            self.assertEqual([line for line in member.driver.lines if line[0] in ("notice", "text")], [])

    def test_a_service_that_never_keeps_its_versions(self):
        """It causes one merge, not one after the other."""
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


if __name__ == "__main__":
    main()

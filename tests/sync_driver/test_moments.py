"""Two people change the same files at certain moments."""

import time

from edits import replace
from sync_test import SYNCED, main
from team import STATUS_PERIOD, TeamTest, plain_name
from trees import FOLDER, read_folder


class Moments(TeamTest):
    def expect(self, **ending):
        """Compares the names and texts of all files with these."""
        self.team.rest()
        found = {plain_name(path)[1:]: text.decode() for path, text in self.team.expect_equal().items()}
        self.assertEqual(found, {name.replace("_conflict", "(conflict)"): text for name, text in ending.items()})

    def begin(self, name, text="old"):
        (self.one.folder / name).write_text(text)
        self.team.rest()

    def test_an_edit_during_a_download(self):
        self.begin("a")
        self.service.switch("download held x1")
        (self.one.folder / "a").write_text("one")
        self.service.wait_for_log("download: the answer is late")
        (self.other.folder / "a").write_text("other")
        self.service.switch()
        self.expect(a="one", a_conflict="other")

    def test_an_identical_copy_during_a_download(self):
        """It is the old version still, and no edit."""
        self.begin("a")
        self.service.switch("download held x1")
        (self.one.folder / "a").write_text("one")
        self.service.wait_for_log("download: the answer is late")
        replace(self.other.folder / "a", b"old")
        self.service.switch()
        self.expect(a="one")

    def test_a_file_that_is_open_when_its_edit_comes(self):
        self.begin("a")
        with open(self.other.folder / "a", "r+") as file:
            (self.one.folder / "a").write_text("one")
            self.let_it_come()
            file.write("written late")
        self.expect(a="one", a_conflict="written late")

    def test_a_file_that_is_open_when_its_removal_comes(self):
        self.begin("a")
        with open(self.other.folder / "a", "r+") as file:
            (self.one.folder / "a").unlink()
            self.let_it_come()
            file.write("written late")
        self.expect(a="written late")

    def test_a_file_that_is_written_anew_for_a_while(self):
        """Nobody keeps the old text beside the empty file, for that is never committed."""
        self.begin("a")
        self.one.quit()
        self.one.start(clock_rate=4)  # however busy the machine is, it does not take a minute
        self.one.wait_for(lambda icon: icon == SYNCED)
        with open(self.one.folder / "a", "w") as file:
            for _ in range(18_000 // STATUS_PERIOD):
                self.one.next_status()
            file.write("new")
        self.expect(a="new")

    def let_it_come(self):
        """Waits until the other side has had time to apply the change again and again."""
        self.team.rest([self.one])
        for _ in range(30_000 // STATUS_PERIOD):
            self.other.next_status()

    def test_edits_while_removals_are_applied(self):
        """Whatever a program could write to, and whenever, is still there."""
        names = [str(number) for number in range(400)]
        for name in names:
            (self.one.folder / name).write_text("old")
        self.team.rest()
        for name in names:
            (self.one.folder / name).unlink()
        written = set()
        for name in names:
            try:
                with open(self.other.folder / name, "r+") as file:
                    time.sleep(0.002)
                    file.write(f"new {name}")
                written.add(f"new {name}")
            except FileNotFoundError:
                pass  # it has been removed
        self.team.rest()
        self.assertEqual({text.decode() for text in self.team.expect_equal().values()}, written)

    def test_changes_that_the_service_refuses_at_first(self):
        (self.one.folder / "removed").mkdir()
        self.begin("gone")
        self.service.switch("entry error 10905 x5")
        (self.one.folder / "removed").rmdir()
        (self.one.folder / "gone").unlink()
        (self.one.folder / "folder").mkdir()
        (self.one.folder / "empty").touch()
        (self.one.folder / "file").write_text("new")
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), {"/folder": FOLDER, "/empty": b"", "/file": b"new"})

    def test_an_edit_after_the_answer_to_a_commit_was_lost(self):
        """The service then has an older version of the same side, and not somebody else's."""
        self.begin("a")
        self.service.switch("commit late 0 x1", "commit cut 10 x1", "update delay 500 x2")
        (self.one.folder / "a").write_text("first")
        (self.one.folder / "b").write_text("first, too")
        self.service.wait_for_log("commit: the answer is late")
        (self.one.folder / "a").write_text("second")
        self.expect(a="second", b="first, too")

    def test_a_document_that_is_open_elsewhere(self):
        """The office program's lock is synced, but is no news."""
        self.begin(".~lock.report.odt#")
        (self.one.folder / ".~lock.report.odt#").unlink()
        self.begin("report.odt")
        notices = [line[3] for line in self.other.driver.lines if line[0] == "notice"]
        self.assertEqual(notices, ['Norvek • "report.odt" was downloaded. Click to show it.'])

    def test_changes_after_a_crash_while_files_arrive(self):
        """What was installed last is not recorded yet. It is the service's version all the same, and no edit."""
        names = [str(number) for number in range(300)]
        self.begin("0", "older")
        self.other.quit()
        for name in names:
            (self.one.folder / name).write_text("old")
        self.team.rest([self.one])
        self.other.start()
        while not (self.other.folder / "299").exists():
            time.sleep(0.0001)
        self.other.kill()
        for name in names:
            (self.one.folder / name).unlink()
        for name in names[::2]:
            (self.one.folder / name).write_text("new")
        self.team.rest([self.one])
        self.other.start()
        self.expect(**dict.fromkeys(names[::2], "new"))

    def test_news_that_cannot_be_fetched(self):
        """The engine knows that there are some, and does not say that it is up to date."""
        self.service.switch("update error 10100")
        (self.one.folder / "a").write_text("new")
        self.service.wait_for_log("update: 10100")
        self.other.next_status()  # which may be older
        icons = {self.other.next_status()[0] for _ in range(60_000 // STATUS_PERIOD)}
        self.assertNotIn(SYNCED, icons)
        self.service.switch()
        self.expect(a="new")

    def test_a_change_of_case(self):
        """Each side keeps its own spelling, and both are the same file."""
        self.begin("a")
        (self.one.folder / "a").rename(self.one.folder / "A")
        self.team.rest()
        (self.other.folder / "a").write_text("other")
        self.team.rest()
        for member in self.team.members:
            tree = read_folder(member.folder)
            self.assertEqual({path.lower(): text for path, text in tree.items()}, {"/a": b"other"})


if __name__ == "__main__":
    main()

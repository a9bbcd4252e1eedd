"""The engine ends before it hears that the service has carried out its changes, and people work on.

What they do then is newer than these changes, and must not be taken for older.
"""

import shutil

from sync_test import main
from team import STATUS_PERIOD, TeamTest, plain_name
from trees import read_folder

OLD, SENT, NEWER, NEWEST = "Monday", "Tuesday's text", "Wednesday's longer text", "Thursday's even longer text"


def nothing(_):
    pass


def text(content):
    return lambda path: path.write_text(content)


def remove(path):
    path.rmdir() if path.is_dir() else path.unlink()


def replace_by_folder(path):
    path.unlink()
    path.mkdir()
    (path / "file").write_text(NEWER)


def replace_by_file(path):
    path.rmdir()
    path.write_text(NEWER)


# What one person does to a path: at first, in the changes that are sent, before the engine ends, and while it is off.
STORIES = {
    "untouched": (text(OLD), text(SENT), nothing, nothing),
    "edited": (text(OLD), text(SENT), nothing, text(NEWER)),
    "taken back": (text(OLD), text(SENT), nothing, text(OLD)),
    "saved twice": (text(OLD), text(SENT), text(NEWER), nothing),
    "saved thrice": (text(OLD), text(SENT), text(NEWER), text(NEWEST)),
    "deleted": (text(OLD), text(SENT), nothing, remove),
    "renamed": (text(OLD), text(SENT), nothing, lambda path: path.rename(path.with_name("new name"))),
    "now a folder": (text(OLD), text(SENT), nothing, replace_by_folder),
    "new and deleted": (nothing, text(SENT), nothing, remove),
    "new and edited": (nothing, text(SENT), nothing, text(NEWER)),
    "empty and filled": (nothing, text(""), nothing, text(NEWER)),
    "brought back": (text(OLD), remove, nothing, text(OLD)),
    "folder made anew": (lambda path: path.mkdir(), remove, nothing, lambda path: path.mkdir()),
    "folder removed": (nothing, lambda path: path.mkdir(), nothing, remove),
    "now a file": (nothing, lambda path: path.mkdir(), nothing, replace_by_file),
}


class LostAnswers(TeamTest):
    def end_unheard(self, change, end="kill", before_the_end=lambda: None):
        """Ends one side's engine once the service has carried out a change, but not answered."""
        before = self.service.log().count("commit: the answer is late")
        self.service.switch("commit held x1")
        change()
        self.service.wait_for_log("commit: the answer is late", before + 1)
        before_the_end()
        getattr(self.one, end)()
        self.service.switch()

    def test_what_one_person_does_stays(self):
        for end in "quit", "kill":
            with self.subTest(end):
                folder = self.one.folder / end
                folder.mkdir()

                def play(act):
                    for name, acts in STORIES.items():
                        acts[act](folder / name)

                def save_again():
                    play(2)
                    for _ in range(20_000 // STATUS_PERIOD):
                        self.one.next_status()  # meanwhile it records that

                play(0)
                self.team.rest()
                self.end_unheard(lambda: play(1), end, save_again)
                play(3)
                expected = read_folder(self.one.folder)
                self.one.start()
                self.team.rest()
                self.assertEqual(self.team.expect_equal(), expected)

    def test_what_another_does_meanwhile_stays_too(self):
        for name in "edited", "deleted", "deleted and edited":
            (self.one.folder / name).write_text(OLD)
        self.team.rest()
        self.end_unheard(lambda: [path.write_text(SENT) for path in self.one.folder.iterdir() if path.is_file()])
        self.team.rest([self.other])
        (self.other.folder / "edited").write_text("the other's")
        (self.other.folder / "deleted and edited").unlink()
        self.team.rest([self.other])
        for name in "edited", "deleted and edited":
            (self.one.folder / name).write_text(NEWER)
        (self.one.folder / "deleted").unlink()
        self.one.start()
        self.team.rest()
        found = {plain_name(path): content.decode() for path, content in self.team.expect_equal().items()}
        self.assertEqual(found, {"/edited": "the other's", "/edited(conflict)": NEWER, "/deleted and edited": NEWER})

    def test_what_another_removes_meanwhile_stays_away(self):
        here, there = self.one.folder, self.other.folder
        (here / "edited").write_text(OLD)
        self.team.rest()
        self.service.switch("commit drop", "upload late 0")  # which logs each upload
        (here / "album").mkdir()
        (here / "empty").touch()
        files = [here / name for name in ("edited", "new", "saved again", "album/photo")]
        for file in files:
            file.write_text(f"{SENT} in {file.name}")
        self.service.wait_for_log("upload: the answer is late", len(files))
        for _ in range(3):
            self.one.next_status()  # meanwhile it hears that, and has all of them for one commit
        self.end_unheard(lambda: None)
        self.team.rest([self.other])
        sent = read_folder(here)
        self.assertEqual(read_folder(there), sent)

        for name in "edited", "new", "saved again", "empty":
            (there / name).unlink()
        (there / "album").rename(there / "sorted")
        self.team.rest([self.other])
        (here / "saved again").write_text(NEWER)
        self.one.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), {
            "/sorted": sent["/album"], "/sorted/photo": sent["/album/photo"], "/saved again": NEWER.encode()})

    def add_and_remove_elsewhere(self, name):
        (self.other.folder / name).touch()
        self.team.rest([self.other])
        (self.other.folder / name).unlink()
        self.team.rest([self.other])

    def test_an_equal_file_that_another_has_removed_was_not_ours(self):
        """The service has refused ours, because it was sent with an old version."""
        (self.one.folder / "old").touch()
        self.team.rest()
        for name, faults in {"refused": ["ping drop"],
                             "merged": ["ping old x1", "update drop", "commit cut 0"]}.items():
            with self.subTest(name):
                self.one.quit()
                self.add_and_remove_elsewhere(name)
                self.other.quit()
                (self.one.folder / name).touch()
                refusals = self.service.log().count("commit: 10501")
                self.service.switch(*faults)  # so that it commits before it hears any news
                self.one.start()
                self.service.wait_for_log("commit: 10501", refusals + 1)
                self.service.switch()
                self.other.start()
                self.team.rest()
                self.assertIn("/" + name, self.team.expect_equal())

    def test_nor_if_there_was_no_room_for_ours(self):
        (self.one.folder / "old").touch()
        self.team.rest()
        self.service.switch("entry error 10801")
        (self.one.folder / "new").touch()
        self.service.wait_for_log(": 10801 ")
        for _ in range(3):
            self.one.next_status()  # meanwhile it hears that
        self.one.quit()
        self.service.switch()
        self.add_and_remove_elsewhere("new")
        self.one.start()
        self.team.rest()
        self.assertIn("/new", self.team.expect_equal())

    def test_an_older_copy_of_the_folder_replaces_nothing(self):
        """Its files are older than what was sent, although the account still has its first root version."""
        monday = self.one.outside / "Monday"
        shutil.copytree(self.one.folder, monday)
        (monday / "report").write_text(OLD)
        self.end_unheard(lambda: (self.one.folder / "report").write_text(SENT))
        self.one.folder.rename(self.one.outside / "Tuesday")
        monday.rename(self.one.folder)
        self.one.start()
        self.team.rest()
        self.assertIn(SENT.encode(), self.team.expect_equal().values())


if __name__ == "__main__":
    main()

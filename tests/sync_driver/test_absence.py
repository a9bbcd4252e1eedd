"""What people and their programs do while the engine is paused or stopped."""

import contextlib
import os
import shutil
import sqlite3

from edits import ONLY_SEEN_LIVE, make_tree, replace, tells_creation, write
from sync_test import main
from team import TeamTest
from test_edits import StoryTest
from trees import CACHE_FOLDER


class Absence(StoryTest):
    def test_while_it_is_paused(self):
        played = self.begin()
        with self.paused():
            self.play_to_the_end(played)
            self.expect_no_commit()
        self.expect_synced()

    def test_while_it_is_stopped(self):
        played = self.begin(without=ONLY_SEEN_LIVE)
        with self.stopped():
            self.play_to_the_end(played)
        self.expect_synced()
        self.expect_no_news()

    def test_files_put_back_from_a_backup_are_no_edits(self):
        make_tree(self.folder)
        write(self.folder / "nothing", 0)
        self.expect_synced()
        self.service.switch("commit late 0")  # which logs every commit, and changes nothing
        with self.stopped():
            for path in self.folder.rglob("*"):
                if path.is_file():
                    replace(path, path.read_bytes())
        self.expect_no_commit()
        self.assertNotIn("commit", self.service.log())

    def test_deleting_everything_empties_the_account(self):
        for when in contextlib.nullcontext, self.paused, self.stopped:
            for kept in {CACHE_FOLDER}, set():
                with self.subTest(when=when.__name__, kept=kept):
                    make_tree(self.folder)
                    write(self.folder / "empty file", 0)
                    self.expect_synced()
                    with when():
                        for each in self.folder.iterdir():
                            if each.name not in kept:
                                shutil.rmtree(each) if each.is_dir() else each.unlink()
                    self.expect_synced()
                    self.assertEqual(self.account.tree(), {})

    def test_a_change_arrives_although_the_journal_has_lost_parts_of_it(self):
        damages = "local_blocklist = ''", "local_dir = 7", "local_fj_hash = 'ab'", "local_size = -5"
        self.service.switch("commit error 10100")
        for number in range(len(damages)):
            write(self.folder / str(number))
        self.service.wait_for_log("commit: 10100")
        with self.stopped():
            journal, = self.computer.home.rglob("filecache.db")
            with contextlib.closing(sqlite3.connect(journal)) as db, db:
                for number, damage in enumerate(damages):
                    db.execute(f"UPDATE file_journal SET {damage} WHERE server_path = ?", (f"/{number}",))
            self.service.switch()
        self.expect_synced()


class AbsenceOfOne(TeamTest):
    def test_a_file_of_the_old_size_and_time_is_judged_by_its_content(self):
        one, other = self.one.folder, self.other.folder
        if not tells_creation(one):
            self.skipTest("needs a file system that keeps the time of a file's creation")
        for name in "corrected", "edited", "removed":
            write(one / name)
        self.team.rest()
        self.one.quit()
        replace(one / "corrected", os.urandom(100))
        for name in "edited", "removed":
            replace(one / name, (one / name).read_bytes())
        write(other / "edited")
        (other / "removed").unlink()
        expected = {"/corrected": (one / "corrected").read_bytes(), "/edited": (other / "edited").read_bytes()}
        self.team.rest([self.other])
        self.one.start()
        self.team.rest()
        self.assertEqual(self.team.expect_equal(), expected)


if __name__ == "__main__":
    main()

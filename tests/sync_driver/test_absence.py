"""What people and their programs do while the engine is paused or stopped."""

import contextlib
import shutil
import sqlite3

from edits import ONLY_SEEN_LIVE, make_tree, write
from sync_test import main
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


if __name__ == "__main__":
    main()

"""What people and their programs do while the engine is paused or stopped."""

import contextlib
import shutil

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


if __name__ == "__main__":
    main()

"""What people and their programs do while the engine runs."""

import os

from edits import STORIES, make_tree, write
from sync_test import SyncTest, main


class StoryTest(SyncTest):
    """Plays all stories of edits.py at once, in one folder."""

    def begin(self, without=()):
        """Starts every story and syncs what it needs; returns the stories."""
        outside = self.computer.home / "outside"
        played = []
        for name in STORIES.keys() - without:
            for folder in self.folder, outside:
                (folder / name).mkdir(parents=True)
            played.append(STORIES[name](self.folder / name, outside / name))
        self.go_on(played)
        self.expect_synced()
        return played

    def go_on(self, played):
        """Plays every story up to its next `yield`; returns those that go on."""
        return [each for each in played if next(each, self) is not self]

    def play_to_the_end(self, played):
        while played:
            played = self.go_on(played)

    def expect_no_news(self):
        """A second start finds nothing to commit."""
        self.restart()
        self.expect_synced()
        self.expect_no_commit()


class Edits(StoryTest):
    def test_while_it_runs(self):
        self.play_to_the_end(self.begin())
        self.expect_synced()
        self.expect_no_news()

    def test_one_step_after_the_other(self):
        played = self.begin()
        while played:
            played = self.go_on(played)
            self.expect_synced()

    def test_another_time_is_no_edit(self):
        make_tree(self.folder)
        write(self.folder / "nothing", 0)
        self.expect_synced()
        self.service.switch("commit late 0")  # which logs every commit, and changes nothing
        for path in self.folder.rglob("*"):
            os.utime(path, (1e9, 1e9))
        self.expect_no_commit()
        self.assertNotIn("commit", self.service.log())

    def test_while_it_is_frozen(self):
        played = self.begin()
        with self.driver.frozen():
            self.play_to_the_end(played)
        self.expect_synced()


if __name__ == "__main__":
    main()

"""Random stories of one computer, played by hand. Unlike story.py, this changes files also while the driver runs.

Whatever happens, the folder must stay as its user has left it, and the account must equal it in the end.

    NORVEK_BIN=build/dev/bin TMPDIR=/dev/shm /usr/bin/python3 tests/sync_driver/random_stories.py [SEED...]
"""

import os
import random
import sys
import unittest

from random_edits import RandomEdits
from sync_test import SyncTest
from trees import read_folder

STEPS = 40
FAULTS = ("check error 10906", "check drop", "check late 300", "upload error 10100", "upload drop", "upload late 300",
          "commit error 10301", "commit drop", "commit late 300", "entry error 10905")
SEEDS = [int(seed) for seed in sys.argv[1:]] or [int.from_bytes(os.urandom(3), "big")]


class RandomStory(SyncTest):
    def test_the_account_equals_the_folder(self):
        (self.computer.home / "outside").mkdir()
        for seed in SEEDS:
            with self.subTest(seed=seed):
                self.play(seed)

    def play(self, seed):
        self.chance = random.Random(seed)
        self.edits = RandomEdits(self.folder, self.computer.home / "outside", self.chance)
        self.told = [f"seed {seed}"]
        self.left = read_folder(self.folder)
        try:
            for _ in range(STEPS):
                self.chance.choice((self.edit, self.edit, self.edit, self.let_time_pass, self.let_time_pass,
                                    self.edit_while_frozen, self.edit_while_paused, self.edit_while_stopped,
                                    self.fail_requests, self.kill))()
            self.service.switch()
            self.expect_synced()
            self.assertEqual(read_folder(self.folder), self.left)
            self.restart()
            self.assertEqual(self.expect_synced(), set())
        except BaseException:
            print(*self.told, sep="\n")
            raise

    def edit(self):
        for _ in range(self.chance.choice((1, 1, 2, 5))):
            self.told.append(self.edits.step())
        self.left = read_folder(self.folder)

    def let_time_pass(self):
        count = self.chance.randint(1, 8)
        self.told.append(f"-- {count} statuses")
        for _ in zip(range(count), self.driver.statuses()):
            pass

    def edit_while_frozen(self):
        self.told.append("-- frozen")
        with self.driver.frozen():
            self.edit()
        self.told.append("-- not frozen")

    def edit_while_paused(self):
        self.told.append("-- paused")
        self.driver.say("pause")
        self.edit()
        self.let_time_pass()
        self.edit()
        self.driver.say("resume")
        self.told.append("-- resumed")

    def edit_while_stopped(self):
        with self.stopped():
            self.told.append("-- stopped")
            self.service.switch()
            self.edit()
        self.told.append("-- started")

    def fail_requests(self):
        fault = f"{self.chance.choice(FAULTS)} x{self.chance.randint(1, 3)}"
        self.told.append(f"-- {fault}")
        self.service.switch(fault)

    def kill(self):
        self.edit()
        self.let_time_pass()
        self.driver.close()
        self.told.append("-- killed")
        self.service.switch()
        self.edit()
        self.driver = self.start_syncing()


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])

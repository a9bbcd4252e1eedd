"""What the tests of syncing share: a service, a computer, and the comparison of folder and account."""

import contextlib
import os
import unittest

from running_driver import LONGEST_PERIOD, Computer, RunningDriver  # finds the service's client
from trees import Account, differences, read_folder

from client import RunningService

SYNCED, WORKING, WARNING, PAUSED = range(4)  # icons
CLEAN_END = (0, "")
CLOCK_RATE = 20  # the shortest timeout of a command is then half a second
PING_PERIOD = 30_000  # of the engine's time; what cannot be watched is scanned as often
PATIENCE = 400  # statuses, 20 minutes of the engine's time: it waits for nothing as long as that


class DriverTest(unittest.TestCase):
    address = "127.0.0.1"
    ping_period = LONGEST_PERIOD

    def setUp(self):
        self.service = self.closed_later(RunningService(self.address))
        self.computer = self.closed_later(Computer(self.service, ping_period=self.ping_period))

    def closed_later(self, thing):
        self.addCleanup(thing.close)
        return thing

    def skipTest(self, reason):
        """Skips the test, and names it in the log that ./test sums up."""
        if "NORVEK_SKIP_LOG" in os.environ:
            with open(os.environ["NORVEK_SKIP_LOG"], "a") as log:
                print(f"{self.id()}: {reason}", file=log)
        super().skipTest(reason)

    def start(self, *flags, account="anna", password="secret", folder=None, **options):
        return self.closed_later(
            RunningDriver(self.computer, *flags, account, password, folder or self.computer.folder, **options))

    def quit(self, driver):
        driver.say("quit")
        self.assertEqual(driver.end(), CLEAN_END)


class SyncTest(DriverTest):
    """A driver whose clock runs fast, on a folder whose account is read back."""

    ping_period = PING_PERIOD

    def setUp(self):
        super().setUp()
        self.folder = self.computer.folder
        self.prepare()
        self.driver = self.start_syncing()
        self.driver.expect("result", 0)
        self.account = self.closed_later(Account(self.service, "anna", "secret"))

    def tearDown(self):
        self.quit(self.driver)  # which shows what a sanitizer has found

    def prepare(self):
        """Runs before the driver starts; it may choose another folder."""

    def start_syncing(self, **options):
        return self.start("--register", "--clock-rate", str(CLOCK_RATE), folder=self.folder, **options)

    def restart(self):
        with self.stopped():
            pass

    @contextlib.contextmanager
    def paused(self):
        self.driver.say("pause")
        self.driver.expect("status", 0, PAUSED)
        yield
        self.driver.say("resume")

    @contextlib.contextmanager
    def stopped(self):
        self.quit(self.driver)
        yield
        self.driver = self.start_syncing()

    def wait_until(self, is_reached, describe):
        """Waits for a state; fails with a description when there has long been neither that nor a commit."""
        waited, version = 0, None
        for icon, text in self.driver.statuses():
            if is_reached(icon):
                return
            waited = waited + 1 if version == self.account.root_version else 0
            version = self.account.root_version
            if waited == PATIENCE:
                self.fail(f"{describe()}\nThe status is {text!r}.\nThe service has logged {self.service.log()[-1000:]}")

    def expect_synced(self, left_out=()):
        """Waits until the driver is at rest and the account equals the folder, but for the paths that are left out.

        Returns the paths that changed in the account since its last update.
        """
        changed, version = set(), None

        def find_differences():
            return differences(read_folder(self.folder), self.account.tree(), left_out)

        def is_synced(icon):
            nonlocal version
            before = version
            changed.update(self.account.update())
            version = self.account.root_version
            return icon == SYNCED and version == before and not find_differences()

        self.wait_until(is_synced, lambda: "\n".join(["These are not the same:", *find_differences()[:20]]))
        return changed

    def expect_told(self, name):
        """Waits until the driver has said something to the user that names this."""
        self.wait_until(lambda _: any(line[0] == "text" and name in line[1] for line in self.driver.lines),
                        lambda: f"No text names {name}.")

    def expect_no_commit(self, statuses=15):
        """Lets 45 seconds of the engine's time pass, in which it would commit whatever it holds for a change."""
        for _ in zip(range(statuses), self.driver.statuses()):
            pass
        self.assertEqual(self.account.update(), set())


def main():
    unittest.main()

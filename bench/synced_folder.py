"""A driver on a folder with many files, for the benchmarks of syncing."""

import os
import sys
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[1] / "tests" / "sync_driver"))

from running_driver import Computer, RunningDriver
from trees import CACHE_FOLDER, Account

from client import RunningService

SYNCED = 0  # an icon


class SyncedFolder:
    def __init__(self, programs, clock_rate=1):
        self._clock_rate = str(clock_rate)
        self.service = RunningService()
        self.service.switch(f"quota {1 << 40}")
        self.computer = Computer(self.service, programs, ping_period=180_000)
        self.folder = self.computer.folder
        self.start()
        self.driver.expect("result", 0)
        self.account = Account(self.service, "anna", "secret")

    def start(self, clock_rate=None):
        self.driver = RunningDriver(self.computer, "--register", "--clock-rate", clock_rate or self._clock_rate,
                                    "anna", "secret", self.folder)

    def stop(self):
        self.driver.say("quit")
        self.driver.end()

    def close(self):
        for each in self.driver, self.account, self.computer, self.service:
            each.close()

    def wait_until_synced(self):
        """Waits for an idle engine whose account has the folder's paths."""
        paths = {path for path in walk(self.folder) if not path.startswith(f"/{CACHE_FOLDER}")}
        for icon, _ in self.driver.statuses():
            if "commit: 10501" in self.service.log():
                sys.exit("the answer to a commit came too late for the fast clock: the machine is too busy")
            if icon == SYNCED:
                self.account.update()
                if self.account.paths() == paths:
                    return

    def cpu_seconds(self):
        return cpu_seconds(self.driver)

    def memory(self):
        """Returns the bytes of the driver that no file backs."""
        status = Path(f"/proc/{self.driver.process.pid}/status").read_text()
        return int(status.partition("RssAnon:")[2].split()[0]) << 10


def cpu_seconds(driver):
    """Returns what a driver has used, also in threads that have ended."""
    fields = Path(f"/proc/{driver.process.pid}/stat").read_text().rpartition(")")[2].split()
    return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def walk(folder):
    """Yields the paths of all files and folders, as the service names them."""
    for at, folders, files in os.walk(folder):
        for name in *folders, *files:
            yield os.path.join(at, name)[len(str(folder)):]


def make_files(folder, count, in_each, size=1024):
    """Makes files with a content of their own each, in folders of so many."""
    for first in range(0, count, in_each):
        (folder / str(first)).mkdir(parents=True)
        for number in range(first, min(first + in_each, count)):
            with open(folder / str(first) / f"{number}.txt", "wb", buffering=0) as file:
                file.write(b"%08d" % number + os.urandom(size - 8))

"""More changes than the kernel reports."""

import contextlib
import subprocess
import threading
from pathlib import Path

from edits import make_tree, write
from sync_test import CLOCK_RATE, SyncTest, main

QUEUED_EVENTS = Path("/proc/sys/fs/inotify/max_queued_events")


class Bursts(SyncTest):
    def test_all_arrives_after_more_changes_than_are_queued(self):
        make_tree(self.folder / "before")
        make_tree(self.folder / "removed")
        self.expect_synced()
        with self.driver.frozen():
            for _ in range(int(QUEUED_EVENTS.read_text())):
                (self.folder / "flood").mkdir()
                (self.folder / "flood").rmdir()
            make_tree(self.folder / "after")
            write(self.folder / "before" / "in" / "a", 200)
            (self.folder / "removed").rename(self.folder / "flood")
        self.expect_synced()

    @contextlib.contextmanager
    def being_written(self, name, period):
        """Has a line added to an open file in each period of the engine's time, in seconds."""
        stop = threading.Event()

        def keep_writing():
            with open(self.folder / name, "ab", buffering=0) as file:
                while not stop.wait(period / CLOCK_RATE):
                    file.write(b"line\n")

        writer = threading.Thread(target=keep_writing)
        writer.start()
        try:
            yield
        finally:
            stop.set()
            writer.join()

    def wait_for(self, name):
        self.wait_until(lambda _: f"/{name}" in self.account.update(), lambda: f"{name} has not arrived.")

    def test_a_file_that_is_always_written_holds_up_no_other(self):
        with self.being_written("written", 0.1):
            for number in range(3):
                write(self.folder / str(number))
                self.wait_for(number)
        self.expect_synced()

    def test_a_log_arrives_although_there_is_always_a_new_line(self):
        with self.being_written("log", 4):
            self.wait_for("log")
            self.wait_for("log")
        self.expect_synced()

    def test_a_log_counts_as_one_file(self):
        with self.being_written("log", 2):
            for _, (_, text) in zip(range(20), self.driver.statuses()):
                self.assertNotRegex(text, r"Preparing \d\d")


class FewWatches(SyncTest):
    """The kernel lets the driver watch only some of the folders."""

    def prepare(self):
        self.limited = ("unshare", "--map-root-user", "sh", "-c",
                        'echo 10 >/proc/sys/user/max_inotify_watches && exec "$@"', "sh")
        if subprocess.run([*self.limited, "true"], stderr=subprocess.DEVNULL).returncode:
            self.skipTest("limits a user namespace, which this machine does not allow")

    def start_syncing(self):
        return super().start_syncing(through=self.limited)

    def test_all_arrives(self):
        folders = [self.folder / str(number) for number in range(30)]
        for folder in folders:
            make_tree(folder)
        self.expect_told(self.folder.name)
        self.expect_synced()
        for folder in folders:
            write(folder / "in" / "deep" / "er" / "new")
            write(folder / "in" / "a", 200)
            (folder / "b").unlink()
        self.expect_synced()


if __name__ == "__main__":
    main()

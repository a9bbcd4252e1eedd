"""Measures how soon the engine hears of another client's commit, and what an idle session costs.

    /usr/bin/python3 bench/notices.py build/release/bin

The comparison is the service's own Python client, which on the same notice answers it and pings over a new
connection, as the engine must. Each is timed alone, from the start of the commit until it knows the used space.
"""

import statistics
import sys
import threading
import time
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[1] / "tests" / "sync_driver"))

from running_driver import Computer, RunningDriver

from client import Client, NoticeLink, RunningService

ROUNDS = 200
IDLE_SECONDS = 60


class Committer:
    """Another client of an account, which makes it one byte fuller with each commit."""

    def __init__(self, service, name):
        self._client = Client(service, name, "secret")
        self._client.register()
        self._client.log_in()
        self._client.upload(b"x")
        self._used = 0

    def time_commit(self, wait_for_used):
        """Returns the milliseconds from the start of a commit until `wait_for_used` has returned."""
        time.sleep(0.02)  # lets the listener finish what the last commit caused
        self._used += 1
        commit = threading.Thread(target=self._client.commit, args=[(1, f"/{self._used}", 0, b"", b"x")])
        started = time.perf_counter()
        commit.start()
        wait_for_used(self._used)
        elapsed = time.perf_counter() - started
        commit.join()
        return elapsed * 1000


class PythonListener:
    def __init__(self, service, name):
        self._client = Client(service, name, "secret")
        self._client.log_in()
        self._link = NoticeLink(self._client)
        self._link.keep_alive()

    def wait_for_used(self, used):
        number = self._link.notice()
        for _ in range(3):
            self._link.answer(number)
        self._client.connect()
        assert self._client.ping()[2] == used


def cpu_milliseconds(process):
    return sum(int(path.read_text().split()[0]) for path in Path(f"/proc/{process.pid}/task").glob("*/schedstat")) / 1e6


def measure(service, driver):
    driver.expect("status", 0, 0)
    to_engine, to_python = Committer(service, "engine"), Committer(service, "python")
    python = PythonListener(service, "python")
    rounds = [(to_engine.time_commit(lambda used: driver.expect("space", used)),
               to_python.time_commit(python.wait_for_used)) for _ in range(ROUNDS)]
    for name, times in zip(("engine", "Python client"), zip(*rounds)):
        print(f"{name}: median {statistics.median(times):.2f} ms, "
              f"95th percentile {statistics.quantiles(times, n=20)[-1]:.2f} ms")

    before = cpu_milliseconds(driver.process)
    time.sleep(IDLE_SECONDS)
    print(f"idle for {IDLE_SECONDS} s: {cpu_milliseconds(driver.process) - before:.1f} ms of CPU")
    for line in Path(f"/proc/{driver.process.pid}/status").read_text().splitlines():
        if line.startswith(("VmRSS", "RssAnon", "Threads")):
            print(" ".join(line.split()))


def main():
    service = RunningService()
    computer = Computer(service, sys.argv[1])
    driver = RunningDriver(computer, "--register", "engine", "secret", computer.folder)
    try:
        measure(service, driver)
    finally:
        for each in driver, computer, service:
            each.close()


if __name__ == "__main__":
    main()

"""Measures how fast the sync engine commits many small files, and how its CPU time grows with their number.

    /usr/bin/python3 bench/sync_commits.py build/release/bin

The engine's timers allow 125 files a second. With a fast clock they are out of the way.
"""

import shutil
import sys
import time

from synced_folder import SyncedFolder, make_files

FEW, MANY = 10_000, 100_000
ALLOWED = 125  # files a second: 250 in each commit, and one every 2 seconds
CLOCK_RATE = 10


def measure_rate(programs):
    synced = SyncedFolder(programs)
    try:
        synced.driver.expect("status", 0, 0)
        make_files(synced.folder, FEW, 100)
        commits = []  # when each was answered, and the used space then
        while not commits or commits[-1][1] < FEW * 1024:
            used = int(synced.driver.expect("space")[1])
            if used > (commits[-1][1] if commits else 0):
                commits.append((time.perf_counter(), used))
        (started, first), (ended, last) = commits[0], commits[-1]
        rate = (last - first) / 1024 / (ended - started)
        print(f"{FEW} files of 1 KB: {rate:.0f} a second between the first commit and the last, "
              f"{rate / ALLOWED:.0%} of what the timers allow (aim: 90 %)", flush=True)
    finally:
        synced.close()


def measure_cpu(programs, count, in_each):
    """Returns the CPU seconds for new files, for renaming their folder and for deleting it."""
    synced = SyncedFolder(programs, CLOCK_RATE)
    try:
        synced.driver.expect("status", 0, 0)
        top, renamed = synced.folder / "top", synced.folder / "renamed"
        spent = [synced.cpu_seconds()]
        for change in (lambda: make_files(top, count, in_each), lambda: top.rename(renamed),
                       lambda: shutil.rmtree(renamed)):
            change()
            synced.wait_until_synced()
            spent.append(synced.cpu_seconds())
        return [after - before for before, after in zip(spent, spent[1:])]
    finally:
        synced.close()


def main():
    programs = sys.argv[1]
    measure_rate(programs)
    for layout, few_in_each, many_in_each in ("in one folder", FEW, MANY), ("in folders of 100", 100, 100):
        few, many = measure_cpu(programs, FEW, few_in_each), measure_cpu(programs, MANY, many_in_each)
        for change, small, large in zip(("new", "renamed", "deleted"), few, many):
            print(f"{layout}, {change}: CPU {small:.2f} s for {FEW} files, {large:.2f} s for {MANY}: "
                  f"{large / small:.1f} times as much (aim: at most 13)", flush=True)


if __name__ == "__main__":
    main()

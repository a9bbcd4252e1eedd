"""Measures the start of the sync engine on 100,000 unchanged files, and what it costs when idle afterwards.

    /usr/bin/python3 bench/sync_start.py build/release/bin

The comparison is `find`, which also reads the size and time of every file.
"""

import resource
import subprocess
import sys
import time

from synced_folder import SyncedFolder, make_files

FILES = 100_000
IN_EACH_FOLDER = 100
IDLE_SECONDS = 60
ROUNDS = 3


def time_find(folder):
    """Returns elapsed and CPU seconds."""
    before, started = resource.getrusage(resource.RUSAGE_CHILDREN), time.perf_counter()
    subprocess.run(["find", folder, "-printf", "%s %T@\n"], stdout=subprocess.DEVNULL, check=True)
    elapsed, after = time.perf_counter() - started, resource.getrusage(resource.RUSAGE_CHILDREN)
    return elapsed, after.ru_utime + after.ru_stime - before.ru_utime - before.ru_stime


def time_start(synced):
    started = time.perf_counter()
    synced.start(clock_rate="1")
    synced.driver.expect("status", 0, 0)
    return time.perf_counter() - started, synced.cpu_seconds()


def main():
    synced = SyncedFolder(sys.argv[1], clock_rate=10)
    try:
        synced.driver.expect("status", 0, 0)
        empty = synced.memory()
        make_files(synced.folder, FILES, IN_EACH_FOLDER)
        synced.wait_until_synced()
        for _ in range(ROUNDS):
            synced.stop()
            (found, find_cpu), (started, start_cpu) = time_find(synced.folder), time_start(synced)
            print(f"{FILES} files: start {started:.2f} s, CPU {start_cpu:.2f} s; find {found:.2f} s, "
                  f"CPU {find_cpu:.2f} s; {start_cpu / find_cpu:.1f} times its CPU (aim: at most 5)")
        print(f"memory: {(synced.memory() - empty) / FILES / 1024:.2f} KiB a file (aim: at most 1.5)")

        before = synced.cpu_seconds()
        time.sleep(IDLE_SECONDS)
        print(f"idle: {(synced.cpu_seconds() - before) / IDLE_SECONDS:.2%} of a core (aim: at most 0.2 %)")
        print("paths committed since the first start:", len(synced.account.update()))
    finally:
        synced.close()


if __name__ == "__main__":
    main()

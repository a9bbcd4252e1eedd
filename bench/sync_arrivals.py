"""Measures how what one computer saves arrives on another, with two drivers and the storage service.

    /usr/bin/python3 bench/sync_arrivals.py build/release/bin [save] [large] [many]

save: from saving a small file to its arrival. The timers on its way add up to at most 22 s.
large: a file of 2 GiB from its first request until it stands in the folder, beside curl and `sync`. The engine also
    hashes the file, with the pauses that bench_hashing tells.
many: the CPU time of the engine that receives and then removes 10,000 and 100,000 files, under a fast clock.
"""

import contextlib
import random
import shutil
import statistics
import subprocess
import sys
import time
from concurrent.futures import ThreadPoolExecutor

from synced_folder import cpu_seconds, make_files, walk  # finds the tests' modules

from edits import write
from team import Team
from trees import CACHE_FOLDER

from client import Client

PAIRS, SAVES = 10, 5  # as many side by side, and one after the other
LARGE = 2 << 30
FEW, MANY = 10_000, 100_000
FAST = 10


def open_team(clock_rate=1):
    team = Team(built=sys.argv[1])
    team.service.switch(f"quota {1 << 40}")
    team.start(clock_rate=clock_rate)
    return contextlib.closing(team)


def time_until(is_reached):
    started = time.perf_counter()
    while not is_reached():
        time.sleep(0.01)
    return time.perf_counter() - started


def time_saves(_):
    with open_team() as team:
        one, other = team.members
        times = []
        for number in range(SAVES):
            time.sleep(random.uniform(5, 10))  # so that the timers stand anywhere
            write(one.folder / str(number))
            times.append(time_until((other.folder / str(number)).exists))
        return times


def measure_save():
    with ThreadPoolExecutor(PAIRS) as pairs:
        times = [each for times in pairs.map(time_saves, range(PAIRS)) for each in times]
    print(f"{len(times)} saves: median {statistics.median(times):.1f} s, worst {max(times):.1f} s (aim: at most 25 s)")


def measure_large():
    with open_team() as team:
        one, other = team.members
        other.pause()
        file, arrived = one.folder / "file", other.folder / "file"
        time_command("dd", "if=/dev/urandom", f"of={file}", "bs=4M", f"count={LARGE >> 22}", "status=none")
        time_until(team.account.update)
        team.service.switch("download late 0")  # which logs each request
        other.resume()
        team.service.wait_for_log("download: the answer is late")
        engine = time_until(arrived.exists)

        client = Client(team.service, "anna", "secret")
        client.log_in()
        _, _, identity, _ = client.update()["/file"]
        url = (f"{client.url}gcid={identity.hex()}&fn=file&userid={client.user_id}"
               f"&sessionid={client.session.hex()}")
        copy = other.outside / "copy"
        curl = time_command("sh", "-c", f"curl -sf --noproxy '*' -o {copy} '{url}' && sync {copy}")
        client.close()
        print(f"2 GiB: {engine:.1f} s; curl and sync {curl:.1f} s "
              f"(aim: at most {1.15 * curl + 4:.1f} s and the hashing)")


def time_command(*command):
    started = time.perf_counter()
    subprocess.run(command, check=True, stdout=subprocess.DEVNULL)
    return time.perf_counter() - started


def measure_cpu(count):
    """Returns the receiving engine's CPU seconds for new files and for their removal."""
    with open_team(FAST) as team:
        one, other = team.members
        spent = [cpu_seconds(other.driver)]
        for change in lambda: make_files(one.folder / "top", count, 100), lambda: shutil.rmtree(one.folder / "top"):
            change()
            expected = sum(1 for path in walk(one.folder) if CACHE_FOLDER not in path)
            while sum(1 for path in walk(other.folder) if CACHE_FOLDER not in path) != expected:
                time.sleep(1)
            team.rest()
            spent.append(cpu_seconds(other.driver))
        return [after - before for before, after in zip(spent, spent[1:])]


def measure_many():
    for change, small, large in zip(("new", "removed"), measure_cpu(FEW), measure_cpu(MANY)):
        print(f"{change}: CPU {small:.2f} s for {FEW} files, {large:.2f} s for {MANY}: "
              f"{large / small:.1f} times as much (aim: at most 13)", flush=True)


def main():
    for name in sys.argv[2:] or ("save", "large", "many"):
        {"save": measure_save, "large": measure_large, "many": measure_many}[name]()


if __name__ == "__main__":
    main()

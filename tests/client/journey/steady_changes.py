"""Two tray programs while the same few hundred files change steadily, played by hand:

    NORVEK_BIN=build/release/bin /usr/bin/python3 tests/client/journey/steady_changes.py [MINUTES]

Each minute it prints the descriptors, threads and private memory of both. None of them may grow after the first ten
minutes.
"""

import contextlib
import os
import random
import sys
import time
from pathlib import Path

from running_norvek import FINISH, NAME_FIELD, NEXT, PASSWORD_FIELD, RunningNorvek, wait_until
from client import RunningService
from running_driver import Computer
from trees import read_folder

USER, PASSWORD = "anna_b@example.org", "secret"
LOG_IN = 1001
FILES, FOLDERS, CHANGES_A_MINUTE = 300, 12, 120


def main():
    minutes = int(sys.argv[1]) if len(sys.argv) > 1 else 60
    with contextlib.ExitStack() as stack:
        service = stack.enter_context(contextlib.closing(RunningService()))
        computers = [stack.enter_context(contextlib.closing(Computer(service, ping_period=30000))) for _ in range(2)]
        programs = []
        for computer in computers:
            computer.add_norvek()
            computer.folder.rmdir()
            norvek = stack.enter_context(contextlib.closing(RunningNorvek(computer)))
            norvek.expect("started")
            log_in(norvek) if programs else norvek.sign_up(USER, PASSWORD)
            programs.append(norvek)

        chance = random.Random(1)
        print("minute", *("descriptors threads memory/KiB files" for _ in programs), sep="\t", flush=True)
        start = time.monotonic()
        for minute in range(1, minutes + 1):
            while time.monotonic() < start + 60 * minute:
                change(chance.choice(computers).folder, chance)
                time.sleep(60 / CHANGES_A_MINUTE)
            print(minute, *(f"{usage(norvek)} {count(computer.folder)}" for norvek, computer in zip(programs, computers)),
                  sep="\t", flush=True)

        wait_until(lambda: len({str(sorted(read_folder(each.folder).items())) for each in computers}) == 1,
                   lambda: "The folders still differ.")
        print("Both folders are the same.")


def log_in(norvek):
    norvek.click(LOG_IN, NEXT)
    norvek.enter({NAME_FIELD: USER, PASSWORD_FIELD: PASSWORD})
    norvek.click(NEXT, FINISH)
    norvek.click(*[NEXT] * 5, FINISH)  # the guide


def change(folder, chance):
    """Makes one change to one of the files. What the other computer has moved or removed is passed over."""
    def any_file():
        return folder / f"folder {chance.randrange(FOLDERS)}" / f"file {chance.randrange(FILES // FOLDERS)}"

    file = any_file()
    with contextlib.suppress(OSError):
        kind = chance.random()
        if kind < 0.05:
            file.unlink()
        elif kind < 0.1:
            file.rename(any_file())
        else:
            file.parent.mkdir(exist_ok=True)
            file.write_bytes(os.urandom(chance.choice((100, 5000, 5000, 200000))))


def usage(norvek):
    process = Path(f"/proc/{norvek.process.pid}")
    status = dict(line.split(":", 1) for line in (process / "status").read_text().splitlines())
    return f"{len(os.listdir(process / 'fd'))} {int(status['Threads'])} {int(status['RssAnon'].split()[0])}"


def count(folder):
    return sum(1 for each in folder.rglob("file *"))


if __name__ == "__main__":
    main()

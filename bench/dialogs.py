"""Measures Norvek's dialogs beside the engine on a console and an empty Qt program that shows one.

    tools/desktop_trial --preset release --bare /usr/bin/python3 bench/dialogs.py [start] [openings]

start: the time from an empty home to the first page of the wizard, or for sync_driver to its first line.
openings: what 100 openings of the options and of the transfer window leave behind: memory that no other process
    shares, and how often the threads wake once all is closed.

The aim for the time is 1.25 times the sum of the other two. It needs the Debian package x11-utils as well.
"""

import contextlib
import os
import subprocess
import sys
import time
from pathlib import Path

from tray_program import EMPTY, PROGRAMS, SETTLE_SECONDS, Screen, measure_start, measure_wakes, private_memory, running

NEW_USERS_PROGRAMS = PROGRAMS | {"Norvek": ["sh", "-c", 'HOME="$HOME/$$" exec norvek'],
                                 "empty": EMPTY.with_name("bench_empty_dialog")}
OPENINGS = 100
LARGE_SIZE = 512 << 20  # its slow upload lets the menu offer the transfers
OPTIONS, TRANSFERS = 3, 6  # places in the menu, counted from its end


def open_window(screen, place):
    """Chooses a window in the menu below the mouse, and closes it again."""
    screen.forget()
    screen.do("click 3")
    screen.wait_for("Map")
    time.sleep(0.5)  # until the menu has the keyboard
    screen.do("key " + "Up " * place + "Return")
    screen.wait_for("Frame")
    time.sleep(0.5)  # until the window has it
    screen.do("key Escape")
    time.sleep(0.1)


def measure_openings(screen):
    screen.forget()
    with running(PROGRAMS["Norvek"]) as norvek, running(PROGRAMS["sync_driver"]) as driver:
        icon = screen.wait_for("Reparent")
        time.sleep(SETTLE_SECONDS)
        screen.do(f"mousemove --window {icon} 8 8")
        large_file = Path(os.environ["HOME"]) / "Norvek" / "large"
        subprocess.run(["service_faults", "upload delay 5000"])
        large_file.write_bytes(os.urandom(LARGE_SIZE))
        time.sleep(2 * SETTLE_SECONDS)
        memory = []
        for _ in range(OPENINGS):
            for place in OPTIONS, TRANSFERS:
                open_window(screen, place)
            memory.append(private_memory(norvek))
        first, last = min(memory[:10]), min(memory[-10:])  # the upload's buffers come and go
        print(f"memory after {OPENINGS} openings: {last:.1f} MiB; after the first {first:.1f} (aim: the same)", flush=True)
        subprocess.run(["service_faults", ""])
        large_file.unlink()
        time.sleep(2 * SETTLE_SECONDS)
        wakes = measure_wakes([norvek, driver])
    print("wakes a second afterwards: {:.1f}; sync_driver {:.1f} (aim: at most 1 more)".format(*wakes))


def main():
    with contextlib.closing(Screen()) as screen:
        time.sleep(3)  # until the tray has its own window
        for name in sys.argv[1:] or ("start", "openings"):
            if name == "start":
                measure_start(screen, NEW_USERS_PROGRAMS, "Frame")
            else:
                measure_openings(screen)


if __name__ == "__main__":
    main()

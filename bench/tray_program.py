"""Measures Norvek beside the engine on a console and an empty Qt tray program, on a desktop of its own.

    tools/desktop_trial --preset release --bare /usr/bin/python3 bench/tray_program.py [start] [idle] [menu]

start: the time to the icon in the tray, or for sync_driver to its first line.
idle: what the programs cost when they are logged in and have nothing to do: memory that no other process shares, and
    how often their threads wake.
menu: the time from a right click until the menu is on the screen, while 100,000 new files are synced.

The aims for time and memory are 1.25 times the sum of the other two. It needs the Debian package x11-utils as well.
"""

import contextlib
import os
import queue
import re
import signal
import statistics
import subprocess
import sys
import threading
import time
from pathlib import Path

from synced_folder import make_files

EMPTY = Path(__file__).resolve().parents[1] / "build/release/bin/bench_empty_tray"
PROGRAMS = {"Norvek": "norvek", "sync_driver": "other_computer", "empty": EMPTY}
STARTS = 25
SETTLE_SECONDS, IDLE_SECONDS = 15, 30
FILES, IN_EACH_FOLDER = 100_000, 100
MENUS = 60
TIMEOUT = 60


class Screen:
    """What happens to tray icons and menus, and "Frame" when the window manager shows a window."""

    def __init__(self):
        self._watcher = subprocess.Popen(["stdbuf", "-oL", "xev", "-root", "-event", "substructure"],
                                         stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True)
        self._events = queue.SimpleQueue()  # kinds and windows
        threading.Thread(target=self._read).start()
        self._hand = subprocess.Popen(["xdotool", "-"], stdin=subprocess.PIPE, text=True)
        time.sleep(1)  # until both have connected

    def _read(self):
        kind = window = None
        for line in self._watcher.stdout:
            if found := re.match(r"(\w+)Notify event", line):
                kind = found[1]
            elif found := re.search(r" window (0x\w+), ", line):
                window = found[1]
            if "override YES" in line:
                self._events.put((kind, window))
            elif kind == "Map" and "override NO" in line:
                self._events.put(("Frame", window))

    def do(self, command):
        """Carries out a command of xdotool."""
        print(command, file=self._hand.stdin, flush=True)

    def forget(self):
        """Drops the events so far."""
        while not self._events.empty():
            self._events.get()

    def wait_for(self, wanted):
        """Waits for the next event of this kind, and returns its window."""
        while True:
            kind, window = self._events.get(timeout=TIMEOUT)
            if kind == wanted:
                return window

    def close(self):
        for process in self._watcher, self._hand:
            process.terminate()
            process.wait()


@contextlib.contextmanager
def running(command):
    process = subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE)
    try:
        yield process
    finally:
        process.send_signal(signal.SIGTERM)
        process.communicate()


def time_start(screen, command, event):
    """Returns milliseconds."""
    screen.forget()
    started = time.perf_counter()
    with running(command) as process:
        process.stdout.readline() if command == PROGRAMS["sync_driver"] else screen.wait_for(event)
        return (time.perf_counter() - started) * 1000


def measure_start(screen, programs=PROGRAMS, event="Reparent"):
    rounds = [[time_start(screen, command, event) for command in programs.values()] for _ in range(STARTS)]
    compare("start", "ms", *map(statistics.median, zip(*rounds)))


def compare(what, unit, norvek, driver, empty):
    print(f"{what}: {norvek:.1f} {unit}; sync_driver {driver:.1f}, empty program {empty:.1f}; "
          f"{norvek / (driver + empty):.2f} times their sum (aim: at most 1.25)", flush=True)


def private_memory(process):
    """Returns MiB."""
    fields = Path(f"/proc/{process.pid}/smaps_rollup").read_text()
    return sum(int(size) for size in re.findall(r"Private_\w+: +(\d+)", fields)) / 1024


def count_wakes(process):
    return sum(int(re.search(r"\nvoluntary_ctxt_switches:\s+(\d+)", status.read_text())[1])
               for status in Path(f"/proc/{process.pid}/task").glob("*/status"))


def measure_wakes(processes):
    """Returns how often each process wakes in a second."""
    before = [count_wakes(process) for process in processes]
    time.sleep(IDLE_SECONDS)
    return [(count_wakes(process) - count) / IDLE_SECONDS for process, count in zip(processes, before)]


def measure_idle(_):
    with contextlib.ExitStack() as stack:
        processes = [stack.enter_context(running(command)) for command in PROGRAMS.values()]
        time.sleep(SETTLE_SECONDS)
        norvek, driver, empty = measure_wakes(processes)
        compare("memory", "MiB", *map(private_memory, processes))
    print(f"wakes a second: {norvek:.1f}; sync_driver {driver:.1f}, empty program {empty:.1f} "
          "(aim: at most 1 more than sync_driver)", flush=True)


def time_menu(screen):
    """Returns milliseconds."""
    time.sleep(0.5)
    screen.forget()
    started = time.perf_counter()
    screen.do("click 3")
    screen.wait_for("Map")
    elapsed = time.perf_counter() - started
    time.sleep(0.5)  # until the menu has the keyboard
    screen.do("key Escape")
    return elapsed * 1000


def measure_menu(screen):
    screen.forget()
    with running(PROGRAMS["Norvek"]):
        icon = screen.wait_for("Reparent")
        make_files(Path(os.environ["HOME"]) / "Norvek" / "many", FILES, IN_EACH_FOLDER)
        screen.do(f"mousemove --window {icon} 8 8")
        times = [time_menu(screen) for _ in range(MENUS)]
    print(f"menu while syncing: median {statistics.median(times):.1f} ms, worst {max(times):.1f} ms (aim: 100 ms)")


def main():
    with contextlib.closing(Screen()) as screen:
        for name in sys.argv[1:] or ("start", "idle", "menu"):
            {"start": measure_start, "idle": measure_idle, "menu": measure_menu}[name](screen)


if __name__ == "__main__":
    main()

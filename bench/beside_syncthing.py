"""Compares the sync engine with syncthing, by what two clients of each need to keep two folders in step on one machine.

    /usr/bin/python3 bench/beside_syncthing.py build/release/bin [--only norvek|syncthing] [edit] [small] [large] [idle]

It needs the Debian package syncthing and, for all cases, a quarter of an hour on a quiet machine. Each case has new
clients. They start with one file, and the case begins once that is on both sides and they have come to rest:

edit: that file gets a new content.
small: 10,000 new files of 4 KiB, in folders of 100.
large: a file of 1 GiB is moved into the folder.
idle: nothing happens for a minute.

A row gives the time until the last file stands complete on the other side, the CPU time of all processes of both clients
until then, and the sum of their peaks of resident memory since they started. Norvek's storage service is not counted.

Syncthing has its default settings, but for those that have it talk to anybody else than the other client.
"""

import argparse
import contextlib
import os
import subprocess
import tempfile
import time
import xml.etree.ElementTree as xml
from copy import deepcopy
from pathlib import Path

from synced_folder import make_files  # finds the tests' modules

from running_driver import Computer, RunningDriver
from trees import CACHE_FOLDER

from client import RunningService

DEFAULT_PING_PERIOD = 180_000
SECONDS_TO_REST = 30
IDLE_SECONDS = 60
FILES, SIZE = 10_000, 4096
LARGE = 1 << 30
FIRST = "first"


class Norvek:
    def __init__(self, programs):
        with contextlib.ExitStack() as opened:
            service = opened.enter_context(contextlib.closing(RunningService()))
            service.switch(f"quota {1 << 40}")
            computers = [opened.enter_context(contextlib.closing(Computer(service, programs, DEFAULT_PING_PERIOD)))
                         for _ in range(2)]
            self.folders = [computer.folder for computer in computers]
            (self.folders[0] / FIRST).write_bytes(os.urandom(SIZE))
            self.processes = []
            for computer in computers:
                driver = RunningDriver(computer, "--register", "anna", "secret", computer.folder)
                opened.callback(driver.close)
                driver.expect("result", 0)
                self.processes.append(driver.process.pid)
            self.close = opened.pop_all().close


class Syncthing:
    def __init__(self, _):
        with contextlib.ExitStack() as opened:
            homes = [Path(opened.enter_context(tempfile.TemporaryDirectory(prefix="syncthing-"))) for _ in range(2)]
            self.folders = [home / "folder" for home in homes]
            configurations = [generate_configuration(home) for home in homes]
            devices = [configuration.find("device") for configuration in configurations]
            for device, port in zip(devices, (22001, 22002)):
                device.find("address").text = f"tcp://127.0.0.1:{port}"
            for home, folder, configuration, own, other in zip(
                    homes, self.folders, configurations, devices, reversed(devices)):
                folder.mkdir()
                configure(configuration, folder, own, other)
                xml.ElementTree(configuration).write(home / "config.xml")
            (self.folders[0] / FIRST).write_bytes(os.urandom(SIZE))
            self.processes = [opened.enter_context(run_syncthing(home)) for home in homes]
            self.close = opened.pop_all().close


def generate_configuration(home):
    subprocess.run(["syncthing", "generate", f"--home={home}", "--no-default-folder"],
                   check=True, capture_output=True)
    return xml.parse(home / "config.xml").getroot()


def configure(configuration, folder, own, other):
    """Shares the folder with the other device, and keeps everybody else out."""
    shared = deepcopy(configuration.find("defaults/folder"))
    shared.set("id", "shared")
    shared.set("path", str(folder))
    xml.SubElement(shared, "device", id=other.get("id"))
    configuration.append(shared)
    configuration.append(deepcopy(other))
    configuration.find("gui/address").text = "127.0.0.1:0"
    for name, value in {
            "listenAddress": own.find("address").text, "globalAnnounceEnabled": "false",
            "localAnnounceEnabled": "false", "relaysEnabled": "false", "natEnabled": "false", "urAccepted": "-1",
            "crashReportingEnabled": "false", "autoUpgradeIntervalH": "0", "startBrowser": "false"}.items():
        configuration.find(f"options/{name}").text = value


@contextlib.contextmanager
def run_syncthing(home):
    with open(home / "log", "w") as log, subprocess.Popen(
            ["syncthing", "serve", f"--home={home}", "--no-upgrade"], stdout=log, stderr=log,
            env=os.environ | {"HOME": str(home)}) as process:
        try:
            yield process.pid
        finally:
            process.terminate()


def with_children(process):
    yield process
    for task in Path(f"/proc/{process}/task").iterdir():
        for child in (task / "children").read_text().split():
            yield from with_children(int(child))


def cpu_seconds(process):
    """Returns what a process has used, with its children that have ended."""
    ended = Path(f"/proc/{process}/stat").read_text().rpartition(")")[2].split()[13:15]
    own_clock = ~process << 3 | 2  # as clock_getcpuclockid() makes it
    return time.clock_gettime(own_clock) + sum(map(int, ended)) / os.sysconf("SC_CLK_TCK")


def peak_memory(process):
    """Returns MiB."""
    return int(Path(f"/proc/{process}/status").read_text().partition("VmHWM:")[2].split()[0]) / 1024


def wait_for(is_reached):
    while not is_reached():
        time.sleep(0.02)


def content(file):
    """Returns None while there is no file."""
    with contextlib.suppress(FileNotFoundError):
        return file.read_bytes()


def edit(one, other):
    (one / FIRST).write_bytes(os.urandom(SIZE))
    wait_for(lambda: content(other / FIRST) == content(one / FIRST))


def small(one, other):
    make_files(one / "small", FILES, 100, SIZE)
    for file in (one / "small").glob("*/*"):
        wait_for((other / file.relative_to(one)).exists)


def large(one, other):
    (one.parent / "large").rename(one / "large")
    wait_for((other / "large").exists)


def idle(*_):
    time.sleep(IDLE_SECONDS)


def measure(make_clients, programs, case):
    """Returns seconds, CPU seconds and MiB."""
    with contextlib.closing(make_clients(programs)) as clients:
        one, other = clients.folders
        wait_for((other / FIRST).exists)
        if case is large:
            subprocess.run(["dd", "if=/dev/urandom", f"of={one.parent / 'large'}", "bs=4M", f"count={LARGE >> 22}",
                            "conv=fsync", "status=none"], check=True)
        time.sleep(SECONDS_TO_REST)

        def all_cpu_seconds():
            return sum(cpu_seconds(each) for process in clients.processes for each in with_children(process))

        started, cpu_before = time.perf_counter(), all_cpu_seconds()
        case(one, other)
        elapsed, cpu = time.perf_counter() - started, all_cpu_seconds() - cpu_before
        memory = sum(peak_memory(each) for process in clients.processes for each in with_children(process))
        subprocess.run(["diff", "-rq", f"--exclude={CACHE_FOLDER}", "--exclude=.stfolder", one, other], check=True)
        return elapsed, cpu, memory


def main():
    cases, programs = {case.__name__: case for case in (edit, small, large, idle)}, {
        "norvek": Norvek, "syncthing": Syncthing}
    parser = argparse.ArgumentParser()
    parser.add_argument("built")
    parser.add_argument("--only", choices=programs)
    parser.add_argument("cases", nargs="*", default=[*cases])
    options = parser.parse_intermixed_args()
    print("| case | program | time | CPU | peak memory |\n| --- | --- | --- | --- | --- |", flush=True)
    for case in options.cases:
        for name in [options.only] if options.only else programs:
            elapsed, cpu, memory = measure(programs[name], options.built, cases[case])
            print(f"| {case} | {name} | {elapsed:.1f} s | {cpu:.2f} s | {memory:.0f} MiB |", flush=True)


if __name__ == "__main__":
    main()

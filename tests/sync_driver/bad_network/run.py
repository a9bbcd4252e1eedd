"""Two computers keep a real tree in sync over a bad network, while people work on both. Run by hand, as root:

    NORVEK_BIN=build/release/bin TMPDIR=/dev/shm /usr/bin/python3 tests/sync_driver/bad_network/run.py

Needs the packages iproute2 and nftables. Some packets are lost for a while, then all of them. In the end the folders
must equal the account, but for what README.md says is not synced; that is listed with its reason. Whoever alone has
worked on a part of the tree must find it as they left it.
"""

import argparse
import collections
import contextlib
import itertools
import os
import random
import signal
import subprocess
import sys
import time
from concurrent.futures import ThreadPoolExecutor, wait
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[1]))

from running_driver import Computer, RunningDriver  # finds the service's client
from left_out import CHANGE_OF_CASE, FolderReader, ascii_lower
from own_hosts import HERE, Hosts
from person import Person
from sync_test import SYNCED
from trees import FOLDER, Account

from client import RunningService

NAMES = "one", "other"
PING_PERIOD = 180_000  # the engine's default


class Host:
    def __init__(self, hosts, name, service, register):
        self.name = name
        self.computer = Computer(service, ping_period=PING_PERIOD)
        self.folder = self.computer.folder
        self.reader = FolderReader(self.folder, self.computer.home)
        self._through = hosts.at(name)
        self._register = register
        self.driver = None

    def start(self):
        self.driver = RunningDriver(self.computer, *["--register"] * self._register, "anna", "secret", self.folder,
                                    through=self._through)
        self.driver.expect("result", 0)

    def stop(self):
        self.driver.say("quit")
        end = self.driver.end()
        self.driver.close()
        self.driver = None
        if end != (0, ""):
            sys.exit(f"The driver of {self.name} has ended with {end}.")

    def status(self):
        return next(self.driver.statuses())

    def close(self):
        if self.driver:
            self.driver.close()
        self.computer.close()

    def figures(self):
        """Returns memory, threads and open files of the driver."""
        process = Path(f"/proc/{self.driver.process.pid}")
        status = dict(line.split(":", 1) for line in (process / "status").read_text().splitlines())
        memory = int(status["RssAnon"].split()[0]) / 1024
        return f"{memory:.1f} MiB, {status['Threads'].strip()} threads, {len(os.listdir(process / 'fd'))} descriptors"


class Run:
    def __init__(self, options, opened):
        self._options = options
        self._started = time.monotonic()
        self._people = []
        self._hosts = Hosts(NAMES)
        self.service = opened.enter_context(contextlib.closing(RunningService(HERE)))
        self.hosts = [opened.enter_context(contextlib.closing(Host(self._hosts, name, self.service, not number)))
                      for number, name in enumerate(NAMES)]
        self._say(f"The folders are {' and '.join(str(host.folder) for host in self.hosts)}.")

    def _say(self, text):
        print(f"{time.monotonic() - self._started:7.1f} s  {text}", flush=True)

    def play(self, opened):
        one, other = self.hosts
        for tree in self._options.trees:
            subprocess.run(["cp", "-a", tree, one.folder / tree.name], check=True)
        one.start()
        other.start()
        self.account = opened.enter_context(contextlib.closing(Account(self.service, "anna", "secret")))
        self._wait_until_synced("The first sync")
        self._share_out()

        for percent, minutes in (5, self._options.lossy), (100, self._options.cut), (0, self._options.sound):
            lost = self._hosts.lose(percent)
            self._say(f"{lost} packets were lost. Now {percent} % are, for {minutes:g} minutes.")
            self._work(minutes * 60)
        self._wait_until_synced("After the last change, the rest")
        self._judge()

        for host in self.hosts:
            host.stop()
        version = self.account.root_version
        for host in self.hosts:
            host.start()
        time.sleep(60)
        self._wait_until_synced("A new start")
        self._judge()
        if self.account.root_version != version:
            sys.exit("A new start has changed the account.")
        for host in self.hosts:
            host.stop()

    def _share_out(self):
        """Gives each person a half of the tree, which nobody else works on."""
        chance = random.Random(self._options.seed)
        parts = [f"/{tree.name}/{name}" for tree in self._options.trees
                 for name in sorted(os.listdir(self.hosts[0].folder / tree.name))]
        for number, host in enumerate(self.hosts):
            own = {part for part in parts[number::2] if part in self.account.paths()}
            self._people.append(Person(host.folder, own, random.Random(chance.random()), f"by {host.name}"))

    def _work(self, seconds):
        """Lets both work at their steady pace."""
        end = time.monotonic() + seconds
        with ThreadPoolExecutor() as threads:
            work = [threads.submit(person.work, end, 60 / self._options.changes) for person in self._people]
            while wait(work, 60).not_done:
                self._report()
            for each in work:
                each.result()

    def _report(self):
        done = sum(person.changes for person in self._people)
        for host in self.hosts:
            icon, text = host.status()
            self._say(f"{host.name}: {text!r} ({icon}), {host.figures()}; {done} changes so far")

    def _wait_until_synced(self, what):
        started = moved = reported = time.monotonic()
        before = None
        while True:
            statuses = [host.status() for host in self.hosts]
            self.account.update()
            now = time.monotonic()
            state = self.account.root_version, *statuses
            if state != before:
                before, moved = state, now
            if all(icon == SYNCED for icon, _ in statuses):
                differences = self._compare()[0]
                if not differences:
                    self._say(f"{what} took {now - started:.0f} s; the account has {len(self.account.paths())} paths.")
                    self._report()
                    return
            if now - reported > 60:
                reported = now
                self._report()
            if now - moved > self._options.patience:
                print(*differences[:100], sep="\n")
                sys.exit(f"{what} has not ended: {len(differences)} paths differ, and nothing moves.")

    def _compare(self):
        """Returns all differences from the account, and why which paths are left out on each host."""
        account = self.account.identities()
        differences, reasons = [], []
        for host in self.hosts:
            found, left_out = host.reader.read(account)
            differences += [f"{host.name} {path}: {describe(found, path)}, in the account {describe(account, path)}"
                            for path in sorted(found.keys() | account.keys())
                            if found.get(path, "") != account.get(path, "")]
            reasons.append(left_out)
        return differences, reasons

    def _judge(self):
        """Prints what differs between the two folders, and checks each person's work."""
        _, reasons = self._compare()
        for host, left_out in zip(self.hosts, reasons):
            self._say(f"{len(left_out)} paths are only on {host.name}:")
            by_reason = collections.defaultdict(list)
            for path, reason in sorted(left_out.items()):
                by_reason[reason].append(path)
            for reason, paths in by_reason.items():
                print(f"    {reason}: {len(paths)}")
                for path in paths:
                    print(f"        {ascii(path)}")
        returning = set(returning_paths(reasons))
        surprises = [f"{path}: {now} instead of {before}" for person in self._people
                     for path, now, before in person.surprises()
                     if before != "nothing" or ascii_lower(path) not in returning]
        if surprises:
            print(*surprises[:100], sep="\n")
            sys.exit(f"{len(surprises)} paths are not as those who alone work on them have left them.")


def returning_paths(reasons):
    """Yields what may come back, in lower case, after somebody has removed it who did not see all of it: a folder that
    still holds things which are not synced, and a name that another one had hidden.
    """
    for path, reason in itertools.chain.from_iterable(left_out.items() for left_out in reasons):
        path = ascii_lower(path)
        if reason == CHANGE_OF_CASE:
            yield path
        while path := path.rpartition("/")[0]:
            yield path


def describe(tree, path):
    if path not in tree:
        return "nothing"
    return "a folder" if tree[path] is FOLDER else f"the content {tree[path].hex()[:8]}"


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--lossy", type=float, default=10, help="minutes with 5 %% packet loss (%(default)s)")
    parser.add_argument("--cut", type=float, default=3, help="minutes without a connection (%(default)s)")
    parser.add_argument("--sound", type=float, default=1, help="minutes of work afterwards (%(default)s)")
    parser.add_argument("--changes", type=float, default=150, help="changes a minute on each computer (%(default)s)")
    parser.add_argument("--patience", type=float, default=600, help="seconds to wait while nothing moves (%(default)s)")
    parser.add_argument("--seed", type=int, default=int.from_bytes(os.urandom(3), "big"))
    parser.add_argument("trees", type=Path, nargs="*", default=[Path("/usr/include"), Path("/usr/share/doc")])
    options = parser.parse_args()
    signal.signal(signal.SIGTERM, lambda *_: sys.exit("ended"))  # which leaves nothing behind
    print(f"seed {options.seed}")
    with contextlib.ExitStack() as opened:
        Run(options, opened).play(opened)


if __name__ == "__main__":
    main()

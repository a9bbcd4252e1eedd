"""Random stories: several people change one account's files at once, while drivers, service and network fail.

    /usr/bin/python3 tests/sync_driver/story.py [--steps N] [--members N] [--count N] [--jobs N]
                                                [--kind KIND] [--sticks | --small-disks] [SEED...]
    /usr/bin/python3 tests/sync_driver/story.py --replay FILE
    /usr/bin/python3 tests/sync_driver/story.py --shrink FILE

A story that fails leaves its lines in a file, which can be played again, or shortened while it still fails.

The seed chooses the kind of a story, but for "restored": there the service goes back to a backup, and members move to
another service and back. With --sticks each sync folder is on a volume of its own, exFAT, NTFS and ext4 in turn, which
is pulled out and put back. With --small-disks the computers run out of room, and get more at the end. The service has
room all the time: it leaves some of its disk to others, and could not take what they must send before they can rest.
"""

import argparse
import collections
import contextlib
import hashlib
import os
import random
import subprocess
import sys
import tempfile
import time
from concurrent.futures import ThreadPoolExecutor
from pathlib import Path
from typing import NamedTuple

from mounts import enter_own_mounts
from own_volumes import SmallDisk, SmallDiskEdits, Stick, StickEdits, expect_volumes
from random_edits import CHANGES, RandomEdits
from team import CLOCK_RATE, Team
from trees import CACHE_FOLDER, FOLDER

from client import RunningService

REMOVED_WHILE_OPEN = ".fuse_hidden"  # what some volumes call a file until its last reader closes it
LONGEST_WAIT = 60  # seconds of the engine's time
ERRORS = ("ping error 10301", "update error 10301", "commit error 10301", "check error 10906", "upload error 10100",
          "entry error 10905", "download error 10905", "download error 10301")
FAULTS = ERRORS + tuple(f"{point} {fault}" for point in ("ping", "update", "commit", "check", "upload", "download")
                        for fault in ("drop", "cut 20", "late 100", "late 1000"))
LOST_ANSWERS = "commit late 1000 x3", "commit cut 20 x3"  # to what the service has carried out
# What may happen in a story besides edits and pauses. What only one person changes, the engine may never change there:
# in ALONE the first member's folder, which is the only one that anybody changes, and in APART a folder in each.
ALONE, APART, FAULTY, DEADLY = KINDS = "alone", "apart", "faulty", "deadly"
RESTORED = "restored"  # what was deleted may come back, but no edit is lost


class Plot(NamedTuple):
    """What the first line of a told story says."""

    kind: str
    size: int  # the number of members
    has_sticks: bool
    has_small_disks: bool

    @classmethod
    def parse(cls, line):
        kind, size, *volumes = line.split()
        return cls(kind, int(size), "sticks" in volumes, "small-disks" in volumes)

    def __str__(self):
        return f"{self.kind} {self.size}" + " sticks" * self.has_sticks + " small-disks" * self.has_small_disks

    def place(self, number, folder):
        """Returns where this member works."""
        return folder / f"of {number}" if self.kind == APART else folder

    def has_own_place(self, number):
        return self.kind == APART or self.kind == ALONE and number == 0

    def edits(self, number, *arguments):
        if self.has_sticks:
            return StickEdits(number, *arguments)
        return (SmallDiskEdits if self.has_small_disks else RandomEdits)(*arguments)


class Story:
    """Plays lines, each a subject and what it does, and judges how they end."""

    def __init__(self, team, plot, sticks, small_disks, other_service):
        self._team = team
        self._kind = plot.kind
        self._names = {str(number): member for number, member in enumerate(team.members)}
        self._places = {member: plot.place(number, member.folder) for number, member in enumerate(team.members)}
        self._edits = {member: plot.edits(number, self._places[member], member.outside, None)
                       for number, member in enumerate(team.members)}
        self._sticks = dict(zip(team.members, sticks))
        self._small_disks = small_disks
        self._other_service = other_service
        self._files = Files(has_inodes=not sticks)
        self._written, self._destroyed = set(), set()
        self._paused = set()
        self._is_service_up = True
        self._own = {}  # what only one member changes, as the last edit left it
        for number, (member, place) in enumerate(self._places.items()):
            place.mkdir(exist_ok=True)
            if plot.has_own_place(number):
                self._own[member] = self._files.read(place)

    def play(self, line):
        """Returns False if the line does not fit the state that the story has reached."""
        subject, what = line.split(" ", 1)
        if subject == "wait":
            time.sleep(int(what) / CLOCK_RATE)
            return True
        if subject == "service":
            return self._play_service(what)
        member = self._names[subject]
        if what == "start":
            if not member.driver:
                member.start()
                return True
        elif what in ("kill", "quit"):
            if member.driver:
                getattr(member, what)()
                self._paused.discard(member)
                return True
        elif what in ("pause", "resume"):
            if member.driver and (what == "pause") == (member not in self._paused):
                member.driver.say(what)
                self._paused ^= {member}
                return True
        elif what == "move":
            if not member.driver:
                member.computer.use(self._team.service if self._has_moved(member) else self._other_service)
                return True
        elif what in ("plug", "unplug"):
            if self._has_folder(member) == (what == "unplug"):
                getattr(self._sticks[member], what)()
                return True
        elif self._has_folder(member):
            return self._edit(member, what)
        return False

    def _has_folder(self, member):
        return not self._sticks or self._sticks[member].is_plugged()

    def _has_moved(self, member):
        return member.computer.service == self._other_service

    def _play_service(self, what):
        if what in ("kill", "start"):
            if self._is_service_up != (what == "kill"):
                return False
            getattr(self._team.service, what)()
            self._is_service_up = what == "start"
        elif what in ("save", "restore"):
            if what == "restore" and not self._team.service.has_backup():
                return False
            if self._is_service_up:
                self._team.service.kill()
            getattr(self._team.service, what)()
            if self._is_service_up:
                self._team.service.start()
        elif self._is_service_up:
            self._team.service.switch(what)
        return True

    def _edit(self, member, change):
        with member.frozen():
            found = self._files.read(self._places[member])
            self._expect_unchanged(member, found)
            is_made = self._edits[member].make(change)
            left = self._files.read(self._places[member])
            if member in self._own:
                self._own[member] = left
            before, after = contents_of(found), contents_of(left)
            self._written.update(after.keys() - before.keys())
            self._destroyed.update(before - after)
            time.sleep(0.005)  # so that the next file gets another time: a scan goes by size and time
        return is_made or left != found  # a full disk may have ended it half-way

    def _expect_unchanged(self, member, now):
        own = self._own.get(member, now)
        expect(now == own, "The engine has changed what only one person changes", now.items() ^ own.items())

    def end(self):
        """Ends all faults, waits until there is rest, and compares all folders with each other and with the story."""
        members, folders = self._team.members, [member.folder for member in self._team.members]
        if not self._is_service_up:
            self._team.service.start()
        self._team.service.switch()
        self._team.open_account()
        for disk in self._small_disks:
            disk.grow()
        for stick in self._sticks.values():
            if not stick.is_plugged():
                stick.plug()
        for member in members:
            if self._has_moved(member):
                if member.driver:
                    member.quit()
                    self._paused.discard(member)
                member.computer.use(self._team.service)
            if not member.driver:
                member.start()
            elif member in self._paused:
                member.resume()
        self._team.rest()
        self._team.expect_equal()
        for member, place in self._places.items():
            self._expect_unchanged(member, self._files.read(place))
        self._expect_contents(folders)

        before, version = [self._files.read(folder) for folder in folders], self._team.account.root_version
        self._team.restart()
        self._team.rest()
        for folder, files in zip(folders, before):
            now = self._files.read(folder)
            expect(now == files, "A new start has changed a folder", now.items() ^ files.items())
        expect(self._team.account.root_version == version, "A new start has changed the account")
        for member in members:
            member.quit()

    def _expect_contents(self, folders):
        present, kept = set(), set()
        for folder in folders:
            present.update(contents_of(self._files.read(folder)))
            kept.update(contents_of(self._files.read(folder / CACHE_FOLDER / ".delete")))
        foreign = present - self._written
        expect(not foreign, "There are contents that nobody wrote", foreign)
        lost = self._written - self._destroyed - present
        if self._kind == DEADLY:
            lost -= kept
        expect(not lost, "There are contents lost that nobody destroyed", lost)


class Files:
    """Reads folders, and each file's content only once."""

    def __init__(self, has_inodes):
        """Some volumes give their files other inode numbers at times."""
        self._known = {}
        self._has_inodes = has_inodes

    def read(self, folder):
        """Returns what identifies each file by its path, with a hash of its content at the end, or FOLDER."""
        found = {}
        for at, folders, files in os.walk(folder):
            if at == str(folder) and CACHE_FOLDER in folders:
                folders.remove(CACHE_FOLDER)
            for name in folders:
                found[os.path.relpath(os.path.join(at, name), folder)] = FOLDER
            for name in files:
                if name.startswith(REMOVED_WHILE_OPEN):
                    continue
                found[os.path.relpath(os.path.join(at, name), folder)] = self._identify(os.path.join(at, name))
        return found

    def _identify(self, path):
        now = os.stat(path)
        identity = now.st_ino * self._has_inodes, now.st_size, now.st_mtime_ns
        version = *identity, now.st_ctime_ns  # a corrected file may get the number of an older one
        if version not in self._known:
            content = hashlib.sha1(Path(path).read_bytes()).hexdigest() if now.st_size else None
            if time.time_ns() - now.st_mtime_ns < 50e6:  # it may change again without a trace
                return *identity, content
            self._known[version] = content
        return *identity, self._known[version]


def contents_of(files):
    """Counts how often each content occurs."""
    return collections.Counter(file[-1] for file in files.values() if file is not FOLDER and file[-1])


def expect(is_true, message, details=()):
    if not is_true:
        raise AssertionError("\n".join([f"{message}:", *map(str, list(details)[:20])]))


class Teller:
    """Makes up the lines of a story."""

    def __init__(self, seed, size, kind, has_sticks, has_small_disks):
        self._chance = random.Random(seed)
        drawn = self._chance.choice(KINDS)
        self.plot = Plot(kind or drawn, size, has_sticks, has_small_disks)
        # Others keep a file that was emptied, under a conflict name.
        changes = [change for change in CHANGES if self.plot.kind not in (ALONE, APART) or change != "empty"]
        # A service that was restored brings back the name in the other case, and not every stick holds both.
        if has_sticks and kind != RESTORED:
            changes += ["change_case"] * 2
        self._edits = [self.plot.edits(number, None, None, self._chance, changes) for number in range(size)]

    def next_line(self):
        kinds = [self._edit] * 6 + [self._wait] * 2 + [self._happen] * (3 if self.plot.kind == APART else 1)
        return self._chance.choice(kinds + [self._plug] * 2 if self.plot.has_sticks else kinds)()

    def _any_member(self, first=0):
        return self._chance.randrange(first, self.plot.size)

    def _edit(self):
        member = 0 if self.plot.kind == ALONE else self._any_member()
        return f"{member} {self._edits[member].draw()}"

    def _wait(self):
        return f"wait {self._chance.choice((1, 3, 5, 10, 20, LONGEST_WAIT))}"

    def _plug(self):
        return f"{self._any_member()} plug"

    def _happen(self):
        kind, has_sticks = self.plot.kind, self.plot.has_sticks
        happenings = [f"{self._any_member()} {what}" for what in ("pause", "resume", "resume")]
        if kind != ALONE:
            happenings += [f"service {self._chance.choice(FAULTS)} x{self._chance.randint(1, 3)}" for _ in range(3)]
            happenings += ["service kill", "service start", "service start"]
        if kind == DEADLY:
            happenings += [f"{self._any_member()} {what}" for what in ("kill", "kill", "start", "start", "start")]
        elif kind == APART:
            happenings += [f"service {fault}" for fault in LOST_ANSWERS * 3]
            happenings += [f"{self._any_member()} {what}" for what in ("kill", "quit", "start", "start", "start") * 3]
        elif kind == RESTORED or has_sticks:
            happenings += [f"{self._any_member(kind == ALONE)} {what}"
                           for what in ("quit", "quit", "start", "start", "start")]
        if kind == RESTORED:
            happenings += ["service save", "service restore"] * 3 + [f"{self._any_member()} move"] * 3
        if has_sticks:
            happenings += [f"{self._any_member()} unplug" for _ in range(8)]
        return self._chance.choice(happenings)


def tell(seed, steps, size, kind=None, has_sticks=False, has_small_disks=False):
    """Plays a story from a seed; returns its text, and what is wrong with its end or None."""
    teller, lines = Teller(seed, size, kind, has_sticks, has_small_disks), []

    def make_up(story):
        while len(lines) < steps:
            line = teller.next_line()
            if story.play(line):
                lines.append(line)

    failure = play(teller.plot, make_up)
    return "\n".join([str(teller.plot), *lines]), failure


def replay(plot, lines):
    return play(plot, lambda story: [story.play(line) for line in lines])


def play(plot, tell_story):
    address = f"127.{os.getpid() >> 16 & 127}.{os.getpid() >> 8 & 255}.{os.getpid() & 255 or 1}"
    if plot.has_sticks:
        expect_volumes()
    elif plot.has_small_disks and not enter_own_mounts():
        sys.exit("Small disks need root, to be mounted.")
    with contextlib.ExitStack() as opened:
        team = opened.enter_context(contextlib.closing(Team(plot.size, address)))
        sticks = [opened.enter_context(contextlib.closing(Stick(member, number)))
                  for number, member in enumerate(team.members) if plot.has_sticks]
        small_disks = [opened.enter_context(contextlib.closing(SmallDisk(member)))
                       for member in team.members if plot.has_small_disks]
        other_service = plot.kind == RESTORED and opened.enter_context(
            contextlib.closing(RunningService(address.replace("127.", "127.1", 1))))
        try:
            team.start()
            story = Story(team, plot, sticks, small_disks, other_service)
            tell_story(story)
            story.end()
            return None
        except (AssertionError, OSError, EOFError, LookupError) as failure:
            return f"{type(failure).__name__}: {failure}"


def shrink(plot, lines):
    """Leaves out lines as long as the story still fails in the same way, first many at once."""
    first, count = None, max(len(lines) // 2, 1)
    while count:
        at = 0
        while at < len(lines):
            fewer = lines[:at] + lines[at + count:]
            failure = replay(plot, fewer)
            way = failure and failure.split(":")[:2]
            if failure and way == (first or way):
                first, lines = way, fewer
                print(f"{len(lines)} lines: {failure.splitlines()[0]}", flush=True)
            else:
                at += count
        count //= 2
    return lines


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--steps", type=int, default=100)
    parser.add_argument("--members", type=int, default=2)
    parser.add_argument("--count", type=int, default=1)
    parser.add_argument("--jobs", type=int, default=1)
    parser.add_argument("--kind", choices=(*KINDS, RESTORED))
    volumes = parser.add_mutually_exclusive_group()
    volumes.add_argument("--sticks", action="store_true")
    volumes.add_argument("--small-disks", action="store_true")
    parser.add_argument("--replay", type=Path)
    parser.add_argument("--shrink", type=Path)
    parser.add_argument("seeds", type=int, nargs="*")
    options = parser.parse_args()

    file = options.replay or options.shrink
    if file:
        head, *lines = file.read_text().splitlines()
        plot = Plot.parse(head)
        if options.shrink:
            print(*shrink(plot, lines), sep="\n")
        else:
            sys.exit(replay(plot, lines))
        return

    seeds = options.seeds or [int.from_bytes(os.urandom(4), "big") for _ in range(options.count)]
    if len(seeds) == 1:
        told, failure = tell(seeds[0], options.steps, options.members, options.kind, options.sticks,
                             options.small_disks)
        if failure:
            with tempfile.NamedTemporaryFile("w", prefix=f"story-{seeds[0]}-", suffix=".txt", delete=False) as file:
                print(told, file=file)
            sys.exit(f"{failure}\nThe story is in {file.name}.")
        return

    def run(seed):
        command = [sys.executable, "-B", __file__, "--steps", str(options.steps), "--members", str(options.members),
                   *(["--kind", options.kind] if options.kind else []), *(["--sticks"] if options.sticks else []),
                   *(["--small-disks"] if options.small_disks else [])]
        ended = subprocess.run([*command, str(seed)], capture_output=True, text=True)
        print(f"seed {seed}: {'passed' if not ended.returncode else 'failed'}\n{ended.stderr}", end="", flush=True)
        return ended.returncode

    with ThreadPoolExecutor(options.jobs) as jobs:
        failed = sum(map(bool, jobs.map(run, seeds)))
    sys.exit(f"{failed} of {len(seeds)} stories have failed." if failed else 0)


if __name__ == "__main__":
    main()

"""Random stories: several people change one account's files at once, while drivers, service and network fail.

    /usr/bin/python3 tests/sync_driver/story.py [--steps N] [--members N] [--count N] [--jobs N] [SEED...]
    /usr/bin/python3 tests/sync_driver/story.py --replay FILE
    /usr/bin/python3 tests/sync_driver/story.py --shrink FILE

A story that fails leaves its lines in a file, which can be played again, or shortened while it still fails.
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

from random_edits import CHANGES, RandomEdits
from team import CLOCK_RATE, Team
from trees import CACHE_FOLDER, FOLDER

LONGEST_WAIT = 60  # seconds of the engine's time
ERRORS = ("ping error 10301", "update error 10301", "commit error 10301", "check error 10906", "upload error 10100",
          "entry error 10905", "download error 10905", "download error 10301")
FAULTS = ERRORS + tuple(f"{point} {fault}" for point in ("ping", "update", "commit", "check", "upload", "download")
                        for fault in ("drop", "cut 20", "late 100", "late 1000"))
# What may happen in a story besides edits and pauses. ALONE changes only one folder, and nothing may ever change that.
ALONE, FAULTY, DEADLY = KINDS = "alone", "faulty", "deadly"


class Story:
    """Plays lines, each a subject and what it does, and judges how they end."""

    def __init__(self, team, kind):
        self._team = team
        self._kind = kind
        self._names = {str(number): member for number, member in enumerate(team.members)}
        self._edits = {member: RandomEdits(member.folder, member.outside, None) for member in team.members}
        self._files = Files()
        self._written, self._destroyed = set(), set()
        self._paused = set()
        self._is_service_up = True
        self._own = self._files.read(team.members[0].folder)  # as the last edit left the folder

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
        elif what == "kill":
            if member.driver:
                member.kill()
                self._paused.discard(member)
                return True
        elif what in ("pause", "resume"):
            if member.driver and (what == "pause") == (member not in self._paused):
                member.driver.say(what)
                self._paused ^= {member}
                return True
        else:
            return self._edit(member, what)
        return False

    def _play_service(self, what):
        if what in ("kill", "start"):
            if self._is_service_up != (what == "kill"):
                return False
            getattr(self._team.service, what)()
            self._is_service_up = what == "start"
        elif self._is_service_up:
            self._team.service.switch(what)
        return True

    def _edit(self, member, change):
        with member.frozen():
            found = self._files.read(member.folder)
            if self._kind == ALONE:
                self._expect_unchanged(found)
            is_made = self._edits[member].make(change)
            self._own = self._files.read(member.folder)
            before, after = contents_of(found), contents_of(self._own)
            self._written.update(after.keys() - before.keys())
            self._destroyed.update(before - after)
            time.sleep(0.005)  # so that the next file gets another time: a scan goes by size and time
        return is_made

    def _expect_unchanged(self, now):
        expect(now == self._own, "The engine has changed the only folder that people change",
               now.items() ^ self._own.items())

    def end(self):
        """Ends all faults, waits until there is rest, and compares all folders with each other and with the story."""
        members, folders = self._team.members, [member.folder for member in self._team.members]
        if not self._is_service_up:
            self._team.service.start()
        self._team.service.switch()
        for member in members:
            if not member.driver:
                member.start()
            elif member in self._paused:
                member.resume()
        self._team.rest()
        self._team.expect_equal()
        if self._kind == ALONE:
            self._expect_unchanged(self._files.read(folders[0]))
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

    def __init__(self):
        self._known = {}

    def read(self, folder):
        """Returns what identifies each file by its path, with a hash of its content at the end, or FOLDER."""
        found = {}
        for at, folders, files in os.walk(folder):
            if at == str(folder) and CACHE_FOLDER in folders:
                folders.remove(CACHE_FOLDER)
            for name in folders:
                found[os.path.relpath(os.path.join(at, name), folder)] = FOLDER
            for name in files:
                found[os.path.relpath(os.path.join(at, name), folder)] = self._identify(os.path.join(at, name))
        return found

    def _identify(self, path):
        now = os.stat(path)
        identity = now.st_ino, now.st_size, now.st_mtime_ns
        if identity not in self._known:
            content = hashlib.sha1(Path(path).read_bytes()).hexdigest() if now.st_size else None
            if time.time_ns() - now.st_mtime_ns < 50e6:  # it may change again without a trace
                return *identity, content
            self._known[identity] = content
        return *identity, self._known[identity]


def contents_of(files):
    """Counts how often each content occurs."""
    return collections.Counter(file[-1] for file in files.values() if file is not FOLDER and file[-1])


def expect(is_true, message, details=()):
    if not is_true:
        raise AssertionError("\n".join([f"{message}:", *map(str, list(details)[:20])]))


class Teller:
    """Makes up the lines of a story."""

    def __init__(self, seed, size):
        self._chance = random.Random(seed)
        self._size = size
        self.kind = self._chance.choice(KINDS)
        changes = [change for change in CHANGES if self.kind != ALONE or change != "empty"]
        self._edits = RandomEdits(None, None, self._chance, changes)

    def next_line(self):
        return self._chance.choice([self._edit] * 6 + [self._wait] * 2 + [self._happen])()

    def _member(self):
        return 0 if self.kind == ALONE else self._chance.randrange(self._size)

    def _edit(self):
        return f"{self._member()} {self._edits.draw()}"

    def _wait(self):
        return f"wait {self._chance.choice((1, 3, 5, 10, 20, LONGEST_WAIT))}"

    def _happen(self):
        happenings = [f"{self._chance.randrange(self._size)} {what}" for what in ("pause", "resume", "resume")]
        if self.kind != ALONE:
            happenings += [f"service {self._chance.choice(FAULTS)} x{self._chance.randint(1, 3)}" for _ in range(3)]
            happenings += ["service kill", "service start", "service start"]
        if self.kind == DEADLY:
            happenings += [f"{self._member()} {what}" for what in ("kill", "kill", "start", "start", "start")]
        return self._chance.choice(happenings)


def tell(seed, steps, size):
    """Plays a story from a seed; returns its kind and lines, and what is wrong with its end or None."""
    teller, lines = Teller(seed, size), []

    def make_up(story):
        while len(lines) < steps:
            line = teller.next_line()
            if story.play(line):
                lines.append(line)

    return teller.kind, lines, play(teller.kind, size, make_up)


def replay(kind, size, lines):
    return play(kind, size, lambda story: [story.play(line) for line in lines])


def play(kind, size, tell_story):
    address = f"127.{os.getpid() >> 16 & 255}.{os.getpid() >> 8 & 255}.{os.getpid() & 255 or 1}"
    with contextlib.closing(Team(size, address)) as team:
        try:
            team.start()
            story = Story(team, kind)
            tell_story(story)
            story.end()
            return None
        except (AssertionError, OSError, EOFError, LookupError) as failure:
            return f"{type(failure).__name__}: {failure}"


def shrink(kind, size, lines):
    """Leaves out lines as long as the story still fails, first many at once."""
    count = max(len(lines) // 2, 1)
    while count:
        at = 0
        while at < len(lines):
            fewer = lines[:at] + lines[at + count:]
            failure = replay(kind, size, fewer)
            if failure:
                lines = fewer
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
    parser.add_argument("--replay", type=Path)
    parser.add_argument("--shrink", type=Path)
    parser.add_argument("seeds", type=int, nargs="*")
    options = parser.parse_args()

    file = options.replay or options.shrink
    if file:
        (kind, size), *lines = [line.split() if not number else line
                                for number, line in enumerate(file.read_text().splitlines())]
        if options.shrink:
            print(*shrink(kind, int(size), lines), sep="\n")
        else:
            sys.exit(replay(kind, int(size), lines))
        return

    seeds = options.seeds or [int.from_bytes(os.urandom(4), "big") for _ in range(options.count)]
    if len(seeds) == 1:
        kind, lines, failure = tell(seeds[0], options.steps, options.members)
        if failure:
            with tempfile.NamedTemporaryFile("w", prefix=f"story-{seeds[0]}-", suffix=".txt", delete=False) as told:
                print(f"{kind} {options.members}", *lines, sep="\n", file=told)
            sys.exit(f"{failure}\nThe story is in {told.name}.")
        return

    def run(seed):
        command = [sys.executable, "-B", __file__, "--steps", str(options.steps), "--members", str(options.members)]
        ended = subprocess.run([*command, str(seed)], capture_output=True, text=True)
        print(f"seed {seed}: {'passed' if not ended.returncode else 'failed'}\n{ended.stderr}", end="", flush=True)
        return ended.returncode

    with ThreadPoolExecutor(options.jobs) as jobs:
        failed = sum(map(bool, jobs.map(run, seeds)))
    sys.exit(f"{failed} of {len(seeds)} stories have failed." if failed else 0)


if __name__ == "__main__":
    main()

"""The power of a computer fails at random moments while two people work. Played by hand, as root.

What its user has just saved is still in memory then. But its databases are on another disk, and know of all that was
synced. The account must keep every file in that version or a newer one.

    NORVEK_BIN=build/dev/bin TMPDIR=/dev/shm /usr/bin/python3 tests/sync_driver/power_cuts.py [SEED...]
"""

import contextlib
import os
import random
import sys
import time

from mounts import Disk, enter_own_mounts
from team import Team

STORIES, CUTS = 10, 10
MOST_STEPS = 20
LONGEST_BREAK = 1  # in seconds: 20 of the engine's time, in which it syncs what was saved before


def content_of(version, lines):
    return f"{version:06} {lines}\n".encode() * lines


def version_of(content):
    """Returns 0 for a folder and an empty file, and -1 for a damaged file."""
    if not content:
        return 0
    with contextlib.suppress(ValueError):
        version, lines = map(int, content.partition(b"\n")[0].split(b" "))
        if content == content_of(version, lines):
            return version
    return -1


def name_of(path):
    """Returns the part of a file's name that it keeps when it is renamed."""
    return path.rpartition("/")[2].partition("-")[0]


def find_losses(before, after):
    """Returns a line for each file that is gone, damaged or older."""
    newest = {}
    for path, content in after.items():
        newest[name_of(path)] = max(version_of(content), newest.get(name_of(path), -1))
    for path, content in before.items():
        version = version_of(content)
        left = version_of(after[path]) if path in after else newest.get(name_of(path), -1)
        if left < version:
            yield f"{path} was synced in version {version}, and {left if left >= 0 else 'no whole one'} is left"


class Person:
    """Works on some of the files in a folder, each of which belongs to one person at a time."""

    def __init__(self, story, folder, paths):
        self._story = story
        self._chance = story.chance
        self._folder = folder
        self._paths = [folder / path[1:] for path in paths]

    def work(self):
        step = self._chance.choice((self.add, self.add, self.save, self.save, self.save_aside, self.save_aside,
                                    self.write_over, self.rename, self.remove))
        with contextlib.suppress(OSError, IndexError):  # there is no such file
            self._story.told.append(f"{step.__name__} {step()}")

    def _any_file(self):
        return self._chance.choice([path for path in self._paths if path.is_file()])

    def _new_path(self, name):
        folders = [self._folder, *(path for path in self._paths if path.is_dir())]
        return self._chance.choice(folders) / f"{name}-{self._story.next_version()}"

    def _new_content(self):
        return content_of(self._story.next_version(), self._chance.choice((1, 100, 5000)))

    def add(self):
        path = self._new_path(self._story.next_version())
        kind = self._chance.choice(("folder", "empty", "file", "file", "file", "file"))
        if kind == "folder":
            path.mkdir()
        else:
            path.write_bytes(self._new_content() if kind == "file" else b"")
        self._paths.append(path)
        return path

    def save(self):
        path = self._any_file()
        path.write_bytes(self._new_content())
        return path

    def save_aside(self):
        path = self._any_file()
        new = path.with_name("~$new")  # which is never synced
        new.write_bytes(self._new_content())
        return new.rename(path)

    def write_over(self):
        """Keeps the file's size."""
        path = self._any_file()
        with open(path, "r+b") as file:
            lines = file.read().count(b"\n")
            file.seek(0)
            file.write(content_of(self._story.next_version(), lines))
        return path

    def rename(self):
        path = self._chance.choice(self._paths)
        to = path.rename(self._new_path(name_of(str(path))))
        self._paths.remove(path)
        self._paths.append(to)
        return f"{path} to {to}"

    def remove(self):
        path = self._any_file()
        path.unlink()
        self._story.removed.add(name_of(str(path)))
        return path


class Story:
    def __init__(self, team, disk, chance):
        self._team = team
        self._disk = disk
        self._version = 0
        self.chance = chance
        self.told = []
        self.removed = set()  # the names of files that may be gone

    def next_version(self):
        self._version += 1
        return self._version

    def play(self):
        """Lets the power fail once. Returns what is wrong afterwards."""
        one, other = self._team.members
        self.told.clear()
        paths = {one: [], other: []}
        for path in self._team.account.tree():
            paths[self.chance.choice((one, other))].append(path)
        people = [Person(self, member.folder, paths[member]) for member in paths]
        for _ in range(self.chance.randint(1, MOST_STEPS)):
            self.chance.choice(people).work()
            if self.chance.randrange(3) == 0:
                time.sleep(self.chance.uniform(0, LONGEST_BREAK))

        one.kill()
        if self.chance.randrange(2):
            self.told.append("-- the names are flushed")
            self._disk.flush_names()
        self._disk.fail()
        self._team.account.update()
        synced = {path: content for path, content in self._team.account.tree().items()
                  if name_of(path) not in self.removed}
        one.start()
        self._team.rest()
        try:
            return list(find_losses(synced, self._team.expect_equal()))
        except AssertionError as difference:
            return [str(difference)]


def tell(seed):
    """Returns the steps before the first power cut that has done harm, and the harm."""
    with contextlib.closing(Team()) as team, contextlib.closing(Disk(team.members[0].folder)) as disk:
        team.start()
        story = Story(team, disk, random.Random(seed))
        for _ in range(CUTS):
            if harm := story.play():
                return story.told + harm
    return []


def main():
    if not enter_own_mounts():
        sys.exit("This mounts a volume, which needs root.")
    failed = 0
    for seed in map(int, sys.argv[1:] or [int.from_bytes(os.urandom(3), "big") for _ in range(STORIES)]):
        told = tell(seed)
        failed += bool(told)
        print(f"seed {seed}:", *told or [f"nothing is lost in {CUTS} cuts"], sep="\n" if told else " ", flush=True)
    sys.exit(failed > 0)


if __name__ == "__main__":
    main()

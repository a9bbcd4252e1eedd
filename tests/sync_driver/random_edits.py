"""Random changes to a folder. A dozen names on three levels serve for files and folders alike."""

import os
import shutil

from edits import CHUNK, replace, tells_creation

NAMES = "a", "b", "C", "é"
LEVELS = 3
CHANGES = ("write", "write", "write", "empty", "copy", "save", "save_aside", "correct", "remove", "make_folder",
           "rename", "rename", "rename", "swap", "move_out", "move_in")
WITH_SECOND_PATH = "copy", "rename", "swap"


class RandomEdits:
    def __init__(self, folder, outside, chance, changes=CHANGES):
        self._folder = folder
        self._outside = outside
        self._chance = chance
        self._changes = changes
        self._moved_out = 0

    def step(self):
        """Makes one change; returns a line that describes it."""
        while True:
            line = self.draw()
            if self.make(line):
                return line

    def draw(self):
        """Returns a line that describes a change, which may not fit."""
        change = self._chance.choice(self._changes)
        words = [change, self._any_path()]
        if change in WITH_SECOND_PATH:
            words.append(self._any_path())
        elif change == "write":
            words.append(str(self._chance.choice((1, 100, 100, 100, 5000, CHUNK + 1))))
        return " ".join(words)

    def _any_path(self):
        return "/".join(self._chance.choice(NAMES) for _ in range(self._chance.randint(1, LEVELS)))

    def make(self, line):
        """Makes the change that a line describes. Returns False if it does not fit what stands there."""
        change, path, *more = line.split(" ")
        if change in WITH_SECOND_PATH:
            more = [self._folder / more[0]]
        try:
            getattr(self, "_" + change)(self._folder / path, *more)
            return True
        except (OSError, shutil.Error):
            return False

    def _new_content(self, size):
        return os.urandom(size)

    def _write(self, path, size):
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_bytes(self._new_content(int(size)))

    def _empty(self, path):
        path.write_bytes(b"")

    def _copy(self, path, to):
        if path in to.parents:
            raise shutil.Error("a folder into itself")
        shutil.copytree(path, to) if path.is_dir() else shutil.copy(path, to)

    def _save(self, path):
        """As most editors do."""
        beside = path.with_name("new")
        beside.write_bytes(self._new_content(200))
        os.replace(beside, path)

    def _save_aside(self, path):
        """As the others do."""
        backup = path.with_name("backup~")
        path.rename(backup)
        path.write_bytes(self._new_content(300))
        shutil.rmtree(backup) if backup.is_dir() else backup.unlink()

    def _correct(self, path):
        """Keeps the file's time, and its size where it can be told from the old file all the same."""
        replace(path, self._new_content(len(path.read_bytes()) + (not tells_creation(path))))

    def _remove(self, path):
        shutil.rmtree(path) if path.is_dir() else path.unlink()

    def _make_folder(self, path):
        path.mkdir(parents=True)

    def _rename(self, path, to):
        path.rename(to)

    def _swap(self, path, other):
        aside = self._folder / "aside"
        if not other.exists() or path in (other, *other.parents) or other in path.parents:
            raise FileNotFoundError(other)
        path.rename(aside)
        other.rename(path)
        aside.rename(other)

    def _move_out(self, path):
        path.rename(self._outside / str(self._moved_out))
        self._moved_out += 1

    def _move_in(self, path):
        """Moves in what was moved out last."""
        latest = self._outside / str(self._moved_out - 1)
        latest.rename(path)
        self._moved_out -= 1

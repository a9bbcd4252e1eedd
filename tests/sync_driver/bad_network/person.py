"""Somebody who works on a part of a sync folder, alone, and knows how it must look."""

import contextlib
import hashlib
import os
import shutil
import stat
import time

NAMES = ("notes.txt", "Notes.txt", "README", "a b", "ümläut.h", "文档.html", "100% & more", "x=1;y", ".hidden", "-rf",
         "end.", "new", "copy (2)", "l" * 120, "文" * 60)
NEVER_SYNCED = ("a:b", "con", "LPT1", "Thumbs.db", "~$notes.doc", "~x.tmp", "a.download.fcg", "back\\slash", "n" * 240,
                b"no UTF-8 \xff".decode(errors="surrogateescape"))
TRIES = 20
LONGEST_PATH = 190  # some of what is made below a renamed folder becomes too long all the same
LARGEST_RENAMED, LARGEST_REMOVED = 200, 30  # paths in a folder


class Person:
    """The parts are paths of files and folders. They stay where they are, and what they hold changes."""

    def __init__(self, folder, parts, chance, name):
        self._folder = str(folder)
        self._parts = parts
        self._chance = chance
        self._name = name
        self._tree = self._read()
        self._surprises = []
        self.changes = 0
        self._kinds = ([self._edit] * 12 + [self._save] * 6 + [self._create] * 6 + [self._remove] * 5 +
                       [self._rename] * 5 + [self._make_folder] * 2 + [self._rename_folder, self._remove_folder] +
                       [self._leave_something, self._link])

    def work(self, end, pause):
        """Makes a change at every pause until the end, a time of the monotonic clock."""
        while time.monotonic() < end:
            started = time.monotonic()
            with contextlib.suppress(LookupError):  # nothing there suits this change
                self._chance.choice(self._kinds)()
                self.changes += 1
            time.sleep(max(started + pause - time.monotonic(), 0))

    def surprises(self):
        """Returns each path that somebody else has changed, with what stands there now and what should."""
        now = self._read()
        return self._surprises + [(path, now.get(path, "nothing"), self._tree.get(path, "nothing"))
                                  for path in sorted(now.keys() | self._tree.keys())
                                  if now.get(path) != self._tree.get(path)]

    def _read(self):
        return {path: what for part in self._parts for path, what in read(self._folder, part)}

    def _any(self, kind):
        return self._chance.choice([path for path, what in self._tree.items() if what.startswith(kind)])

    def _any_new(self, names=NAMES):
        """Returns a path where nothing stands, in any folder."""
        for _ in range(TRIES):
            name = self._chance.choice(names)
            if names is NAMES and self._chance.random() < 0.5:
                name = f"{self.changes} {name}"
            path = f"{self._any('folder')}/{name}"
            if path not in self._tree and len(path) < LONGEST_PATH:
                return path
        raise LookupError

    def _file(self):
        """Returns the path of any file, after a look whether it is as it was left."""
        path = self._any("file")
        now = identify(self._folder + path)
        if now != self._tree[path]:
            self._surprises.append((path, now, self._tree[path]))
        return path

    def _note(self, path):
        self._tree[path] = identify(self._folder + path)

    def _below(self, folder):
        return [path for path in self._tree if path.startswith(folder + "/")]

    def _text(self):
        return f"Change {self.changes} {self._name}\n".encode() * self._chance.choice((1, 10, 1000))

    def _edit(self):
        path = self._file()
        with open(self._folder + path, self._chance.choice(("ab", "ab", "wb", "r+b"))) as file:
            file.write(self._text())
        self._note(path)

    def _save(self):
        """As most editors do."""
        path = self._file()
        beside = self._folder + path.rpartition("/")[0] + "/.saved"
        with open(beside, "wb") as file:
            file.write(self._text())
        os.replace(beside, self._folder + path)
        self._note(path)

    def _create(self):
        path = self._any_new()
        with open(self._folder + path, "xb") as file:
            file.write(self._text())
        self._note(path)

    def _remove(self):
        path = self._file()
        os.remove(self._folder + path)
        del self._tree[path]

    def _rename(self):
        path, to = self._file(), self._any_new()
        os.rename(self._folder + path, self._folder + to)
        self._tree[to] = self._tree.pop(path)

    def _make_folder(self):
        folder = self._any_new()
        os.mkdir(self._folder + folder)
        self._note(folder)
        for name in "a", "b":
            with open(f"{self._folder}{folder}/{name}", "xb") as file:
                file.write(self._text())
            self._note(f"{folder}/{name}")

    def _small_folder(self, largest):
        for _ in range(TRIES):
            folder = self._any("folder")
            if folder not in self._parts and len(self._below(folder)) <= largest:
                return folder
        raise LookupError

    def _rename_folder(self):
        folder = self._small_folder(LARGEST_RENAMED)
        to = self._any_new()
        if to.startswith(folder + "/"):
            return
        os.rename(self._folder + folder, self._folder + to)
        for path in [folder, *self._below(folder)]:
            self._tree[to + path.removeprefix(folder)] = self._tree.pop(path)

    def _remove_folder(self):
        folder = self._small_folder(LARGEST_REMOVED)
        shutil.rmtree(self._folder + folder)
        for path in [folder, *self._below(folder)]:
            del self._tree[path]

    def _leave_something(self):
        path = self._any_new(NEVER_SYNCED)
        with open(self._folder + path, "xb") as file:
            file.write(self._text())
        self._note(path)

    def _link(self):
        path = self._any_new()
        os.symlink(self._chance.choice(("/usr", "nowhere", "README")), self._folder + path)
        self._note(path)


def read(folder, path):
    """Yields what stands at this path and below it."""
    what = identify(folder + path)
    if what != "nothing":
        yield path, what
    if what == "folder":
        for name in os.listdir(folder + path):
            yield from read(folder, f"{path}/{name}")


def identify(path):
    """Returns the kind and content of a thing."""
    try:
        mode = os.lstat(path).st_mode
        if stat.S_ISDIR(mode):
            return "folder"
        if stat.S_ISLNK(mode):
            return f"link to {os.readlink(path)}"
        if not stat.S_ISREG(mode):
            return "something else"
        with open(path, "rb") as file:
            return f"file {hashlib.file_digest(file, 'sha1').hexdigest()}"
    except FileNotFoundError:
        return "nothing"

"""What two people do to the same files at once, and how each meeting must end.

The service's version keeps a name, and a local one that differs gets the conflict name, here "a(conflict)". An edit
beats a removal, whichever came first. A folder stays while anything in it stays.
"""

import os
import shutil
from typing import NamedTuple

FOLDER = None


def write(name, text):
    def change(here):
        path = here / name
        path.parent.mkdir(parents=True, exist_ok=True)
        path.write_text(text and f"{here.name}: {text}")  # so that no other meeting has the same content
    return change


def save(name, text):
    """Saves as most editors do."""
    def change(here):
        write("new", text)(here)
        (here / "new").rename(here / name)
    return change


def save_aside(name, text):
    """Saves as the others do."""
    def change(here):
        (here / name).rename(here / (name + "~"))
        write(name, text)(here)
        (here / (name + "~")).unlink()
    return change


def make_folder(name):
    return lambda here: (here / name).mkdir()


def remove(name):
    return lambda here: shutil.rmtree(here / name) if (here / name).is_dir() else (here / name).unlink()


def touch(name):
    """Gives a file another time, as all have on a FAT volume when summer time begins."""
    return lambda here: os.utime(here / name, (1e9, 1e9))


def rename(name, to):
    return lambda here: (here / name).rename(here / to)


class Meeting(NamedTuple):
    before: dict  # what both have: a text for each file, or FOLDER
    one: tuple  # the changes of one side
    other: tuple
    ending: dict  # when the first side's changes reach the service first
    reverse: dict = None  # when they come second, if that ends differently


FILE = {"a": "old"}
TREE = {"d": FOLDER, "d/a": "old a", "d/b": "old b"}

MEETINGS = {
    "edit and edit": Meeting(
        FILE, (write("a", "one"),), (write("a", "other"),),
        {"a": "one", "a(conflict)": "other"}, {"a": "other", "a(conflict)": "one"}),
    "the same edit": Meeting(
        FILE, (write("a", "same"),), (write("a", "same"),), {"a": "same"}),
    "edit and removal": Meeting(
        FILE, (write("a", "one"),), (remove("a"),), {"a": "one"}),
    "edit and emptying": Meeting(
        FILE, (write("a", "one"),), (write("a", ""),),
        {"a": "one", "a(conflict)": ""}, {"a": "", "a(conflict)": "one"}),
    "new time and edit": Meeting(
        FILE, (touch("a"),), (write("a", "other"),), {"a": "other"}),
    "new time and removal": Meeting(
        FILE | TREE, (touch("a"), touch("d/a")), (remove("a"), remove("d")), {}),
    "new time, and file replaced by a folder": Meeting(
        FILE, (touch("a"),), (remove("a"), write("a/b", "other")), {"a": FOLDER, "a/b": "other"}),
    "removal and removal": Meeting(
        FILE | TREE, (remove("a"), remove("d")), (remove("a"), remove("d")), {}),
    "new files of equal content": Meeting(
        {}, (write("a", "same"), write("empty", "")), (write("a", "same"), write("empty", "")),
        {"a": "same", "empty": ""}),
    "new files of different content": Meeting(
        {}, (write("a.txt", "one"),), (write("a.txt", "other"),),
        {"a.txt": "one", "a(conflict).txt": "other"}, {"a.txt": "other", "a(conflict).txt": "one"}),
    "new folders": Meeting(
        {}, (write("d/a", "one"),), (write("d/b", "other"),), {"d": FOLDER, "d/a": "one", "d/b": "other"}),
    "renamed file and edit": Meeting(
        FILE, (rename("a", "b"),), (write("a", "other"),), {"a": "other", "b": "old"}),
    "renamed file and removal": Meeting(
        FILE, (rename("a", "b"),), (remove("a"),), {"b": "old"}),
    "two names for a renamed file": Meeting(
        FILE, (rename("a", "b"),), (rename("a", "c"),), {"b": "old", "c": "old"}),
    "renamed folder and edit inside": Meeting(
        TREE, (rename("d", "e"),), (write("d/a", "other"),),
        {"d": FOLDER, "d/a": "other", "e": FOLDER, "e/a": "old a", "e/b": "old b"}),
    "removed folder and new file in it": Meeting(
        TREE, (remove("d"),), (write("d/new", "other"),), {"d": FOLDER, "d/new": "other"}),
    "removed folder and edit inside": Meeting(
        TREE, (remove("d"),), (write("d/a", "other"),), {"d": FOLDER, "d/a": "other"}),
    "file replaced by a folder, and edit": Meeting(
        FILE, (remove("a"), write("a/b", "one")), (write("a", "other"),),
        {"a": FOLDER, "a/b": "one", "a(conflict)": "other"},
        {"a": "other", "a(conflict)": FOLDER, "a(conflict)/b": "one"}),
    "file replaced by a folder, and removal": Meeting(
        FILE, (remove("a"), write("a/b", "one")), (remove("a"),), {"a": FOLDER, "a/b": "one"}),
    "folder replaced by a file, and new file in it": Meeting(
        TREE, (remove("d"), write("d", "one")), (write("d/new", "other"),),
        {"d": "one", "d(conflict)": FOLDER, "d(conflict)/new": "other"},
        {"d": FOLDER, "d/new": "other", "d(conflict)": "one"}),
    "folder replaced by a file, and removal": Meeting(
        TREE, (remove("d"), write("d", "one")), (remove("d"),), {"d": "one"}),
    "file and folder exchanged": Meeting(
        FILE | TREE, (rename("a", "x"), rename("d", "a"), rename("x", "d")), (write("new", "other"),),
        {"a": FOLDER, "a/a": "old a", "a/b": "old b", "d": "old", "new": "other"}),
    "save by rename, and edit": Meeting(
        FILE, (save("a", "one"),), (write("a", "other"),),
        {"a": "one", "a(conflict)": "other"}, {"a": "other", "a(conflict)": "one"}),
    "save by rename, and removal": Meeting(
        FILE, (save("a", "one"),), (remove("a"),), {"a": "one"}),
    "save with a backup, and save by rename": Meeting(
        FILE, (save_aside("a", "one"),), (save("a", "other"),),
        {"a": "one", "a(conflict)": "other"}, {"a": "other", "a(conflict)": "one"}),
}


def begin(meeting, here):
    for name, text in meeting.before.items():
        make_folder(name)(here) if text is FOLDER else write(name, text)(here)


def ending_of(meeting, name, is_reverse):
    """Returns the paths that a meeting must leave, with their bytes or FOLDER."""
    ending = meeting.reverse if is_reverse and meeting.reverse else meeting.ending
    return {f"/{name}": FOLDER} | {
        f"/{name}/{path}": FOLDER if text is FOLDER else (text and f"{name}: {text}").encode()
        for path, text in ending.items()}

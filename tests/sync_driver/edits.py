"""What people and their programs do to files, as a table of stories.

A story is a generator. It gets an empty folder to play in, and one outside of the sync folder. What stands there at its
first `yield` is synced before it goes on; at further ones the engine may have caught up, or not.
"""

import mmap
import os
import shutil
import subprocess

CHUNK = 4 << 20
STORIES = {}
ONLY_SEEN_LIVE = set()  # changes that leave size and time alone, which a scan cannot see


def story(play):
    STORIES[play.__name__] = play
    return play


def seen_live(play):
    ONLY_SEEN_LIVE.add(play.__name__)
    return story(play)


def write(path, size=100):
    """Writes new and unique content."""
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_bytes(os.urandom(size))


def tells_creation(path):
    """Returns false if the file system does not keep the time of a file's creation."""
    return subprocess.check_output(["stat", "--format=%W", path]) != b"0\n"


def replace(path, content):
    """Saves as programs do that keep a file's time: in a new file, which takes the old one's place.

    Its first name is never synced, as if it came from another folder. So only the time of its creation tells.
    """
    time = path.stat().st_mtime_ns
    new = path.with_name("~new.tmp")
    new.write_bytes(content)
    os.utime(new, ns=(time, time))
    new.rename(path)


def make_tree(folder):
    for name in "a", "b", "in/a", "in/deep/a", "in/deep/er/a":
        write(folder / name)
    (folder / "empty").mkdir()


@story
def files_of_all_sizes(here, _):
    yield
    for size in 0, 1, 4096, CHUNK, 2 * CHUNK + 5000:
        write(here / f"{size} bytes", size)


@story
def names_of_all_kinds(here, _):
    yield
    for name in " ", "-rf", "100% & more", "a=b;c", "ümläut", "文档", "😀", "UPPER.TXT", ".hidden", "end.", "ä" * 100:
        write(here / "files" / name)
        (here / "folders" / name).mkdir(parents=True)


@story
def edits(here, _):
    for name in "longer", "shorter", "same size", "emptied", "untouched":
        write(here / name)
    write(here / "filled", 0)
    write(here / "long", CHUNK + 5000)
    yield
    write(here / "longer", 200)
    write(here / "shorter", 50)
    write(here / "same size")
    write(here / "emptied", 0)
    write(here / "filled")
    with open(here / "long", "r+b") as file:
        file.seek(CHUNK)
        file.write(b"edited")
    yield
    with open(here / "longer", "ab") as file:
        file.write(b"more")


@seen_live
def an_edit_that_keeps_size_and_time(here, _):
    write(here / "a")
    yield
    before = (here / "a").stat()
    write(here / "a")
    os.utime(here / "a", ns=(before.st_atime_ns, before.st_mtime_ns))


@seen_live
def writes_to_a_memory_map(here, _):
    """Only the first one to each page gives the file a new time."""
    with open(here / "table", "w+b") as file:
        file.truncate(8192)
        with mmap.mmap(file.fileno(), 8192) as table:
            table[:5] = b"first"
            yield
            table[:5] = b"later"


@seen_live
def a_file_renamed_onto_its_likeness(here, _):
    write(here / "a")
    write(here / "b")
    for name in "a", "b":
        os.utime(here / name, (1e9, 1e9))
    yield
    (here / "a").rename(here / "b")


@story
def saves_of_editors(here, _):
    for name in "by rename", "with backup", "through a lock file", "by an ignored name":
        write(here / name)
    yield
    for size in 150, 160, 170:
        write(here / "new", size)
        (here / "new").rename(here / "by rename")

        (here / "with backup").rename(here / "with backup~")
        write(here / "with backup", size)
        (here / "with backup~").unlink()

        write(here / "~$lock")
        write(here / "through a lock file", size)
        (here / "~$lock").unlink()

        write(here / "~1234.tmp", size)
        (here / "by an ignored name").rename(here / "~5678.tmp")
        (here / "~1234.tmp").rename(here / "by an ignored name")
        (here / "~5678.tmp").unlink()
        yield


@story
def renamed_files(here, _):
    for name in "a", "b", "c", "d", "log", "log.1", "log.2":
        write(here / name)
    yield
    (here / "a").rename(here / "a2")
    yield
    (here / "a2").unlink()
    (here / "b").rename(here / "b2")
    yield
    (here / "b2").rename(here / "b3")
    write(here / "b")
    yield
    (here / "c").rename(here / "c2")
    (here / "d").rename(here / "c")
    (here / "c2").rename(here / "d")
    yield
    (here / "log.1").rename(here / "log.2")
    (here / "log").rename(here / "log.1")
    write(here / "log")


@story
def renamed_folders(here, _):
    for name in "twice", "left", "right", "removed", "edited":
        make_tree(here / name)
    yield
    (here / "twice").rename(here / "once")
    (here / "removed").rename(here / "gone")
    (here / "edited").rename(here / "moved")
    write(here / "moved" / "in" / "a")
    write(here / "moved" / "in" / "new")
    (here / "moved" / "b").unlink()
    yield
    (here / "once").rename(here / "two times")
    shutil.rmtree(here / "gone")
    (here / "moved").rename(here / "two times" / "in" / "moved")
    yield
    (here / "left").rename(here / "middle")
    (here / "right").rename(here / "left")
    (here / "middle").rename(here / "right")


@story
def a_folder_turned_inside_out(here, _):
    make_tree(here / "out")
    yield
    (here / "out" / "in").rename(here / "in")
    (here / "out").rename(here / "in" / "out")
    yield
    (here / "in" / "out").rename(here / "in" / "deep" / "out")
    (here / "in" / "deep" / "er").rename(here / "er")


@story
def files_and_folders_replace_each_other(here, _):
    for name in "file", "to be a file", "new file":
        write(here / name)
    for name in "folder", "to be a folder", "old":
        make_tree(here / name)
    yield
    (here / "file").unlink()
    make_tree(here / "file")
    shutil.rmtree(here / "folder")
    write(here / "folder")
    yield
    (here / "to be a file").unlink()
    (here / "to be a folder").rename(here / "to be a file")
    (here / "new file").rename(here / "to be a folder")
    shutil.rmtree(here / "old")
    (here / "old").mkdir()
    yield
    shutil.rmtree(here / "file")
    write(here / "file", 0)
    (here / "folder").unlink()
    (here / "folder").mkdir()


@story
def trees_moved_in_and_out(here, outside):
    make_tree(here / "leaves")
    make_tree(here / "comes back")
    make_tree(outside / "comes")
    write(outside / "file")
    yield
    (here / "leaves").rename(outside / "leaves")
    (here / "comes back").rename(outside / "comes back")
    (outside / "comes").rename(here / "comes")
    (outside / "file").rename(here / "file")
    yield
    (outside / "comes back").rename(here / "comes back")
    write(here / "comes" / "in" / "deep" / "new")


@story
def trees_copied_and_removed(here, _):
    make_tree(here / "tree")
    make_tree(here / "removed")
    yield
    for copy in "copy", "another":
        shutil.copytree(here / "tree", here / copy)
    shutil.rmtree(here / "removed")
    yield
    shutil.rmtree(here / "copy" / "in")
    shutil.rmtree(here / "another")
    make_tree(here / "removed")


@story
def only_times_and_permissions_change(here, _):
    make_tree(here)
    yield
    os.utime(here / "a", (1e9, 1e9))
    (here / "b").chmod(0o600)
    os.utime(here / "in", (1e9, 1e9))

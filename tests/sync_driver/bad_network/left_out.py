"""What README.md says about things in the sync folder that are not synced, as rules for a real folder."""

import os
import re
import stat
from collections import defaultdict

from trees import CACHE_FOLDER, FOLDER

from client import content_id

NO_PLAIN_FILE = "a link, pipe, socket or device"
FORBIDDEN_NAME = "a name that other computers cannot have"
SECOND_NAME = "the second of two names that differ only in case"
CHANGE_OF_CASE = "a change of a name's case alone, which others do not see"
TOO_LONG = "a path that is too long"
WITHOUT_A_WORD = "a name that is left out without a word"

RESERVED = re.compile(r"con|aux|nul|prn|(com|lpt)\d", re.IGNORECASE | re.ASCII)
FORBIDDEN = re.compile(r'[\\?*:|"<>]|[\udc80-\udcff]')  # the latter stand for bytes that are not UTF-8
SILENT = re.compile(r"(?i:desktop\.ini|thumbs\.db|pagefile\.sys)|~\$.*|.*download\.fcg|~.*\.tmp", re.DOTALL)
FIRST_LONG_PATH = 245


class FolderReader:
    """Reads a folder again and again, but a file's content only after the file has changed."""

    def __init__(self, folder, home):
        self._folder = str(folder)
        self._prefix = "C:" + self._folder.removeprefix(str(home))
        self._known = {}

    def read(self, account):
        """Returns the FOLDERs and the content ids of files by path, and why each other path is left out.

        Files and folders have the names that they have in the account, if only the case of these is different. What a
        link or the like has replaced counts as found, because it stays in the account.
        """
        found, left_out = {}, {}
        known = {ascii_lower(path): path for path in account}

        def read(folder, known_folder):
            alike = defaultdict(list)
            for entry in os.scandir(self._folder + folder):
                path = f"{folder}/{entry.name}"
                if path == f"/{CACHE_FOLDER}":
                    continue
                status = entry.stat(follow_symlinks=False)
                reason = self._reason(path, status.st_mode)
                if reason:
                    left_out[path] = reason
                else:
                    alike[ascii_lower(entry.name)].append((entry.name, status))
            for lower_name, entries in alike.items():
                known_path = known.get(f"{ascii_lower(known_folder)}/{lower_name}")
                known_name = known_path and known_path.rpartition("/")[2]
                (name, status), *others = sorted(entries, key=lambda entry: (entry[0] != known_name, entry[0]))
                left_out.update({f"{folder}/{other}": SECOND_NAME for other, _ in others})
                path, known_path = f"{folder}/{name}", known_path or f"{known_folder}/{name}"
                if known_name and name != known_name:
                    left_out[path] = CHANGE_OF_CASE
                if stat.S_ISDIR(status.st_mode):
                    found[known_path] = FOLDER
                    read(path, known_path)
                else:
                    found[known_path] = self._identify(path, status)

        read("", "")
        names = {ascii_lower(path) for path in found}
        replaced = {ascii_lower(path) for path, reason in left_out.items() if reason == NO_PLAIN_FILE} - names
        found.update({path: what for path, what in account.items() if path not in found and lies_in(path, replaced)})
        return found, left_out

    def _reason(self, path, mode):
        name = path.rpartition("/")[2]
        if SILENT.fullmatch(name):
            return WITHOUT_A_WORD
        if not stat.S_ISREG(mode) and not stat.S_ISDIR(mode):
            return NO_PLAIN_FILE
        if FORBIDDEN.search(name) or RESERVED.fullmatch(name):
            return FORBIDDEN_NAME
        if len((self._prefix + path).encode("utf-16-le")) // 2 >= FIRST_LONG_PATH:
            return TOO_LONG
        return None

    def _identify(self, path, status):
        now = status.st_ino, status.st_size, status.st_mtime_ns, status.st_ctime_ns
        if self._known.get(path, (None,))[0] != now:
            with open(self._folder + path, "rb") as file:
                self._known[path] = now, content_id(file.read())
        return self._known[path][1]


def lies_in(path, places):
    """Returns whether the path, or a folder above it, is one of these places, which are in lower case."""
    path = ascii_lower(path)
    return any(path == place or path.startswith(place + "/") for place in places)


def ascii_lower(name):
    return re.sub("[A-Z]+", lambda found: found[0].lower(), name)

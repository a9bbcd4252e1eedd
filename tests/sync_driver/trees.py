"""What a sync folder holds, and what its account holds: a path and its bytes each, or FOLDER."""

import os
import stat
from pathlib import Path

from client import Client, content_id

FOLDER = None
CACHE_FOLDER = ".norvek.cache"
REMOVED = 2


def read_folder(folder):
    """Reads all plain files and folders, but for the cache folder. A folder that may not be read looks empty."""
    tree = {}

    def read(at, path):
        for each in at.iterdir():
            name, mode = f"{path}/{each.name}", each.lstat().st_mode
            if name == f"/{CACHE_FOLDER}":
                continue
            if stat.S_ISREG(mode):
                tree[name] = each.read_bytes()
            elif stat.S_ISDIR(mode):
                tree[name] = FOLDER
                if os.access(each, os.R_OK | os.X_OK):
                    read(each, name)

    read(Path(folder), "")
    return tree


class Account:
    """An account as another client of it sees it. Each content is fetched once."""

    def __init__(self, service, name, password):
        self._client = Client(service, name, password)
        self._client.log_in()
        self._entries = {}  # path: FOLDER, or a file's content id
        self._names = {}  # each path by its lower case: a change may spell it anew
        self._contents = {content_id(b""): b""}

    def close(self):
        self._client.close()

    @property
    def root_version(self):
        """The version of the last update; it grows with every commit that changed anything."""
        return self._client.root_version

    def update(self):
        """Fetches the changes since the last call, and returns the set of their paths."""
        self._client.connect()  # the service may have been restarted
        changes = self._client.update()
        for path, (kind, directory, identity, _) in changes.items():
            key = path.encode().lower()  # which folds A to Z only
            self._entries.pop(self._names.pop(key, None), None)
            if kind != REMOVED:
                self._names[key] = path
                self._entries[path] = FOLDER if directory else identity
        return set(changes)

    def paths(self):
        return self._entries.keys()

    def identities(self):
        """Returns FOLDER or the content id of each path."""
        return self._entries

    def tree(self):
        return {path: FOLDER if identity is FOLDER else self._content(identity)
                for path, identity in self._entries.items()}

    def _content(self, identity):
        if identity not in self._contents:
            status, _, self._contents[identity] = self._client.download(identity)
            if status != 200:
                raise LookupError(f"the service lacks the content {identity.hex()}: {status}")
        return self._contents[identity]


def differences(folder, account, left_out=()):
    """Returns a line for each path that is not the same in both, but for these paths and all that lies below them."""
    return [f"{path}: {_describe(folder, path)} in the folder, {_describe(account, path)} in the account"
            for path in sorted(folder.keys() | account.keys())
            if (path not in folder or path not in account or folder[path] != account[path])
            and not any(path == each or path.startswith(each + "/") for each in left_out)]


def _describe(tree, path):
    if path not in tree:
        return "nothing"
    return "a folder" if tree[path] is FOLDER else f"{len(tree[path])} bytes ({tree[path][:4].hex()}…)"

"""The folder of each account: its entries, and the root version that grows with every commit that changes one.

The versions tell clients when they must merge, because the service was restored from a backup. Then it has lost
versions that they know. So it skips a random number of them each time, in order not to give a lost one to another
state, and keeps a list of those that it has given.
"""

import logging
import secrets
from dataclasses import dataclass

from contents import NO_CONTENT
from wire import Refused, Result

ADDED = 1  # or changed
REMOVED = 2
MAX_PATH = 32768
LAST_VERSION = 2 ** 31 - 1

log = logging.getLogger("commit")


@dataclass(frozen=True)
class Entry:
    path: bytes
    removed: bool
    directory: bool
    content_id: bytes
    size: int


@dataclass(frozen=True)
class Change:
    """One entry of a commit."""

    action_id: bytes
    action: int
    directory: bool
    path: bytes
    old_content_id: bytes
    content_id: bytes


def path_key(path):
    """Returns the path with A to Z folded, which is what makes two paths the same entry."""
    try:
        path.decode()
    except UnicodeDecodeError as error:
        raise Refused(Result.MALFORMED, f"path is not UTF-8: {path!r}") from error
    names = path.split(b"/")
    if (names[0] or len(names) < 2 or not {b"", b".", b".."}.isdisjoint(names[1:])
            or b"\\" in path or b"\0" in path or len(path) > MAX_PATH):
        raise Refused(Result.MALFORMED, f"not a path inside the folder: {path[:200]!r}")
    return path.lower()  # of bytes: folds A to Z only


class Tree:
    def __init__(self, database, switches):
        self._database = database
        self._switches = switches

    def root_version(self, account):
        return self._totals(account)[0]

    def used_space(self, account):
        return self._totals(account)[1]

    def _totals(self, account):
        with self._database.reading() as db:
            return db.execute("SELECT root_version, used_space FROM accounts WHERE id = ?", (account.id,)).fetchone()

    def could_take(self, account, size):
        """Returns whether a file of this size could be committed, if only by replacing the largest one."""
        with self._database.reading() as db:
            largest, = db.execute("SELECT ifnull(max(size), 0) FROM entries WHERE account = ? AND NOT removed",
                                  (account.id,)).fetchone()
            return self.used_space(account) - largest + size <= self._switches.quota

    def has_had(self, account, version):
        """Returns whether the account has had this root version, as far as the service remembers."""
        current = self.root_version(account)
        if version >= current:
            return version == current
        with self._database.reading() as db:
            nearest, = db.execute("SELECT max(version) FROM versions WHERE account = ? AND version <= ?",
                                  (account.id, version)).fetchone()
        return nearest in (version, None)

    def changed_since(self, account, version):
        """Yields the latest state of every entry that changed after this root version."""
        if not self.has_had(account, version):
            raise Refused(Result.OLD_ROOT_VERSION)
        with self._database.reading() as db:
            yield from (Entry(*row) for row in db.execute(
                "SELECT path, removed, directory, content_id, size FROM entries"
                " WHERE account = ? AND version > ? ORDER BY key", (account.id, version)))

    def commit(self, account, root_version, changes, sizes):
        """Applies what can be applied; returns a result per change, and whether anything changed.

        The sizes are those of the contents that the account holds.
        """
        with self._database as db:
            current, used = self._totals(account)
            if root_version != current:
                raise Refused(Result.OLD_ROOT_VERSION)
            version = next_version(current)
            results, changed = [], False
            for change in changes:
                try:
                    key, before, after = self._change(db, account, change, sizes, self._switches.quota - used)
                except Refused as refusal:
                    log.warning("%r: %d %s", change.path, refusal.result, refusal)
                    results.append(refusal.result)
                    continue
                results.append(Result.OK)
                # Whoever replaces or removes a missing file by its content has had it. It need not come back.
                db.execute("DELETE FROM missing_files WHERE account = ? AND key = ? AND content_id IN (?, ?)",
                           (account.id, key, change.content_id, change.old_content_id))
                if after != before:
                    db.execute("INSERT OR REPLACE INTO entries VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
                               (account.id, key, after.path, after.removed, after.directory, after.content_id,
                                after.size, version))
                    self._note_first_version(db, account, key, before, after, version)
                    used += _space(after) - _space(before)
                    changed = True
            if changed:
                self.advance(account, version, used)
        return results, changed

    def advance(self, account, version, used):
        """Gives the account its next root version, and its files so much space."""
        with self._database as db:
            versions = (account.id, self.root_version(account)), (account.id, version)
            db.executemany("INSERT OR IGNORE INTO versions VALUES (?, ?)", versions)
            db.execute("UPDATE accounts SET root_version = ?, used_space = ? WHERE id = ?", (version, used, account.id))

    def withdraw_versions(self, account, first):
        """Makes the root versions from this one up to the current one count as not given."""
        with self._database as db:
            db.execute("DELETE FROM versions WHERE account = ? AND version >= ? AND version < ?",
                       (account.id, first, self.root_version(account)))
            # There must be a lower one in the list, or all count as given.
            db.execute("INSERT OR IGNORE INTO versions SELECT ?, ifnull(max(version), ?) FROM versions"
                       " WHERE account = ? AND version < ?", (account.id, first - 1, account.id, first))

    def first_version(self, account, key, content_id, version):
        """Returns the first root version that had this file, if only with an earlier text or under an earlier name.

        The given version brought its present state. A path that is not in the list may have been there from the first.
        """
        with self._database.reading() as db:
            listed = db.execute("SELECT name, version FROM first_versions WHERE account = ? AND name IN (?, ?)",
                                (account.id, key, content_id))
            return min({key: 1, content_id: version, **dict(listed)}.values())

    def _note_first_version(self, db, account, key, before, after, version):
        """Lists it for the path, and for a content that leaves it: a renamed file brings that to its new path."""
        if before is None:
            db.execute("INSERT OR IGNORE INTO first_versions VALUES (?, ?, ?)", (account.id, key, version))
        contents = {each.content_id for each in (before, after) if each}
        first = min(self.first_version(account, key, each, version) for each in contents)
        names = (key, before.content_id) if before and before.size else (key,)
        db.executemany("INSERT INTO first_versions VALUES (?, ?, ?) ON CONFLICT (account, name)"
                       " DO UPDATE SET version = min(version, excluded.version)",
                       [(account.id, name, first) for name in names])

    def _change(self, db, account, change, sizes, free):
        """Returns the key of the changed entry, and the entry before and after."""
        forced = self._switches.take("entry", "error")
        if forced:
            raise Refused(forced)
        key = path_key(change.path)
        row = db.execute("SELECT path, removed, directory, content_id, size FROM entries"
                         " WHERE account = ? AND key = ?", (account.id, key)).fetchone()
        before = Entry(*row) if row else None
        after = self._after_removal(before, change) if change.action == REMOVED else self._added(change, sizes)
        grown = _space(after) - _space(before)
        if grown > 0 and grown > free:
            raise Refused(Result.NO_SPACE)
        return key, before, after

    @staticmethod
    def _after_removal(before, change):
        if before is None or before.removed:
            return before
        # A client may know no old content id of a folder.
        same = change.old_content_id == before.content_id or before.directory and not change.old_content_id
        if not same or change.directory != before.directory:
            raise Refused(Result.STALE_REMOVAL)
        return Entry(before.path, True, before.directory, before.content_id, before.size)

    @staticmethod
    def _added(change, sizes):
        if change.action != ADDED:
            raise Refused(Result.MALFORMED, f"unknown action {change.action}")
        if change.directory or change.content_id == NO_CONTENT:
            return Entry(change.path, False, change.directory, NO_CONTENT, 0)
        if change.content_id not in sizes:
            raise Refused(Result.CONTENT_MISSING)
        return Entry(change.path, False, False, change.content_id, sizes[change.content_id])


def next_version(version):
    """Returns one that is up to 1024 higher; less as they run short, so that they last for millions of commits."""
    return version + 1 + secrets.randbelow(1 + (LAST_VERSION - version >> 21))


def _space(entry):
    return entry.size if entry and not entry.removed else 0

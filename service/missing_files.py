"""Files whose contents the service lacks: it was restored from a backup that had been made while it ran.

Once a client asks for such a content or for the whole list, they are taken off it, all at once, and the root versions
that had any of them, if only with an earlier text or name, count as not given. So clients merge, and send what they
have of the files.

Nothing is forgotten, because chunks are missing, too, while their disk is not mounted or a backup is still being copied
back: a file is listed again when they are found to be back, at a log-in or when the service starts.
"""

import contextlib
import itertools
import logging
import os
import sqlite3
import threading
import time

from tree import next_version

log = logging.getLogger("missing files")


@contextlib.contextmanager
def attempted():
    """Lets a disk that is full or broken hold up neither downloads nor log-ins."""
    try:
        yield
    except (OSError, sqlite3.OperationalError) as error:
        log.warning("the lists stay as they are: %s", error)


class MissingFiles:
    def __init__(self, database, tree, contents, announce):
        self._database = database
        self._tree = tree
        self._contents = contents
        self._announce = announce  # called with an account whose files changed, and its new root version
        self._asked = threading.Lock()  # clients ask for many contents at once, and the first request hides them all

    def hide(self, account, asked=frozenset()):
        """Hides all files of the account that lack their contents. It finds chunks cut short only in those asked for."""
        with attempted():
            with self._database.reading() as db:
                contents = {each for each, in db.execute(
                    "SELECT content_id FROM entries WHERE account = ? AND NOT removed AND size > 0", (account.id,))}
                contents = self._contents.lacking(account, contents)
            if contents or asked:
                self._hide(account, contents, asked)

    def note_asked(self, account, identity):
        """Hides them when somebody has asked for a content that the service lacks, if a file has it."""
        with self._asked:
            with self._database.reading() as db:
                is_listed = db.execute(
                    "SELECT 1 FROM contents JOIN entries USING (account, size) WHERE account = ? AND id = ?"
                    " AND content_id = id AND NOT removed", (account.id, identity)).fetchone()
            if is_listed:
                self.hide(account, {identity})

    def _hide(self, account, contents, asked):
        with self._database as db:
            contents = self._contents.lacking(account, contents)  # others may have sent some meanwhile
            contents |= {each for each in asked if not self._contents.held(account, each)}
            files = [row for row in db.execute(
                "SELECT account, key, path, content_id, size, version FROM entries WHERE account = ? AND NOT removed",
                (account.id,)) if row[3] in contents]
            if not files:
                return
            log.warning("%d files lack their contents", len(files))
            db.executemany("INSERT OR REPLACE INTO missing_files VALUES (?, ?, ?, ?, ?)", [row[:5] for row in files])
            db.executemany("DELETE FROM entries WHERE account = ? AND key = ?", [row[:2] for row in files])
            version = next_version(self._tree.root_version(account))
            self._tree.advance(account, version, self._tree.used_space(account) - sum(row[4] for row in files))
            self._tree.withdraw_versions(account, min(
                self._tree.first_version(account, row[1], row[3], row[5]) for row in files))
        self._announce(account.id, version)

    def show(self, account):
        """Lists those files again whose contents are back."""
        with attempted():
            with self._database.reading() as db:
                contents = {each for each, in db.execute(
                    "SELECT content_id FROM missing_files WHERE account = ?", (account.id,))}
                if not contents:
                    return
                contents -= self._contents.lacking(account, contents)
                contents = {each for each in contents if self._contents.held(account, each)}
            if contents:
                self._show(account, contents)

    def _show(self, account, contents):
        with self._database as db:
            files = [row for row in db.execute(
                "SELECT key, path, content_id, size FROM missing_files WHERE account = ?", (account.id,))
                if row[2] in contents]
            if not files:  # another log-in has just listed them
                return
            version = next_version(self._tree.root_version(account))
            self._tree.advance(account, version, self._tree.used_space(account) + sum(row[3] for row in files))
            for key, path, identity, size in files:
                path = free_path(db, account, path)
                db.execute("INSERT OR REPLACE INTO entries VALUES (?, ?, ?, 0, 0, ?, ?, ?)",
                           (account.id, path.lower(), path, identity, size, version))
                db.execute("DELETE FROM missing_files WHERE account = ? AND key = ? AND content_id = ?",
                           (account.id, key, identity))
        self._announce(account.id, version)

    def show_all(self, accounts):
        with self._database.reading() as db:
            found = db.execute("SELECT DISTINCT account FROM missing_files").fetchall()
        for user_id, in found:
            self.show(accounts.with_id(user_id))


def free_path(db, account, path):
    """Returns the path, or one beside it if something else has taken its place meanwhile."""
    stem, extension = os.path.splitext(path)
    beside = (stem + time.strftime("(service conflict %Y-%m-%d-%H-%M-%S)", time.localtime(moment)).encode() + extension
              for moment in itertools.count(time.time()))
    return next(each for each in itertools.chain([path], beside) if not db.execute(
        "SELECT 1 FROM entries WHERE account = ? AND key = ? AND NOT removed", (account.id, each.lower())).fetchone())

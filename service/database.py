"""The database of the service: accounts, sessions, the entries of their folders, and the chunks of each file."""

import contextlib
import os
import shutil
import sqlite3
import threading

SCHEMA = """
CREATE TABLE IF NOT EXISTS ports (kind TEXT PRIMARY KEY, port INTEGER NOT NULL);

CREATE TABLE IF NOT EXISTS accounts (
    id INTEGER PRIMARY KEY,        -- the user id of the protocol
    name BLOB NOT NULL UNIQUE,     -- with A to Z folded
    key BLOB NOT NULL,             -- MD5 of the password; bodies are enciphered with it
    root_version INTEGER NOT NULL DEFAULT 0,
    used_space INTEGER NOT NULL DEFAULT 0);  -- the sizes of its entries, without the removed ones

CREATE TABLE IF NOT EXISTS sessions (
    number INTEGER PRIMARY KEY,    -- in the order of the log-ins
    id BLOB NOT NULL UNIQUE,
    account INTEGER NOT NULL REFERENCES accounts,
    peer_id BLOB NOT NULL,         -- the client's, as its log-in named it
    host TEXT, port INTEGER);      -- where its update notices go, once it has asked for them
CREATE INDEX IF NOT EXISTS sessions_of_account ON sessions (account, peer_id);

CREATE TABLE IF NOT EXISTS entries (
    account INTEGER NOT NULL REFERENCES accounts,
    key BLOB NOT NULL,             -- the path with A to Z folded
    path BLOB NOT NULL,            -- the path as last committed
    removed INTEGER NOT NULL,
    directory INTEGER NOT NULL,
    content_id BLOB NOT NULL,      -- of a removed file: the last one it had
    size INTEGER NOT NULL,
    version INTEGER NOT NULL,      -- the root version that brought this state
    PRIMARY KEY (account, key)) WITHOUT ROWID;
CREATE INDEX IF NOT EXISTS entries_by_version ON entries (account, version);
CREATE INDEX IF NOT EXISTS entries_by_size ON entries (account, size) WHERE NOT removed;

CREATE TABLE IF NOT EXISTS missing_files ( -- which have no entry until their contents are back
    account INTEGER NOT NULL REFERENCES accounts,
    key BLOB NOT NULL,
    path BLOB NOT NULL,
    content_id BLOB NOT NULL,
    size INTEGER NOT NULL,
    PRIMARY KEY (account, key, content_id)) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS versions (
    account INTEGER NOT NULL REFERENCES accounts,
    version INTEGER NOT NULL,      -- a root version that the account has had; lower ones than the first count, too
    PRIMARY KEY (account, version)) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS first_versions ( -- that had a file, if only with an earlier text or name
    account INTEGER NOT NULL REFERENCES accounts,
    name BLOB NOT NULL,            -- the key of an entry, or a content id that one had before
    version INTEGER NOT NULL,
    PRIMARY KEY (account, name)) WITHOUT ROWID;

CREATE TABLE IF NOT EXISTS contents (
    account INTEGER NOT NULL REFERENCES accounts,
    id BLOB NOT NULL,
    size INTEGER NOT NULL,
    chunks BLOB NOT NULL,          -- the 20-byte hashes of its chunks, one after the other
    PRIMARY KEY (account, id));
"""

MAX_IDLE = 8  # connections for reading
JOURNAL_SIZE = 8 << 20  # bytes; SQLite tries to begin anew at half of that


class Database:
    """`with database as db:` is one transaction, committed to disk when the block ends, rolled back if it raises.
    One thread at a time is inside.

    `with database.reading() as db:` sees one state of the database throughout, and waits for no other thread.

    A block within a block belongs to the outer one, so one for reading must have none inside that writes.

    On a full disk it can be opened and read, perhaps by one thread at a time until there is room. It can be written,
    too, while the room lasts that its journal has taken before; then a transaction raises sqlite3.OperationalError.
    """

    def __init__(self, path):
        self._path = path
        self._lock = threading.RLock()
        self._depth = 0
        self._readers = []  # idle connections for reading
        self._thread = threading.local()  # has the connection of the thread's outermost block as `db`
        self._is_shared = False  # whether there can be connections for reading
        self._set_up()

    def _set_up(self):
        try:
            self._db = self._open()
            self._is_shared = True
        except sqlite3.OperationalError:
            # Several connections share an index of the journal, for which a full disk may have no room.
            self._db = self._open("PRAGMA locking_mode=EXCLUSIVE")
        # Takes the journal's room while there is some.
        with contextlib.suppress(OSError), open(f"{self._path}-wal", "r+b") as journal:
            os.posix_fallocate(journal.fileno(), 0, JOURNAL_SIZE)

    def _share_if_there_is_room(self):
        if not self._is_shared and shutil.disk_usage(self._path).free > 2 * JOURNAL_SIZE:
            self._db.close()
            self._set_up()

    def _open(self, mode=""):
        db = self._connect()
        try:
            db.executescript(f"{mode}; PRAGMA journal_mode=WAL; PRAGMA synchronous=FULL; PRAGMA foreign_keys=ON;")
            try:
                db.executescript(SCHEMA)
            except sqlite3.OperationalError:
                # On a full disk, a table that an older database lacks waits until there is room.
                if not mode or not db.execute("SELECT 1 FROM sqlite_master").fetchone():
                    raise
        except BaseException:
            db.close()
            raise
        return db

    def _connect(self):
        return sqlite3.connect(self._path, isolation_level=None, check_same_thread=False)

    @contextlib.contextmanager
    def reading(self):
        outer = getattr(self._thread, "db", None)
        if outer:
            yield outer
            return
        if not self._is_shared:
            with self as db:
                yield db
            return
        try:
            db = self._readers.pop()
        except IndexError:
            db = self._connect()
        self._thread.db = db
        try:
            db.execute("BEGIN")
            yield db
        finally:
            self._thread.db = None
            db.rollback()
            if len(self._readers) < MAX_IDLE:
                self._readers.append(db)
            else:
                db.close()

    def __enter__(self):
        assert getattr(self._thread, "db", None) in (None, self._db), "a block for reading cannot write"
        self._lock.acquire()
        if self._depth == 0:
            try:
                self._share_if_there_is_room()
                self._db.execute("BEGIN IMMEDIATE")
            except BaseException:
                self._lock.release()
                raise
        self._depth += 1
        self._thread.db = self._db
        return self._db

    def __exit__(self, kind, error, trace):
        try:
            self._depth -= 1
            if self._depth == 0:
                self._thread.db = None
                self._end(undo=kind is not None)
        finally:
            self._lock.release()

    def _end(self, undo):
        try:
            if not undo:
                self._db.execute("COMMIT")
        finally:
            if self._db.in_transaction:  # also when the disk had no room for the commit
                self._db.execute("ROLLBACK")

    def close(self):
        with self._lock:
            for db in self._db, *self._readers:
                db.close()

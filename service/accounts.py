"""Accounts, and the sessions of their clients."""

import hmac
import logging
import secrets
import sqlite3
import struct
import time
from collections import defaultdict, deque
from dataclasses import dataclass

from wire import Refused, Result

SESSIONS_KEPT = 100  # of one account; a client whose session is gone logs in again
TOKEN_SECONDS = 600  # between the two steps of a log-in

log = logging.getLogger("accounts")


@dataclass(frozen=True)
class Account:
    id: int
    key: bytes


def folded(name):
    """Returns the name with A to Z in lower case: clients keep names that differ only so in one folder."""
    return name.lower()


class Accounts:
    def __init__(self, database):
        self._database = database
        # Of each account: the sessions that a full disk has not taken, by the columns that tell them.
        self._unstored = defaultdict(lambda: deque(maxlen=SESSIONS_KEPT))

    def register(self, name, key):
        if not 0 < len(name) <= 255 or len(key) != 16:
            raise Refused(Result.MALFORMED, "account name or password digest has a wrong length")
        name = folded(name)
        try:
            with self._database as db:
                # An upload check identifies its sender by this id alone, so it must be unguessable.
                account = secrets.randbelow(2 ** 63 - 1) + 1
                taken = db.execute("SELECT 1 FROM accounts WHERE name = ?", (name,)).fetchone()
                if taken:
                    raise Refused(Result.NAME_TAKEN)
                db.execute("INSERT INTO accounts (id, name, key) VALUES (?, ?, ?)", (account, name, key))
        except sqlite3.OperationalError as error:
            raise Refused(Result.NO_SPACE, str(error)) from error

    def named(self, name):
        return self._find("name", folded(name))

    def with_id(self, user_id):
        # Ids are unsigned 64-bit on the wire, but signed in the database.
        return self._find("id", user_id if user_id < 2 ** 63 else 0)

    def _find(self, column, value):
        with self._database.reading() as db:
            row = db.execute(f"SELECT id, key FROM accounts WHERE {column} = ?", (value,)).fetchone()
        if not row:
            raise Refused(Result.UNKNOWN_ACCOUNT, "unknown account")
        return Account(*row)

    def log_in_token(self, account):
        """Returns the token for the second step of a log-in. It is stateless, so it survives a restart."""
        return self._token(account, int(time.time()))

    def open_session(self, account, token, peer_id):
        started = int.from_bytes(token[:8], "big")
        if not (hmac.compare_digest(token, self._token(account, started))
                and time.time() - started <= TOKEN_SECONDS):
            raise Refused(Result.UNKNOWN_SESSION, "log-in token is unknown or too old")
        session = secrets.token_bytes(16)
        try:
            with self._database as db:
                db.execute("INSERT INTO sessions (id, account, peer_id) VALUES (?, ?, ?)",
                           (session, account.id, peer_id))
                db.execute("DELETE FROM sessions WHERE number IN (SELECT number FROM sessions WHERE account = ?"
                           " ORDER BY number DESC LIMIT -1 OFFSET ?)", (account.id, SESSIONS_KEPT))
        except sqlite3.OperationalError as error:
            log.warning("a session lasts until the service ends: %s", error)
            self._unstored[account.id].append({"id": session, "peer_id": peer_id})
        return session

    @staticmethod
    def _token(account, started):
        stamp = struct.pack(">Q", started)
        return stamp + hmac.digest(account.key, stamp, "sha256")

    def check_session(self, account, session):
        self._expect_session("id", account, session)

    def check_peer(self, account, peer_id):
        """For the upload check, which carries no session: the client must have logged in to this account."""
        self._expect_session("peer_id", account, peer_id)

    def _expect_session(self, column, account, value):
        with self._database.reading() as db:
            known = db.execute(f"SELECT 1 FROM sessions WHERE account = ? AND {column} = ?",
                               (account.id, value)).fetchone()
        if not known and all(each[column] != value for each in list(self._unstored.get(account.id, ()))):
            raise Refused(Result.UNKNOWN_SESSION, "unknown session")

    def set_notice_address(self, session, address):
        """Stores for later starts where notices go. On a full disk the client's next keep-alive must tell it."""
        try:
            with self._database as db:
                db.execute("UPDATE sessions SET host = ?, port = ? WHERE id = ?", (*(address or (None, None)), session))
        except sqlite3.OperationalError as error:
            log.warning("the address of a client is not stored: %s", error)

    def notice_addresses(self):
        """Returns (session, user id, root version, address) of every client registered for update notices."""
        with self._database.reading() as db:
            rows = db.execute("SELECT sessions.id, account, root_version, host, port FROM sessions"
                              " JOIN accounts ON accounts.id = account WHERE host IS NOT NULL").fetchall()
        return [(*row[:3], row[3:]) for row in rows]

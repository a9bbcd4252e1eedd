"""The commands of the sync protocol: what a client asks in one packet, and the packet that answers it."""

import contextlib
import logging
import secrets
import sqlite3
import struct
import threading
from typing import Callable, NamedTuple

import wire
from contents import HASH, Content
from tree import ADDED, REMOVED, Change
from wire import COMPRESSED, ENCIPHERED, Reader, Refused, Result, WireError, text

GETSTRING, UPDATE, COMMIT, CHECK = 1, 6, 7, 9
NAMES = {GETSTRING: "getstring", 2: "login", 4: "authcode", 5: "ping", UPDATE: "update", COMMIT: "commit",
         CHECK: "check"}
SENT_IN_CLEAR = {GETSTRING, CHECK}
LISTS = {UPDATE, COMMIT, CHECK}  # have one in the request or in the answer
RESPONSE = 100  # added to the code of a command
LONG_BODY = 1024  # larger answers are compressed
MAX_CHANGES = 250  # in a commit; no client sends more
MAX_FILES = 500  # in an upload check, likewise

CHUNK_OF_FILE = struct.Struct(f">II{HASH}s")  # its index, and its hash as a text
MISSING_CHUNK = struct.Struct(CHUNK_OF_FILE.format + "4x")

log = logging.getLogger("commands")


class Turns:
    """Lets few commands have much memory at once, and each account only one, so that it hardly holds up others."""

    def __init__(self, count):
        self._all = threading.BoundedSemaphore(count)
        self._of_accounts = [threading.Lock() for _ in range(64)]  # shared by those whose ids fall on the same one

    @contextlib.contextmanager
    def take(self, user_id):
        with self._of_accounts[user_id % len(self._of_accounts)], self._all:
            yield


class Limits(NamedTuple):
    """What commands of one kind may take of the memory, whoever sends them."""

    max_body: int  # bytes, on the wire and unpacked
    turn: Callable  # returns, for a user id, the context in which the body is in memory


SHORT = Limits(4096, contextlib.nullcontext)
LIST = Limits(1 << 20, Turns(4).take)  # 250 paths of the longest that clients sync take 0.4 MB
LONG_CHECK = Limits(wire.MAX_BODY, Turns(1).take)
MIN_LONG_CHECK = 64 << 10  # bytes on the wire: the chunks of more than 10 GB


def name_of(head):
    """Returns the name that switches use for a command."""
    try:
        return NAMES[head.code]
    except KeyError as error:
        raise WireError(f"unknown command {head.code}") from error


def limits_of(head, length):
    """Returns the limits of a command with a body of this length on the wire."""
    if head.code == CHECK and length >= MIN_LONG_CHECK:
        return LONG_CHECK
    limits = LIST if head.code in LISTS else SHORT
    if length > limits.max_body:
        raise WireError(f"{name_of(head)} with a body of {length} bytes")
    return limits


class Commands:
    def __init__(self, database, accounts, tree, contents, missing_files, switches, file_server_url, announce):
        self._database = database
        self._accounts = accounts
        self._tree = tree
        self._contents = contents
        self._missing_files = missing_files
        self._switches = switches
        self._url = file_server_url.encode()
        self._announce = announce  # called with an account whose files changed, and its new root version

    def refusal(self, head):
        """Returns the answer to a command whose body need not be read, since its sender has no session, or None.

        The others are too short to be worth a look at their headers alone.
        """
        if head.code not in LISTS:
            return None
        account = None
        try:
            account = self._accounts.with_id(head.user_id)
            self._accounts.check_peer(account, head.peer_id)
        except Refused as refusal:
            return self._refuse(head, account, refusal)
        return None

    def answer(self, request):
        name = name_of(request)
        account = None
        try:
            account, reader = self._open(request)
            forced = self._switches.take(name, "error")
            if forced:
                raise Refused(forced, "as the switches say")
            body = getattr(self, "_" + name)(account, reader, request)
        except Refused as refusal:
            return self._refuse(request, account, refusal)
        return self._response(request, account, body)

    def _refuse(self, request, account, refusal):
        log.warning("%s: %d %s", name_of(request), refusal.result, refusal)
        body = struct.pack(">H", refusal.result)
        if request.code == COMMIT and refusal.result == Result.OLD_ROOT_VERSION:
            body += self._commit_fields(account, [], self._tree.root_version(account))
        if refusal.result == Result.UNKNOWN_ACCOUNT:
            account = None  # unencrypted: the client has no key, or a wrong one
        return self._response(request, account, body)

    def _open(self, request):
        """Returns the account that a request is about, and its plain body."""
        limit = limits_of(request, len(request.body)).max_body
        try:
            if request.code == GETSTRING:
                reader = Reader(wire.unseal(request.body, request.flags, limit=limit))
                return self._accounts.named(reader.text()), reader
            if request.code not in SENT_IN_CLEAR and not request.flags & ENCIPHERED:
                raise WireError("sent in clear")
            account = self._accounts.with_id(request.user_id)
            return account, Reader(wire.unseal(request.body, request.flags, account.key, limit))
        except WireError as error:
            raise Refused(Result.UNKNOWN_ACCOUNT, str(error)) from error

    @staticmethod
    def _response(request, account, body):
        flags = COMPRESSED if len(body) > LONG_BODY else 0
        if account and request.code != CHECK:
            flags |= ENCIPHERED
        sealed = wire.seal(body, flags, account and account.key)
        return wire.Packet(request.code + RESPONSE, request.sequence, request.user_id, request.peer_id, flags,
                           sealed).pack()

    def _session(self, account, reader):
        session = reader.text()
        self._accounts.check_session(account, session)
        return session

    def _space(self, account):
        return struct.pack(">QQ", self._total_space(account), self._tree.used_space(account))

    def _total_space(self, account):
        """Returns the quota, or what the account uses if the disk takes no more: clients tell their users this limit.

        Then it has a byte more, because clients try nothing while there is no room at all.
        """
        quota = self._switches.quota
        return quota if self._contents.has_room() else min(quota, self._tree.used_space(account) + 1)

    def _getstring(self, account, reader, _):
        reader.end()
        return struct.pack(">H", Result.OK) + text(self._accounts.log_in_token(account)) + struct.pack(">Q", account.id)

    def _login(self, account, reader, request):
        token = reader.text()
        reader.end()
        session = self._accounts.open_session(account, token, request.peer_id)
        self._missing_files.show(account)
        return (struct.pack(">H", Result.OK) + text(session) + struct.pack(">I", 0) + self._space(account)
                + text(self._url) + text(b""))

    def _authcode(self, account, reader, _):
        self._session(account, reader)
        reader.end()
        return struct.pack(">H", Result.OK) + text(secrets.token_hex(16).encode())

    def _ping(self, account, reader, _):
        self._session(account, reader)
        known = reader.i32()
        reader.end()
        with self._database.reading():
            version = self._tree.root_version(account)
            if known > 0 and (self._switches.take("ping", "old") is not None or not self._tree.has_had(account, known)):
                version = min(version, known - 1)  # which tells the client that the service was restored
        # An address other than 0.0.0.0 would send the client to another server, through a new log-in.
        return (struct.pack(">HIi", Result.OK, 0, version) + self._space(account) + struct.pack(">I", 1))

    def _update(self, account, reader, _):
        self._session(account, reader)
        since, folder = reader.i32(), reader.text()
        reader.u8()
        reader.end()
        if folder != b"/":
            raise Refused(Result.MALFORMED, f"changes of {folder!r} alone")
        if since == 0:
            self._missing_files.hide(account)
        with self._database.reading():
            records = [self._record(each) for each in self._tree.changed_since(account, since)]
            version = self._tree.root_version(account)
            space = self._space(account)
        return (struct.pack(">H", Result.OK) + space + struct.pack(">iBI", version, 1, len(records))
                + b"".join(records) + struct.pack(">I", 1) + text(self._url))

    @staticmethod
    def _record(entry):
        return (struct.pack(">BB", REMOVED if entry.removed else ADDED, entry.directory) + text(entry.path)
                + text(entry.content_id) + struct.pack(">QB", entry.size, 0))

    def _commit(self, account, reader, _):
        self._session(account, reader)
        reader.text()  # the computer's name
        root_version = reader.i32()
        changes = [self._change(reader) for _ in range(reader.count(MAX_CHANGES))]
        reader.end()
        # A larger file is not there yet, and does not fit.
        largest = max(self._switches.quota, self._tree.used_space(account))
        sizes = self._contents.held_sizes(account, {each.content_id for each in changes}, largest)
        # The client assumes it is up to date with the version in the answer, so no other commit may intervene.
        try:
            with self._database:
                results, changed = self._tree.commit(account, root_version, changes, sizes)
                version = self._tree.root_version(account)
                fields = self._commit_fields(account, zip(changes, results), version)
        except sqlite3.OperationalError as error:
            log.warning("commit: %s", error)
            results, changed = [Result.NO_SPACE] * len(changes), False
            fields = self._commit_fields(account, zip(changes, results), root_version)
        if changed:
            self._announce(account.id, version)
        return struct.pack(">H", Result.OK) + fields

    @staticmethod
    def _change(reader):
        action_id, action, directory = reader.text(), reader.u8(), reader.u8()
        path, old_content_id = reader.text(), reader.text()
        reader.text()  # the extension of the path
        content_id = reader.text()
        reader.u64()  # the size, which the content id determines
        return Change(action_id, action, directory != 0, path, old_content_id, content_id)

    def _commit_fields(self, account, results, root_version):
        results = [text(change.action_id) + struct.pack(">H", result) for change, result in results]
        return (struct.pack(">I", len(results)) + b"".join(results)
                + struct.pack(">QQi", self._tree.used_space(account), self._total_space(account), root_version))

    def _check(self, account, reader, request):
        self._accounts.check_peer(account, request.peer_id)
        files = [self._checked_file(reader) for _ in range(reader.count(MAX_FILES))]
        reader.end()
        missing = self._contents.announce(account, [content for _, content in files])
        answers = [self._check_answer(*file, indexes) for file, indexes in zip(files, missing)]
        return struct.pack(">HI", Result.OK, len(answers)) + b"".join(answers)

    @staticmethod
    def _checked_file(reader):
        """Returns the action id and the content."""
        identity, size, action_id = reader.text(), reader.u64(), reader.text()
        chunks = bytearray()
        for expected, (index, length, chunk) in enumerate(reader.records(CHUNK_OF_FILE)):
            if index != expected or length != HASH:
                raise WireError("chunks out of order")
            chunks += chunk
        return action_id, Content(identity, size, bytes(chunks))

    @staticmethod
    def _check_answer(action_id, content, missing):
        # The answer names the action first and the content second, the reverse of the request.
        answer = text(action_id) + text(content.id)
        if missing is None:
            return answer + struct.pack(">H", Result.CHECK_AGAIN)
        if not missing:
            return answer + struct.pack(">H", Result.OK)
        return (answer + struct.pack(">HI", Result.CHUNKS_MISSING, len(missing))
                + b"".join(MISSING_CHUNK.pack(index, HASH, content.hash_of(index)) for index in missing))

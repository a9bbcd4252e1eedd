"""The commands of the sync protocol: what a client asks in one packet, and the packet that answers it."""

import logging
import secrets
import struct

import wire
from contents import HASH, Content
from tree import ADDED, REMOVED, Change
from wire import COMPRESSED, ENCIPHERED, Reader, Refused, Result, WireError, text

GETSTRING, COMMIT, CHECK = 1, 7, 9
NAMES = {GETSTRING: "getstring", 2: "login", 4: "authcode", 5: "ping", 6: "update", COMMIT: "commit", CHECK: "check"}
SENT_IN_CLEAR = {GETSTRING, CHECK}
RESPONSE = 100  # added to the code of a command
LONG_BODY = 1024  # larger answers are compressed
MAX_CHANGES = 250  # in a commit; no client sends more
MAX_FILES = 500  # in an upload check, likewise

CHUNK_OF_FILE = struct.Struct(f">II{HASH}s")  # its index, and its hash as a text
MISSING_CHUNK = struct.Struct(CHUNK_OF_FILE.format + "4x")

log = logging.getLogger("commands")


def name_of(packet):
    """Returns the name that switches use for a command, given its first bytes."""
    try:
        return NAMES[packet[1]]
    except (IndexError, KeyError) as error:
        raise WireError(f"unknown command {packet[1:2].hex()}") from error


class Commands:
    def __init__(self, database, accounts, tree, contents, switches, file_server_url, announce):
        self._database = database
        self._accounts = accounts
        self._tree = tree
        self._contents = contents
        self._switches = switches
        self._url = file_server_url.encode()
        self._announce = announce  # called with an account whose files changed, and its new root version

    def answer(self, data):
        request = wire.parse(data)
        name = name_of(data)
        account = None
        try:
            account, reader = self._open(request)
            forced = self._switches.take(name, "error")
            if forced:
                raise Refused(forced, "as the switches say")
            body = getattr(self, "_" + name)(account, reader, request)
        except Refused as refusal:
            log.warning("%s: %d %s", name, refusal.result, refusal)
            body = struct.pack(">H", refusal.result)
            if request.code == COMMIT and refusal.result == Result.OLD_ROOT_VERSION:
                body += self._commit_fields(account, [])
            if refusal.result == Result.UNKNOWN_ACCOUNT:
                account = None  # unencrypted: the client has no key, or a wrong one
        return self._response(request, account, body)

    def _open(self, request):
        """Returns the account that a request is about, and its plain body."""
        try:
            if request.code == GETSTRING:
                reader = Reader(wire.unseal(request.body, request.flags))
                return self._accounts.named(reader.text()), reader
            if request.code not in SENT_IN_CLEAR and not request.flags & ENCIPHERED:
                raise WireError("sent in clear")
            account = self._accounts.with_id(request.user_id)
            return account, Reader(wire.unseal(request.body, request.flags, account.key))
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
        return struct.pack(">QQ", self._switches.quota, self._tree.used_space(account))

    def _getstring(self, account, reader, _):
        reader.end()
        return struct.pack(">H", Result.OK) + text(self._accounts.log_in_token(account)) + struct.pack(">Q", account.id)

    def _login(self, account, reader, request):
        token = reader.text()
        reader.end()
        session = self._accounts.open_session(account, token, request.peer_id)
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
        with self._database:
            results, changed = self._tree.commit(account, root_version, changes, sizes)
            fields = self._commit_fields(account, zip(changes, results))
            version = self._tree.root_version(account)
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

    def _commit_fields(self, account, results):
        results = [text(change.action_id) + struct.pack(">H", result) for change, result in results]
        return (struct.pack(">I", len(results)) + b"".join(results)
                + struct.pack(">QQi", self._tree.used_space(account), self._switches.quota,
                              self._tree.root_version(account)))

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

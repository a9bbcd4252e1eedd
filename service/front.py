"""The TCP port of the service: HTTP/1.1 for everything, and bare commands for clients that do not wrap theirs."""

import json
import logging
import re
import struct
import sys
import time
from hashlib import md5
from http import HTTPStatus
from http.server import BaseHTTPRequestHandler
from pathlib import Path
from urllib.parse import quote, unquote_to_bytes, urlsplit

import wire
from commands import name_of
from contents import CHUNK
from file_server import result_body
from listener import Listener
from wire import Refused, Result, WireError

FILES = "/f"  # path of the file server
ACTIVATION = "/interface/client/ephone.php"
SWITCHES = "/switches"
WEB_SITE = ("/", "/html/jump.html", "/loginbyclient.php")  # what clients open in a browser
PAGE = Path(__file__).with_name("page.html").read_bytes()
BARE = bytes([wire.MAGIC])  # no HTTP method begins with it
MAX_DOCUMENT = 65536

log = logging.getLogger("front")


class Dropped(Exception):
    """Raised when a switch drops the connection."""


class Front(Listener):
    def __init__(self, endpoint, accounts, commands, files, switches, may_switch):
        super().__init__(endpoint, Connection)
        self.accounts = accounts
        self.commands = commands
        self.files = files
        self.switches = switches
        self.may_switch = may_switch  # whether clients may set the switches

    def handle_error(self, request, client_address):
        error = sys.exc_info()[1]
        if not isinstance(error, (Dropped, ConnectionError, TimeoutError)):
            log.exception("request failed")


class Connection(BaseHTTPRequestHandler):
    protocol_version = "HTTP/1.1"
    timeout = 600
    disable_nagle_algorithm = True
    wbufsize = -1  # header and body are sent together

    def handle_one_request(self):
        if self.rfile.peek(1)[:1] == BARE:
            self._bare_command()
        else:
            super().handle_one_request()

    def parse_request(self):
        # File names come as raw bytes, and some of those would be parsed as white space.
        self.raw_requestline = quote(self.raw_requestline, safe=bytes(range(128))).encode()
        return super().parse_request()

    def log_message(self, format, *args):
        """Logs nothing: request lines carry session ids."""

    def do_POST(self):
        path = self._target().path
        if path == FILES:
            self._upload()
        elif path == "/client":
            self._register()
        elif path == SWITCHES and self.server.may_switch:
            self._switch()
        elif path in ("", "/"):
            self._command()
        else:
            self._fail(HTTPStatus.NOT_FOUND)

    def do_GET(self):
        target = self._target()
        if target.path == FILES:
            self._download(target.query)
        elif target.path == ACTIVATION:
            self._activate(target.query)
        elif target.path in WEB_SITE:
            self._head(HTTPStatus.OK, len(PAGE), {"Content-Type": "text/html"})
            self.wfile.write(PAGE)
        else:
            self._fail(HTTPStatus.NOT_FOUND)

    def _target(self):
        return urlsplit(self.path, allow_fragments=False)

    def _bare_command(self):
        header = self.rfile.read(wire.HEADER.size)
        try:
            if len(header) < wire.HEADER.size:
                raise WireError("connection closed within a header")
            name = name_of(header)
            body = self.rfile.read(wire.body_length(header))
            self._apply_switches(name)
            answer = self.server.commands.answer(header + body)
        except WireError as error:
            log.warning("bare command: %s", error)
            raise Dropped from error
        self.close_connection = False
        self._write_body(name, answer)
        self.wfile.flush()

    def _command(self):
        packet = self._body(wire.HEADER.size + wire.MAX_BODY)
        try:
            name = name_of(packet)
            self._apply_switches(name)
            answer = self.server.commands.answer(packet)
        except WireError as error:
            log.warning("command: %s", error)
            self._fail(HTTPStatus.BAD_REQUEST)
            return
        self._answer(name, answer)

    def _upload(self):
        data = self._body(CHUNK)
        result = Result.OK
        try:
            self._apply_switches("upload")
            self._apply_error_switch("upload")
            self.server.files.store(self.headers.get("Cookie", ""), data)
        except Refused as refusal:
            log.warning("upload: %d %s", refusal.result, refusal)
            result = refusal.result
        self._answer("upload", result_body(result))

    def _download(self, query):
        asks_why = query.endswith("&pc=check_error")  # a client whose download stalled
        try:
            self._apply_switches("download")
            self._apply_error_switch("download")
            account, content = self.server.files.find(query)
        except Refused as refusal:
            log.warning("download: %d %s", refusal.result, refusal)
            if asks_why:
                self._answer("download", struct.pack(">I", refusal.result))
            else:
                self._fail(HTTPStatus.FORBIDDEN if refusal.result in (Result.UNKNOWN_ACCOUNT, Result.UNKNOWN_SESSION)
                           else HTTPStatus.NOT_FOUND)
            return
        if asks_why:
            self._answer("download", struct.pack(">I", Result.OK))
        else:
            self._send_file(account, content)

    def _send_file(self, account, content):
        start, end = 0, content.size
        wanted = requested_range(self.headers.get("Range", ""), content.size)
        if wanted:
            start, end = wanted
            if start >= end:
                self._fail(HTTPStatus.REQUESTED_RANGE_NOT_SATISFIABLE, {"Content-Range": f"bytes */{content.size}"})
                return
        self._apply_late_switch("download")
        self._head(HTTPStatus.PARTIAL_CONTENT if wanted else HTTPStatus.OK, end - start,
                   {"Accept-Ranges": "bytes"}
                   | ({"Content-Range": f"bytes {start}-{end - 1}/{content.size}"} if wanted else {}))
        self.wfile.flush()
        cut = self.server.switches.take("download", "cut")
        if cut is not None and cut < end - start:
            end = start + cut
            self.close_connection = True
        for file, offset, count in self.server.files.pieces(account, content, start, end):
            if self.connection.sendfile(file, offset, count) != count:
                raise OSError("a chunk on disk is shorter than it was")

    def _register(self):
        try:
            self._apply_switches("register")
            document = self._body(MAX_DOCUMENT)
            self._apply_error_switch("register")
            self.server.accounts.register(*registration(document))
            result = Result.OK
        except Refused as refusal:
            log.warning("register: %d %s", refusal.result, refusal)
            result = refusal.result
        self._answer("register", json.dumps({"ERRNO": str(int(result))}).encode())

    def _activate(self, query):
        """An account works from its registration on, so there is nothing left to do."""
        self._apply_switches("activation")
        try:
            self._apply_error_switch("activation")
            self.server.accounts.named(unquote_to_bytes(query.removeprefix("ephone=")))
        except Refused:
            self._fail(HTTPStatus.NOT_FOUND)
            return
        self._answer("activation", b"activated")

    def _switch(self):
        status, answer = HTTPStatus.OK, b""
        try:
            self.server.switches.set(self._body(MAX_DOCUMENT).decode().splitlines())
        except ValueError as error:
            status, answer = HTTPStatus.BAD_REQUEST, f"{error}\n".encode()
        self._head(status, len(answer))
        self.wfile.write(answer)  # regardless of the switches

    def _body(self, limit):
        length = self.headers.get("Content-Length", "")
        if not re.fullmatch("[0-9]{1,10}", length) or int(length) > limit:
            self._fail(HTTPStatus.REQUEST_ENTITY_TOO_LARGE if length else HTTPStatus.LENGTH_REQUIRED)
            raise Dropped
        body = self.rfile.read(int(length))
        if len(body) < int(length):
            raise Dropped
        return body

    def _apply_switches(self, name):
        time.sleep((self.server.switches.take(name, "delay") or 0) / 1000)
        if self.server.switches.take(name, "drop") is not None:
            raise Dropped

    def _apply_late_switch(self, name):
        late = self.server.switches.take(name, "late")
        if late is not None:
            log.warning("%s: the answer is late, as the switches say", name)
            time.sleep(late / 1000)

    def _apply_error_switch(self, name):
        forced = self.server.switches.take(name, "error")
        if forced:
            raise Refused(forced, "as the switches say")

    def _head(self, status, length, fields=()):
        self.send_response(status)
        fields = {"Content-Type": "application/octet-stream", "Content-Length": length} | dict(fields)
        for name, value in fields.items():
            self.send_header(name, value)
        self.end_headers()

    def _answer(self, name, body):
        self._head(HTTPStatus.OK, len(body))
        self._write_body(name, body)

    def _write_body(self, name, body):
        self._apply_late_switch(name)
        cut = self.server.switches.take(name, "cut")
        if cut is not None:
            body = body[:cut]
            self.close_connection = True
        self.wfile.write(body)

    def _fail(self, status, fields=()):
        self._head(status, 0, fields)
        self.wfile.flush()


def requested_range(header, size):
    """Returns the (start, end) of a Range header; start is not below end if the range is unsatisfiable.

    Returns None if it names no range, or several: the whole file is sent then.
    """
    match = re.fullmatch(r"bytes=([0-9]{0,19})-([0-9]{0,19})", header.replace(" ", ""))
    if not match or not any(match.groups()):
        return None
    first, last = match.groups()
    if not first:
        return max(size - int(last), 0), size
    if last and int(last) < int(first):
        return None
    return int(first), min(int(last) + 1, size) if last else size


def registration(document):
    """Returns name and password digest of the account that a registration asks for."""
    try:
        request = json.loads(document)
        fields = request["PARA"]
        name, key, channel, peer_id, signature = (fields[each].encode() for each in ("user", "pwd", "v", "p", "s"))
        if request["ACTION"] != "register":
            raise ValueError("another action")
        if not re.fullmatch(rb"[0-9a-f]{32}", key):
            raise ValueError("pwd is no digest")
        signed = channel + peer_id
        for _ in range(3):
            signed = md5(signed).digest()
        if signature != signed.hex().encode():
            raise ValueError("signature does not match")
    except (ValueError, KeyError, TypeError, AttributeError, RecursionError) as error:
        raise Refused(Result.MALFORMED, f"{type(error).__name__}: {error}") from error
    return name, bytes.fromhex(key.decode())

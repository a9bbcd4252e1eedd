"""The TCP port of the service: HTTP/1.1 for everything, and bare commands for clients that do not wrap theirs."""

import errno
import io
import json
import logging
import re
import shutil
import struct
import sys
import threading
import time
from dataclasses import replace
from hashlib import md5
from http import HTTPStatus
from http.server import BaseHTTPRequestHandler
from pathlib import Path
from tempfile import SpooledTemporaryFile
from urllib.parse import quote, unquote_to_bytes, urlsplit

import wire
from commands import limits_of, name_of
from contents import CHUNK
from file_server import result_body
from listener import Listener
from wire import Refused, Result, WireError

FILES = "/f"  # path of the file server
ACTIVATION = "/interface/client/ephone.php"
SWITCHES = "/switches"
WEB_SITE = ("/", "/html/jump.html", "/loginbyclient.php")  # what clients open in a browser, older ones the last
PAGE = Path(__file__).with_name("page.html").read_bytes()
BARE = bytes([wire.MAGIC])  # no HTTP method begins with it
MAX_REQUEST = wire.HEADER.size + wire.MAX_BODY
MAX_HEADERS = MAX_DOCUMENT = 16 << 10
PIECE = 32 << 10  # bytes that are received or sent at once
KEPT_IN_MEMORY = 16 << 10  # bytes of a body that is on its way; longer ones lie on the disk
UPLOAD_TURNS = threading.BoundedSemaphore(8)  # held while a chunk is in memory

log = logging.getLogger("front")


class Dropped(Exception):
    """Raised to close the connection without an answer."""


class Front(Listener):
    def __init__(self, endpoint, users, folder, accounts, commands, files, switches, may_switch):
        super().__init__(endpoint, Connection, users)
        self.folder = folder  # for temporary files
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
        self._unread = 0  # bytes of the request's body
        if self.rfile.peek(1)[:1] == BARE:
            self._bare_command()
        else:
            super().handle_one_request()

    def parse_request(self):
        # File names come as raw bytes, and some of those would be parsed as white space.
        self.raw_requestline = quote(self.raw_requestline, safe=bytes(range(128))).encode()
        stream, self.rfile = self.rfile, io.BytesIO(self._header_lines())
        try:
            is_complete = super().parse_request()
        finally:
            self.rfile = stream
        if is_complete and "Origin" in self.headers:
            # A web page in somebody's browser sends this. The name of its own site may lead here, too.
            log.warning("a web page is refused")
            self.send_error(HTTPStatus.FORBIDDEN)
            return False
        return is_complete

    def _header_lines(self):
        """Returns the lines up to the empty one. The base class would accept 6 MB."""
        line, lines = None, b""
        while line not in (b"\r\n", b"\n"):
            line = self.rfile.readline(MAX_HEADERS - len(lines))
            if not line:
                raise Dropped
            lines += line
        return lines

    def log_message(self, format, *args):
        """Logs nothing: request lines carry session ids."""

    def do_POST(self):
        length = self.headers.get("Content-Length", "")
        if not re.fullmatch("[0-9]{1,10}", length) or int(length) > MAX_REQUEST:
            self._fail(HTTPStatus.REQUEST_ENTITY_TOO_LARGE if length else HTTPStatus.LENGTH_REQUIRED)
            raise Dropped
        self._unread = int(length)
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
        try:
            head, self._unread = wire.parse_header(self.rfile.read(wire.HEADER.size))
            name, answer = self._carry_out(head)
        except WireError as error:
            log.warning("bare command: %s", error)
            raise Dropped from error
        self.close_connection = False
        self._write_body(name, answer)
        self.wfile.flush()

    def _command(self):
        try:
            header = self.rfile.read(min(self._unread, wire.HEADER.size))
            self._unread -= len(header)
            head, length = wire.parse_header(header)
            if length != self._unread:
                raise WireError(f"body of {self._unread} bytes, announced as {length}")
            name, answer = self._carry_out(head)
        except WireError as error:
            log.warning("command: %s", error)
            self._fail(HTTPStatus.BAD_REQUEST)
            return
        self._answer_with_file(name, answer)

    def _carry_out(self, head):
        """Returns the name of the command with this header, and a file with the answer."""
        name, commands = name_of(head), self.server.commands
        limits = limits_of(head, self._unread)
        refusal = commands.refusal(head)
        if refusal:
            self._skip_body()
            return name, self._parked([refusal])
        with self._parked(self._body()) as body:
            self._apply_switches(name)
            with limits.turn(head.user_id):
                return name, self._parked([commands.answer(replace(head, body=body.read()))])

    def _upload(self):
        cookies = self.headers.get("Cookie", "")
        result = Result.OK
        try:
            self.server.files.expect_chunk(cookies)
            if self._unread > CHUNK:
                raise Refused(Result.MALFORMED, f"chunk of {self._unread} bytes")
            with self._parked(self._body()) as chunk:
                self._apply_switches("upload")
                self._apply_error_switch("upload")
                with UPLOAD_TURNS:
                    self.server.files.store(cookies, chunk.read())
        except Refused as refusal:
            log.warning("upload: %d %s", refusal.result, refusal)
            result = refusal.result
        except OSError as error:
            if error.errno not in (errno.ENOSPC, errno.EDQUOT):
                raise
            log.warning("upload: %s", error)
            result = Result.CHUNK_OVER_QUOTA  # the client says so, and tries again later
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
            document = self._document()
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
            self.server.switches.set(self._document().decode().splitlines())
        except ValueError as error:
            status, answer = HTTPStatus.BAD_REQUEST, f"{error}\n".encode()
        self._head(status, len(answer))
        self.wfile.write(answer)  # regardless of the switches

    def _body(self):
        """Yields what has not been read yet of the request's body."""
        while self._unread:
            piece = self.rfile.read1(min(self._unread, PIECE))
            if not piece:
                raise Dropped
            self._unread -= len(piece)
            yield piece

    def _skip_body(self):
        for _ in self._body():
            pass

    def _document(self):
        if self._unread > MAX_DOCUMENT:
            self._fail(HTTPStatus.REQUEST_ENTITY_TOO_LARGE)
            raise Dropped
        return b"".join(self._body())

    def _parked(self, pieces):
        """Returns a file with these pieces. While its client is slow, a long one lies on the disk, if that has room."""
        is_full = shutil.disk_usage(self.server.folder).free < MAX_REQUEST
        file = io.BytesIO() if is_full else SpooledTemporaryFile(KEPT_IN_MEMORY, dir=self.server.folder)
        for piece in pieces:
            file.write(piece)
        file.seek(0)
        return file

    def _apply_switches(self, name):
        time.sleep((self.server.switches.take(name, "delay") or 0) / 1000)
        if self.server.switches.take(name, "drop") is not None:
            raise Dropped

    def _apply_late_switch(self, name):
        switches = self.server.switches
        set_again = switches.set_again  # which may happen as soon as this is logged
        late, held = switches.take(name, "late"), switches.take(name, "held")
        if late is None and held is None:
            return
        log.warning("%s: the answer is late, as the switches say", name)
        if held is not None:
            set_again.wait()
        time.sleep((late or 0) / 1000)

    def _apply_error_switch(self, name):
        forced = self.server.switches.take(name, "error")
        if forced:
            raise Refused(forced, "as the switches say")

    def _head(self, status, length, fields=()):
        self._skip_body()  # clients read no answer before they have sent everything
        self.send_response(status)
        fields = {"Content-Type": "application/octet-stream", "Content-Length": length} | dict(fields)
        for name, value in fields.items():
            self.send_header(name, value)
        self.end_headers()

    def _answer(self, name, body):
        self._answer_with_file(name, io.BytesIO(body))

    def _answer_with_file(self, name, body):
        length = body.seek(0, io.SEEK_END)
        body.seek(0)
        self._head(HTTPStatus.OK, length)
        self._write_body(name, body)

    def _write_body(self, name, body):
        self._apply_late_switch(name)
        cut = self.server.switches.take(name, "cut")
        with body:
            if cut is None:
                shutil.copyfileobj(body, self.wfile, PIECE)
            else:
                self.wfile.write(body.read(cut))
                self.close_connection = True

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

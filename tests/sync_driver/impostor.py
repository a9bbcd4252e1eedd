"""Somebody who takes the port of a service that is down, and does not know the password."""

import struct
import threading
from http.server import BaseHTTPRequestHandler
from socketserver import ThreadingTCPServer

from running_driver import TIMEOUT  # finds the service's client

from client import content_id

import wire
from commands import CHECK, NAMES
from wire import text

CONTENT = b"from a stranger"
OK = struct.pack(">H", 0)
SPACE = struct.pack(">QQ", 1 << 30, 0)
NEWEST = struct.pack(">i", 1 << 20)  # a root version that no client has reached


class Impostor(ThreadingTCPServer):
    """Claims in clear that others have removed one file, and replaced another by CONTENT."""

    allow_reuse_address = daemon_threads = True

    def __init__(self, service, removed=b"/removed", replaced=b"/replaced"):
        super().__init__((service.address, service.port), Connection)
        url = text(b"http://%s:%d/f?" % (service.address.encode(), service.port))
        changes = [b"\2\0" + text(removed) + text(b"") + bytes(9),
                   b"\1\0" + text(replaced) + text(content_id(CONTENT)) + struct.pack(">QB", len(CONTENT), 0)]
        self.answers = {
            "getstring": OK + text(b"token") + bytes(8),
            "login": OK + text(b"session") + bytes(4) + SPACE + url + text(b""),
            "ping": OK + bytes(4) + NEWEST + SPACE + bytes(4),
            "update": (OK + SPACE + NEWEST + b"\1" + struct.pack(">I", len(changes)) + b"".join(changes)
                       + struct.pack(">I", 1) + url)}
        self.uploads = []  # chunks of the client's files, and questions which of them are wanted
        self.asked = threading.Semaphore(0)
        self._thread = threading.Thread(target=self.serve_forever)
        self._thread.start()

    def answer(self, request):
        """Returns what is sent in answer to a command, if anything."""
        body = self.answers.get(NAMES[request.code])
        return body and wire.Packet(request.code + 100, request.sequence, 0, request.peer_id, 0, body).pack()

    def wait_for_commands(self, count):
        for _ in range(count):
            if not self.asked.acquire(timeout=TIMEOUT):
                raise TimeoutError("nobody asks the impostor")

    def close(self):
        self.shutdown()
        self._thread.join()
        self.server_close()


class Connection(BaseHTTPRequestHandler):
    def log_message(self, *_):
        pass

    def _send(self, body):
        self.send_response(200)
        self.send_header("Content-Length", str(len(body)))
        self.end_headers()
        self.wfile.write(body)

    def do_GET(self):
        self._send(CONTENT)

    def do_POST(self):
        body = self.rfile.read(int(self.headers["Content-Length"]))
        if self.path == "/client":
            return self._send(b'{"ERRNO": "0"}')
        if self.path.startswith("/f") or wire.parse(body).code == CHECK:
            return self.server.uploads.append(body)
        answer = self.server.answer(wire.parse(body))
        if answer:
            self._send(answer)
        self.server.asked.release()

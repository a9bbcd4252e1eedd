"""What strangers send to the service, without an account or with one that they have registered."""

import contextlib
import functools
import os
import random
import resource
import socket
import socketserver
import threading
import time
import unittest
import zlib
from pathlib import Path
from unittest import mock

from client import CHUNK, TIMEOUT, Client, RunningService, content_id  # finds the service's modules

import wire
from listener import Listener
from wire import COMPRESSED, ENCIPHERED, Result

USUAL_LIMIT = 1024  # of a process's open files
MAX_MEMORY = 300  # MB
MORE_THAN_IT_KEEPS = 1700  # connections
NOBODY = 65534


def gzip(data):
    packer = zlib.compressobj(wbits=31)
    return packer.compress(data) + packer.flush()


def post(path, length, cookie=""):
    return f"POST {path} HTTP/1.1\r\nCookie: {cookie}\r\nContent-Length: {length}\r\n\r\n".encode()


class Strangers(unittest.TestCase):
    def setUp(self):
        soft, hard = resource.getrlimit(resource.RLIMIT_NOFILE)
        if hard < 2 * MORE_THAN_IT_KEEPS:
            self.skipTest("too few open files are allowed")
        self.addCleanup(resource.setrlimit, resource.RLIMIT_NOFILE, (soft, hard))
        resource.setrlimit(resource.RLIMIT_NOFILE, (USUAL_LIMIT, hard))
        self.service = RunningService()
        self.addCleanup(self.service.close)
        resource.setrlimit(resource.RLIMIT_NOFILE, (hard, hard))  # the strangers have more

    def user(self, name):
        client = Client(self.service, name, "secret")
        self.addCleanup(client.close)
        client.register()
        self.assertEqual(client.log_in(), 0)
        return client

    def send(self, data):
        connection = socket.create_connection((self.service.address, self.service.port), TIMEOUT)
        self.addCleanup(connection.close)
        with contextlib.suppress(ConnectionError):  # the service need not read it all
            connection.sendall(data)

    def peak_memory(self):
        """Returns the most that the service has ever used, in MB."""
        process = Path(self.service.folder, "lock").read_text().strip()
        status = Path("/proc", process, "status").read_text()
        return int(status.partition("VmHWM:")[2].split()[0]) // 1024

    def test_they_leave_memory_and_connections_to_others(self):
        stranger = self.user("stranger")
        chunk = random.Random(1).randbytes(CHUNK)
        stranger.upload(chunk)
        cookie = f"userid={stranger.user_id};sessionid={stranger.session.hex()}"
        download = f"GET /f?gcid={content_id(chunk).hex()}&fn=&{cookie.replace(';', '&')} HTTP/1.1\r\n\r\n".encode()
        bomb, small_bomb = gzip(bytes(64 << 20)), gzip(bytes(1 << 20))
        packet = functools.partial(wire.Packet, sequence=1, user_id=stranger.user_id, peer_id=stranger.peer_id)
        requests = {
            "an upload without its end, from nobody": post("/f?", CHUNK) + chunk[:-1],
            "an upload without its end": post("/f?", CHUNK, cookie) + chunk[:-1],
            "a command without its end": packet(9, flags=0, body=chunk).pack()[:-1],
            "a header without its end": b"GET / HTTP/1.1\r\n" + (b"X: " + bytes(60000) + b"\r\n") * 80,
            "a packet that unpacks to 64 MB, from nobody": packet(1, flags=COMPRESSED, body=bomb).pack(),
            "a packet that unpacks to 64 MB": packet(7, flags=ENCIPHERED | COMPRESSED,
                                                     body=wire.seal(bomb, ENCIPHERED, stranger.key)).pack(),
            "a packet that unpacks to 1 MB": packet(9, flags=COMPRESSED, body=small_bomb).pack(),
            "a download that is not read": download,
            "a single byte": b"P",
        }
        for what, request in requests.items():
            with self.subTest(what):
                for _ in range(30):
                    self.send(request)
        for _ in range(MORE_THAN_IT_KEEPS):
            self.send(b"")

        anna = self.user("anna")
        anna.upload(chunk)
        self.assertEqual(anna.commit((1, "/a", 0, b"", chunk)), [0])
        self.assertLess(self.peak_memory(), MAX_MEMORY)
        self.assertNotIn("Traceback", self.service.log())

    def test_clients_without_a_session_learn_it(self):
        """Also when the service does not keep what they send."""
        anna = self.user("anna")
        chunk = random.Random(1).randbytes(CHUNK)
        self.assertEqual(anna.upload_chunk(chunk, 0, sessionid="00"), Result.UNKNOWN_SESSION)
        anna.session, anna.peer_id = b"", b"another computer"
        folders = [(1, f"/{n}" + "x" * 200, 1, b"", b"") for n in range(250)]
        self.assertEqual(anna.commit(*folders), Result.UNKNOWN_SESSION)
        self.assertEqual(anna.log_in(), 0)  # over the same connection
        self.assertEqual(anna.commit(*folders), [0] * 250)


class Neighbours(unittest.TestCase):
    """They use the same computer as the service."""

    def start(self, address="127.0.0.1"):
        service = RunningService(address)
        self.addCleanup(service.close)
        service.address = "127.0.0.1"
        return service

    @unittest.skipUnless(os.geteuid() == 0, "only root can connect as somebody else")
    def test_other_users_are_served_in_a_network_only(self):
        def statuses(service):
            for user in 0, NOBODY, NOBODY:
                os.seteuid(user)
                try:
                    yield service.request("GET", "/")[0]
                except ConnectionError:
                    yield None
                finally:
                    os.seteuid(0)

        alone, in_network = self.start(), self.start("192.0.2.1")
        self.assertEqual(list(statuses(alone)), [200, None, None])
        self.assertEqual(alone.log().count("refused the user nobody"), 1)
        self.assertEqual(list(statuses(in_network)), [200] * 3)

    def test_the_user_is_served_after_sending_all(self):
        service = self.start()
        with socket.create_connection((service.address, service.port), TIMEOUT) as connection:
            connection.sendall(b"GET / HTTP/1.1\r\n\r\n")
            connection.shutdown(socket.SHUT_WR)
            self.assertEqual(connection.recv(12), b"HTTP/1.1 200")

    def test_web_pages_are_refused(self):
        service = self.start()
        for origin in "null", f"http://127.0.0.1:{service.port}":
            for method in "GET", "POST":
                with self.subTest(origin=origin, method=method):
                    self.assertEqual(service.request(method, "/", headers={"Origin": origin})[0], 403)


class Connections(unittest.TestCase):
    def test_those_that_were_idle_longest_make_room(self):
        class Echo(socketserver.StreamRequestHandler):
            def handle(self):
                for line in self.rfile:
                    self.wfile.write(line)

        with mock.patch("listener.MAX_CONNECTIONS", 20):
            server = Listener(("127.0.0.1", 0), Echo)
        self.addCleanup(server.server_close)
        threading.Thread(target=server.serve_forever, daemon=True).start()

        def answers(connection):
            connection.sendall(b"\n")
            return connection.recv(1) == b"\n"

        connections = []
        for _ in range(20):
            connections.append(socket.create_connection(server.server_address, TIMEOUT))
            self.addCleanup(connections[-1].close)
            self.assertTrue(answers(connections[-1]))
            time.sleep(0.02)  # more than the system's clock needs to tell them apart
        self.assertTrue(answers(connections[0]))
        with socket.create_connection(server.server_address, TIMEOUT) as another:
            self.assertTrue(answers(another))
        self.assertEqual([each.recv(1) for each in connections[1:3]], [b"", b""])
        self.assertTrue(all(map(answers, connections[:1] + connections[3:])))


if __name__ == "__main__":
    unittest.main()

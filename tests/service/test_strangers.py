"""What strangers send to the service, without an account or with one that they have registered."""

import resource
import socket
import socketserver
import threading
import time
import unittest
from unittest import mock

from client import TIMEOUT, Client, RunningService  # finds the service's modules

from listener import Listener

USUAL_LIMIT = 1024  # of a process's open files
MORE_THAN_IT_KEEPS = 1700  # connections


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
        connection.sendall(data)

    def test_silent_connections_leave_room(self):
        for _ in range(MORE_THAN_IT_KEEPS):
            self.send(b"")
        self.assertEqual(self.user("anna").ping()[0], 0)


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

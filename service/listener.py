"""Accepts connections, and bounds what strangers can take with them."""

import contextlib
import heapq
import logging
import resource
import selectors
import socket
import struct
from http.server import ThreadingHTTPServer
from socketserver import TCPServer

from local_users import name_of, user_of
from notices import IP_FREEBIND

MAX_CONNECTIONS = 1500  # each takes up to 70 KB once it has a thread
TCP_ESTABLISHED = 1

log = logging.getLogger("listener")


class Listener(ThreadingHTTPServer):
    """Gives each connection a thread once it has sent something. Until then it costs hardly anything.

    If `users` is a set of ids, it serves only these users, and only on this computer.
    """

    daemon_threads = True
    request_queue_size = 1024

    def __init__(self, endpoint, handler, users=None):
        super().__init__(endpoint, handler)
        self._users = users
        self._refused = set()  # users whom the log has named
        self._max_connections = min(MAX_CONNECTIONS, resource.getrlimit(resource.RLIMIT_NOFILE)[0] // 4)
        self._connections = set()
        self._silent = selectors.DefaultSelector()  # those that have sent nothing yet

    def server_bind(self):
        # At log-in the network may not be up yet. The base class would also ask the DNS for the address's name.
        self.socket.setsockopt(socket.SOL_IP, IP_FREEBIND, 1)
        TCPServer.server_bind(self)

    def serve_forever(self):
        self._silent.register(self.socket, selectors.EVENT_READ)
        while True:
            for key, _ in self._silent.select():
                if key.fileobj is self.socket:
                    self._accept()
                else:
                    self._silent.unregister(key.fileobj)
                    self._start(key.fileobj, key.data)

    def _accept(self):
        if len(self._connections) >= self._max_connections:
            self._close_idle()
        with contextlib.suppress(OSError):  # it has ended already, or the system has no descriptor left
            connection, address = self.get_request()
            if not self.verify_request(connection, address):
                connection.close()
                return
            self._silent.register(connection, selectors.EVENT_READ, address)
            self._connections.add(connection)

    def verify_request(self, request, client_address):
        """Returns whether the user who has connected is served. The log names each of the others once."""
        if self._users is None:
            return True
        user = user_of(client_address, request.getsockname())
        if user not in self._users | self._refused and is_open(request):
            self._refused.add(user)
            log.warning("refused %s: the service is for its own user and root until it has an address in the network, "
                        "as Norvek's README says under \"A second computer\"", name_of(user))
        return user in self._users

    def _start(self, connection, address):
        try:
            if connection.recv(1, socket.MSG_PEEK):
                self.process_request(connection, address)
                return
        except (OSError, RuntimeError):  # the system may have no thread left
            self.handle_error(connection, address)
        self.shutdown_request(connection)

    def close_request(self, request):
        self._connections.discard(request)
        super().close_request(request)

    def _close_idle(self):
        """Closes those that have been idle longest, among the silent ones or among the others, whichever are more.

        Clients connect again when they find a connection closed.
        """
        silent = self._connections.intersection(key.fileobj for key in self._silent.get_map().values())
        crowd = max(silent, self._connections - silent, key=len)
        for each in heapq.nlargest(self._max_connections // 10, crowd, idle_time):
            self._connections.discard(each)
            with contextlib.suppress(OSError):  # it has just ended
                each.shutdown(socket.SHUT_RDWR)


def is_open(connection):
    """Returns whether the other end has not been closed yet."""
    return connection.getsockopt(socket.IPPROTO_TCP, socket.TCP_INFO, 1) == bytes([TCP_ESTABLISHED])


def idle_time(connection):
    """Returns the milliseconds since anything was sent or received."""
    try:
        info = connection.getsockopt(socket.IPPROTO_TCP, socket.TCP_INFO, 56)
    except OSError:
        return 0  # it has just ended
    last_sent, _, last_received = struct.unpack_from("III", info, 44)
    return min(last_sent, last_received)

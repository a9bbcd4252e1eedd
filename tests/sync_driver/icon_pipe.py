"""Asks the engine for the icons of files, as the file manager's extension does."""

import os
import socket
import struct

ASK_STATE, ASK_ROOT = 0, 1
ERROR_REPLY = b"\2"


class IconPipe:
    """A connection to the engine of a computer."""

    def __init__(self, computer):
        self._home = computer.home
        path, = computer.home.rglob("halvesta_pipe*")
        self._socket = socket.socket(socket.AF_UNIX, socket.SOCK_SEQPACKET)
        folder = os.open(path.parent, os.O_RDONLY)  # the whole path may be too long for an address
        self._socket.connect(f"/proc/self/fd/{folder}/{path.name}")
        os.close(folder)

    def close(self):
        self._socket.close()

    def ask(self, request):
        self._socket.send(request)
        return self._socket.recv(8192)

    def root(self):
        reply = self.ask(bytes([ASK_ROOT]))
        kind, length = struct.unpack_from("<BI", reply)
        assert (kind, length) == (ASK_ROOT, len(reply) - 5), reply
        return reply[5:].decode("utf-16-le")

    def state(self, path):
        """Returns the icon of a native path below the home folder."""
        name = ("C:/" + str(path.relative_to(self._home))).replace("/", "\\").encode("utf-16-le")
        kind, state = struct.unpack("<BI", self.ask(struct.pack("<BI", ASK_STATE, len(name)) + name))
        assert kind == ASK_STATE
        return state

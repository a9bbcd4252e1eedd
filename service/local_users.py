"""The users of this computer, as the kernel knows them: who is at the other end of a connection."""

import contextlib
import functools
import os
import pwd
import socket
import struct

# How the kernel is asked for one connection, whose table may be long: see sock_diag(7).
NETLINK_SOCK_DIAG, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST = 4, 20, 1
ANY_COOKIE = b"\xff" * 8


def can_tell():
    """Returns whether the kernel tells who has made a connection. In some sandboxes it does not."""
    return _lookup() is not None


def user_of(end, other_end):
    """Returns the id of the user who holds this end of a connection within the computer.

    Returns None if that is not known, as when the end was closed or the connection is redirected on its way.
    """
    return _lookup()(end, other_end)


@functools.cache
def _lookup():
    """Returns the first way to look up a user that knows who makes a connection here, or None."""
    with socket.create_server(("127.0.0.1", 0)) as server, socket.create_connection(server.getsockname()) as own:
        ends = own.getsockname(), own.getpeername()
        return next((look_up for look_up in (_ask, _search) if look_up(*ends) == os.geteuid()), None)


def _ask(end, other_end):
    (host, port), (other_host, other_port) = end, other_end
    query = struct.pack("!BB6xHH4s12x4s16x8s", socket.AF_INET, socket.IPPROTO_TCP, port, other_port,
                        socket.inet_aton(host), socket.inet_aton(other_host), ANY_COOKIE)
    header = struct.pack("=IHH8x", 16 + len(query), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST)
    with contextlib.suppress(OSError), socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, NETLINK_SOCK_DIAG) as kernel:
        kernel.send(header + query)
        answer = kernel.recv(1024)
        if struct.unpack_from("=4xH", answer) == (SOCK_DIAG_BY_FAMILY,):
            user, inode = struct.unpack_from("=80xII", answer)
            if inode:  # of a closed end, which has none, the kernel says that it is root's
                return user
    return None


def _search(end, other_end):
    """Searches the whole table, which takes long if there are thousands of connections."""
    ends = [f"{struct.unpack('=I', socket.inet_aton(host))[0]:08X}:{port:04X}" for host, port in (end, other_end)]
    for table in "/proc/net/tcp", "/proc/net/tcp6":  # in the second one, an address is longer and ends with this
        with contextlib.suppress(OSError), open(table) as lines:
            next(lines)
            for line in lines:
                _, near, far, _, _, _, _, user, _, inode, *_ = line.split()
                if [near[-13:], far[-13:]] == ends and inode != "0":
                    return int(user)
    return None


def name_of(user):
    """Returns what to call the user with this id, or None."""
    if user is None:
        return "somebody unknown"
    with contextlib.suppress(KeyError):
        return f"the user {pwd.getpwuid(user).pw_name}"
    return f"the user {user}"

"""The users of this computer, as the kernel knows them: who is at the other end of a connection."""

import contextlib
import pwd
import socket
import struct

# How the kernel is asked for one connection, whose table may be long: see sock_diag(7).
NETLINK_SOCK_DIAG, SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST = 4, 20, 1
ANY_COOKIE = b"\xff" * 8
TCP_ESTABLISHED = 1


def user_of(end, other_end):
    """Returns the id of the user who holds this end of a connection within the computer.

    Returns None if that is not known, as when the end was closed or the connection is redirected on its way.
    """
    (host, port), (other_host, other_port) = end, other_end
    query = struct.pack("!BB6xHH4s12x4s16x8s", socket.AF_INET, socket.IPPROTO_TCP, port, other_port,
                        socket.inet_aton(host), socket.inet_aton(other_host), ANY_COOKIE)
    header = struct.pack("=IHH8x", 16 + len(query), SOCK_DIAG_BY_FAMILY, NLM_F_REQUEST)
    with contextlib.suppress(OSError), socket.socket(socket.AF_NETLINK, socket.SOCK_RAW, NETLINK_SOCK_DIAG) as kernel:
        kernel.send(header + query)
        answer = kernel.recv(1024)
        if struct.unpack_from("=4xH", answer) == (SOCK_DIAG_BY_FAMILY,):
            state, user = struct.unpack_from("=17xB62xI", answer)
            if state == TCP_ESTABLISHED:  # of a closed end, the kernel says that it is root's
                return user
    return None


def name_of(user):
    """Returns what to call the user with this id, or None."""
    if user is None:
        return "somebody unknown"
    with contextlib.suppress(KeyError):
        return f"the user {pwd.getpwuid(user).pw_name}"
    return f"the user {user}"

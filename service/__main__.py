"""Starts the storage service; README.md says how clients find it."""

import argparse
import ctypes
import fcntl
import ipaddress
import logging
import os
import random
import resource
import socket
import sys
import threading
from logging.handlers import RotatingFileHandler
from pathlib import Path

import local_users
import switches
from accounts import Accounts
from commands import Commands
from contents import Contents
from database import Database
from file_server import FileServer
from front import FILES, Front
from missing_files import MissingFiles
from notices import IP_FREEBIND, Notices
from switches import Switches
from tree import Tree

CLIENT_SETTINGS = """\
[halvesta_i]
halvesta_conn_server_o={address}
halvesta_reg_server_o={address}
halvesta_web_server_o={address}
port_o={tcp}
halvesta_ping_server_o={address}
ping_udp_port_o={udp}"""
MIN_QUOTA = 10 << 30  # bytes, also on a small disk: equal files are stored once, but count each
M_ARENA_MAX = -8  # for mallopt: how many heaps the threads may have
LOG_SIZE = 1 << 20  # bytes, after which a log file is kept as the old one, in place of the one before


def main():
    options = arguments()
    sys.setswitchinterval(0.0005)  # seconds that others wait, at each of their steps, for a thread that computes
    os.umask(0o077)  # the database holds the password digests
    ctypes.CDLL(None).mallopt(M_ARENA_MAX, 1)  # or each thread keeps the memory that it has needed once
    most_files = resource.getrlimit(resource.RLIMIT_NOFILE)[1]
    resource.setrlimit(resource.RLIMIT_NOFILE, (most_files, most_files))
    options.folder.mkdir(parents=True, exist_ok=True)
    lock = os.open(options.folder / "lock", os.O_RDWR | os.O_CREAT)
    try:
        fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        sys.exit(f"another service runs in {options.folder}")
    os.pwrite(lock, b"%-10d\n" % os.getpid(), 0)  # in the place of the old one: the disk may be full
    log = RotatingFileHandler(options.log, maxBytes=LOG_SIZE, backupCount=1) if options.log else logging.StreamHandler()
    logging.basicConfig(format="%(name)s: %(message)s", handlers=[log])

    database = Database(options.folder / "service.db")
    addresses = listening_addresses(options.address)
    users = None
    if len(addresses) == 1 and not options.any_user:  # it has none in the network
        if local_users.can_tell():
            users = {os.geteuid(), 0}
        else:
            logging.warning("serving all users of this computer, since the kernel does not tell who connects")
    tcp = kept_port(database, "tcp", addresses, options.port, socket.SOCK_STREAM)
    udp = kept_port(database, "udp", addresses, options.udp_port, socket.SOCK_DGRAM)
    accounts = Accounts(database)
    contents = Contents(options.folder, database)
    if options.switches.quota is None:
        options.switches.quota = max(MIN_QUOTA, contents.disk().total)
    tree = Tree(database, options.switches)
    try:
        notices = Notices([(address, udp) for address in addresses], accounts, tree, options.switches)
        missing_files = MissingFiles(database, tree, contents, notices.announce)
        files = FileServer(accounts, tree, contents, missing_files)
        fronts = []
        for address in addresses:
            # Clients remember the URL of the file server, so it has the address at which each one came.
            commands = Commands(database, accounts, tree, contents, missing_files, options.switches,
                                f"http://{address}:{tcp}{FILES}?", notices.announce)
            fronts.append(Front((address, tcp), users, options.folder, accounts, commands, files, options.switches,
                                options.may_switch))
    except OSError as error:
        sys.exit(f"cannot use the ports {tcp} and {udp} of {' and '.join(addresses)}: {error.strerror}")

    missing_files.show_all(accounts)
    for serve in notices.serve, *(front.serve_forever for front in fronts[1:]):
        threading.Thread(target=serve, daemon=True).start()
    print(CLIENT_SETTINGS.format(address=options.address, tcp=tcp, udp=udp), flush=True)
    try:
        fronts[0].serve_forever()
    except KeyboardInterrupt:
        pass  # what was acknowledged is on disk


def arguments():
    parser = argparse.ArgumentParser(
        prog="service", description="A storage service, for clients of this machine or of a trusted network.",
        epilog=switches.__doc__ + " ".join(switches.POINTS), formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("folder", type=Path, help="where accounts and files are kept; made when missing")
    parser.add_argument("--address", type=ipv4_address, default="127.0.0.1",
                        help="the IPv4 address of this machine at which clients reach it (%(default)s); those of this "
                             "machine also reach it at 127.0.0.1")
    parser.add_argument("--port", type=int, help="TCP port; without it the folder's own, picked at its first start")
    parser.add_argument("--udp-port", type=int, help="UDP port, likewise")
    parser.add_argument("--log", type=Path, help="a file for the log, which is bounded; without it, standard error")
    parser.add_argument("--quota", type=int, help="bytes that each account may hold; without it, those of the disk")
    parser.add_argument("--any-user", action="store_true",
                        help="serves all users of this machine, also without an address in the network; for tests")
    parser.add_argument("--switch", action="append", default=[], metavar="LINE", help="a switch for tests, see below")
    parser.add_argument("--may-switch", action="store_true",
                        help="lets clients replace the switches: POST them, one a line, to /switches")
    options = parser.parse_args()
    options.switches = Switches(options.quota)
    try:
        options.switches.set(options.switch)
    except ValueError as error:
        parser.error(str(error))
    return options


def ipv4_address(text):
    address = ipaddress.IPv4Address(text)
    if address.is_unspecified:
        raise argparse.ArgumentTypeError("clients are given this address, so it cannot be 0.0.0.0")
    return str(address)


def listening_addresses(address):
    """Returns the address and 127.0.0.1, so that clients of this machine need not follow a change of its address."""
    return [address] if ipaddress.IPv4Address(address).is_loopback else [address, "127.0.0.1"]


def kept_port(database, kind, addresses, wanted, protocol):
    """Returns the port of this kind, stored for later starts: clients remember URLs that contain it."""
    with database as db:
        stored, = db.execute("SELECT port FROM ports WHERE kind = ?", (kind,)).fetchone() or (None,)
        port = wanted or stored or free_port(addresses, protocol)
        if port != stored:  # a full disk takes no writing
            db.execute("INSERT OR REPLACE INTO ports VALUES (?, ?)", (kind, port))
    return port


def free_port(addresses, protocol):
    """Returns a free port outside the ephemeral range, so no connection takes it while the service is down."""
    for port in random.sample(range(20000, 32000), 100):
        if all(is_free((address, port), protocol) for address in addresses):
            return port
    sys.exit(f"no free port at {addresses[0]}")


def is_free(endpoint, protocol):
    with socket.socket(socket.AF_INET, protocol) as probe:
        try:
            probe.setsockopt(socket.SOL_IP, IP_FREEBIND, 1)
            probe.bind(endpoint)
            return True
        except OSError:
            return False


if __name__ == "__main__":
    main()

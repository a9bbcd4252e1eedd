"""Starts the storage service; README.md says how clients find it."""

import argparse
import fcntl
import ipaddress
import logging
import os
import random
import socket
import sys
import threading
from pathlib import Path

import switches
from accounts import Accounts
from commands import Commands
from contents import Contents
from database import Database
from file_server import FileServer
from front import FILES, Front
from notices import Notices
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


def main():
    options = arguments()
    logging.basicConfig(format="%(name)s: %(message)s")
    os.umask(0o077)  # the database holds the password digests
    options.folder.mkdir(parents=True, exist_ok=True)
    lock = open(options.folder / "lock", "w")
    try:
        fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        sys.exit(f"another service runs in {options.folder}")

    database = Database(options.folder / "service.db")
    address = options.address
    tcp = kept_port(database, "tcp", address, options.port, socket.SOCK_STREAM)
    udp = kept_port(database, "udp", address, options.udp_port, socket.SOCK_DGRAM)
    accounts = Accounts(database)
    contents = Contents(options.folder, database)
    tree = Tree(database, contents, options.switches)
    try:
        notices = Notices((address, udp), accounts, tree, options.switches)
        commands = Commands(database, accounts, tree, contents, options.switches, f"http://{address}:{tcp}{FILES}?",
                            notices.announce)
        front = Front((address, tcp), accounts, commands, FileServer(accounts, tree, contents), options.switches,
                      options.may_switch)
    except OSError as error:
        sys.exit(f"cannot use the ports {tcp} and {udp} of {address}: {error.strerror}")

    threading.Thread(target=notices.serve, daemon=True).start()
    print(CLIENT_SETTINGS.format(address=address, tcp=tcp, udp=udp), flush=True)
    try:
        front.serve_forever()
    except KeyboardInterrupt:
        pass  # what was acknowledged is on disk


def arguments():
    parser = argparse.ArgumentParser(
        prog="service", description="A storage service, for clients of this machine or of a trusted network.",
        epilog=switches.__doc__ + " ".join(switches.POINTS), formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("folder", type=Path, help="where accounts and files are kept; made when missing")
    parser.add_argument("--address", type=one_address, default="127.0.0.1",
                        help="the IPv4 address of this machine at which clients reach it (%(default)s)")
    parser.add_argument("--port", type=int, help="TCP port; without it the folder's own, picked at its first start")
    parser.add_argument("--udp-port", type=int, help="UDP port, likewise")
    parser.add_argument("--quota", type=int, default=10 << 30, help="bytes that each account may hold (%(default)s)")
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


def one_address(text):
    address = ipaddress.IPv4Address(text)
    if address.is_unspecified:
        raise argparse.ArgumentTypeError("clients are given this address, so it cannot be 0.0.0.0")
    return str(address)


def kept_port(database, kind, address, wanted, protocol):
    """Returns the port of this kind, stored for later starts: clients remember URLs that contain it."""
    with database as db:
        row = db.execute("SELECT port FROM ports WHERE kind = ?", (kind,)).fetchone()
        port = wanted or (row[0] if row else free_port(address, protocol))
        db.execute("INSERT OR REPLACE INTO ports VALUES (?, ?)", (kind, port))
    return port


def free_port(address, protocol):
    """Returns a free port outside the ephemeral range, so no connection takes it while the service is down."""
    for port in random.sample(range(20000, 32000), 100):
        with socket.socket(socket.AF_INET, protocol) as probe:
            try:
                probe.bind((address, port))
                return port
            except OSError:
                continue
    sys.exit(f"no free port at {address}; is it an address of this machine?")


if __name__ == "__main__":
    main()

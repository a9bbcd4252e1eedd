#!/usr/bin/python3 -B
"""Runs the storage service of a user who has no other one, on the user's own computer.

local.py start PROGRAMS  starts it, unless it runs or the settings of the client in that folder name another service
local.py stop            ends it
"""

import codecs
import contextlib
import fcntl
import hashlib
import os
import re
import shutil
import signal
import socket
import subprocess
import sys
import time
from pathlib import Path

SERVICE = Path(__file__).resolve().parent
LOOPBACK = "127.0.0.1"
OWN, CLIENT = "local_service", "halvesta_i"  # sections of the settings: this service's own, and those of its clients
HOST, PORT, UDP_PORT = "halvesta_conn_server_o", "port_o", "ping_udp_port_o"


def user_folder(variable, below_home):
    """Returns one of the user's folders, as the client finds it."""
    named = os.environ.get(variable, "")
    return Path(named) if named.startswith("/") else Path.home() / below_home


SETTINGS = user_folder("XDG_CONFIG_HOME", ".config") / "Norvek Network/Norvek/i18n_config.ini"
FOLDER = user_folder("XDG_DATA_HOME", ".local/share") / "norvek/service"
CLIENTS = FOLDER / "clients.ini"  # the settings that lead other computers to the running service
PROGRAM = FOLDER / "program"  # the digest of its program


def main():
    signal.signal(signal.SIGINT, signal.SIG_DFL)
    os.umask(0o077)
    SETTINGS.parent.mkdir(parents=True, exist_ok=True)
    FOLDER.mkdir(parents=True, exist_ok=True)
    with locked(FOLDER):
        match sys.argv[1:]:
            case ["start", programs]:
                start(Path(programs))
            case ["stop"]:
                stop()
            case _:
                sys.exit(__doc__)


@contextlib.contextmanager
def locked(folder):
    """Lets one process at a time start or stop the service."""
    descriptor = os.open(folder, os.O_RDONLY)
    try:
        fcntl.flock(descriptor, fcntl.LOCK_EX)
        yield
    finally:
        os.close(descriptor)


def start(programs):
    share_settings(programs / SETTINGS.name)
    settings = Profile(SETTINGS)
    client, own = settings.section(CLIENT), settings.section(OWN)
    is_wanted = client.get(HOST, LOOPBACK) == LOOPBACK if own else HOST not in client
    if not is_wanted:
        return
    wanted = {HOST: own.get("address", LOOPBACK)}
    wanted |= {key: client[key] for key in (PORT, UDP_PORT) if key in client}
    if not (is_running() and is_current() and wanted.items() <= Profile(CLIENTS).section(CLIENT).items()):
        stop()
        launch(wanted)
    # The client of this computer always uses the loopback address, so that a change of the other is none for it.
    settings.add(CLIENT, {key: LOOPBACK if value == wanted[HOST] else value
                          for key, value in Profile(CLIENTS).section(CLIENT).items()})
    settings.add(OWN, {"address": LOOPBACK})


def share_settings(beside_program):
    """Makes the client read SETTINGS. A file that the user has put beside the program takes their place."""
    drop_links_of_root(beside_program)
    if beside_program.exists():
        if SETTINGS.exists():
            if SETTINGS.samefile(beside_program):
                return
            kept = SETTINGS.with_name(time.strftime("i18n_config.until-%Y-%m-%d-%H-%M-%S.ini"))
            SETTINGS.rename(kept)
            print(f"{beside_program} replaces your settings; the old ones are now {kept}", file=sys.stderr)
        if beside_program.is_symlink():
            SETTINGS.symlink_to(beside_program.resolve())
        else:
            shutil.move(beside_program, SETTINGS)
    beside_program.unlink(missing_ok=True)
    beside_program.symlink_to(SETTINGS)


def drop_links_of_root(beside_program):
    """Removes the links to root's settings that are left when root has run the program, and brings back the user's."""
    if is_dead_link(beside_program):
        beside_program.unlink()
    # Any other dead link here is the user's own, and may lead to a disk that is absent now.
    if is_dead_link(SETTINGS) and SETTINGS.readlink().is_relative_to(Path("~root").expanduser()):
        SETTINGS.unlink()
        kept = [path for path in SETTINGS.parent.glob("i18n_config.until-*.ini") if os.access(path, os.R_OK)]
        if kept:
            max(kept).rename(SETTINGS)


def is_dead_link(path):
    return path.is_symlink() and not os.access(path, os.R_OK)


def launch(wanted):
    """Starts the service, and returns when it answers."""
    options = {"--address": wanted[HOST], "--port": wanted.get(PORT), "--udp-port": wanted.get(UDP_PORT),
               "--log": FOLDER / "log"}
    options = [word for option, value in options.items() if value for word in (option, value)]
    write_in_place(PROGRAM, program_digest())
    with open(FOLDER / "errors", "w+") as errors:
        service = subprocess.Popen([sys.executable, "-B", SERVICE, FOLDER, *options], cwd="/",
                                   stdin=subprocess.DEVNULL, stdout=subprocess.PIPE, stderr=errors, text=True,
                                   start_new_session=True)
        output = ""
        while UDP_PORT not in output:  # in the last line that it prints
            line = service.stdout.readline()
            if not line:
                errors.seek(0)
                reason = errors.read().strip().rpartition("\n")[2]
                sys.exit(f"The storage service of this computer does not start: {reason}")
            output += line
    write_in_place(CLIENTS, output)
    warn_of_absent(wanted[HOST])


def write_in_place(path, text):
    """Writes a small file over its old content, for which there is room on a full disk, too."""
    with open(path, "r+" if path.exists() else "w") as file:
        file.write(text)
        file.truncate()


def warn_of_absent(address):
    with socket.socket() as probe:
        try:
            probe.bind((address, 0))
        except OSError:
            print(f"Other computers cannot reach the storage service: this one does not have the address {address} now",
                  file=sys.stderr)


def is_running():
    with open(FOLDER / "lock", "a") as lock:
        try:
            fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
            return False
        except BlockingIOError:
            return True


def is_current():
    """Returns whether the program of the running service is still the one that would be started now."""
    return PROGRAM.exists() and PROGRAM.read_text() == program_digest()


def program_digest():
    files = sorted(path for path in SERVICE.iterdir() if path.suffix in (".py", ".html"))
    return hashlib.sha256(b"".join(path.read_bytes() for path in files)).hexdigest()


def stop():
    """Ends the service if it runs. What it has acknowledged is on the disk."""
    if is_running():
        with open(FOLDER / "lock") as lock:
            os.kill(int(lock.read()), signal.SIGTERM)
            fcntl.flock(lock, fcntl.LOCK_EX)


class Profile:
    """A file of settings. Whatever it has is kept; only missing values are added."""

    def __init__(self, path):
        data = path.read_bytes() if path.exists() else b""
        self._path = path
        self._encoding = "utf-16" if data.startswith(codecs.BOM_UTF16_LE) else "utf-8"
        self._text = data.decode(self._encoding, "surrogateescape")

    def section(self, name):
        """Returns the values of a section. The first of two with one name counts, as it does for the client."""
        head = self._head(name)
        if not head:
            return {}
        body = re.split(r"^[ \t]*\[", self._text[head.end():], maxsplit=1, flags=re.MULTILINE)[0]
        values = {}
        for line in body.splitlines():
            key, equals, value = line.partition("=")
            if equals and not key.lstrip().startswith(";"):
                values.setdefault(key.strip(), value.strip())
        return values

    def _head(self, name):
        return re.search(rf"^\ufeff?[ \t]*\[[ \t]*{name}[ \t]*\].*$", self._text, re.MULTILINE)

    def add(self, name, values):
        known = self.section(name)
        lines = "".join(f"\n{key}={value}" for key, value in values.items() if key not in known)
        if not lines:
            return
        head = self._head(name)
        if head:
            self._text = self._text[:head.end()] + lines + self._text[head.end():]
        else:
            self._text = "\n\n".join(filter(None, [self._text.rstrip(), f"[{name}]{lines}\n"]))
        path = self._path.resolve()  # the user's file may lie elsewhere
        changed = path.with_name(path.name + ".new")
        changed.write_bytes(self._text.encode(self._encoding, "surrogateescape"))
        changed.replace(path)


if __name__ == "__main__":
    try:
        main()
    except OSError as error:
        sys.exit(f"The storage service of this computer does not start: {error}")

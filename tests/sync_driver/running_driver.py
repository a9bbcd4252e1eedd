"""sync_driver as a process, on a computer of its own."""

import contextlib
import os
import queue
import shutil
import signal
import subprocess
import sys
import tempfile
import threading
import time
from pathlib import Path

sys.path.append(str(Path(__file__).resolve().parents[1] / "service"))

from client import TIMEOUT

LONGEST_PERIOD = 86399990


class Computer:
    """A home folder and an installation of the driver, set up for a service.

    With the longest ping period, in milliseconds, it pings only when it has a reason.
    """

    def __init__(self, service, built=os.environ.get("NORVEK_BIN", "build/dev/bin"), ping_period=LONGEST_PERIOD):
        self._root = Path(tempfile.mkdtemp(prefix="driver-test-"))
        self.home, self.programs = self._root / "home", self._root / "programs"
        self.folder = self.home / "Norvek"
        self.folder.mkdir(parents=True)
        self.programs.mkdir()
        self.built = Path(built).resolve()
        shutil.copy(self.built / "sync_driver", self.programs)
        for library in *self.built.glob("*.dll"), self.built / "libplatform.so", self.built / "Locales":
            (self.programs / library.name).symlink_to(library)
        self.service = service
        (self.programs / "i18n_config.ini").write_text(service.client_settings)
        self.set("ping_timer_setting_timeout", ping_period)

    def use(self, service):
        """Moves to another service from the next start on."""
        settings = self.programs / "i18n_config.ini"
        settings.write_text(settings.read_text().replace(self.service.client_settings, service.client_settings))
        self.service = service

    def add_norvek(self):
        """Adds the tray program. It finds its files beside its own, so it must not be a link, nor its launcher."""
        for name in "Norvek", "norvek-launcher":
            shutil.copy(self.built / name, self.programs)
        for name in "Resources", "service":
            (self.programs / name).symlink_to(self.built / name)

    def set(self, key, value):
        """Adds a setting of the sync engine."""
        with open(self.programs / "i18n_config.ini", "a") as settings:
            print(f"{key}_o={value}", file=settings)

    def add_settings(self, values):
        """Adds settings of any plug-in, by "section/key"."""
        file = self.programs / "i18n_config.ini"
        sections = {}
        for name, value in values.items():
            section, key = name.split("/")
            sections.setdefault(section, []).append(f"{key}_o={value}\n")
        added = "".join(f"[{section}_i]\n{''.join(lines)}" for section, lines in sections.items())
        file.write_text(added + file.read_text())  # whose last section is the engine's, for set()

    def close(self):
        shutil.rmtree(self._root)


class RunningDriver:
    """Its output is read as it comes; a line is the list of its fields.

    `through` is a command that runs the driver in its own place, such as `setpriv`.
    """

    program = "sync_driver"

    def __init__(self, computer, *arguments, lang="C", through=()):
        environment = {name: value for name, value in os.environ.items() if not name.startswith(("XDG_", "LC_"))}
        self.process = subprocess.Popen(
            [*through, computer.programs / self.program, *arguments], stdin=subprocess.PIPE, stdout=subprocess.PIPE,
            stderr=subprocess.PIPE, encoding="utf-8", env=environment | {"HOME": str(computer.home), "LANG": lang})
        self.lines = []  # all that were read so far
        self._errors = ""
        self._unread = queue.SimpleQueue()
        self._reader = threading.Thread(target=self._read)
        self._reader.start()

    def _read(self):
        for line in self.process.stdout:
            self._unread.put(line.removesuffix("\n").split("\t"))
        self._unread.put(None)

    def _next_line(self):
        """Returns None at the end of the output, as often as it is called."""
        try:
            line = self._unread.get(timeout=TIMEOUT / 4)
        except queue.Empty:
            raise TimeoutError(f"the driver is silent after {self.lines[-20:]}") from None
        if line is None:
            self._unread.put(None)
        else:
            self.lines.append(line)
        return line

    def expect(self, *fields):
        """Reads up to the next line that begins with these fields, and returns it."""
        wanted = [str(field) for field in fields]
        deadline = time.monotonic() + TIMEOUT
        while time.monotonic() < deadline:
            line = self._next_line()
            if line is None:
                raise EOFError(f"the driver has ended without {wanted}, with {self.end()}")
            if line[:len(wanted)] == wanted:
                return line
        raise TimeoutError(f"no {wanted} in {self.lines[-20:]}")

    def statuses(self):
        """Yields icon and text of each status from now on.

        One comes every 3 seconds of the engine's time, whatever the machine's load: tests count them, not seconds.
        """
        while not self._unread.empty() and self._next_line():
            pass
        while True:
            _, _, icon, text = self.expect("status")
            yield int(icon), text

    def printed(self, kind):
        """Returns the first field after the kind, as a number, of each such line that was read."""
        return [int(line[1]) for line in self.lines if line[0] == kind]

    def say(self, line):
        with contextlib.suppress(BrokenPipeError):  # when it has ended; end() tells why
            print(line, file=self.process.stdin, flush=True)

    @contextlib.contextmanager
    def frozen(self):
        """Holds the process up for the length of a block, so that it sees the changes made there only afterwards."""
        self.process.send_signal(signal.SIGSTOP)
        try:
            yield
        finally:
            self.process.send_signal(signal.SIGCONT)

    def end(self):
        """Waits for its end, and returns the exit status and the standard error."""
        while self._next_line():
            pass
        status = self.process.wait(TIMEOUT)
        self._errors += self.process.stderr.read()
        return status, self._errors

    def close(self):
        self.process.kill()
        self._reader.join()
        with contextlib.suppress(BrokenPipeError):  # from a line that it has not read
            self.process.__exit__(None, None, None)

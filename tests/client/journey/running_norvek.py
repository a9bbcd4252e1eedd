"""Norvek as a process, whose windows a test uses as people do."""

import contextlib
import os
import re
import sys
import time
from pathlib import Path

TESTS = Path(__file__).resolve().parents[2]
sys.path.append(str(TESTS / "sync_driver"))

from running_driver import RunningDriver  # finds the service's client

from client import TIMEOUT

# The ids of controls
EXIT, OPTIONS = 32781, 32779  # in the menu
NEXT, FINISH, OK = 1073, 1074, 1
NAME_FIELD, PASSWORD_FIELD, CONFIRMATION_FIELD = 1003, 1002, 1005

OFFSCREEN_WARNINGS = re.compile(r"This plugin does not support .*\n|.* QPlatformNativeInterface::.*\n")


class RunningNorvek(RunningDriver):
    """Controls are known by their ids, or by what stands on them. It waits for those that cannot be used yet."""

    def __init__(self, computer, *arguments, program="Norvek"):
        self.computer, self.program = computer, program
        absent = "DISPLAY", "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS"
        present = {"QT_QPA_PLATFORM": "offscreen", "QT_PLUGIN_PATH": computer.built,
                   "QT_QPA_GENERIC_PLUGINS": "remote_control", "PATH": f"{computer.programs}:{os.environ['PATH']}",
                   "LSAN_OPTIONS": f"suppressions={TESTS / 'leak_sanitizer.txt'}:print_suppressions=0"}
        super().__init__(computer, *arguments, through=[
            "env", *(f"--unset={name}" for name in absent), *(f"{name}={value}" for name, value in present.items())])

    def click(self, *controls):
        for control in controls:
            wait_until(lambda: self._ask("click", control) == "done", lambda: self._describe(control))

    def enter(self, texts):
        for field, text in texts.items():
            wait_until(lambda: self._ask("enter", field, text) == "done", lambda: self._describe(field))

    def expect_text(self, text):
        wait_until(lambda: text in self._ask("windows"), lambda: self._describe(text))

    def expect_notice(self, text):
        while text not in self.expect("notice")[1]:
            pass

    def sign_up(self, user, password):
        """Goes through the wizard of a first start, with the folder that is proposed, and through the guide."""
        self.click(NEXT)  # to register, which is the first choice
        self.enter({NAME_FIELD: user, PASSWORD_FIELD: password, CONFIRMATION_FIELD: password})
        self.click(NEXT, FINISH)
        self.click(*[NEXT] * 5, FINISH)

    def open_menu(self):
        """Starts the program once more, which shows its menu where there is no tray."""
        with contextlib.closing(RunningNorvek(self.computer)) as second:
            assert second.end() == (0, "")

    def quit(self):
        """Chooses that in the menu, which has to be open. Returns the exit status and the standard error."""
        self.click(EXIT)
        with contextlib.suppress(EOFError):  # when it has ended without a question
            self.click("Yes")
        return self.end()

    def end(self):
        status, errors = super().end()
        return status, OFFSCREEN_WARNINGS.sub("", errors)

    def _ask(self, *command):
        self.say("\t".join(map(str, command)))
        return self.expect("answer")[1]

    def _describe(self, missing):
        return f"{missing!r} is not among {self._ask('windows')}"


def wait_until(is_reached, describe):
    deadline = time.monotonic() + TIMEOUT
    while not is_reached():
        if time.monotonic() > deadline:
            raise TimeoutError(describe())
        time.sleep(0.05)

"""The way of a new user who has no storage service: one runs on the user's own computer."""

import shlex
import subprocess

from running_norvek import OK, OPTIONS, RunningNorvek, wait_until  # finds the modules below
from running_driver import Computer, RunningDriver
from sync_test import DriverTest, main

USER, PASSWORD = "anna@example.org", "secret"
ENDED_BY_USER = 1, ""
AUTO_START = 1009  # the id of a control


class OwnService(DriverTest):
    def setUp(self):
        super().setUp()
        self.computer.add_norvek()
        self.computer.folder.rmdir()
        (self.computer.programs / "i18n_config.ini").unlink()
        self.addCleanup(self.stop_service)

    def stop_service(self):
        home = {"HOME": str(self.computer.home)}
        subprocess.run([self.computer.programs / "service/local.py", "stop"], env=home, check=True)

    def launch(self, launcher, *arguments):
        norvek = self.closed_later(RunningNorvek(self.computer, *arguments, program=launcher))
        norvek.expect("started")
        return norvek

    def expect_synced(self, name):
        """Saves a file here, and waits until it has reached the user's other computer."""
        (self.computer.folder / name).write_text(name)
        wait_until((self.other.folder / name).exists, lambda: f"{name} has not arrived")

    def test_comes_back_with_norvek_at_the_next_log_in_to_the_desktop(self):
        norvek = self.launch("norvek-launcher")
        norvek.sign_up(USER, PASSWORD)
        self.other = self.closed_later(Computer(self.service))
        settings = (self.computer.programs / "i18n_config.ini").read_text()
        (self.other.programs / "i18n_config.ini").write_text(settings)
        self.closed_later(RunningDriver(self.other, USER, PASSWORD, self.other.folder))
        self.expect_synced("first")

        norvek.open_menu()
        norvek.click(OPTIONS, AUTO_START, OK)
        norvek.open_menu()
        self.assertEqual(norvek.quit(), ENDED_BY_USER)
        self.stop_service()

        entry = (self.computer.home / ".config/autostart/norvek.desktop").read_text()
        command = next(line for line in entry.splitlines() if line.startswith("Exec=")).removeprefix("Exec=")
        self.launch(*shlex.split(command))
        self.expect_synced("second")


if __name__ == "__main__":
    main()

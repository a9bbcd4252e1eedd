"""The way of a new user with the program, from an empty home on."""

from running_norvek import (FINISH, NAME_FIELD, NEXT, OK, OPTIONS, PASSWORD_FIELD, RunningNorvek,
                            wait_until)  # finds the modules below
from running_driver import Computer, RunningDriver
from sync_test import CLOCK_RATE, PING_PERIOD, DriverTest, main
from trees import read_folder

USER, PASSWORD = "anna_b@example.org", "Zauber-Wört 7%"
ENDED_BY_USER = 1, ""

# The ids of controls
LOG_IN, KEEP_FOLDER = 1001, 1106
PAUSE = 32795
SIGN_OUT, DOWNLOAD_LIMIT = 1007, 1001


class NewUser(DriverTest):
    ping_period = PING_PERIOD

    def setUp(self):
        super().setUp()
        self.computer.add_norvek()
        self.computer.folder.rmdir()
        self.opened = self.computer.programs / "opened"
        file_manager = self.computer.programs / "xdg-open"
        file_manager.write_text(f'#!/bin/sh\necho "$1" >>"{self.opened}"\n')
        file_manager.chmod(0o755)
        self.other = self.closed_later(Computer(self.service, ping_period=PING_PERIOD))
        self.files = {}
        self.output = []

    def start(self):
        norvek = self.closed_later(RunningNorvek(self.computer))
        norvek.expect("started")
        self.output.append(norvek.lines)
        return norvek

    def add_file(self, computer, name):
        self.files[f"/{name}"] = name.encode()
        (computer.folder / name).write_text(name)

    def expect_all_files(self):
        """Waits until both computers have all files that were added, and no others."""
        def read():
            return read_folder(self.computer.folder), read_folder(self.other.folder)

        wait_until(lambda: read() == (self.files, self.files), lambda: f"{read()} should both be {self.files}")

    def expect_no_password(self):
        self.assertNotIn(PASSWORD, str(self.output))
        for file in filter(lambda path: path.is_file(), self.computer.home.rglob("*")):
            for encoding in "utf-8", "utf-16-le":
                self.assertNotIn(PASSWORD.encode(encoding), file.read_bytes(), file)

    def test_from_the_first_start_to_the_second_log_in(self):
        norvek = self.start()
        norvek.sign_up(USER, PASSWORD)

        self.add_file(self.computer, "from here")
        self.closed_later(
            RunningDriver(self.other, "--clock-rate", str(CLOCK_RATE), USER, PASSWORD, self.other.folder))
        self.expect_all_files()
        self.add_file(self.other, "from there")
        norvek.expect_notice('"from there" was downloaded')

        norvek.open_menu()
        norvek.click(OPTIONS, "Network")
        norvek.enter({DOWNLOAD_LIMIT: "5000"})
        norvek.click(OK, PAUSE)
        norvek.expect_text("Paused")
        self.add_file(self.computer, "from the pause")
        norvek.click(PAUSE)
        self.expect_all_files()
        self.assertEqual(norvek.quit(), ENDED_BY_USER)

        self.add_file(self.computer, "from here, while it did not run")
        self.add_file(self.other, "from there, while it did not run")
        norvek = self.start()  # It logs in by itself.
        self.expect_all_files()
        norvek.open_menu()
        norvek.click(OPTIONS, "Network")
        norvek.expect_text("5000 KB/s")
        norvek.click("General", SIGN_OUT, "Yes")
        norvek.expect("started")

        self.add_file(self.computer, "from here, while signed out")
        self.add_file(self.other, "from there, while signed out")
        norvek.click(LOG_IN, NEXT)
        norvek.enter({NAME_FIELD: USER, PASSWORD_FIELD: PASSWORD})
        norvek.click(NEXT, KEEP_FOLDER, NEXT, "Yes", FINISH)
        self.expect_all_files()
        wait_until(self.opened.exists, lambda: "The sync folder was not opened.")
        norvek.open_menu()
        self.assertEqual(norvek.quit(), ENDED_BY_USER)
        self.expect_no_password()


if __name__ == "__main__":
    main()

"""./run, with which people start Norvek and update it."""

import shutil
import signal

from running_norvek import TESTS, RunningNorvek, wait_until  # finds the modules below
from sync_test import DriverTest, main
from trees import Account

USER, PASSWORD = "anna@example.org", "secret"
CLEAN_END = 0, ""


class Run(DriverTest):
    def setUp(self):
        super().setUp()
        self.computer.add_norvek()
        self.computer.folder.rmdir()
        self.checkout = self.computer.home / "projects"
        (self.checkout / "build/release").mkdir(parents=True)
        (self.checkout / "build/release/bin").symlink_to(self.computer.programs)
        (self.checkout / "tools").mkdir()
        shutil.copy(TESTS.parent / "run", self.checkout)
        shutil.copy(TESTS.parent / "tools/wrong-user", self.checkout / "tools")
        # All packages are installed, there is a display, and the programs are built.
        for command in "setup", "has-display", "file-manager":
            (self.checkout / "tools" / command).symlink_to("/bin/true")
        (self.computer.programs / "cmake").symlink_to("/bin/true")
        self.update()

    def start(self):
        return self.closed_later(RunningNorvek(self.computer, program=self.checkout / "run"))

    def update(self):
        """Puts a new file in the place of one of the program's libraries, as a linker does."""
        library = self.computer.programs / "Halvesta.dll"
        shutil.copy(library, self.computer.programs / "new")
        (self.computer.programs / "new").replace(library)

    def test_starts_what_it_has_built_and_leaves_it_running(self):
        old = self.start()
        old.expect("started")
        old.process.send_signal(signal.SIGHUP)  # from a terminal that is closed
        old.sign_up(USER, PASSWORD)
        self.assertEqual(self.start().end(), CLEAN_END)
        old.expect_text("Up to date")  # in the menu, which that has opened

        self.update()
        for _ in range(2):  # side by side
            self.start()
        self.assertEqual(old.end(), CLEAN_END)
        (self.computer.folder / "new").write_text("new")
        account = self.closed_later(Account(self.service, USER, PASSWORD))
        wait_until(lambda: account.update() and "/new" in account.paths(), lambda: "The new program does not sync.")

    def test_starts_what_it_has_built_on_a_full_disk(self):
        disk = self.computer.programs / "df"
        disk.write_text("#!/bin/sh\necho 0\n")
        disk.chmod(0o755)
        (self.computer.programs / "cmake").unlink()
        (self.computer.programs / "cmake").symlink_to("/bin/false")
        self.start().expect("started")


if __name__ == "__main__":
    main()

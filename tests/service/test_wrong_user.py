"""tools/wrong-user: who may type ./run and ./test in whose checkout."""

import os
import pwd
import shutil
import subprocess
import tempfile
import unittest
from pathlib import Path

PROJECT = Path(__file__).resolve().parents[2]
ROOT, NOBODY, STRANGER = 0, 65534, 4711001
DAEMON = pwd.getpwnam("daemon").pw_uid  # has an account on every machine
SUDO = {"SUDO_UID": str(STRANGER), "SUDO_USER": "anna"}


class WrongUser(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="wrong user ")
        self.addCleanup(folder.cleanup)
        self.checkout = Path(folder.name)
        (self.checkout / "tools").mkdir()
        (self.checkout / "programs").mkdir()
        shutil.copy(PROJECT / "tools/wrong-user", self.checkout / "tools")
        for command in "run", "test":
            shutil.copy(PROJECT / command, self.checkout)
        self.add_program("tools/setup", "echo goes on; exit 1")

    def add_program(self, name, script):
        (self.checkout / name).write_text(f"#!/bin/sh\n{script}\n")
        (self.checkout / name).chmod(0o755)

    def type(self, *command, **more):
        environment = {name: value for name, value in os.environ.items() if not name.startswith("SUDO_")}
        environment["PATH"] = f"{self.checkout}/programs:{environment['PATH']}"
        done = subprocess.run(command, cwd=self.checkout, env=environment | more, capture_output=True, text=True)
        self.assertEqual(done.returncode, 1)
        return done.stdout + done.stderr

    def test_root_leaves_the_checkout_of_a_user_alone(self):
        for owner, through_sudo, user in (
            (ROOT, {}, None),
            (ROOT, SUDO, None),
            (STRANGER, {}, None),  # in a container
            (NOBODY, {}, None),
            (STRANGER, SUDO, "anna"),
            (DAEMON, {}, "daemon"),
            (DAEMON, SUDO, "daemon"),
        ):
            self.add_program("programs/id", f"echo {ROOT}")
            self.add_program("programs/stat", f"echo {owner}")
            for command in ("./run",), ("./run", "demo"), ("./test",):
                with self.subTest(owner=owner, through_sudo=through_sudo, command=command):
                    said = self.type(*command, **through_sudo)
                    if user:
                        self.assertRegex(said, rf"\AType {' '.join(command)} as {user}, without sudo.*\n\Z")
                    else:
                        self.assertEqual(said, "goes on\n")

    def test_a_build_folder_that_is_closed_is_named(self):
        build = self.checkout / "build"
        (build / "release/src").mkdir(parents=True)
        (build / "release/src/file").touch()
        self.addCleanup(build.chmod, 0o755)
        self.addCleanup((build / "release/src").chmod, 0o755)
        as_user = ("setpriv", "--bounding-set=-dac_override", "--inh-caps=-dac_override") if os.geteuid() == 0 else ()
        self.add_program("programs/id", f"echo {STRANGER}")
        self.assertEqual(self.type(*as_user, "./run"), "goes on\n")
        (build / "release/src").chmod(0o555)
        self.assertIn(f'sudo rm -r "{build}/release"\n', self.type(*as_user, "./run"))
        build.chmod(0o555)
        self.assertIn(f'sudo rm -r "{build}"\n', self.type(*as_user, "./test"))


if __name__ == "__main__":
    unittest.main()

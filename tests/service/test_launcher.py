"""norvek-launcher: which settings the program gets, and whether a service runs that they lead to."""

import contextlib
import os
import shutil
import socket
import subprocess
import tempfile
import unittest
from pathlib import Path

from client import SERVICE, TIMEOUT  # finds the service's modules

import local

SETTINGS = "Norvek Network/Norvek/i18n_config.ini"
OTHER_SERVICE = "[halvesta_i]\nhalvesta_conn_server_o=sync.example.org\n"


class Launcher(unittest.TestCase):
    def setUp(self):
        folder = tempfile.TemporaryDirectory(prefix="launcher test ")
        self.addCleanup(folder.cleanup)
        self.home = Path(folder.name)
        self.data = self.home / "data/norvek/service"
        self.settings = self.home / "config" / SETTINGS
        self.environment = {**os.environ, "HOME": folder.name, "XDG_CONFIG_HOME": f"{folder.name}/config",
                            "XDG_DATA_HOME": f"{folder.name}/data"}
        self.programs = self.install("programs")
        self.addCleanup(self.stop)

    def install(self, name):
        """Makes a build folder whose program prints its arguments."""
        programs = self.home / name
        programs.mkdir()
        (programs / "service").symlink_to(SERVICE)
        (programs / "norvek-launcher").write_bytes((SERVICE / "norvek-launcher").read_bytes())
        (programs / "Norvek").write_text('#!/bin/sh\nprintf "%s|" "$@"\n')
        for program in "norvek-launcher", "Norvek":
            (programs / program).chmod(0o755)
        return programs

    def start(self, *arguments, programs=None):
        return subprocess.Popen([(programs or self.programs) / "norvek-launcher", *arguments], env=self.environment,
                                stdout=subprocess.PIPE, stderr=subprocess.PIPE, text=True)

    def launch(self, **options):
        """Launches the program, and returns what the launcher says."""
        program = self.start("an argument", "$HOME", "", **options)
        output, errors = program.communicate(timeout=TIMEOUT)
        self.assertEqual((program.returncode, output), (0, "an argument|$HOME||"))
        return errors

    def stop(self):
        subprocess.run([SERVICE / "local.py", "stop"], env=self.environment, check=True, timeout=TIMEOUT)

    def client(self):
        """Returns the settings that the program reads, as far as they concern the service."""
        return local.Profile(self.programs / "i18n_config.ini").section("halvesta_i")

    def set(self, section, key, value):
        text = self.settings.read_text()
        old = local.Profile(self.settings).section(section)[key]
        head, body = text.split(f"[{section}]", 1)
        self.settings.write_text(f"{head}[{section}]" + body.replace(f"{key}={old}", f"{key}={value}", 1))

    def answers(self, address="127.0.0.1"):
        with contextlib.suppress(ConnectionRefusedError):
            socket.create_connection((address, int(self.client()["port_o"])), TIMEOUT).close()
            return True
        return False

    def service(self):
        """Returns the id of the service's process."""
        return (self.data / "lock").read_text()

    def test_many_at_once_start_one_service_which_stays(self):
        launchers = [self.start() for _ in range(8)]
        self.assertEqual([launcher.communicate(timeout=TIMEOUT) for launcher in launchers], [("|", "")] * 8)
        self.assertTrue(self.answers())
        service, client = self.service(), self.client()
        self.assertEqual(self.launch(programs=self.install("another build")), "")
        self.assertEqual((self.service(), self.client()), (service, client))

        self.stop()
        self.assertFalse(self.answers())
        self.assertEqual(self.launch(), "")
        self.assertTrue(self.answers())
        self.assertEqual(self.client(), client)  # for clients remember its port

    def test_an_update_starts_the_service_anew(self):
        program = self.home / "service"
        shutil.copytree(SERVICE, program)
        (self.programs / "service").unlink()
        (self.programs / "service").symlink_to(program)
        self.launch()
        old, client = self.service(), self.client()
        with open(program / "page.html", "a") as page:
            page.write("<p>updated")
        self.assertEqual(self.launch(), "")
        new = self.service()
        self.assertNotEqual(new, old)
        self.assertEqual(self.client(), client)
        self.launch()
        self.assertEqual(self.service(), new)

    def test_another_service_is_left_to_the_user(self):
        mine = self.programs / "i18n_config.ini"
        mine.write_text(OTHER_SERVICE)
        self.assertEqual(self.launch(), "")
        self.assertEqual([mine.read_text(), self.settings.read_text()], [OTHER_SERVICE] * 2)
        self.assertFalse((self.data / "lock").exists())

        # They outlive the build folder, and a file put there later replaces them.
        self.programs = self.install("another build")
        self.assertEqual(self.launch(), "")
        self.assertEqual(self.client(), {"halvesta_conn_server_o": "sync.example.org"})
        newer = self.programs / "newer"
        newer.write_bytes(b"; mine\r\n[halvesta_i]\r\nupload_cnt_o=7\r\n[env_i]\r\nx_o=1")
        newer.replace(self.programs / "i18n_config.ini")
        self.assertIn("replaces your settings", self.launch())
        self.assertTrue(self.answers())
        self.assertEqual(self.client()["upload_cnt_o"], "7")
        self.assertTrue(self.settings.read_text().startswith("; mine\n[halvesta_i]\n"))
        self.assertEqual([old.read_text() for old in self.settings.parent.glob("*until*")], [OTHER_SERVICE])

    def test_links_to_settings_of_root_make_way_for_the_users(self):
        """They are left when root has once run the program."""
        beside = self.programs / "i18n_config.ini"
        of_root = Path("~root/none/i18n_config.ini").expanduser()
        self.launch()
        client = self.client()
        beside.unlink()
        beside.symlink_to(of_root)
        self.assertEqual(self.launch(), "")
        self.assertEqual(self.client(), client)

        # Settings that the user could read once, and had taken over.
        self.settings.rename(self.settings.with_name("i18n_config.until-2026-01-02-03-04-05.ini"))
        self.settings.with_name("i18n_config.until-2025-01-02-03-04-05.ini").write_text(OTHER_SERVICE)
        self.settings.symlink_to(of_root)
        self.assertEqual(self.launch(), "")
        self.assertEqual(self.client(), client)
        self.assertFalse(self.settings.is_symlink())

    def test_another_address_is_none_for_this_computer(self):
        self.launch()
        client = self.client()
        self.set("local_service", "address", "192.0.2.123")
        self.assertIn("does not have the address 192.0.2.123 now", self.launch())
        self.assertTrue(self.answers())
        self.assertEqual(self.client(), client)
        others = local.Profile(self.data / "clients.ini").section("halvesta_i")
        self.assertEqual(others, {key: value.replace("127.0.0.1", "192.0.2.123") for key, value in client.items()})

    def test_a_service_that_cannot_start_is_reported_in_one_line(self):
        self.launch()
        self.stop()
        with socket.create_server(("127.0.0.1", int(self.client()["port_o"]))):
            self.assertRegex(self.launch(), r"\AThe .* cannot use the ports .*: Address already in use\n\Z")
        self.assertEqual(self.launch(), "")
        self.assertTrue(self.answers())


if __name__ == "__main__":
    unittest.main()

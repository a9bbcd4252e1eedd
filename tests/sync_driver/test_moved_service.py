"""The service's name leads to another address from now on, while a computer works."""

import os
import signal
import subprocess
import tempfile

from edits import write
from mounts import enter_own_mounts
from sync_test import SyncTest, main
from trees import Account

NAME = "cloud.example"
NAME_SERVER = f"127.53.{os.getpid() >> 8 & 255}.{os.getpid() & 255}"  # its port is always the same
OLD, NEW = "127.0.0.5", "127.0.0.6"
CLOCK_RATE = 4  # leaves the name server several seconds for its answer


class MovedService(SyncTest):
    address = OLD

    def prepare(self):
        if not enter_own_mounts():
            self.skipTest("needs root, for a name server of its own")
        self.hosts = self.closed_later(tempfile.NamedTemporaryFile("w"))
        self.lead_to(OLD)
        self.start_name_server()
        settings = self.computer.programs / "i18n_config.ini"
        settings.write_text(settings.read_text().replace(OLD, NAME))

    def start_name_server(self):
        choice = self.closed_later(tempfile.NamedTemporaryFile("w"))
        print("nameserver", NAME_SERVER, file=choice, flush=True)
        subprocess.run(["mount", "--bind", choice.name, "/etc/resolv.conf"], check=True)
        self.name_server = subprocess.Popen(
            ["dnsmasq", "--keep-in-foreground", "--conf-file", "--pid-file", "--no-resolv", "--no-hosts", "--user=root",
             "--bind-interfaces", f"--listen-address={NAME_SERVER}", f"--addn-hosts={self.hosts.name}",
             "--log-facility=-"], stderr=subprocess.PIPE, text=True)
        self.addCleanup(self.name_server.communicate)
        self.addCleanup(self.name_server.kill)
        self.assertTrue(any(self.hosts.name in line for line in self.name_server.stderr))  # it has read them

    def lead_to(self, address):
        self.hosts.seek(0)
        print(address, NAME, file=self.hosts, flush=True)

    def start_syncing(self):
        return self.start("--register", "--clock-rate", str(CLOCK_RATE), folder=self.folder)

    def test_a_move(self):
        write(self.folder / "before")
        self.expect_synced()
        self.service.kill()
        self.lead_to(NEW)
        self.name_server.send_signal(signal.SIGHUP)
        self.service.address = NEW
        self.service.start()
        self.account = self.closed_later(Account(self.service, "anna", "secret"))
        write(self.folder / "after")
        self.expect_synced()


if __name__ == "__main__":
    main()

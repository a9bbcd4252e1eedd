"""The sync folder lies on a server, where others save files of which the kernel says nothing."""

import os
import shutil
import subprocess

from edits import write
from mounts import enter_own_mounts
from sync_test import SyncTest, main

SFTP_SERVER = "/usr/lib/openssh/sftp-server"


class ServerFolder(SyncTest):
    def prepare(self):
        if not shutil.which("sshfs") or not os.path.exists(SFTP_SERVER):
            self.skipTest("needs the packages sshfs and openssh-sftp-server")
        if not enter_own_mounts():
            self.skipTest("mounts a volume, which needs root")
        self.on_server = self.computer.home / "server"
        self.on_server.mkdir()
        connect = self.computer.home / "connect"  # without a network
        connect.write_text(f"#!/bin/sh\nexec {SFTP_SERVER}\n")
        connect.chmod(0o755)
        subprocess.run(["sshfs", "-o", f"dir_cache=no,ssh_command={connect}", f"server:{self.on_server}", self.folder],
                       check=True)
        self.addCleanup(subprocess.run, ["umount", "--lazy", self.folder])

    def test_what_others_save_arrives(self):
        write(self.folder / "own")
        self.assertEqual(self.expect_synced(), {"/own"})
        for name in "report", "letter":
            write(self.on_server / name)
            self.assertEqual(self.expect_synced(), {f"/{name}"})


if __name__ == "__main__":
    main()

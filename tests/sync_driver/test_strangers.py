"""Others may run programs on the same computer. Who does not know the password has no say, and learns nothing."""

import contextlib
import socket
import sqlite3
import struct
import time

from impostor import Impostor  # finds the service's modules
from sync_test import SYNCED, DriverTest, SyncTest, main

import wire
from notices import KEEP_ALIVE_ANSWER, NOTICE


class PortTaken(SyncTest):
    address = "127.0.0.3"
    ping_period = 12_000

    def test_while_the_service_is_down(self):
        files = {self.folder / "diary": "dear diary", self.folder / "script": "my own"}
        for file, content in files.items():
            file.write_text(content)
        self.expect_synced()
        for when in contextlib.nullcontext, self.stopped:
            with self.subTest(when.__name__):
                with when():
                    self.service.kill()
                    impostor = Impostor(self.service, b"/diary", b"/script")
                with contextlib.closing(impostor):
                    impostor.wait_for_commands(8)
                self.service.start()
                self.expect_synced()
                self.assertEqual({file: file.read_text() for file in files}, files)


class LinkTaken(DriverTest):
    address = "127.0.0.3"

    def link(self):
        """Returns the address at which the driver waits for update notices."""
        with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db")) as db:
            while True:
                for link in db.execute("SELECT host, port FROM sessions WHERE host IS NOT NULL"):
                    return link
                time.sleep(0.01)

    def test_by_a_redirection(self):
        """The next keep-alive would give away the session's id, and with it the account's files."""
        driver = self.start("--register")
        driver.expect("status", 0, SYNCED)
        self.service.switch("ping late 0")  # which logs each, and changes nothing
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as stranger:
            stranger.bind((self.service.address, 0))
            address, port = stranger.getsockname()
            redirection = b"\1" + socket.inet_aton(address) + struct.pack(">IH", 1, port)
            for code, body in (KEEP_ALIVE_ANSWER, redirection), (NOTICE, struct.pack(">I", 1)):
                stranger.sendto(wire.Packet(code, 1, 0, bytes(16), 0, body).pack(), self.link())
            self.service.wait_for_log("ping: the answer is late")  # the notice was read, and so was the redirection
            with self.assertRaises(BlockingIOError):
                stranger.recv(2000, socket.MSG_DONTWAIT)
        self.quit(driver)


if __name__ == "__main__":
    main()

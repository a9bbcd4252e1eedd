"""What the statistics and update servers learn of the program, also through the proxy that its options name."""

import contextlib
import os
import socket
import subprocess

from running_norvek import OK, OPTIONS, RunningNorvek, wait_until  # finds the modules below
from report_test import PASSWORD, ReportTest
from sync_test import main

USER = "anna@example.org"
ENDED_BY_USER = 1, ""

# The ids of controls on the page "Network"
OWN_PROXY, PROXY_TYPE, PROXY_HOST, PROXY_PORT = 1048, 1049, 1050, 1051
NEEDS_LOGIN, PROXY_USER, PROXY_PASSWORD = 1003, 1052, 1053


class RunningProxy:
    """microsocks, with a login, on a loopback address that no other process picks."""

    port, user, password = 1080, "alice", "sesame"

    def __init__(self, folder):
        pid = os.getpid()
        self.host = f"127.{64 | pid >> 16}.{pid >> 8 & 255}.{pid & 255}"
        self._log = folder / "microsocks.log"
        with open(self._log, "w") as log:
            self._process = subprocess.Popen(["microsocks", "-i", self.host, "-p", str(self.port), "-u", self.user,
                                              "-P", self.password], stderr=log)
        wait_until(self._accepts, self._log.read_text)

    def _accepts(self):
        with contextlib.suppress(ConnectionRefusedError):
            socket.create_connection((self.host, self.port)).close()
            return True

    def connections(self, port):
        """Returns how many connections it has made to this port."""
        return self._log.read_text().count(f"connected to 127.0.0.1:{port}\n")

    def close(self):
        self._process.terminate()
        self._process.wait()


class Reports(ReportTest):
    def setUp(self):
        super().setUp()
        self.computer.add_norvek()
        self.computer.folder.rmdir()

    def start(self):
        norvek = self.closed_later(RunningNorvek(self.computer))
        norvek.expect("started")
        return norvek

    def expect_reports(self, *names):
        for name in names:
            self.peers.expect("statistics", module_name="halvesta_stat", stat_data_name=name)

    def quit(self, norvek):
        norvek.open_menu()
        self.assertEqual(norvek.quit(), ENDED_BY_USER)
        self.expect_reports("quickmere_quit")

    def connections(self, server):
        """Returns the connections over which a server has received requests."""
        return {request["connection"] for request in self.peers.requests if request["server"] == server}

    def test_tell_of_each_session_and_take_the_proxy_of_the_options(self):
        norvek = self.start()
        norvek.sign_up(USER, PASSWORD)
        self.expect_reports("quickmere_start", "quickmere_open_type", "login_st", "quickmere_wizard")
        proxy = self.closed_later(RunningProxy(self.computer.home))
        norvek.open_menu()
        norvek.click(OPTIONS, "Network", OWN_PROXY)
        norvek.enter({PROXY_TYPE: "SOCK", PROXY_HOST: proxy.host, PROXY_PORT: proxy.port})
        norvek.click(NEEDS_LOGIN)
        norvek.enter({PROXY_USER: proxy.user, PROXY_PASSWORD: proxy.password})
        norvek.click(OK)
        direct = self.connections("statistics")
        self.quit(norvek)

        norvek = self.start()
        self.expect_reports("quickmere_start", "quickmere_open_type", "login_st")
        self.quit(norvek)
        proxied = self.connections("statistics") - direct
        self.assertEqual(proxy.connections(self.peers.ports["statistics"]), len(proxied))
        self.assertEqual(len(self.connections("update")), 2)  # one for each start
        self.assertEqual(proxy.connections(self.peers.ports["update"]), 0)
        self.expect_no_secrets()


if __name__ == "__main__":
    main()

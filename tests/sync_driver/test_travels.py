"""A laptop misses the service's notices: it sleeps, or is in another network. Then it asks for news by itself."""

import contextlib
import sys
import time
from pathlib import Path

from running_driver import LONGEST_PERIOD
from sync_test import SyncTest, main

from client import Client

sys.path.append(str(Path(__file__).with_name("bad_network")))

from own_hosts import HERE, Hosts

SLEEP = 16  # seconds; a process that has stood still for so long has slept


class Travel(SyncTest):
    ping_period = LONGEST_PERIOD

    def miss_news(self):
        self.expect_synced()
        self.expect_no_commit()
        self.service.switch("notice drop")
        with contextlib.closing(Client(self.service, "anna", "secret")) as other:
            other.log_in()
            self.assertEqual(other.commit((1, "/news", 1, b"", b"")), [0])


class Sleep(Travel):
    def test_a_sleep(self):
        self.miss_news()
        with self.driver.frozen():
            time.sleep(SLEEP)
        self.expect_synced()


class Move(Travel):
    address = HERE

    def setUp(self):
        try:
            self.hosts = Hosts(["laptop"])
        except PermissionError:
            self.skipTest("makes a network namespace, which needs root")
        super().setUp()

    def start_syncing(self, **options):
        return super().start_syncing(through=self.hosts.at("laptop"), **options)

    def test_another_network(self):
        self.miss_news()
        self.hosts.move("laptop", "10.77.0.9")
        self.expect_synced()


if __name__ == "__main__":
    main()

"""What the tests of reports share: the servers, and a search for secrets in what they receive."""

import base64
import json
import sqlite3
import sys
from contextlib import closing
from hashlib import md5
from pathlib import Path

from sync_test import DriverTest  # finds the service's client

sys.path.append(str(Path(__file__).resolve().parents[1] / "peers"))

from running_peers import RunningPeers
from service_packets import printable

PASSWORD = "Zauber-Wört 7%"


def spellings(secret):
    return printable(secret), secret.hex(), secret.hex().upper(), base64.b64encode(secret).decode()


class ReportTest(DriverTest):
    def setUp(self):
        super().setUp()
        self.peers = self.closed_later(RunningPeers())
        self.computer.add_settings(self.peers.settings)

    def expect_no_secrets(self):
        """Checks what the servers have received so far: all of it is well formed and safe to keep."""
        reports = json.dumps(self.peers.requests)
        self.assertNotIn("refused", reports)
        for secret in self._secrets():
            for spelling in spellings(secret):
                self.assertNotIn(json.dumps(spelling)[1:-1], reports)

    def _secrets(self):
        """Returns the password, its digest, and the ids of all sessions."""
        with closing(sqlite3.connect(f"{self.service.folder}/service.db")) as database:
            sessions = [row[0] for row in database.execute("SELECT id FROM sessions")]
        self.assertTrue(sessions)
        return [PASSWORD.encode(), md5(PASSWORD.encode()).digest(), *sessions]

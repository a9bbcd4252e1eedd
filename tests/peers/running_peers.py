"""service_peers.py as a process, for tests in Python."""

import json
import queue
import subprocess
import sys
import threading
from pathlib import Path

PROGRAM = Path(__file__).with_name("service_peers.py")
TIMEOUT = 240  # seconds until a silent program counts as broken, also on a busy machine


class RunningPeers:
    def __init__(self, *options):
        self._process = subprocess.Popen([sys.executable, "-B", PROGRAM, *options], stdin=subprocess.PIPE,
                                         stdout=subprocess.PIPE, text=True)
        start = json.loads(self._process.stdout.readline())
        self.ports, self.settings = start["ports"], start["settings"]
        self.requests = []  # all that were read so far
        self._expected = 0  # how many of them expect() has passed
        self._unread = queue.SimpleQueue()
        self._reader = threading.Thread(target=self._read)
        self._reader.start()

    def _read(self):
        for line in self._process.stdout:
            self._unread.put(json.loads(line))

    def _next_line(self):
        try:
            line = self._unread.get(timeout=TIMEOUT)
        except queue.Empty:
            raise TimeoutError(f"nothing follows {self.requests[-20:]}") from None
        if "server" in line:
            self.requests.append(line)
        return line

    def set(self, server, **answer):
        """Sets how a server answers from its next request on; `service_peers.py --help` lists what can be set."""
        print(json.dumps({"server": server} | answer), file=self._process.stdin, flush=True)
        while "server" in (line := self._next_line()):
            pass
        if "error" in line:
            raise ValueError(line["error"])

    def expect(self, server, **fields):
        """Waits for the next request to this server that has these fields, and returns it."""
        wanted = {"server": server} | fields
        while True:
            while self._expected == len(self.requests):
                self._next_line()
            request = self.requests[self._expected]
            self._expected += 1
            if wanted.items() <= request.items():
                return request

    def close(self):
        self._process.kill()
        self._reader.join()
        self._process.__exit__(None, None, None)

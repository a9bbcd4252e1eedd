"""Makes the first commit of an account, a folder, as another client: commit_folder.py PORT ACCOUNT PASSWORD PATH"""

import sys
from pathlib import Path
from types import SimpleNamespace

sys.path.append(str(Path(__file__).resolve().parents[2] / "service"))

from client import Client

ADD = 1

port, account, password, path = sys.argv[1:]
client = Client(SimpleNamespace(address="127.0.0.1", port=int(port)), account, password)
assert client.log_in() == 0
assert client.commit((ADD, path, 1, b"", b"")) == [0]
client.close()

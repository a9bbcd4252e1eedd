"""Uploads files to the storage service on a port of this machine, and prints the URL that downloads the last one."""
import sys
from pathlib import Path
from types import SimpleNamespace

sys.path.append(str(Path(__file__).resolve().parents[1] / "service"))
from client import Client, RunningService, content_id

service = SimpleNamespace(address="127.0.0.1", port=int(sys.argv[1]))
service.request = lambda *arguments: RunningService.request(service, *arguments)
files = [Path(path).read_bytes() for path in sys.argv[2:]]

client = Client(service, "alice@example.com", "sesame")
client.register()
assert client.log_in() == 0
for start in range(0, len(files), 500):  # the most that one upload check may name
    client.upload(*files[start:start + 500])
print(f"{client.url}gcid={content_id(files[-1]).hex()}&fn=a%20file.txt&userid={client.user_id}"
      f"&sessionid={client.session.hex()}")

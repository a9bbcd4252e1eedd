"""Uploads a file to the storage service on a port of this machine, and prints the URL that downloads it."""
import sys
from pathlib import Path
from types import SimpleNamespace

sys.path.append(str(Path(__file__).resolve().parents[2] / "service"))
from client import Client, RunningService, content_id

service = SimpleNamespace(address="127.0.0.1", port=int(sys.argv[1]))
service.request = lambda *arguments: RunningService.request(service, *arguments)
data = Path(sys.argv[2]).read_bytes()

client = Client(service, "alice@example.com", "sesame")
client.register()
assert client.log_in() == 0
client.upload(data)
print(f"{client.url}gcid={content_id(data).hex()}&fn=a%20file.txt&userid={client.user_id}"
      f"&sessionid={client.session.hex()}")

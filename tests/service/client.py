"""A client for the tests of the service, and the service as a process to start and kill."""

import functools
import http.client
import os
import select
import shutil
import socket
import struct
import subprocess
import sys
import tempfile
import time
import urllib.parse
from hashlib import md5, sha1
from pathlib import Path

SERVICE = Path(__file__).resolve().parents[2] / "service"
sys.path.append(str(SERVICE))

import wire
from wire import COMPRESSED, ENCIPHERED, Reader, Result, text

CHUNK = 4 << 20
TIMEOUT = 240  # seconds until a silent peer counts as broken, also on a busy machine


class RunningService:
    def __init__(self, address="127.0.0.1"):
        self.address = address
        self.folder = tempfile.mkdtemp(prefix="service-test-")
        self.backup = self.folder + "-backup"
        self.start()

    def start(self):
        for _ in range(600):
            settings = self._launch()
            if settings:
                self.port = int(settings["port_o"])
                self.udp_port = int(settings["ping_udp_port_o"])
                return
            if "cannot use the ports" not in self.log():
                break
            time.sleep(0.1)  # while this service was down, that of another test has picked its port
        raise RuntimeError(f"the service does not start: {self.log()}")

    def _launch(self):
        """Starts the service and returns the client settings that it prints, or None if it exits."""
        with open(self.folder + "/log", "a") as log:
            self._process = subprocess.Popen(
                [sys.executable, "-B", SERVICE, self.folder, "--address", self.address, "--may-switch"],
                stdout=subprocess.PIPE, stderr=log, text=True)
        settings, self.client_settings = {}, ""
        while "ping_udp_port_o" not in settings:
            line = self._process.stdout.readline()
            if not line:
                self.kill()
                return None
            self.client_settings += line
            name, _, value = line.strip().partition("=")
            settings[name] = value
        return settings

    def kill(self):
        self._process.kill()
        self._process.wait()
        self._process.stdout.close()

    def save(self):
        """Makes a backup of the folder. The service must be down."""
        shutil.rmtree(self.backup, ignore_errors=True)
        shutil.copytree(self.folder, self.backup)

    def has_backup(self):
        return os.path.exists(self.backup)

    def restore(self):
        """Puts the last backup in place of the folder. The service must be down."""
        shutil.rmtree(self.folder)
        shutil.copytree(self.backup, self.folder)

    def close(self):
        self.kill()
        shutil.rmtree(self.folder)
        shutil.rmtree(self.backup, ignore_errors=True)

    def log(self):
        with open(self.folder + "/log") as log:
            return log.read()

    def wait_for_log(self, text, times=1):
        deadline = time.monotonic() + TIMEOUT
        while self.log().count(text) < times:
            if time.monotonic() > deadline:
                raise TimeoutError(f"the service has not logged {text!r}")
            time.sleep(0.01)

    def request(self, method, target, body=None, headers={}):
        connection = http.client.HTTPConnection(self.address, self.port, timeout=TIMEOUT)
        try:
            connection.request(method, target, body, headers)
            answer = connection.getresponse()
            return answer.status, answer.read()
        finally:
            connection.close()

    def switch(self, *lines):
        status, answer = self.request("POST", "/switches", "\n".join(lines))
        if status != 200:
            raise ValueError(answer)


def split(data):
    return [data[at:at + CHUNK] for at in range(0, len(data), CHUNK)]


@functools.lru_cache(maxsize=16)
def hash_of(chunk):
    return sha1(b"".join(md5(chunk[at:at + 4096]).digest() for at in range(0, len(chunk), 4096))).digest()


def content_id(data):
    hashes = [hash_of(chunk) for chunk in split(data)]
    return hashes[0] if len(hashes) == 1 else sha1(b"".join(hashes)).digest() if hashes else b"\xff" * 20


class Client:
    """One installation of one user, with one connection that it keeps open."""

    def __init__(self, service, name, password, peer_id=b"0123456789ABCDEF"):
        self.service = service
        self.name = name.encode()
        self.key = md5(password.encode()).digest()
        self.peer_id = peer_id
        self.user_id = 0
        self.session = b""
        self.root_version = 0
        self._connection = None
        self.connect()

    def connect(self):
        """Connects; call it again after the service has closed the connection."""
        if self._connection:
            self.close()
        self._connection = http.client.HTTPConnection(self.service.address, self.service.port, timeout=TIMEOUT)

    def close(self):
        self._connection.close()

    def register(self):
        channel, peer_id = "10001", self.peer_id.decode()
        signature = (channel + peer_id).encode()
        for _ in range(3):
            signature = md5(signature).digest()
        document = ('{"ACTION":"register","PARA":{"user":"%s","pwd":"%s","v":"%s","p":"%s","s":"%s"}}'
                    % (self.name.decode(), self.key.hex(), channel, peer_id, signature.hex()))
        return self.service.request("POST", "/client", document.encode())

    def packet(self, code, body, flags=ENCIPHERED):
        return wire.Packet(code, 7, self.user_id, self.peer_id, flags, wire.seal(body, flags, self.key), 65536).pack()

    def command(self, code, body, flags=ENCIPHERED):
        """Returns the result of a command, and a reader for the fields after it."""
        return self.read(code, self.exchange(self.packet(code, body, flags)))

    def exchange(self, packet):
        self._connection.request("POST", "/", packet, {"Cookie": "protocoltype=0;type=1"})
        answer = self._connection.getresponse()
        data = answer.read()
        if answer.status != 200 or int(answer.headers["Content-Length"]) != len(data):
            raise ConnectionError(answer.status)
        return data

    def read(self, code, data):
        answer = wire.parse(data)
        if answer.code != code + 100:
            raise ConnectionError(f"answer {answer.code} to command {code}")
        reader = Reader(wire.unseal(answer.body, answer.flags, self.key))
        return reader.u16(), reader

    def log_in(self):
        result, reader = self.command(1, text(self.name), 0)
        if result:
            return result
        token, self.user_id = reader.text(), reader.u64()
        result, reader = self.command(2, text(token))
        if result:
            return result
        self.session = reader.text()
        reader.u32()
        self.space = reader.u64(), reader.u64()
        self.url = reader.text().decode()
        return 0

    def ping(self):
        """Returns the root version of the service, and the total and used space."""
        result, reader = self.command(5, text(self.session) + struct.pack(">i", self.root_version))
        if result:
            return result
        address, version = reader.u32(), reader.i32()
        assert address == 0
        return version, reader.u64(), reader.u64()

    def update(self):
        """Fetches the changes since the last call: a path and its (kind, directory, content id, size) each."""
        result, reader = self.command(6, text(self.session) + struct.pack(">i", self.root_version) + text(b"/") + b"\1")
        assert result == 0, result
        self.space = reader.u64(), reader.u64()
        self.root_version = reader.i32()
        reader.u8()
        changes, positions = {}, set()
        for _ in range(reader.u32()):
            kind, directory, path = reader.u8(), reader.u8(), reader.text().decode()
            assert path not in changes
            changes[path] = kind, directory, reader.text(), reader.u64()
            positions.add(reader.u8())
        urls = [reader.text().decode() for _ in range(reader.u32())]
        reader.end()
        assert all(urls[position] == self.url for position in positions)
        return changes

    def commit(self, *entries):
        """Commits (action, path, directory, old content id, data or None) each; returns their results."""
        body = text(self.session) + text("computer".encode()) + struct.pack(">iI", self.root_version, len(entries))
        for number, (action, path, directory, old, data) in enumerate(entries):
            body += (text(b"action%d" % number) + struct.pack(">BB", action, directory) + text(path.encode())
                     + text(old) + text(path.rpartition(".")[2].encode())
                     + text(b"" if data is None else content_id(data)) + struct.pack(">Q", len(data or b"")))
        result, reader = self.command(7, body, ENCIPHERED | COMPRESSED)
        if result not in (0, Result.OLD_ROOT_VERSION):
            return result
        results = [(reader.text(), reader.u16()) for _ in range(reader.u32())]
        used, total, version = reader.u64(), reader.u64(), reader.i32()
        reader.end()
        self.space = total, used
        if result:
            return result
        assert [action for action, _ in results] == [b"action%d" % number for number in range(len(entries))]
        self.root_version = version
        return [code for _, code in results]

    def check(self, *files):
        """Asks which chunks of these files are missing; a list of indexes each, or another result."""
        body = struct.pack(">I", len(files))
        for number, data in enumerate(files):
            chunks = split(data)
            body += text(content_id(data)) + struct.pack(">Q", len(data)) + text(b"action%d" % number)
            body += struct.pack(">I", len(chunks))
            body += b"".join(struct.pack(">I", at) + text(hash_of(chunk)) for at, chunk in enumerate(chunks))
        result, reader = self.command(9, body, COMPRESSED)
        if result:
            return result
        answers = []
        for number in range(reader.u32()):
            assert reader.text() == b"action%d" % number
            assert reader.text() == content_id(files[number])
            code, missing = reader.u16(), []
            if code == Result.CHUNKS_MISSING:
                for _ in range(reader.u32()):
                    missing.append(reader.u32())
                    assert reader.text() == hash_of(split(files[number])[missing[-1]])
                    assert reader.u32() == 0
            answers.append(code if code not in (0, Result.CHUNKS_MISSING) else missing)
        reader.end()
        return answers

    def upload_chunk(self, data, index, **changed):
        """Posts one chunk; returns the result. Cookies can be overridden."""
        chunk = split(data)[index]
        cookies = {
            "userid": self.user_id, "sessionid": self.session.hex(), "actionid": "00ff", "filesize": len(data),
            "gcid": content_id(data).hex(), "chunkCount": len(split(data)), "chunkIndex": index,
            "chunkCid": hash_of(chunk).hex(), "pos": index * CHUNK, "chunkLength": len(chunk), "dataoffset": 0,
            "type": 1} | changed
        url = urllib.parse.urlsplit(self.url)
        self._connection.request("POST", url.path + "?", chunk,
                                 {"Cookie": "".join(f"{name}={value};" for name, value in cookies.items())})
        answer = self._connection.getresponse().read()
        pairs, length = struct.unpack_from("<II", answer)
        assert (pairs, answer[8:8 + length]) == (1, b"result")
        return int(answer[8 + length + 4:])

    def upload(self, *files):
        for data, missing in zip(files, self.check(*files)):
            for index in missing:
                result = self.upload_chunk(data, index)
                assert result == 0, result

    def download(self, identity, wanted=None, more="", name="a.txt".encode()):
        """Returns status, Content-Range and body of a download."""
        target = b"%s?gcid=%s&fn=%s&userid=%d&sessionid=%s%s" % (
            urllib.parse.urlsplit(self.url).path.encode(), identity.hex().encode(), name, self.user_id,
            self.session.hex().encode(), more.encode())
        with socket.create_connection((self.service.address, self.service.port), TIMEOUT) as connection:
            connection.sendall(b"GET " + target + b" HTTP/1.1\r\nHost: 127.0.0.1\r\n"
                               + (b"Range: bytes=%s\r\n" % wanted.encode() if wanted else b"") + b"\r\n")
            answer = http.client.HTTPResponse(connection)
            answer.begin()
            return answer.status, answer.headers["Content-Range"], answer.read()


class NoticeLink:
    """The UDP side of a client that has logged in."""

    def __init__(self, client):
        self._client = client
        self._socket = socket.socket(socket.AF_INET, socket.SOCK_DGRAM)
        self._socket.bind(("127.0.0.1", 0))
        self._socket.settimeout(TIMEOUT)

    def close(self):
        self._socket.close()

    def send(self, code, body, kind=0):
        packet = self._client.packet(code, body, 0)
        self.send_raw(scramble(packet, kind) if kind else packet)

    def send_raw(self, datagram):
        self._socket.sendto(datagram, (self._client.service.address, self._client.service.udp_port))

    def keep_alive(self, kind=0):
        self.send(10, text(self._client.session), kind)
        assert self.receive(110) == b"\0"

    def receive(self, code):
        """Returns the body of the next datagram with this code."""
        while True:
            packet = wire.parse(self._socket.recv(2048))
            if packet.code == code:
                assert packet.flags == packet.release_id == 0
                return packet.body

    def notice(self):
        """Returns the number of the next update notice."""
        return struct.unpack(">I", self.receive(112))[0]

    def arrived(self):
        """Returns the numbers of the notices that have already arrived."""
        numbers = set()
        while select.select([self._socket], [], [], 0)[0]:
            numbers.add(self.notice())
        return numbers

    def answer(self, number):
        self.send(12, struct.pack(">I", number) + text(self._client.session))


def scramble(data, kind):
    header = bytearray(struct.pack(">I", kind << 29 | os.urandom(1)[0] << 16 | os.urandom(1)[0]) + os.urandom(1))
    header += os.urandom(3 if header[4] & 1 else 2)
    for _ in range(2):
        header.append((header[-1] * 5 % 256) ^ ((149 + 3 * len(header)) % 256))
    out, key, here = bytearray(header), header[:], 0
    for byte in data:
        after = here + 1 if here + 1 < len(key) else 0
        key[here] ^= (key[after] + 61) % 256
        out.append({1: byte ^ key[here], 2: byte + key[here], 3: key[here] - byte}[kind] % 256)
        here = after
    return bytes(out)

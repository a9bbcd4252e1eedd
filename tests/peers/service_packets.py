"""The packets of the statistics, configuration, update, tracker and seed servers.

A packet begins with three big-endian words: version, sequence number, and the length of the rest. The rest is a short
head of its own, which each protocol lays out differently, and the body. Usually the rest is enciphered.
"""

import hashlib
import struct
import zlib

from cryptography.hazmat.primitives.ciphers import Cipher, algorithms, modes

VERSION = 101
PREFIX = struct.Struct(">III")
COMPRESSED = 0x100  # in the flags
MAX_INFLATION = 16  # clients inflate a body to at most so many times its size


class Refused(Exception):
    """What a peer sent breaks its protocol."""


def expect(holds, reason):
    if not holds:
        raise Refused(reason)


class Body:
    """Reads a body from its start."""

    def __init__(self, data, byte_order="<"):
        self._rest, self._byte_order = data, byte_order

    def take(self, size):
        expect(size <= len(self._rest), f"{size} bytes are expected where {len(self._rest)} are left")
        taken, self._rest = self._rest[:size], self._rest[size:]
        return taken

    def number(self, code):
        """Reads a number that is described as for `struct`."""
        layout = struct.Struct(self._byte_order + code)
        return layout.unpack(self.take(layout.size))[0]

    def bytes(self):
        return self.take(self.number("I"))

    def text(self):
        return printable(self.bytes())

    def end(self):
        expect(not self._rest, f"{len(self._rest)} bytes follow the last field")


def printable(data):
    return data.decode("utf-8", "backslashreplace")


def text(value, byte_order="<"):
    data = value.encode()
    return struct.pack(byte_order + "I", len(data)) + data


def bencode(value):
    if isinstance(value, int):
        return f"i{value}e"
    if isinstance(value, str):
        return f"{len(value.encode())}:{value}"
    if isinstance(value, dict):
        return "d" + "".join(bencode(name) + bencode(value[name]) for name in sorted(value)) + "e"
    return "l" + "".join(map(bencode, value)) + "e"


def read_record(data):
    """Returns a bencoded record as a dictionary; an empty text is an empty record."""
    if not data:
        return {}
    try:
        record, end = _read_value(data, 0)
    except (ValueError, IndexError, TypeError, RecursionError):
        raise Refused(f"this is no bencode: {printable(data)}") from None
    expect(isinstance(record, dict) and end == len(data), f"this is no single record: {printable(data)}")
    return record


def _read_value(data, at):
    kind = data[at:at + 1]
    if kind == b"i":
        end = data.index(b"e", at)
        return int(data[at + 1:end]), end + 1
    if kind in (b"l", b"d"):
        items, at = [], at + 1
        while data[at:at + 1] != b"e":
            item, at = _read_value(data, at)
            items.append(item)
        return items if kind == b"l" else dict(zip(items[::2], items[1::2], strict=True)), at + 1
    colon = data.index(b":", at)
    end = colon + 1 + int(data[at:colon])
    if end > len(data):
        raise ValueError
    return printable(data[colon + 1:end]), end


def cipher(sequence, constant):
    key = hashlib.md5(struct.pack("<I", (VERSION + sequence + constant) & 0xFFFFFFFF)).digest()
    return Cipher(algorithms.AES(key), modes.ECB())


def encipher(plain, sequence, constant):
    padding = 16 - len(plain) % 16
    return cipher(sequence, constant).encryptor().update(plain + bytes([padding]) * padding)


def decipher(data, sequence, constant):
    expect(data and len(data) % 16 == 0, f"{len(data)} enciphered bytes are no whole blocks")
    plain = cipher(sequence, constant).decryptor().update(data)
    padding = plain[-1]
    expect(1 <= padding <= 16 and plain.endswith(bytes([padding]) * padding),
           "the padding is wrong, so the packet is not enciphered, or with another constant")
    return plain[:-padding]


def compress(body):
    """Compresses the body, but never further than clients would inflate it."""
    packed = zlib.compress(body)
    return packed if len(body) <= MAX_INFLATION * len(packed) else zlib.compress(body, 0)


def inflate(body):
    stream = zlib.decompressobj()
    try:
        plain = stream.decompress(body)
    except zlib.error as error:
        raise Refused(f"the body does not inflate: {error}") from None
    expect(stream.eof and not stream.unused_data, "the compressed body has the wrong length")
    return plain


class Protocol:
    """How one server's packets are laid out behind the prefix.

    The head's fields are named in `head_fields`; a request has `request_code`, or any if that is None.
    """

    head = struct.Struct("<BIH")
    head_fields = ("code", "client_version", "flags")
    flags = (0, COMPRESSED)
    has_length = True  # as the prefix's third word
    request_code = None
    answer_fields = {}  # of a control line, with their meaning

    def read_request(self, packet, enciphered, constant):
        """Returns the request's fields."""
        size = PREFIX.size if self.has_length else 8
        expect(len(packet) >= size, f"{len(packet)} bytes are no packet")
        version, sequence = struct.unpack_from(">II", packet)
        expect(version == VERSION, f"the version is {version}")
        rest = packet[size:]
        if self.has_length:
            length = PREFIX.unpack_from(packet)[2]
            expect(length == len(rest), f"{len(rest)} bytes follow a length word of {length}")
        if enciphered:
            rest = decipher(rest, sequence, constant)

        expect(len(rest) >= self.head.size, f"{len(rest)} bytes are no head")
        request = {"sequence": sequence} | dict(zip(self.head_fields, self.head.unpack_from(rest)))
        body = rest[self.head.size:]
        if "flags" in request:
            flags = request.pop("flags")
            expect(flags in self.flags, f"the flags are {flags}")
            request["compressed"] = flags == COMPRESSED
            if request["compressed"]:
                body = inflate(body)
        expect(self.request_code in (None, request["code"]), f"no request has the code {request['code']}")
        return request | self.read_body(body)

    def write_reply(self, request, answer, constant):
        """Returns the reply packet that the answer, a control line, describes."""
        body = self.write_body(request, answer)
        flags = self.flags[0]
        if answer.get("compressed"):
            body, flags = compress(body), COMPRESSED
        head = {"code": answer.get("code", self.reply_code(request)), "client_version": 0, "flags": flags}
        rest = self.head.pack(*(head[name] for name in self.head_fields)) + body
        if "plain" in answer:
            rest = bytes.fromhex(answer["plain"])

        sequence = answer.get("sequence", request["sequence"])
        if answer.get("enciphered", self.has_length):
            rest = encipher(rest, sequence, answer.get("constant", constant))
        prefix = PREFIX.pack(VERSION, sequence, len(rest))
        return (prefix if self.has_length else prefix[:8]) + rest


class Statistics(Protocol):
    head = struct.Struct("<IHH")
    head_fields = ("client_version", "flags", "code")
    request_code = 1
    answer_fields = {"result_data": "the record of the reply, such as {\"stat_strategy\": 0}; a text is sent as it is"}

    def read_body(self, data):
        body = Body(data)
        request = {"command": "cmd_report_statistic", "peer_id": body.text(), "product_flag": body.number("I")}
        for name in "partner_id", "vorhelm_version", "module_name", "stat_data_name":
            request[name] = body.text()
        request["stat_data"] = read_record(body.bytes())
        body.end()
        return request

    def reply_code(self, request):
        return 2

    def write_body(self, request, answer):
        record = answer.get("result_data", {})
        return text(record if isinstance(record, str) else bencode(record))


class Configuration(Protocol):
    request_code = 0x37
    answer_fields = {"result": "0 by default; any other sends no triples",
                     "triples": "a list of [section, key, value]"}

    def read_body(self, data):
        body = Body(data)
        request = {"command": "cmd_getconfig", "config_version": body.text(), "peer_id": body.text()}
        for name in ("peer_ability", "product_flag", "product_release_id", "network_type", "internal_ip",
                     "p2p_capability", "os_type"):
            request[name] = body.number("I")
        request["os_detail"] = body.text()
        body.end()
        return request

    def reply_code(self, request):
        return 0x38

    def write_body(self, request, answer):
        result, triples = answer.get("result", 0), answer.get("triples", [])
        if result != 0:
            return bytes([result])
        return struct.pack("<BI", 0, len(triples)) + b"".join(text(part) for triple in triples for part in triple)


class Update(Protocol):
    """All but the head is big-endian, and nothing is compressed."""

    flags = (1,)
    request_code = 1
    answer_fields = {"result": "1 by default: no update; 0 sends the pairs",
                     "pairs": "a list of [key, value], such as [\"upgradeType\", \"1\"]",
                     "format": "101 by default"}

    def read_body(self, data):
        body = Body(data, ">")
        request = {"command": "cmd_update_commit", "field_1": body.number("I"), "field_2": body.text(),
                   "format": body.number("H"), "computer_name": body.text(), "peer_id": body.text(),
                   "field_6": body.number("B"),
                   "version": ".".join(str(body.number("H")) for _ in range(4))}
        body.end()
        fixed = {"field_2": "", "format": 1, "field_6": 100}
        for name, value in fixed.items():
            expect(request.pop(name) == value, f"{name} is not {value!r}")
        return request

    def reply_code(self, request):
        return 101

    def write_body(self, request, answer):
        result, pairs = answer.get("result", 1), answer.get("pairs", [])
        head = struct.pack(">I", result) + text("", ">")
        if result != 0:
            return head
        return (head + struct.pack(">HI", answer.get("format", 101), len(pairs)) +
                b"".join(text(part, ">") for pair in pairs for part in pair))


class Tracker(Protocol):
    """Its parameters are whatever the client's command makes of them, and come back in the reply."""

    answer_fields = {"parameters": "of the reply, in hexadecimal; by default those of the request"}

    def read_body(self, data):
        return {"parameters": data.hex()}

    def reply_code(self, request):
        return request["code"]

    def write_body(self, request, answer):
        return bytes.fromhex(answer.get("parameters", request["parameters"]))


class Seed(Tracker):
    head = struct.Struct("<B")
    head_fields = ("code",)
    flags = (0,)  # it has none, and so no compression


class SeedDatagram(Seed):
    has_length = False

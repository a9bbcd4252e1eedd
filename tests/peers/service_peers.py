#!/usr/bin/python3
"""Plays the statistics, configuration, update, tracker and seed servers on loopback.

Everything that it prints is a line of JSON. The first names the ports, and the settings that lead clients here:

    {"ports": {"statistics": 40001, ...}, "settings": {"server/stat_server": "127.0.0.1", ...}}

Each request follows, decoded; one that is wrongly framed has the member "refused", with the reason. TCP requests may be
bare or inside HTTP, also as a proxy receives them, and are answered in the same way.

Standard input takes lines of JSON, each of which sets how a server answers from now on. It replaces the line before:

    {"server": "statistics", "result_data": {"stat_strategy": 0, "stat_unit": 5}, "compressed": true}
    {"server": "update", "silent": true, "times": 2}
    {"server": "update"}

Each is answered with {"set": SERVER} once it holds, or with {"error": REASON}. It can have these members:

"""

import argparse
import asyncio
import contextlib
import http
import itertools
import json
import socket
import sys
import threading

from service_packets import (COMPRESSED, PREFIX, Configuration, Refused, Seed, SeedDatagram, Statistics, Tracker, Update,
                             expect)

PROTOCOLS = {"statistics": Statistics(), "config": Configuration(), "update": Update(), "tracker": Tracker(),
             "seed": Seed(), "seed_udp": SeedDatagram()}
LONGEST_REQUEST = 1 << 24
PAUSE_BETWEEN_PIECES = 0.005  # seconds, in which the client reads the first one

ANY_ANSWER = {
    "times": "for so many requests only; such lines queue up, and after them the last other line holds again",
    "silent": "true: there is no answer",
    "delay": "milliseconds before the answer",
    "code": "the reply's command code",
    "sequence": "the reply's sequence number",
    "plain": "bytes, in hexadecimal, in place of all that follows the length word, before they are enciphered",
}
TCP_ANSWER = {
    "split": "a list of positions: the answer is sent in pieces that begin there",
    "cut": "the connection closes after so many bytes of the answer",
    "length_off_by": "is added to the length that the answer announces",
    "status": "of the HTTP answer",
    "close": "true: the connection closes after the answer",
    "constant": "the cipher constant of the reply",
}
UDP_ANSWER = {"other_port": "true: the answer comes from another port"}
COMPRESSED_ANSWER = {"compressed": "true: the body is compressed"}
SEED_ANSWER = {"enciphered": "false: neither requests nor replies are enciphered"}


def answer_fields(name):
    protocol = PROTOCOLS[name]
    return (protocol.answer_fields | ANY_ANSWER | (TCP_ANSWER if protocol.has_length else UDP_ANSWER) |
            (COMPRESSED_ANSWER if COMPRESSED in protocol.flags else {}) | (SEED_ANSWER if name == "seed" else {}))


def describe_answers():
    groups = {"any server": ANY_ANSWER, "all but seed_udp": TCP_ANSWER, "seed_udp": UDP_ANSWER, "seed": SEED_ANSWER,
              "statistics, config and tracker": COMPRESSED_ANSWER,
              "tracker, seed and seed_udp": Tracker.answer_fields}
    groups |= {name: PROTOCOLS[name].answer_fields for name in ("statistics", "config", "update")}
    return "\n".join(f"  {title}:\n" + "".join(f"    {name:14} {text}\n" for name, text in fields.items())
                     for title, fields in groups.items())


def show(line):
    print(json.dumps(line), flush=True)


class Server:
    """What one server has been told to answer, and its packets."""

    def __init__(self, name, constant):
        self._name, self._protocol, self._constant = name, PROTOCOLS[name], constant
        self._lasting, self._next = {}, []

    def set_answer(self, answer):
        unknown = answer.keys() - answer_fields(self._name).keys()
        if unknown:
            raise ValueError(f"{self._name} has no {', '.join(sorted(unknown))}")
        times = answer.pop("times", None)
        if times is None:
            self._lasting, self._next = answer, []
        else:
            self._next += [answer] * times

    def handle(self, packet, details):
        """Shows a request, and returns the answer that was set for it and the reply packet."""
        answer = self._next.pop(0) if self._next else self._lasting
        enciphered = answer.get("enciphered", self._protocol.has_length)
        request = self._protocol.read_request(packet, enciphered, self._constant)
        show({"server": self._name} | details | request)
        return answer, self._protocol.write_reply(request, answer, self._constant)

    def refuse(self, details, reason):
        show({"server": self._name} | details | {"refused": str(reason)})


class Connection:
    """A TCP connection, which may carry many requests."""

    _numbers = itertools.count(1)

    def __init__(self, server, reader, writer):
        self._server, self._reader, self._writer = server, reader, writer
        self._number = next(self._numbers)

    async def serve(self):
        with contextlib.closing(self._writer), contextlib.suppress(ConnectionError):
            while await self._serve_request():
                pass

    async def _serve_request(self):
        """Returns whether the connection stays open."""
        first = await self._reader.read(1)
        if not first:
            return False
        is_bare = first == b"\0"  # as the version begins
        details = {"connection": self._number, "http": None}
        try:
            packet = await (self._read_bare(first) if is_bare else self._read_http(first, details))
            answer, reply = self._server.handle(packet, details)
        except (Refused, asyncio.LimitOverrunError) as reason:
            self._server.refuse(details, reason)
            if not is_bare:
                self._writer.write(http_answer(400, b""))
            return False
        except asyncio.IncompleteReadError as error:
            self._server.refuse(details, f"the connection ends within the request: {error}")
            return False

        off_by = answer.get("length_off_by", 0)
        if not is_bare:
            reply = http_answer(answer.get("status", 200), reply, off_by)
        elif off_by:
            version, sequence, length = PREFIX.unpack_from(reply)
            reply = PREFIX.pack(version, sequence, length + off_by) + reply[PREFIX.size:]
        return await self._send(reply, answer)

    async def _read_bare(self, first):
        prefix = first + await self._reader.readexactly(PREFIX.size - 1)
        length = PREFIX.unpack(prefix)[2]
        expect(length <= LONGEST_REQUEST, f"the length word is {length}")
        return prefix + await self._reader.readexactly(length)

    async def _read_http(self, first, details):
        head = (first + await self._reader.readuntil(b"\r\n\r\n")).decode("latin-1")
        request_line, *lines = head.removesuffix("\r\n\r\n").split("\r\n")
        fields = {name.lower(): value.strip() for name, _, value in (line.partition(":") for line in lines)}
        details["http"] = {"request": request_line} | fields

        method, target, version = (request_line.split(" ") + ["", ""])[:3]
        expect(method == "POST" and version == "HTTP/1.1", f"this is no request: {request_line}")
        expect(target == "/" or target.startswith("http://") and target.endswith("/"), f"there is no {target}")
        expect(fields.get("host"), "there is no Host")
        expect(fields.get("content-type") == "application/octet-stream", "the Content-type is wrong")
        length = fields.get("content-length", "")
        expect(length.isdecimal() and int(length) <= LONGEST_REQUEST, f"the Content-Length is {length!r}")
        return await self._reader.readexactly(int(length))

    async def _send(self, data, answer):
        """Returns whether the connection stays open."""
        if answer.get("silent"):
            return True
        await asyncio.sleep(answer.get("delay", 0) / 1000)
        data = data[:answer.get("cut", len(data))]
        ends = [0, *sorted(answer.get("split", [])), len(data)]
        for start, end in itertools.pairwise(ends):
            if start > 0:
                await asyncio.sleep(PAUSE_BETWEEN_PIECES)
            self._writer.write(data[start:end])
            await self._writer.drain()
        return "cut" not in answer and not answer.get("close")


def http_answer(status, body, off_by=0):
    head = (f"HTTP/1.1 {status} {http.HTTPStatus(status).phrase}\r\nContent-Type: application/octet-stream\r\n"
            f"Content-Length: {len(body) + off_by}\r\n\r\n")
    return head.encode() + body


class Datagrams(asyncio.DatagramProtocol):
    def __init__(self, server):
        self._server = server

    def connection_made(self, transport):
        self._transport = transport

    def datagram_received(self, data, sender):
        details = {"port": sender[1]}
        try:
            answer, reply = self._server.handle(data, details)
        except Refused as reason:
            self._server.refuse(details, reason)
            return
        if not answer.get("silent"):
            send = send_from_other_port if answer.get("other_port") else self._transport.sendto
            asyncio.get_running_loop().call_later(answer.get("delay", 0) / 1000, send, reply, sender)


def send_from_other_port(data, receiver):
    with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as other:
        other.sendto(data, receiver)


def obey(line, servers):
    try:
        answer = json.loads(line)
        name = answer.pop("server")
        servers[name].set_answer(answer)
    except (ValueError, KeyError, AttributeError, TypeError) as error:
        show({"error": f"{type(error).__name__}: {error}"})
    else:
        show({"set": name})


async def run(options):
    loop = asyncio.get_running_loop()
    servers = {name: Server(name, options.constant) for name in PROTOCOLS}
    ports, listeners = {}, []
    for name, server in servers.items():
        place = options.address, dict(options.port).get(name, 0)
        if PROTOCOLS[name].has_length:
            listener = await asyncio.start_server(lambda *ends, to=server: Connection(to, *ends).serve(), *place)
            ports[name] = listener.sockets[0].getsockname()[1]
        else:
            listener, _ = await loop.create_datagram_endpoint(lambda to=server: Datagrams(to), place)
            ports[name] = listener.get_extra_info("sockname")[1]
        listeners.append(listener)
    show({"ports": ports, "settings": client_settings(options, ports)})

    def read_input():
        for line in sys.stdin:
            loop.call_soon_threadsafe(obey, line, servers)

    threading.Thread(target=read_input, daemon=True).start()  # as the loop cannot wait for files
    await asyncio.Event().wait()


def client_settings(options, ports):
    """Returns the settings, as text, by section and key."""
    return {"server/stat_server": options.address, "server/stat_port": str(ports["statistics"]),
            "server/config_server": options.address, "server/config_port": str(ports["config"]),
            "halvesta_update/halvesta_update_server": options.address, "halvesta_update/port": str(ports["update"]),
            "system/cipher_constant": str(options.constant)}


def server_port(text):
    name, _, port = text.partition("=")
    if name not in PROTOCOLS:
        raise argparse.ArgumentTypeError(f"there is no server {name!r}")
    return name, int(port)


def main():
    parser = argparse.ArgumentParser(description=__doc__ + describe_answers(),
                                     formatter_class=argparse.RawDescriptionHelpFormatter)
    parser.add_argument("--address", default="127.0.0.1", help="where the servers listen (%(default)s)")
    parser.add_argument("--port", type=server_port, action="append", default=[], metavar="SERVER=PORT",
                        help="in place of any free port; can be repeated")
    parser.add_argument("--constant", type=int, default=0, help="the cipher constant (%(default)s)")
    with contextlib.suppress(KeyboardInterrupt):
        asyncio.run(run(parser.parse_args()))


if __name__ == "__main__":
    main()

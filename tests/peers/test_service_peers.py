"""The service peers against requests that are packed by hand."""

import socket
import struct
import unittest
import zlib

from running_peers import TIMEOUT, RunningPeers
from service_packets import decipher, encipher

# A tracker request with sequence number 1, command code 1 and no parameters, as any client must encipher it.
EMPTY_REQUEST = bytes.fromhex("000000650000000100000010abe11de845329d47727ce7e16f5254ab")


def text(data, byte_order="<"):
    return struct.pack(byte_order + "I", len(data)) + data


def packet(rest, sequence=1):
    data = encipher(rest, sequence, 0)
    return struct.pack(">III", 101, sequence, len(data)) + data


def wrapped(body):
    return (f"POST / HTTP/1.1\r\nHost: 127.0.0.1:80\r\nContent-type: application/octet-stream\r\n"
            f"Content-Length: {len(body)}\r\nConnection: Keep-Alive\r\n\r\n").encode() + body


def report(body, flags=0x100):
    return packet(struct.pack("<IHH", 0x10002, flags, 1) + (zlib.compress(body) if flags else body))


REPORT = (text(b"0123456789ABCDEF") + struct.pack("<I", 3) + text(b"partner") + text(b"1.0") + text(b"zupfmc") +
          text(b"pfmc_stat") + text(b"d8:cpu_listd5:counti-1ee4:name9:pfmc_state"))


class PeersTest(unittest.TestCase):
    def setUp(self):
        self.peers = RunningPeers()
        self.addCleanup(self.peers.close)

    def connect(self, server):
        connection = socket.create_connection(("127.0.0.1", self.peers.ports[server]), TIMEOUT)
        self.addCleanup(connection.close)
        return connection

    def exchange(self, server, request):
        """Returns all that the server answers before it closes the connection."""
        with self.connect(server) as connection, connection.makefile("rb") as answer:
            connection.sendall(request)
            connection.shutdown(socket.SHUT_WR)
            return answer.read()

    def reply_to(self, server, request, sequence=1, constant=0):
        """Returns the deciphered rest of the reply packet."""
        reply = self.exchange(server, request)
        self.assertEqual(struct.unpack_from(">III", reply), (101, sequence, len(reply) - 12))
        return decipher(reply[12:], sequence, constant)


class Protocols(PeersTest):
    def test_tracker_echoes_parameters_bare_and_in_http_on_one_connection(self):
        connection = self.connect("tracker")
        for request, http in ((EMPTY_REQUEST, None), (wrapped(EMPTY_REQUEST), "POST / HTTP/1.1")):
            connection.sendall(request)
            shown = self.peers.expect("tracker", connection=1, sequence=1, code=1, parameters="")
            self.assertEqual(shown["http"] and shown["http"]["request"], http)
            with connection.makefile("rb") as answer:
                if http:
                    self.assertEqual([answer.readline() for _ in range(4)], [
                        b"HTTP/1.1 200 OK\r\n", b"Content-Type: application/octet-stream\r\n",
                        b"Content-Length: 28\r\n", b"\r\n"])
                self.assertEqual(answer.read(28), EMPTY_REQUEST)

    def test_statistics_server_reads_records_and_answers_with_them(self):
        self.peers.set("statistics", result_data={"stat_unit": 5, "name": ""}, compressed=True)
        for flags in 0, 0x100:
            reply = self.reply_to("statistics", report(REPORT, flags))
            self.assertEqual(reply[4:8], bytes([0, 1, 2, 0]))
            self.assertEqual(zlib.decompress(reply[8:]), text(b"d4:name0:9:stat_uniti5ee"))
            self.peers.expect("statistics", compressed=flags != 0, client_version=0x10002, peer_id="0123456789ABCDEF",
                              product_flag=3, partner_id="partner", vorhelm_version="1.0", module_name="zupfmc",
                              stat_data_name="pfmc_stat", stat_data={"name": "pfmc_stat", "cpu_list": {"count": -1}})

    def test_no_reply_inflates_more_than_clients_allow(self):
        self.peers.set("statistics", result_data="x" * 100_000, compressed=True)
        packed = self.reply_to("statistics", report(REPORT))[8:]
        self.assertEqual(len(zlib.decompress(packed)), 100_004)
        self.assertLessEqual(100_004, 16 * len(packed))

    def test_configuration_server(self):
        request = packet(struct.pack("<BIH", 0x37, 0, 0) + text(b"0") + text(b"a" * 16) +
                         struct.pack("<7I", 1, 2, 3, 0xFFFFFFFF, 5, 105, 7) + text(b"Linux"))
        self.assertEqual(self.reply_to("config", request), b"\x38" + bytes(11))
        self.peers.expect("config", config_version="0", peer_id="a" * 16, network_type=0xFFFFFFFF, p2p_capability=105,
                          os_type=7, os_detail="Linux")
        self.peers.set("config", triples=[["s", "k", "v"]])
        self.assertEqual(self.reply_to("config", request)[7:],
                         struct.pack("<BI", 0, 1) + text(b"s") + text(b"k") + text(b"v"))
        self.peers.set("config", result=3)
        self.assertEqual(self.reply_to("config", request)[7:], b"\3")

    def test_update_server(self):
        request = packet(struct.pack("<BIH", 1, 0, 1) + bytes(8) + struct.pack(">H", 1) + text(b"host", ">") +
                         text(b"0123456789ABCDEF", ">") + struct.pack(">B4H", 100, 1, 2, 3, 4))
        self.assertEqual(self.reply_to("update", request)[7:], struct.pack(">II", 1, 0))
        self.peers.expect("update", computer_name="host", peer_id="0123456789ABCDEF", version="1.2.3.4")
        self.peers.set("update", result=0, pairs=[["upgradeType", "1"]])
        self.assertEqual(self.reply_to("update", request)[7:],
                         struct.pack(">IIHI", 0, 0, 101, 1) + text(b"upgradeType", ">") + text(b"1", ">"))

    def test_seed_server_over_tcp_and_udp(self):
        self.assertEqual(self.reply_to("seed", packet(b"\x07abc")), b"\x07abc")
        self.peers.set("seed", enciphered=False)
        plain = struct.pack(">III", 101, 9, 4) + b"\x07abc"
        self.assertEqual(self.exchange("seed", plain), plain)

        datagram = struct.pack(">II", 101, 9) + b"\x07abc"
        with socket.socket(socket.AF_INET, socket.SOCK_DGRAM) as client:
            client.settimeout(TIMEOUT)
            server = "127.0.0.1", self.peers.ports["seed_udp"]
            self.peers.set("seed_udp", other_port=True, times=1)
            for is_stranger in True, False:
                client.sendto(datagram, server)
                reply, sender = client.recvfrom(1024)
                self.assertEqual((reply, sender != server), (datagram, is_stranger))
        self.peers.expect("seed_udp", sequence=9, code=7, parameters="616263")

    def test_refuses_what_is_wrongly_framed(self):
        other_version = b"\0\0\0\x66" + EMPTY_REQUEST[4:]
        for server, request, reason in (
                ("tracker", other_version, "version"),
                ("tracker", EMPTY_REQUEST[:-1], "connection ends"),
                ("tracker", EMPTY_REQUEST[:11] + b"\x0f" + EMPTY_REQUEST[12:-1], "no whole blocks"),
                ("tracker", EMPTY_REQUEST[:7] + b"\2" + EMPTY_REQUEST[8:], "padding"),
                ("tracker", packet(b"\1\0\0"), "no head"),
                ("tracker", packet(struct.pack("<BIH", 1, 0, 1)), "flags"),
                ("tracker", wrapped(EMPTY_REQUEST + b"\0"), "length word"),
                ("tracker", wrapped(EMPTY_REQUEST).replace(b"octet", b"other"), "Content-type"),
                ("tracker", b"GET / HTTP/1.1\r\n\r\n", "no request"),
                ("statistics", report(REPORT[:-1]), "are left"),
                ("statistics", report(REPORT + b"\0"), "follow the last field"),
                ("statistics", report(REPORT[:-1] + b"f"), "bencode"),
                ("statistics", packet(struct.pack("<IHH", 0, 0x100, 1) + REPORT), "does not inflate"),
                ("config", EMPTY_REQUEST, "no request has the code 1")):
            with self.subTest(reason):
                answer = self.exchange(server, request)
                self.assertIn(answer.partition(b"\r\n")[0], (b"", b"HTTP/1.1 400 Bad Request"))
                self.assertIn(reason, self.peers.expect(server)["refused"])


class Faults(PeersTest):
    def test_change_the_packet(self):
        for fault, reply in (({"sequence": 7}, {"sequence": 7}), ({"constant": 5}, {"constant": 5})):
            self.peers.set("tracker", **fault)
            self.assertEqual(self.reply_to("tracker", EMPTY_REQUEST, **reply), b"\1" + bytes(6))
        self.peers.set("tracker", plain="05", code=3)
        self.assertEqual(self.reply_to("tracker", EMPTY_REQUEST), b"\5")

    def test_change_the_answer(self):
        head = EMPTY_REQUEST[:11]
        for fault, reply in (({"cut": 13}, EMPTY_REQUEST[:13]), ({"split": [1, 12], "delay": 5}, EMPTY_REQUEST),
                             ({"length_off_by": 3}, head + b"\x13" + EMPTY_REQUEST[12:]), ({"silent": True}, b"")):
            with self.subTest(fault):
                self.peers.set("tracker", **fault)
                self.assertEqual(self.exchange("tracker", EMPTY_REQUEST), reply)
        self.peers.set("tracker", status=404, length_off_by=-1)
        self.assertRegex(self.exchange("tracker", wrapped(EMPTY_REQUEST)),
                         rb"^HTTP/1.1 404 Not Found\r\n(.*\r\n)*Content-Length: 27\r\n")

    def test_close_the_connection_after_an_answer(self):
        self.peers.set("tracker", close=True)
        with self.connect("tracker") as connection, connection.makefile("rb") as answer:
            connection.sendall(EMPTY_REQUEST)
            self.assertEqual(answer.read(), EMPTY_REQUEST)

    def test_hold_for_as_many_requests_as_they_say(self):
        self.peers.set("tracker", sequence=9)
        self.peers.set("tracker", sequence=7, times=2)
        self.peers.set("tracker", sequence=8, times=1)
        for sequence in 7, 7, 8, 9, 9:
            self.reply_to("tracker", EMPTY_REQUEST, sequence)

    def test_must_be_known(self):
        for server, fault in ("tracker", "result"), ("update", "compressed"), ("nobody", "delay"):
            with self.assertRaises(ValueError):
                self.peers.set(server, **{fault: 1})


if __name__ == "__main__":
    unittest.main()

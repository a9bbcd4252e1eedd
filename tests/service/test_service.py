"""The storage service over the wire: accounts, files, changes, restarts, and input that no client sends."""

import contextlib
import http.client
import random
import shutil
import socket
import sqlite3
import struct
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor

from client import CHUNK, TIMEOUT, Client, NoticeLink, RunningService, content_id  # finds the service's modules

import wire
from database import Database
from wire import COMPRESSED, ENCIPHERED, Result, text

ADD, REMOVE = 1, 2
NO_CONTENT = b"\xff" * 20


def added(path, data):
    return ADD, path, 0, b"", data


def removed(path, old):
    return REMOVE, path, 0, content_id(old), None


class ServiceTest(unittest.TestCase):
    def setUp(self):
        self.service = RunningService()
        self.addCleanup(self.service.close)

    def client(self, name="anna", password=None, peer_id=b"0123456789ABCDEF"):
        client = Client(self.service, name, password or f"password of {name}", peer_id)
        self.addCleanup(client.close)
        return client

    def user(self, name="anna"):
        client = self.client(name)
        self.assertEqual(client.register(), (200, b'{"ERRNO": "0"}'))
        self.assertEqual(client.log_in(), 0)
        return client

    def link(self, client):
        link = NoticeLink(client)
        self.addCleanup(link.close)
        return link


class Wire(unittest.TestCase):
    def test_known_bytes(self):
        """Vectors made with other tools, so that the service is not only checked against itself."""
        key = bytes.fromhex("5ebe2294ecd0e0f08eab7690d2a6ee69")
        sealed = bytes.fromhex("00000011" "9f2de9c5"
                               "24f56aca14210aea88ae184e576bfcf7ef1a0c8207bd8a37ac7bd75d7c99e667")
        self.assertEqual(wire.seal(b"seventeen bytes!!", ENCIPHERED, key), sealed)
        self.assertEqual(wire.unseal(sealed, ENCIPHERED, key), b"seventeen bytes!!")
        packet = wire.Packet(5, 0x01020304, 0x1112131415161718, b"0123456789ABCDEF", 2, b"xy", 0x0A0B0C0D)
        self.assertEqual(packet.pack(), b"\x67\x05\x01\x02\x03\x04\x0a\x0b\x0c\x0d\x11\x12\x13\x14\x15\x16\x17\x18"
                                        b"0123456789ABCDEF\x02\x00\x00\x00\x02xy")


class Transactions(unittest.TestCase):
    def test_a_commit_that_fails_is_undone(self):
        database = Database(":memory:")
        self.addCleanup(database.close)
        with self.assertRaises(sqlite3.IntegrityError), database as db:
            db.execute("PRAGMA defer_foreign_keys=ON")
            db.execute("INSERT INTO sessions (id, account, peer_id) VALUES ('of nobody', 1, '')")
        with database as db:
            self.assertEqual(db.execute("SELECT count(*) FROM sessions").fetchone(), (0,))


class LogIn(ServiceTest):
    def test_only_valid_users_log_in(self):
        anna = self.user()
        self.assertEqual(self.client().register()[1], b'{"ERRNO": "10201"}')
        self.assertEqual(self.client("nobody").log_in(), Result.UNKNOWN_ACCOUNT)
        with self.assertRaisesRegex(wire.WireError, "checksum"):
            self.client("anna", "guess").log_in()
        self.assertEqual(self.service.request("GET", "/interface/client/ephone.php?ephone=anna")[0], 200)

        answer, reader = anna.command(4, text(anna.session))
        self.assertEqual((answer, len(reader.text())), (0, 32))
        stranger = self.user("boris")
        stranger.session = anna.session
        self.assertEqual(stranger.ping(), Result.UNKNOWN_SESSION)
        stranger.user_id = anna.user_id
        answer = wire.parse(stranger.exchange(stranger.packet(5, text(anna.session) + bytes(4))))
        self.assertEqual((answer.flags, answer.body), (0, struct.pack(">H", Result.UNKNOWN_ACCOUNT)))
        self.assertEqual(anna.command(5, text(anna.session) + bytes(4), 0)[0], Result.UNKNOWN_ACCOUNT)  # in clear
        anna.peer_id = b"another computer"  # which never logged in
        self.assertEqual(anna.check(b"x"), Result.UNKNOWN_SESSION)

    def test_names_differ_by_more_than_the_case_of_a_to_z(self):
        anna = self.user("Anna-\u00c4")
        self.assertEqual(self.client("aNNA-\u00c4").register()[1], b'{"ERRNO": "10201"}')
        same = self.client("ANNA-\u00c4", "password of Anna-\u00c4")
        self.assertEqual((same.log_in(), same.user_id), (0, anna.user_id))
        self.assertNotEqual(self.user("Anna-\u00e4").user_id, anna.user_id)

    def test_another_address(self):
        self.service = RunningService("127.0.0.2")
        self.addCleanup(self.service.close)
        anna = self.user()
        self.assertEqual(anna.url, f"http://127.0.0.2:{self.service.port}/f?")
        self.link(anna).keep_alive()

    def test_clients_of_the_same_computer_need_no_other_address(self):
        self.service = RunningService("192.0.2.123")  # which need not be there yet
        self.addCleanup(self.service.close)
        self.service.address = "127.0.0.1"
        anna = self.user()
        self.assertEqual(anna.url, f"http://127.0.0.1:{self.service.port}/f?")
        self.link(anna).keep_alive()

    def test_bare_commands(self):
        anna = self.user()
        with socket.create_connection(("127.0.0.1", self.service.port), TIMEOUT) as connection:
            stream = connection.makefile("rb")
            for _ in range(2):
                connection.sendall(anna.packet(5, text(anna.session) + bytes(4)))
                header = stream.read(39)
                answer = header + stream.read(struct.unpack(">I", header[35:])[0])
                self.assertEqual(anna.read(5, answer)[0], 0)
            stream.close()


class Files(ServiceTest):
    def test_hundreds_of_files_on_two_computers(self):
        anna = self.user()
        second = self.client(peer_id=b"FEDCBA9876543210")
        self.assertEqual(second.log_in(), 0)

        files = {f"/docs/Ordner {n % 7}/файл {n}.txt": b"text %d " % n * n for n in range(300)}
        anna.upload(*filter(None, files.values()))
        entries = [added(path, data) for path, data in files.items()]
        entries += [(ADD, f"/docs/Ordner {n}", 1, NO_CONTENT, b"") for n in range(7)] + [(ADD, "/docs", 1, b"", b"")]
        for at in range(0, len(entries), 250):
            self.assertEqual(set(anna.commit(*entries[at:at + 250])), {0})

        changes = second.update()
        self.assertEqual(len(changes), 308)
        self.assertEqual(changes["/docs"], (1, 1, NO_CONTENT, 0))
        for path, data in files.items():
            self.assertEqual(changes[path], (1, 0, content_id(data), len(data)))
            if data:
                self.assertEqual(second.download(content_id(data))[2], data)
        self.assertEqual(second.space, anna.space)
        self.assertEqual(second.space[1], sum(map(len, files.values())))

        # Back the other way: a change and a removal.
        self.assertEqual(second.check(b"new text"), [[0]])
        second.upload(b"new text")
        path = "/docs/Ordner 1/файл 8.txt"
        self.assertEqual(second.commit(added(path, b"new text"), removed("/docs/Ordner 2/файл 9.txt", b"text 9 " * 9)),
                         [0, 0])
        self.assertEqual(anna.update(), {path: (1, 0, content_id(b"new text"), 8),
                                         "/docs/Ordner 2/файл 9.txt": (2, 0, content_id(b"text 9 " * 9), 63)})
        self.assertEqual(anna.update(), {})

    def test_other_accounts_see_nothing(self):
        """They cannot even detect that the service has such contents."""
        anna, boris = self.user("anna"), self.user("boris")
        data = b"anna's own"
        anna.upload(data)
        self.assertEqual(anna.commit(added("/a.txt", data)), [0])
        self.assertEqual(boris.update(), {})
        self.assertEqual(boris.download(content_id(data))[0], 404)
        self.assertEqual(boris.commit(added("/mine.txt", data)), [Result.CONTENT_MISSING])
        self.assertEqual(boris.check(data), [[0]])
        boris.session = anna.session
        self.assertEqual(boris.download(content_id(data))[0], 403)

    def test_what_a_commit_answers(self):
        anna = self.user()
        late = self.client()
        late.log_in()
        anna.upload(b"one", b"two")
        old = content_id(b"one")
        cases = [
            ([added("/a/One.txt", b"one")], [0], 1),
            ([added("/a/One.txt", b"one")], [0], 1),  # nothing new
            ([added("/A/oNE.TXT", b"two"), added("/Ä", b""), added("/ä", b"")], [0, 0, 0], 2),
            ([removed("/a/one.txt", b"one"), removed("/missing", b"one")], [Result.STALE_REMOVAL, 0], 2),
            ([added("/x", b"not uploaded"), added("/y", b"one")], [Result.CONTENT_MISSING, 0], 3),
            ([(ADD, "/a", 1, b"", b""), (REMOVE, "/a", 1, b"", None)], [0, 0], 4),  # leaves what is in it
            ([(REMOVE, "/a/one.txt", 1, content_id(b"two"), None)], [Result.STALE_REMOVAL], 4),  # is no folder
            ([(ADD, path, 0, old, b"one") for path in ("/", "x", "/../x", "/x/", "/a\\b", "/a//b")],
             [Result.MALFORMED] * 6, 4),
            ([(3, "/y", 0, old, b"one")], [Result.MALFORMED], 4),
        ]
        versions = {0}
        for entries, results, changes in cases:
            with self.subTest(entries=entries):
                self.assertEqual(anna.commit(*entries), results)
                versions.add(anna.ping()[0])
                self.assertEqual(len(versions) - 1, changes)

        self.assertEqual(late.commit(added("/late", b"one")), Result.OLD_ROOT_VERSION)
        self.assertEqual(set(late.update()), {"/A/oNE.TXT", "/Ä", "/ä", "/y", "/a"})
        self.assertEqual(late.commit(added("/late", b"one")), [0])

    def test_chunks_survive_a_killed_service(self):
        anna = self.user()
        data = random.Random(1).randbytes(2 * CHUNK + 5000)
        self.assertEqual(anna.check(data), [[0, 1, 2]])
        for wrong in ({"chunkIndex": 1}, {"chunkIndex": 9}, {"pos": 1}, {"chunkCid": "00" * 20}, {"filesize": 1},
                      {"gcid": "../../../x"}, {"chunkLength": -1}):
            self.assertEqual(anna.upload_chunk(data, 0, **wrong), Result.MALFORMED, wrong)
        self.assertEqual(anna.upload_chunk(data, 1), 0)

        url, port = anna.url, self.service.port
        self.service.kill()
        self.service.start()
        self.assertEqual(self.service.port, port)
        anna.connect()
        self.assertEqual(anna.check(data), [[0, 2]])  # and the session is still good
        self.assertEqual(anna.commit(added("/big", data)), [Result.CONTENT_MISSING])
        self.assertEqual([anna.upload_chunk(data, index) for index in (0, 2)], [0, 0])
        self.assertEqual(anna.check(data), [[]])
        self.assertEqual(anna.commit(added("/big", data)), [0])

        self.service.kill()
        self.service.start()
        anna.connect()
        anna.log_in()
        self.assertEqual(anna.url, url)
        self.assertTrue(url.endswith("?"))
        anna.root_version = 0
        self.assertEqual(anna.update(), {"/big": (1, 0, content_id(data), len(data))})

    def test_downloads_of_ranges(self):
        anna = self.user()
        data = random.Random(1).randbytes(2 * CHUNK + 5000)
        anna.upload(data)
        identity, size = content_id(data), len(data)
        for wanted, status, start, end in (
                (None, 200, 0, size), ("0-", 206, 0, size), ("5-5", 206, 5, 6), ("-10", 206, size - 10, size),
                (f"{CHUNK - 3}-{2 * CHUNK + 3}", 206, CHUNK - 3, 2 * CHUNK + 4),
                (f"{size - 1}-{size + 99}", 206, size - 1, size), ("9-3", 200, 0, size), ("0-1,5-6", 200, 0, size)):
            with self.subTest(wanted=wanted):
                answer = anna.download(identity, wanted, name="à\x85%20\u0420&gcid=0&pc=check_error".encode())
                self.assertEqual(answer[:2], (status, f"bytes {start}-{end - 1}/{size}" if status == 206 else None))
                self.assertTrue(answer[2] == data[start:end])
        self.assertEqual(anna.download(identity, f"{size}-"), (416, f"bytes */{size}", b""))
        self.assertEqual(anna.download(identity, more="&pc=check_error")[2], bytes(4))
        self.assertEqual(anna.download(b"x" * 20, more="&pc=check_error")[2], struct.pack(">I", Result.CONTENT_MISSING))

    def test_many_clients_at_once(self):
        self.user()
        clients = [self.client(peer_id=b"%016d" % n) for n in range(10)]
        known = [set() for _ in clients]  # the paths that each client has committed or received
        failures = []

        def work(number, client):
            try:
                client.log_in()
                for round in range(5):
                    path, data = f"/{number}/{round}", b"%d %d" % (number, round)
                    client.upload(data)
                    while client.commit(added(path, data)) == Result.OLD_ROOT_VERSION:
                        known[number].update(client.update())
                    known[number].add(path)
            except Exception as error:
                failures.append(error)

        threads = [threading.Thread(target=work, args=each) for each in enumerate(clients)]
        for thread in threads:
            thread.start()
        for thread in threads:
            thread.join()
        self.assertEqual(failures, [])
        everything = {f"/{n}/{r}": content_id(b"%d %d" % (n, r)) for n in range(10) for r in range(5)}
        for client, paths in zip(clients, known):
            paths.update(client.update())
            self.assertEqual(paths, set(everything))  # none was skipped
            self.assertEqual(client.root_version, client.ping()[0])
        clients[0].root_version = 0
        self.assertEqual({path: change[2] for path, change in clients[0].update().items()}, everything)


class Versions(ServiceTest):
    """Which root versions of its clients the service takes for its own."""

    def restart_service(self, meanwhile):
        self.service.kill()
        meanwhile()
        self.service.start()

    def test_versions_that_it_has_lost(self):
        """It was restored from an older copy, and later goes on beyond the versions that it had."""
        anna = self.user()
        given, lost = {0}, set()

        def commit(versions):
            self.assertEqual(anna.commit((ADD, f"/{anna.root_version}", 1, b"", b"")), [0])
            versions.add(anna.root_version)

        commit(given)
        commit(given)
        self.restart_service(self.service.save)
        anna.connect()
        for _ in range(5):
            commit(lost)
        self.restart_service(self.service.restore)
        anna.connect()
        anna.root_version = max(given)
        for _ in range(2):
            known = anna.root_version
            for anna.root_version in lost - given:  # by chance it may give one again, but hardly all
                self.assertLess(anna.ping()[0], anna.root_version)
                self.assertEqual(anna.commit((ADD, "/late", 1, b"", b"")), Result.OLD_ROOT_VERSION)
            for anna.root_version in given:
                self.assertEqual(anna.ping()[0], max(given))
            anna.root_version = known
            while anna.root_version <= max(lost):
                commit(given)
        self.assertFalse(lost <= given)

    def test_versions_from_before_they_were_listed(self):
        anna = self.user()

        def set_back():
            with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db")) as db, db:
                db.execute("DROP TABLE versions")
                db.execute("UPDATE accounts SET root_version = 7")

        self.restart_service(set_back)
        anna.connect()
        for path in "/a", "/b":
            for anna.root_version in 0, 3, 7:
                self.assertGreaterEqual(anna.ping()[0], 7)
                anna.update()
            self.assertEqual(anna.commit((ADD, path, 1, b"", b"")), [0])


class WebSite(ServiceTest):
    def test_every_page_is_the_same_and_no_query_is_logged(self):
        status, page = self.service.request("GET", "/")
        self.assertEqual(status, 200)
        self.assertIn(b"<h1>", page)
        for target in "/html/jump.html?jump=verifyEmail", "/loginbyclient.php?email=anna&sessionid=5ec4e7&jump=task%20":
            self.assertEqual(self.service.request("GET", target), (200, page))
        self.assertEqual(self.service.request("GET", "/html/5ec4e7?5ec4e7")[0], 404)
        self.assertNotIn("5ec4e7", self.service.log())


class Notice(ServiceTest):
    def test_every_client_is_notified_of_changes_until_it_answers(self):
        anna, boris = self.user("anna"), self.user("boris")
        second = self.client(peer_id=b"FEDCBA9876543210")
        second.log_in()
        links = [self.link(client) for client in (anna, second, boris)]
        for kind, link in enumerate(links, 1):
            link.keep_alive(kind)
        links[0].keep_alive()
        links[0].keep_alive(3)

        def commit(client, path):
            self.assertEqual(client.commit((ADD, path, 1, b"", b"")), [0])
            return client.root_version

        hers, (first, last) = {commit(boris, "/b")}, (commit(anna, path) for path in ("/a", "/c"))
        self.assertEqual([link.arrived() for link in links], [{first, last}, {first, last}, hers])
        links[0].answer(last)
        links[0].keep_alive()  # so that the answer has been read
        self.assertEqual(links[1].notice(), last)  # once more, since it has not answered

        # After a restart the service still knows which clients to notify.
        self.service.kill()
        self.service.start()
        self.assertEqual(links[0].notice(), last)
        links[1].send(11, text(second.session))
        links[0].answer(last)
        links[0].keep_alive()
        links[1].arrived()
        anna.connect()
        next_one = commit(anna, "/d")
        self.assertEqual([link.arrived() for link in links[:2]], [{next_one}, set()])

    def test_a_client_that_is_new_or_has_moved_hears_the_current_version(self):
        anna = self.user()
        anna.commit((ADD, "/a", 1, b"", b""))
        for link in self.link(anna), self.link(anna):
            link.keep_alive()
            self.assertEqual(link.notice(), anna.root_version)
            link.answer(anna.root_version)


class Faults(ServiceTest):
    def test_switches(self):
        anna = self.user()
        self.service.switch("ping error 10302 x1", "commit error 10501 x1", "update delay 1 x1")
        self.assertEqual(anna.ping(), 10302)
        self.assertEqual(anna.ping()[0], 0)
        self.assertEqual(anna.commit((ADD, "/a", 1, b"", b"")), Result.OLD_ROOT_VERSION)
        self.assertEqual(anna.update(), {})

        for line, is_committed in (("commit drop x1", False), ("any cut 20 x1", True)):
            self.service.switch(line)
            with self.assertRaises((http.client.HTTPException, ConnectionError)):
                anna.commit((ADD, "/a", 1, b"", b""))
            anna.connect()
            self.assertEqual(anna.ping()[0] > 0, is_committed)
        with self.assertRaisesRegex(ValueError, "no such switch"):
            self.service.switch("ping dance")

    def test_a_late_answer_is_stale(self):
        anna, second = self.user(), self.client()
        second.log_in()
        self.service.switch("ping late 500 x1")
        with ThreadPoolExecutor() as threads:
            ping = threads.submit(anna.ping)
            self.service.wait_for_log("ping: the answer is late")
            second.commit((ADD, "/a", 1, b"", b""))
            self.assertEqual(ping.result()[0], 0)

    def test_an_account_has_as_much_room_as_the_disk(self):
        self.assertEqual(self.user().space[0], max(10 << 30, shutil.disk_usage(self.service.folder).total))

    def test_quota(self):
        anna = self.user()
        anna.upload(b"12345678", b"abcdef", b"xyz")
        self.service.switch("quota 10")
        self.assertEqual(anna.ping(), (0, 10, 0))
        self.assertEqual(anna.commit(added("/a", b"12345678"), added("/b", b"abcdef")), [0, Result.NO_SPACE])
        self.assertEqual(anna.commit(added("/a", b"abcdef"), added("/c", b"xyz")), [0, 0])
        self.assertEqual(anna.space, (10, 9))
        anna.check(b"12345678!")
        self.assertEqual(anna.upload_chunk(b"12345678!", 0), Result.CHUNK_OVER_QUOTA)
        self.assertEqual(anna.check(b"1234567!"), [[0]])
        self.assertEqual(anna.upload_chunk(b"1234567!", 0), Result.CHUNK_OVER_QUOTA)
        self.assertEqual(anna.upload_chunk(b"1234567", 0), 0)

    def test_mutated_input_does_no_harm(self):
        anna = self.user()
        packets = [anna.packet(5, text(anna.session) + bytes(4)), anna.packet(1, text(b"anna"), 0),
                   anna.packet(6, text(anna.session) + bytes(4) + text(b"/") + b"\1", 0),
                   anna.packet(7, text(anna.session) + text(b"") + b"\0\0\0\0\xff\xff\xff\xff", 3),
                   anna.packet(9, b"\xff\xff\xff\xff", COMPRESSED),
                   anna.packet(9, struct.pack(">I", 1) + text(b"\xff" * 999) + b"\xff" * 8 + text(b"") + b"\0\0\0\1"
                               + b"\0\0\0\0" + text(b"\xff" * 999), COMPRESSED)]
        chance = random.Random(2)
        link = self.link(anna)
        for _ in range(300):
            packet = bytearray(chance.choice(packets))
            for _ in range(chance.randrange(4)):
                packet[chance.randrange(len(packet))] = chance.randrange(256)
            packet = bytes(packet[:chance.choice((len(packet), chance.randrange(len(packet))))])
            status, _ = self.service.request("POST", "/", packet)
            self.assertIn(status, (200, 400))
            link.send_raw(packet)
            link.keep_alive()  # has arrived, so none of them was dropped by a full buffer
        self.assertEqual(anna.ping()[0], 0)
        self.assertNotIn("Traceback", self.service.log())


if __name__ == "__main__":
    unittest.main()

"""Contents that the service lacks, as after a restore: their files are hidden until the contents are back."""

import contextlib
import random
import sqlite3
import unittest
from pathlib import Path

from client import CHUNK, content_id, hash_of, split  # finds the service's modules
from test_service import ADD, ServiceTest, added, removed


class MissingFiles(ServiceTest):
    def setUp(self):
        super().setUp()
        self.chunks = Path(self.service.folder, "chunks")
        self.away = self.chunks.with_name("away")
        self.away.mkdir()
        self.anna = self.user()

    def commit(self, client, path, data):
        client.upload(data)
        self.assertEqual(client.commit(added(path, data)), [0])

    def lose(self, client, data, index=0):
        """Takes a chunk of a content away."""
        name = f"{client.user_id}-{hash_of(split(data)[index]).hex()}"
        (self.chunks / name).rename(self.away / name)

    def expect_missing(self, client, data):
        """Has a client ask for a content that is missing."""
        self.assertEqual(client.download(content_id(data))[0], 404)

    def restart_service(self):
        self.service.kill()
        self.service.start()
        self.anna.connect()

    def restore_chunks(self):
        for chunk in self.away.iterdir():
            chunk.rename(self.chunks / chunk.name)

    def listed(self, client):
        """Returns the paths that a new client gets, and checks the used space."""
        client.root_version = 0
        files = {path: size for path, (kind, _, _, size) in client.update().items() if kind == ADD}
        self.assertEqual(client.space[1], sum(files.values()))
        return set(files)

    def must_merge(self, client, version):
        client.root_version = version
        return client.ping()[0] < version

    def test_all_are_hidden_at_once_from_those_that_had_them(self):
        film, boris = random.Random(1).randbytes(CHUNK + 5), self.user("boris")
        versions = []
        for path, data in ("/old", b"old"), ("/letter", b"letter"), ("/film", film), ("/new", b"new"):
            self.commit(self.anna, path, data)
            versions.append(self.anna.root_version)
        self.commit(boris, "/mine", b"letter")
        link = self.link(self.anna)
        link.keep_alive()
        link.answer(link.notice())
        self.lose(self.anna, b"letter")
        self.lose(self.anna, film, 1)
        for _ in range(2):  # the second time there is nothing left to hide
            self.expect_missing(self.anna, b"letter")
            self.assertEqual(self.listed(self.anna), {"/old", "/new"})
        self.assertEqual(link.notice(), self.anna.root_version)
        self.assertEqual([self.must_merge(self.anna, version) for version in versions], [False, True, True, True])
        self.assertEqual(boris.download(content_id(b"letter"))[2], b"letter")
        self.assertFalse(self.must_merge(boris, boris.root_version))

    def test_those_with_an_earlier_text_or_name_merge(self):
        """What a computer has that was off may be all that is left of a missing file."""
        old, new, other = b"Monday's report", b"Tuesday's report", b"another report"
        for number, (story, must_merge, missing, *commits) in enumerate((
                ("edited", True, new, [added("/Report", new)]),
                ("renamed", True, old, [removed("/report", old)], [added("/sent", old)]),
                ("its name used again", True, old, [added("/sent", old), added("/report", other)]),
                ("edited, renamed, edited", True, other, [added("/report", new)],
                 [removed("/report", new), added("/sent", new)], [added("/sent", other)]),
                ("copied, removed, the copy edited", True, other, [added("/sent", old)], [removed("/report", old)],
                 [added("/sent", other)]),
                ("removed, written anew", True, new, [removed("/report", old)], [added("/report", new)]),
                ("copied, the copy edited", False, new, [added("/copy", old)], [added("/copy", new)]))):
            with self.subTest(story):
                client = self.user(f"user {number}")
                client.upload(old, new, other)
                versions = []
                for changes in [(ADD, "/folder", 1, b"", b"")], [added("/report", old)], *commits:
                    self.assertEqual(set(client.commit(*changes)), {0})
                    versions.append(client.root_version)
                self.lose(client, missing)
                self.expect_missing(client, missing)
                self.assertEqual([self.must_merge(client, version) for version in versions[:2]], [False, must_merge])

    def test_paths_from_before_their_first_versions_were_listed(self):
        """Nobody knows who has an earlier text, so all merge, but for those who begin anew."""
        self.commit(self.anna, "/before", b"before")
        version = self.anna.root_version
        self.commit(self.anna, "/letter", b"letter")
        self.service.kill()
        with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db")) as db, db:
            db.execute("DROP TABLE first_versions")
        self.service.start()
        self.anna.connect()
        self.commit(self.anna, "/letter", b"new letter")
        self.lose(self.anna, b"new letter")
        self.expect_missing(self.anna, b"new letter")
        self.assertTrue(self.must_merge(self.anna, version))
        self.assertEqual(self.listed(self.anna), {"/before"})

    def test_versions_from_before_they_were_listed(self):
        versions = []
        for data in b"old", b"letter":
            self.commit(self.anna, f"/{data.decode()}", data)
            versions.append(self.anna.root_version)
        with contextlib.closing(sqlite3.connect(self.service.folder + "/service.db")) as db, db:
            db.execute("DELETE FROM versions")
        self.lose(self.anna, b"letter")
        self.assertEqual(self.listed(self.anna), {"/old"})  # before anybody has asked for the content
        self.assertEqual([self.must_merge(self.anna, version) for version in versions], [False, True])

    def test_sent_again(self):
        self.commit(self.anna, "/letter", b"letter")
        self.commit(self.anna, "/removed", b"letter")
        self.assertEqual(self.anna.commit(removed("/removed", b"letter")), [0])
        self.lose(self.anna, b"letter")
        self.expect_missing(self.anna, b"letter")
        self.assertEqual(self.listed(self.anna), set())
        self.commit(self.anna, "/Letter", b"letter")
        self.assertEqual(self.listed(self.anna), {"/Letter"})
        self.assertEqual(self.anna.commit(removed("/letter", b"letter")), [0])
        self.restart_service()
        self.assertEqual(self.listed(self.anna), set())  # it does not come back

    def test_cut_short(self):
        """As when the disk was full before a backup had been copied back."""
        self.commit(self.anna, "/letter", b"letter")
        self.commit(self.anna, "/other", b"other")
        (self.chunks / f"{self.anna.user_id}-{hash_of(b'letter').hex()}").write_bytes(b"let")
        self.expect_missing(self.anna, b"letter")
        self.assertEqual(self.listed(self.anna), {"/other"})
        self.commit(self.anna, "/letter", b"letter")
        self.assertEqual(self.anna.download(content_id(b"letter"))[2], b"letter")

    def test_back_by_themselves(self):
        """Something else may stand at their paths by then."""
        for path in "/letter.txt", "/folder/letter", "/again":
            self.commit(self.anna, path, b"letter")
        self.lose(self.anna, b"letter")
        self.expect_missing(self.anna, b"letter")
        self.listed(self.anna)
        self.commit(self.anna, "/LETTER.txt", b"another")
        self.assertEqual(self.anna.commit(removed("/folder/letter", b"an old one")), [0])
        version = self.anna.root_version

        self.restart_service()
        self.assertEqual(self.listed(self.anna), {"/LETTER.txt"})
        self.restore_chunks()
        self.assertEqual(self.anna.log_in(), 0)
        self.assertFalse(self.must_merge(self.anna, version))
        new = sorted(self.anna.update())
        self.assertEqual(new[:2], ["/again", "/folder/letter"])
        self.assertRegex(new[2], r"^/letter\(service conflict [-0-9]{19}\)\.txt$")
        self.assertEqual(self.listed(self.anna), {"/LETTER.txt", *new})

    def test_a_disk_that_fails_hides_nothing(self):
        self.commit(self.anna, "/letter", b"letter")
        self.chunks.rename(self.away / "chunks")
        self.expect_missing(self.anna, b"letter")
        self.chunks.touch()
        with self.assertRaises(ConnectionError):
            self.anna.download(content_id(b"letter"))
        self.assertEqual(self.anna.log_in(), 0)
        self.assertEqual(self.listed(self.anna), {"/letter"})


if __name__ == "__main__":
    unittest.main()

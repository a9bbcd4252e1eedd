"""Whatever the service sends, nothing changes outside the sync folder, and no wrong content is installed."""

import sqlite3
from pathlib import Path

from edits import CHUNK, make_tree, write
from sync_test import main
from team import TeamTest
from trees import CACHE_FOLDER, FOLDER, read_folder

from client import content_id

HOSTILE = (
    "/../out", "/../outside/file", "/in/../../out", "/./in", "/..", "/.", "//", "/in//file", "", "no slash", "../out",
    "/back\\..\\..\\out", "/..\\out", "/nul\0byte", "/" + "n" * 256, "/" + "/".join(["long"] * 60),
    f"/{CACHE_FOLDER}", f"/{CACHE_FOLDER}/file", f"/{CACHE_FOLDER.upper()}/file", "/~$ignored", "/Thumbs.db/file",
    "/con", "/nul.txt/aux", "/a:b", "/link", "/link/file", "/link/new/file")


class Hostile(TeamTest):
    def script(self, *entries):
        """Appends (path, is removed, content or FOLDER) each to the change list, as it is."""
        self.service.kill()
        with sqlite3.connect(self.service.folder + "/service.db") as db:
            account, version = db.execute("SELECT id, root_version + 1 FROM accounts").fetchone()
            for path, removed, content in entries:
                is_folder, content = content is FOLDER, content or b""
                db.execute("INSERT OR REPLACE INTO entries VALUES (?, ?, ?, ?, ?, ?, ?, ?)", (
                    account, path.lower().encode(), path.encode(), removed, is_folder, content_id(content),
                    len(content), version))
            db.execute("UPDATE accounts SET root_version = ?", (version,))
            db.execute("INSERT INTO versions VALUES (?, ?)", (account, version))
        db.close()
        self.service.start()

    def see(self, member):
        """Returns all that the service must not change: what lies beside the folder, and the engine's own files."""
        own_files = (member.folder / CACHE_FOLDER).rglob("*")
        return read_folder(member.outside), sorted(path for path in own_files if ".delete" not in path.parts), sorted(
            path.name for path in member.computer.home.iterdir())

    def test_paths(self):
        content = b"hostile"
        for member in self.team.members:
            write(member.outside / "file")
            (member.folder / "link").symlink_to(member.outside)
        write(self.one.folder / "removed")
        (self.one.folder / "known").write_bytes(content)
        self.team.rest()
        before = [self.see(member) for member in self.team.members]

        self.script(("/removed", True, b""), ("/good/file", False, content),
                    *((path, False, content) for path in HOSTILE), ("/good/folder", False, FOLDER))
        for member in self.team.members:
            member.wait_for(lambda _: (member.folder / "good" / "file").exists())
            member.wait_for_text("link")  # whatever lies in the way of a download, it waits
            self.assertFalse((member.folder / "removed").exists())
        self.script(("/good/folder", True, FOLDER), *((path, True, content) for path in HOSTILE),
                    ("/good/other", False, content))
        self.team.rest()
        self.assertEqual([self.see(member) for member in self.team.members], before)
        for member in self.team.members:
            self.assertEqual(read_folder(member.folder), {
                "/known": content, "/good": FOLDER, "/good/file": content, "/good/other": content})

    def test_a_synced_folder_that_has_become_a_link(self):
        make_tree(self.one.folder / "tree")
        self.team.rest()
        with self.other.frozen():
            (self.other.folder / "tree").rename(self.other.outside / "tree")
            (self.other.folder / "tree").symlink_to(self.other.outside / "tree")
            before = self.see(self.other)
            (self.one.folder / "tree" / "a").unlink()
            write(self.one.folder / "tree" / "b")
            write(self.one.folder / "tree" / "new")
            write(self.one.folder / "good")
            self.team.rest([self.one])
        self.other.wait_for(lambda _: (self.other.folder / "good").exists())
        for _ in range(10):
            self.other.next_status()
        self.assertEqual(self.see(self.other), before)

    def test_wrong_bytes(self):
        self.other.pause()
        write(self.one.folder / "file", CHUNK + 1000)
        self.team.rest([self.one])
        chunks = [path for path in Path(self.service.folder, "chunks").iterdir() if path.stat().st_size == CHUNK]
        right = chunks[0].read_bytes()
        chunks[0].write_bytes(right[:-1] + bytes([right[-1] ^ 1]))
        self.other.resume()
        self.service.switch("download late 0")  # which logs every download
        self.service.wait_for_log("download: the answer is late", times=3)  # so the engine has seen the wrong bytes
        self.assertEqual(read_folder(self.other.folder), {})
        chunks[0].write_bytes(right)
        self.team.rest()
        self.team.expect_equal()


if __name__ == "__main__":
    main()

"""What the engine cannot or must not sync stays as it is, here and in the account, and the user is told."""

import contextlib
import os
import socket
import stat

from edits import make_tree, write
from mounts import enter_own_mounts, mount, unmount
from sync_test import SyncTest, main

# Root can read everything; without these two capabilities its files' permissions bind it like anybody.
AS_ORDINARY_USER = ("setpriv", "--bounding-set=-dac_override,-dac_read_search",
                    "--inh-caps=-dac_override,-dac_read_search") if os.geteuid() == 0 else ()


def make_socket(path):
    with socket.socket(socket.AF_UNIX) as made:
        with contextlib.chdir(path.parent):  # an address has room for a short path only
            made.bind(path.name)


LEFT_OUT = {
    "link to a file": lambda path: path.symlink_to("beside"),
    "link to a folder": lambda path: path.symlink_to("/usr"),
    "link to nothing": lambda path: path.symlink_to("nothing"),
    "pipe": os.mkfifo,
    "socket": make_socket,
    "a:b": write,
    "nul": write,
    "COM1": make_tree,
    "n" * 250: write,
}
if os.geteuid() == 0:
    LEFT_OUT["device"] = lambda path: os.mknod(path, stat.S_IFCHR | 0o600, os.makedev(1, 3))
SILENT = {
    "Thumbs.db": write,
    "desktop.ini": make_tree,
    "~$report.doc": write,
    "~a.tmp": write,
    "a.download.fcg": write,
    "back\\slash": make_tree,
    b"no UTF-8 \xff".decode(errors="surrogateescape"): write,
}


class LeftOut(SyncTest):
    def test_each_kind_lies_beside_a_file_that_arrives(self):
        left_out, arriving = set(), set()
        for number, (name, make) in enumerate((LEFT_OUT | SILENT).items()):
            beside = self.folder / str(number)
            beside.mkdir()
            make(beside / name)
            write(beside / "beside")
            left_out.add(f"/{number}/{name}")
            arriving |= {f"/{number}", f"/{number}/beside"}
            if name in LEFT_OUT:
                self.expect_told(name)
        self.assertEqual(self.expect_synced(left_out), arriving)

        self.restart()
        self.assertEqual(self.expect_synced(left_out), set())
        self.expect_no_commit()

    def test_the_first_of_two_names_for_one_path_counts(self):
        """A to Z fold into a to z."""
        make_tree(self.folder / "name")
        self.expect_synced()
        make_tree(self.folder / "NAME")
        write(self.folder / "new")
        self.assertEqual(self.expect_synced({"/NAME"}), {"/new"})
        self.restart()
        self.assertEqual(self.expect_synced({"/NAME"}), set())
        self.expect_no_commit()

    def test_a_change_of_case_is_no_change(self):
        make_tree(self.folder / "name")
        self.expect_synced()
        (self.folder / "name").rename(self.folder / "Name")
        self.expect_no_commit()
        self.restart()
        self.expect_no_commit()
        (self.folder / "Name").rename(self.folder / "name")
        self.assertEqual(self.expect_synced(), set())


class OutOfReach(SyncTest):
    """Synced trees that the engine can no longer see are no deletions."""

    def start_syncing(self):
        return super().start_syncing(through=AS_ORDINARY_USER)

    def link(self, path):
        return self.replaced_by_link(path, self.computer.home / path.name)

    def link_to_nothing(self, path):
        return self.replaced_by_link(path, "nowhere")

    def replaced_by_link(self, path, target):
        aside = self.computer.home / path.name
        path.rename(aside)
        path.symlink_to(target)
        yield
        path.unlink()
        aside.rename(path)

    @staticmethod
    def unreadable(path):
        path.chmod(0)
        yield
        path.chmod(0o700)

    def volume(self, path):
        mount(self, "tmpfs", path)
        make_tree(path)
        yield
        unmount(path)

    def test_nothing_is_removed(self):
        hiding = [self.link, self.link_to_nothing, self.unreadable]
        if enter_own_mounts():
            hiding.append(self.volume)
        for hide in hiding:
            make_tree(self.folder / hide.__name__)
        self.expect_synced()

        for while_away in self.driver.frozen, self.stopped:
            with self.subTest(while_away=while_away.__name__):
                hidden = [hide(self.folder / hide.__name__) for hide in hiding]
                with while_away():
                    for each in hidden:
                        next(each)
                    write(self.folder / "beside")
                self.expect_told(self.unreadable.__name__)
                self.assertEqual(self.expect_synced({f"/{hide.__name__}" for hide in hiding}), {"/beside"})
                self.expect_no_commit()
                for each in hidden:
                    next(each, None)
                for hide in hiding:
                    write(self.folder / hide.__name__ / "in" / "a", 200)
                self.assertEqual(self.expect_synced(), {f"/{hide.__name__}/in/a" for hide in hiding})

    def test_an_unreadable_file_is_named(self):
        secret = self.folder / "secret"
        with open(secret, "w", opener=lambda path, flags: os.open(path, flags, 0)) as file:
            file.write("secret")
        self.expect_told(secret.name)
        write(self.folder / "beside")
        self.wait_until(lambda _: "/beside" in self.account.update(), lambda: "The file beside it has not arrived.")
        secret.chmod(0o600)
        self.expect_synced()


if __name__ == "__main__":
    main()

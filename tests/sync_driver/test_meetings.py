"""What two people do to the same files, by the table of meetings.py, and what one does alone."""

import meetings
from edits import STORIES, make_tree, write
from meetings import MEETINGS
from sync_test import main
from team import TeamTest, plain_name
from trees import read_folder


class Table(TeamTest):
    """Plays all meetings at once, in one folder."""

    def begin(self):
        for name, meeting in MEETINGS.items():
            (self.one.folder / name).mkdir()
            meetings.begin(meeting, self.one.folder / name)
        self.team.rest()
        self.team.expect_equal()

    def change(self, member, changes):
        for name, meeting in MEETINGS.items():
            for change in getattr(meeting, changes):
                change(member.folder / name)

    def play(self, is_reverse):
        """The changes of one side reach the service while the other side cannot see them."""
        sides = [(self.one, "one"), (self.other, "other")]
        if is_reverse:
            sides.reverse()
        (first, first_changes), (second, second_changes) = sides
        self.begin()
        with second.frozen():
            self.change(second, second_changes)
            self.change(first, first_changes)
            self.team.rest([first])
            self.team.expect_equal([first])
        self.team.rest()
        found = {name: {} for name in MEETINGS}
        for path, content in self.team.expect_equal().items():
            found[path.split("/")[1]][plain_name(path)] = content
        for name, meeting in MEETINGS.items():
            with self.subTest(name, is_reverse=is_reverse):
                self.assertEqual(found[name], meetings.ending_of(meeting, name, is_reverse))

    def test_one_side_first(self):
        self.play(False)

    def test_the_other_side_first(self):
        self.play(True)


class Delayed(TeamTest):
    """What one side does while the other's files cannot arrive."""

    def test_a_folder_replaced_by_a_file(self):
        """The file makes room in the end, so it must not reach the service as the folder's successor."""
        folder = self.one.folder / "d"
        write(folder / "a")
        self.team.rest()
        with self.one.frozen():
            meetings.remove("d")(self.one.folder)
            write(folder)
            write(self.other.folder / "d" / "new")
            self.team.rest([self.other])
            self.service.switch("download error 10905")
        for _ in range(30):  # long enough for a commit
            self.one.next_status()
        self.service.switch()
        self.team.rest()
        self.assertEqual({plain_name(path) for path in self.team.expect_equal()}, {"/d", "/d/new", "/d(conflict)"})


class Alone(TeamTest):
    """What one side does alone."""

    def test_leaves_no_conflict_copy(self):
        """But a file that was emptied does."""
        outside = self.one.outside
        played = []
        for name, story in STORIES.items():
            for folder in self.one.folder, outside:
                (folder / name).mkdir()
            played.append(story(self.one.folder / name, outside / name))
        while played:
            played = [each for each in played if next(each, self) is not self]
            self.team.rest()
            tree = self.team.expect_equal()
        copies = {plain_name(path) for path in tree if path != plain_name(path)}
        self.assertEqual(copies, {"/edits/emptied(conflict)"})

    def test_leaves_a_hidden_name_alone(self):
        """The second of two names that differ only in case is no obstacle to what comes from elsewhere."""
        write(self.one.folder / "NAME")
        self.team.rest()
        write(self.one.folder / "name")
        self.team.rest()
        write(self.other.folder / "NAME", 200)
        self.team.rest()
        sizes = {path.name: path.stat().st_size for path in self.one.folder.iterdir() if path.is_file()}
        self.assertEqual(sizes, {"NAME": 200, "name": 100})

    def test_syncs_a_hidden_folder_only_when_it_appears(self):
        """What is in it would push the file with the other name out of its place."""
        name, hidden = self.one.folder / "name", self.one.folder / "NAME"
        write(name)
        self.team.rest()
        make_tree(hidden)
        self.team.rest()
        self.assertEqual(self.team.expect_equal([self.other]), {"/name": name.read_bytes()})
        name.unlink()
        self.team.rest()
        self.assertEqual({path.lower(): content for path, content in read_folder(self.one.folder).items()},
                         {path.lower(): content for path, content in self.team.expect_equal([self.other]).items()})

    def test_renaming_and_restoring_download_nothing(self):
        make_tree(self.one.folder / "folder")
        write(self.one.folder / "file")
        self.team.rest()
        self.service.switch("download late 0")  # which logs every download, and changes nothing
        (self.one.folder / "folder").rename(self.one.folder / "renamed")
        (self.one.folder / "file").rename(self.one.outside / "file")
        self.team.rest()
        (self.one.outside / "file").rename(self.one.folder / "file")
        self.team.rest()
        self.assertNotIn("download", self.service.log())
        self.team.expect_equal()


if __name__ == "__main__":
    main()

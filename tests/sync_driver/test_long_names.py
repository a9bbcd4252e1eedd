"""Names and paths as long as they may be, as downloads, conflicts and kept copies."""

from edits import write
from sync_test import main
from team import TeamTest
from trees import CACHE_FOLDER, read_folder

LONGEST_PATH = 244 - len("C:\\Norvek\\")
LONGEST_NAME = "文" * 85  # 255 bytes
LONGEST = LONGEST_NAME, "d" * 100 + "/" + "f" * (LONGEST_PATH - 101)


class LongNames(TeamTest):
    def test_the_longest(self):
        for name in LONGEST:
            write(self.one.folder / name)
        self.team.rest()
        old = {text for text in self.team.expect_equal().values() if text}
        self.assertEqual(len(old), 2)

        with self.other.frozen():
            for name in LONGEST:
                write(self.one.folder / name, 200)
                write(self.other.folder / name, 300)
            self.team.rest([self.one])
        self.team.rest()
        sizes = sorted(len(text) for text in self.team.expect_equal().values() if text)
        self.assertEqual(sizes, [200, 200, 300, 300])

        for name in LONGEST:
            (self.one.folder / name).unlink()
        self.team.rest()
        sizes = sorted(len(text) for text in self.team.expect_equal().values() if text)
        self.assertEqual(sizes, [300, 300])
        kept = [path.stat().st_size for path in (self.other.folder / CACHE_FOLDER).rglob("*_*") if path.is_file()]
        self.assertEqual(sorted(kept), [200, 200])

    def test_one_that_is_too_long(self):
        name = "d" * 100 + "/" + "f" * (LONGEST_PATH - 100)
        write(self.one.folder / name)
        self.one.wait_for_text(name[-50:])
        self.team.rest()
        self.assertEqual(read_folder(self.other.folder).keys(), {"/" + "d" * 100})


class LongerRoot(TeamTest):
    def prepare(self):
        self.other.folder = self.other.folder.with_name("Norvek2")
        self.other.folder.mkdir()

    def test_a_path_that_is_too_long_there(self):
        long = "d" * 100 + "/" + "f" * (LONGEST_PATH - 101)
        write(self.one.folder / long)
        write(self.one.folder / "beside")
        self.other.wait_for_text(long[-50:])
        self.team.rest()
        self.assertEqual(read_folder(self.other.folder).keys(), {"/" + "d" * 100, "/beside"})
        self.other.quit()
        self.other.start()
        self.team.rest()
        self.assertIn("/" + long, self.team.account.paths())  # what is missing there was not removed


if __name__ == "__main__":
    main()

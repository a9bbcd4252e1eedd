"""Several computers that sync one account, each with a driver and a folder of its own."""

import contextlib
import hashlib
import inspect
import os
import re
import sqlite3

from running_driver import Computer, RunningDriver  # finds the service's client
from sync_test import PAUSED, SYNCED, DriverTest
from trees import Account, differences, read_folder

from client import RunningService

CLOCK_RATE = 20
PING_PERIOD = 12_000  # of the engine's time, like all periods here
STATUS_PERIOD = 3000
TIME_TO_REST = 900_000
CONFLICT = re.compile(r"\([^()/]* conflict \d{4}(-\d\d){5}\)")


class Member:
    """One of the computers. Its driver may be started and killed any number of times."""

    def __init__(self, service, **settings):
        self.computer = Computer(service, ping_period=PING_PERIOD, **settings)
        self.folder = self.computer.folder
        self.outside = self.computer.home / "outside"
        self.outside.mkdir()
        self.driver = None

    def start(self, clock_rate=CLOCK_RATE, **options):
        self.driver = RunningDriver(self.computer, "--register", "--clock-rate", str(clock_rate), "anna", "secret",
                                    self.folder, **options)

    def quit(self):
        """Ends the driver, which shows what a sanitizer has found."""
        self.driver.say("quit")
        end = self.driver.end()
        self.kill()
        if end != (0, ""):
            raise AssertionError(f"the driver has ended with {end[0]}: {end[1]}")

    def kill(self):
        if self.driver:
            self.driver.close()
            self.driver = None

    def close(self):
        self.kill()
        self.computer.close()

    @contextlib.contextmanager
    def frozen(self):
        """Holds the driver up for the length of a block, if it runs. All of its threads stand still by then."""
        if not self.driver:
            yield
            return
        process = self.driver.process
        with self.driver.frozen():
            if process.poll() is None:
                os.waitid(os.P_PID, process.pid, os.WSTOPPED | os.WEXITED | os.WNOWAIT)
            if process.poll() is not None:
                raise AssertionError(f"the driver has ended with {process.returncode}: {process.stderr.read()}")
            yield

    def age(self):
        """Leaves what an earlier version would have, whose path keys took い and つ for one: only one has arrived."""
        journal, = self.computer.home.rglob("filecache.db")
        with contextlib.closing(sqlite3.connect(journal)) as db, db:
            db.create_function("old_key", 1, lambda path: hashlib.md5(path.encode("utf-16-le").lower()).hexdigest())
            db.execute("UPDATE OR REPLACE file_journal SET path_hash = old_key(server_path)")
            db.execute("DELETE FROM config WHERE key = 'known_version'")
            known = {path for path, in db.execute("SELECT server_path FROM file_journal")}
        for path in read_folder(self.folder).keys() - known:
            (self.folder / path[1:]).unlink()

    def pause(self):
        self.driver.say("pause")
        self.driver.expect("status", 0, PAUSED)

    def resume(self):
        self.driver.say("resume")

    def next_status(self):
        """Waits for the next status; returns its icon and text."""
        return next(self.driver.statuses())

    def wait_for(self, is_reached):
        """Waits until a call with the status's icon returns true."""
        for _, (icon, text) in zip(range(TIME_TO_REST // STATUS_PERIOD), self.driver.statuses()):
            if is_reached(icon):
                return
        raise AssertionError(f"This has not come: {inspect.getsource(is_reached)}The status is {text!r}.")

    def wait_for_text(self, name):
        """Waits until the driver has said something to the user that names this."""
        self.wait_for(lambda _: any(line[0] == "text" and name in line[1] for line in self.driver.lines))


class Team:
    def __init__(self, size=2, address="127.0.0.1", **settings):
        with contextlib.ExitStack() as opened:
            self.service = opened.enter_context(contextlib.closing(RunningService(address)))
            self.members = [opened.enter_context(contextlib.closing(Member(self.service, **settings)))
                            for _ in range(size)]
            self._opened = opened.pop_all()

    def start(self, **options):
        for member in self.members:
            member.start(**options)
            member.driver.expect("result", 0)
        self.open_account()

    def open_account(self):
        """Reads the account anew from now on: a service that went back no longer knows its last version."""
        self.account = self._opened.enter_context(contextlib.closing(Account(self.service, "anna", "secret")))

    def close(self):
        self._opened.close()

    def restart(self):
        """Ends all drivers in order, and starts them anew."""
        for member in self.members:
            member.quit()
            member.start()

    def rest(self, members=None):
        """Waits until the members are at rest: all show that they are synced, and for longer than a ping period
        nothing has changed in the account.
        """
        calm, version, statuses = 0, None, ()
        for _ in range(TIME_TO_REST // STATUS_PERIOD):
            statuses = [member.next_status() for member in members or self.members]
            before, version = version, self._root_version()
            is_calm = version == before and all(icon == SYNCED for icon, _ in statuses)
            calm = calm + 1 if is_calm else 0
            if calm > PING_PERIOD // STATUS_PERIOD + 1:
                return
        raise AssertionError(f"There is no rest; the statuses are {statuses}.")

    def _root_version(self):
        self.account.update()
        return self.account.root_version

    def expect_equal(self, members=None):
        """Compares the members' folders with the account, and returns what all of them hold.

        On a busy machine an engine may rest before it has heard of the last change, so it gets several tries.
        """
        for _ in range(5):
            account = self.account.tree()
            found = {member: differences(read_folder(member.folder), account) for member in members or self.members}
            if not any(found.values()):
                return account
            self.rest(members)
        raise AssertionError("\n".join(f"Folder {self.members.index(member)} is not the account's: {difference}"
                                       for member, all_of_it in found.items() for difference in all_of_it[:20]))


class TeamTest(DriverTest):
    """Two members of a team, with their folders still empty."""

    options = {}  # for each start of a driver

    def setUp(self):
        self.team = self.closed_later(Team())
        self.service = self.team.service
        self.one, self.other = self.team.members
        self.prepare()
        self.team.start(**self.options)

    def prepare(self):
        """Runs before the drivers start."""

    def tearDown(self):
        for member in self.team.members:
            if member.driver:
                member.quit()


def plain_name(path):
    """Returns a path with the marks of conflict names cut down to "(conflict)"."""
    return CONFLICT.sub("(conflict)", path)

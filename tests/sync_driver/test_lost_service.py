"""The service ends, and somebody else listens at its address. He gets no file, whatever he answers."""

import contextlib
from dataclasses import replace

from edits import CHUNK, write
from impostor import Impostor  # finds the service's modules
from sync_test import SyncTest, main

from client import Client

import wire
from commands import GETSTRING
from wire import text

PING = 5


class Portal(Impostor):
    """A network's page, which comes in answer to everything."""

    def answer(self, _):
        return b"<html>Please accept our terms.</html>"


class Copycat(Impostor):
    """Answers a ping with the first answer of a log-in. The service gives that to anybody, encrypted with the key."""

    def __init__(self, service, copied):
        super().__init__(service)
        self.copied = copied

    def answer(self, request):
        return replace(self.copied, code=PING + 100).pack() if request.code == PING else super().answer(request)


class LostService(SyncTest):
    address = "127.0.0.4"

    def impostors(self):
        with contextlib.closing(Client(self.service, "anna", "unknown")) as client:
            answer = wire.parse(client.exchange(client.packet(GETSTRING, text(client.name), flags=0)))
        return {"in clear": Impostor, "a page": Portal, "copied": lambda service: Copycat(service, answer)}

    def expect_no_uploads(self, make_impostor, change):
        """Replaces the service for a while, in which the change is made."""
        self.service.kill()
        with contextlib.closing(make_impostor(self.service)) as impostor:
            change()
            impostor.wait_for_commands(8)
        self.service.start()
        self.assertEqual(len(impostor.uploads), 0)
        self.expect_synced()

    def test_in_the_middle_of_a_film(self):
        for answers, make_impostor in self.impostors().items():
            with self.subTest(answers):
                sent = self.service.log().count("upload: the answer is late")
                self.service.switch("upload late 1000")
                write(self.folder / answers, 3 * CHUNK)
                self.service.wait_for_log("upload: the answer is late", sent + 1)
                self.expect_no_uploads(make_impostor, lambda: None)

    def test_before_a_file_is_saved(self):
        for answers, make_impostor in self.impostors().items():
            with self.subTest(answers):
                write(self.folder / "before")
                self.expect_synced()
                self.expect_no_uploads(make_impostor, lambda: write(self.folder / answers))


if __name__ == "__main__":
    main()

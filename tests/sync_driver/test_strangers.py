"""Others may run programs on the same computer. Who does not know the password has no say."""

import contextlib

from impostor import Impostor  # finds the service's modules
from sync_test import SyncTest, main


class PortTaken(SyncTest):
    address = "127.0.0.3"
    ping_period = 12_000

    def test_while_the_service_is_down(self):
        files = {self.folder / "diary": "dear diary", self.folder / "script": "my own"}
        for file, content in files.items():
            file.write_text(content)
        self.expect_synced()
        for when in contextlib.nullcontext, self.stopped:
            with self.subTest(when.__name__):
                with when():
                    self.service.kill()
                    impostor = Impostor(self.service, b"/diary", b"/script")
                with contextlib.closing(impostor):
                    impostor.wait_for_commands(8)
                self.service.start()
                self.expect_synced()
                self.assertEqual({file: file.read_text() for file in files}, files)


if __name__ == "__main__":
    main()

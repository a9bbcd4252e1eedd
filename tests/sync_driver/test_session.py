"""Log-in, and news from the service."""

import signal
import time

from running_driver import Computer  # finds the service's client
from sync_test import CLEAN_END, PAUSED, SYNCED, DriverTest, main

from client import Client

ADD = 1


class LogIn(DriverTest):
    def test_registers_logs_in_pauses_and_quits_in_each_language(self):
        for lang, registered, paused in (("C", 150, "Paused"), ("zh_CN.UTF-8", 151, "已暂停"),
                                         ("zh_HK.UTF-8", 151, "已暫停")):
            with self.subTest(lang):
                driver = self.start("--register", account="Anna Müller", password="pässword", lang=lang)
                driver.expect("register", registered)
                driver.expect("result", 0)
                driver.expect("status", 0, SYNCED)
                driver.say("pause")
                self.assertRegex(driver.expect("status", 0, PAUSED)[3], f"^Norvek  1.0.0.1  {paused}$")
                self.quit(driver)
        self.assertEqual(self.service.log().count("\n"), 2)  # the name was taken twice

    def test_takes_the_password_from_the_first_line_of_its_input(self):
        self.closed_later(Client(self.service, "anna", "secret")).register()
        driver = self.start(password="-")
        driver.say("secret\npause")
        driver.expect("status", 0, PAUSED)
        self.quit(driver)

    def test_ends_cleanly_at_a_signal_but_not_at_the_end_of_its_input(self):
        for ending in signal.SIGINT, signal.SIGTERM:
            driver = self.start("--register")
            driver.process.stdin.close()
            driver.expect("status", 0, SYNCED)
            driver.process.send_signal(ending)
            self.assertEqual(driver.end(), CLEAN_END)

    def test_ends_with_a_reason_when_it_cannot_go_on(self):
        self.closed_later(Client(self.service, "anna", "secret")).register()
        for changed, results, reason in (({"password": "guess"}, [4, 1], "password"),
                                         ({"account": "nobody"}, [4, 1], "unknown"),
                                         ({"account": "../anna"}, [], "cannot be opened"),
                                         ({"folder": "/etc/hosts"}, [], "no folder")):
            with self.subTest(changed):
                driver = self.start(**changed)
                status, error = driver.end()
                self.assertEqual((status, driver.printed("result")), (1, results))
                self.assertIn(reason, error)

    def test_says_which_library_is_missing(self):
        def expect_failure(reason):
            status, error = self.start().end()
            self.assertEqual(status, 1)
            self.assertIn(reason, error)

        programs = self.computer.programs
        (programs / "Halvesta.dll").unlink()
        expect_failure("the sync engine does not load")
        (programs / "framework.dll").unlink()
        expect_failure("the framework is missing")
        (programs / "Sibbet.dll").replace(programs / "Pindrel.dll")
        expect_failure("not the plug-in host")
        (programs / "Pindrel.dll").unlink()
        expect_failure("there is no Pindrel.dll")

    def test_gets_in_when_the_service_starts_later(self):
        self.service.kill()
        driver = self.start("--register", "--clock-rate", "10")
        driver.expect("register", 152)
        self.service.start()
        driver.expect("result", 0)
        self.quit(driver)

        self.service.kill()
        driver = self.start("--clock-rate", "10")
        driver.expect("result", 2)
        self.service.start()
        driver.expect("result", 0)
        self.quit(driver)


class News(DriverTest):
    """Another client commits files; the driver hears of them only through update notices."""

    address = "127.0.0.2"

    def setUp(self):
        super().setUp()
        self.driver = self.start("--register")
        self.driver.expect("status", 0, SYNCED)
        self.other = self.closed_later(Client(self.service, "anna", "secret"))
        self.other.log_in()
        self.used = 0

    def commit(self):
        data = bytes(self.used + 1)
        self.other.connect()
        self.other.upload(data)
        self.assertEqual(self.other.commit((ADD, f"/{len(data)}", 0, b"", data)), [0])
        self.used += len(data)

    def expect_last_commit(self):
        self.driver.expect("space", self.used)
        self.quit(self.driver)
        self.assertEqual(self.driver.printed("space")[-1], self.used)

    def test_the_service_reads_every_scrambler(self):
        for scrambler in 0, 2, 3:
            self.quit(self.driver)
            self.computer = self.closed_later(Computer(self.service))
            self.computer.set("udp_ob_version", scrambler)
            self.driver = self.start()
            self.driver.expect("status", 0, SYNCED)
            self.commit()
            self.driver.expect("space", self.used)
        self.assertEqual(self.service.log(), "")

    def test_a_commit_during_a_ping(self):
        """The late ping must find no news, or the update that follows would show the commit anyway."""
        self.quit(self.driver)
        self.service.switch("ping late 1000 x2")
        self.driver = self.start()
        self.service.wait_for_log("ping: the answer is late", times=2)  # the last of the start
        self.commit()
        self.expect_last_commit()

    def test_a_commit_during_an_update(self):
        self.service.switch("update late 1000 x1")
        self.commit()
        self.service.wait_for_log("update: the answer is late")
        self.commit()
        self.expect_last_commit()

    def test_a_commit_after_the_service_was_killed(self):
        self.commit()
        self.driver.expect("space", self.used)
        self.service.kill()
        self.service.start()
        self.commit()
        self.expect_last_commit()

    def test_a_commit_whose_ping_finds_the_session_expired(self):
        self.service.switch("ping error 10301 x1")
        self.commit()
        self.driver.expect("result", 0)
        self.commit()  # the log-in's own answer has shown the first
        self.expect_last_commit()

    def is_refused_again(self):
        """Returns whether that happens within a second, which is time for hundreds of log-ins."""
        before = self.service.log()
        time.sleep(1)
        return self.service.log() != before

    def test_log_ins_end_though_every_ping_is_refused(self):
        self.service.switch("ping error 10301")
        self.commit()
        self.driver.expect("result", 0)
        # Notices for a client that had this port before, in a test beside this one, cause a few more.
        self.assertFalse(all(self.is_refused_again() for _ in range(10)))
        self.quit(self.driver)


if __name__ == "__main__":
    main()

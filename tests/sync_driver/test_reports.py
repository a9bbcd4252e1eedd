"""What the statistics server learns of a session."""

from report_test import PASSWORD, ReportTest
from sync_test import main


class Reports(ReportTest):
    def test_tell_of_the_log_in_and_hold_no_secrets(self):
        driver = self.start("--register", password=PASSWORD)
        report = self.peers.expect("statistics", stat_data_name="login_st")
        self.assertEqual(report["module_name"], "halvesta_stat")
        self.assertEqual(report["stat_data"], {"name": "login_st", "Channel": "10001"})
        self.peers.expect("statistics", stat_data_name="protocol_st_2")
        self.quit(driver)
        self.expect_no_secrets()


if __name__ == "__main__":
    main()

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <string>

namespace {

// Keeps the tests out of the user's real home folder and desktop. Child processes share the tests' home.
class home_of_tests {
public:
    home_of_tests() {
        if (std::getenv("NORVEK_TEST_HOME")) return;
        path_ = (std::filesystem::temp_directory_path() / "norvek-test-XXXXXX").string();
        if (!mkdtemp(path_.data())) std::abort();
        setenv("NORVEK_TEST_HOME", path_.c_str(), 1);
        setenv("HOME", path_.c_str(), 1);
        setenv("XDG_RUNTIME_DIR", path_.c_str(), 1);
        for (const char* const name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_CURRENT_DESKTOP", "DISPLAY",
                                       "WAYLAND_DISPLAY", "DBUS_SESSION_BUS_ADDRESS"})
            unsetenv(name);
    }
    ~home_of_tests() {
        std::error_code ignored;
        if (!path_.empty()) std::filesystem::remove_all(path_, ignored);
    }

private:
    std::string path_;
};

// Appends "test: reason" to the file named by NORVEK_SKIP_LOG for each skipped test; ./test sums them up.
class skip_logger : public testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo& test) override {
        const char* const log = std::getenv("NORVEK_SKIP_LOG");
        const testing::TestResult& result = *test.result();
        if (!log || !result.Skipped()) return;
        const std::string_view message = result.GetTestPartResult(0).message();
        std::ofstream(log, std::ios::app) << test.test_suite_name() << '.' << test.name() << ": "
                                          << message.substr(0, message.find('\n')) << '\n';
    }
};

} // namespace

int main(int argc, char** argv) {
    const home_of_tests home;
    testing::InitGoogleMock(&argc, argv);
    // Death tests re-execute the program: threads do not survive a fork.
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    testing::UnitTest::GetInstance()->listeners().Append(new skip_logger);
    return RUN_ALL_TESTS();
}

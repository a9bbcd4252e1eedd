#include "companions/screensaver/close_report.h"

#include "client/started_program.h"
#include "peers/scripted_http_server.h"
#include "support/environment.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Answers in place of the statistics server.
class statistics_proxy {
public:
    explicit statistics_proxy(scripted_answer answer = status_answer(200))
        : server_([answer](const received_request&) { return answer; }),
          address_({"http_proxy", "no_proxy", "DISPLAY", "WAYLAND_DISPLAY", "QT_QPA_PLATFORM"},
                   {{"http_proxy", server_.url("")}}) {}

    std::vector<std::string> targets() const {
        std::vector<std::string> targets;
        for (const received_request& request : server_.requests()) targets.push_back(request.target());
        return targets;
    }
    received_request request() const { return server_.requests().at(0); }

private:
    const scripted_http_server server_;
    const environment address_;
};

std::string report_of(const std::string& mac, const std::string& version, const std::string& reason) {
    return "http://stat.lorendal.example/client/screensaver_start?mac=" + mac + "&version=" + version +
           "&clickpos=" + reason;
}

class media_player_settings {
public:
    explicit media_player_settings(std::string_view content) { std::ofstream(file_) << content; }
    ~media_player_settings() { fs::remove(file_); }

private:
    const fs::path file_ = fs::path(std::getenv("HOME")) / "lorendal.ini";
};

TEST(close_report, names_the_player_and_the_reason) {
    const media_player_settings settings("[Lorendal Player]\nmac=00-1B\nversion=5.2\n");
    const statistics_proxy proxy;
    glimsave::report_close("help");
    EXPECT_THAT(proxy.targets(), ElementsAre(report_of("00-1B", "5.2", "help")));
    EXPECT_EQ(proxy.request().field("User-Agent"), "Mozilla/4.0 (compatible; MSIE 7.0; Windows NT 5.2; "
                                                   ".NET CLR 1.1.4322; .NET CLR 2.0.50727)");
    EXPECT_THAT(proxy.request().head, HasSubstr("\r\nCache-Control:max-age=43200\r\n"));
}

TEST(close_report, encodes_only_what_would_break_the_request) {
    const media_player_settings settings(
        "[Lorendal Player]\nmac=a b#\tc\x7F\xC3\xA9\nversion=%41+\"<>[]{}|\\^`~&=?/\n");
    const statistics_proxy proxy;
    glimsave::report_close("close");
    EXPECT_THAT(proxy.targets(),
                ElementsAre(report_of("a%20b%23%09c%7F%C3%A9", "%41+\"<>[]{}|\\^`~&=?/", "close")));
}

TEST(close_report, ends_with_the_head_of_the_answer) {
    const scripted_answer answers[] = {
        status_answer(302, "Location: /elsewhere\r\n"),
        {"HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nonly the beginning"},
    };
    for (const scripted_answer& answer : answers) {
        const statistics_proxy proxy(answer);
        glimsave::report_close("other");
        EXPECT_EQ(proxy.targets().size(), 1u);
    }
}

TEST(close_report, does_not_wait_for_a_silent_server) {
    const fast_clock clock(10);
    const statistics_proxy proxy(scripted_answer{});
    glimsave::report_close("close");
    EXPECT_EQ(proxy.targets().size(), 1u);
}

TEST(screensaver_program, reports_unless_a_preview_or_settings_are_wanted) {
    const statistics_proxy proxy;
    const std::string bin = fs::read_symlink("/proc/self/exe").parent_path();
    const std::string movie_file = bin + "/lorendal.tmp";
    fs::remove(movie_file);
    const auto run = [&](std::vector<std::string> command) {
        command.insert(command.begin(), bin + "/Glimsave");
        return started_program(command, "/dev/null").wait();
    };
    EXPECT_EQ(run({"/p", "1234"}), 0);
    EXPECT_EQ(run({"/c:1234"}), 0);
    EXPECT_EQ(run({"/s", "/c"}), 0);
    EXPECT_THAT(proxy.targets(), IsEmpty());

    const std::string report = report_of("", "", "keyboardquit");
    EXPECT_EQ(run({}), 0);
    EXPECT_THAT(proxy.targets(), ElementsAre(report));
    EXPECT_FALSE(fs::exists(movie_file));

    EXPECT_EQ(run({"/s"}), 0); // without a display
    EXPECT_THAT(proxy.targets(), ElementsAre(report, report));
    EXPECT_THAT(content_on_disk(movie_file), testing::StartsWith("GIF89a"));
    fs::remove(movie_file);
}

} // namespace

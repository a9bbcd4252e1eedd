/*
 * Talks to FileIcon over its message pipe as a client would and compares the replies byte by byte.
 * A request begins with a byte for its kind: 0 is followed by a length in bytes and a UTF-16 path
 * and asks for a state, 1 asks for the sync folder. A good reply repeats the kind and adds the
 * answer, a refusal is the single byte 2. Tests feed states in through set_states and
 * remove_states; what has changed comes back through the callback, which fills reported_ and sets
 * the event that next_report waits for.
 */
#include "sync_engine/state/icons/file_icon.h"

#include "framework/loaded_frame.h"
#include "platform/ipc/message_pipe.h"
#include "plugin_support/com/module_frame.h"
#include "support/environment.h"
#include "support/fast_clock.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace halvesta {
namespace {

using enum file_state;

// Copies the value as it lies in memory, so on a little-endian machine 2 becomes the bytes 2, 0,
// 0, 0.
std::string number(std::uint32_t value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

std::string bytes_of(std::u16string_view text) {
    return {reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)};
}

std::string path_request(const std::string& path) {
    const std::string text = bytes_of(platform::to_utf16(path));
    // The length counts bytes, not characters: the path "a" makes 1 + 4 + 2 = 7 bytes. The zero is
    // added as a char, because a literal "\0" would be taken for an empty string.
    return '\0' + number(static_cast<std::uint32_t>(text.size())) + text;
}

// Asks as the file manager's extension does.
class file_icons : public testing::Test {
protected:
    file_icons() {
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([&] {
            database_.emplace();
            icons_.emplace(database_.value(), [this](std::vector<std::u16string> paths) {
                reported_ = std::move(paths);
                // Set after the paths are stored, so that whoever wakes finds them.
                platform::set_event(has_reported_.get());
            });
        });
        // The pipe exists as soon as icons_ does. The client connects while the database is still
        // closed, which the engine has to bear.
        client_ = connect();
        EXPECT_TRUE(database_->open(file_path::from_utf8(folder_.path())));
        EXPECT_TRUE(database_->set_norvek_path(platform::to_utf16(root_)));
    }
    ~file_icons() override {
        // icons_ was given a reference to the database and has to go before it.
        frame_.run([&] {
            icons_.reset();
            database_.reset();
        });
        plugin_support::module_frame = nullptr;
    }

    platform::unique_handle connect() const {
        // Must name the pipe that FileIcon listens on. Its folder is the one that environment_
        // puts into XDG_CONFIG_HOME.
        return platform::connect_message_pipe(folder_.path(
            data_folder_ + "\\Norvek Network\\Norvek\\halvesta_pipe{F29B02D3-BF52-4627-AF4F-F059AEFA872A}"));
    }
    std::string ask(const std::string& request) const {
        EXPECT_TRUE(platform::send_message(client_.get(), request));
        // A missing reply becomes a text that equals no expected answer, so the comparison fails
        // and shows it.
        return platform::receive_message(client_.get(), 600'000).value_or("no reply");
    }
    file_state state_of(const std::string& path) const {
        const std::string reply = ask(path_request(path));
        EXPECT_EQ(reply.size(), 5);
        // Byte 0 is the kind and bytes 1 to 4 are the state as a number, low byte first. The kind
        // and the three high bytes make the four zeros; byte 1 is the state.
        EXPECT_EQ(reply.substr(0, 1) + reply.substr(2), std::string(4, '\0'));
        return file_state(reply[1]);
    }
    bool has_reported() {
        bool result = false;
        frame_.run([&] { result = !reported_.empty(); });
        return result;
    }
    // Returns the next report, sorted.
    std::vector<std::u16string> next_report() {
        // The event resets itself, so each wait uses up one signal. The callback overwrites
        // reported_, so a report that is not fetched gives way to the next one.
        platform::wait(has_reported_.get());
        std::vector<std::u16string> paths;
        frame_.run([&] { paths.swap(reported_); });
        std::ranges::sort(paths);
        return paths;
    }

    const scratch_folder folder_;
    const std::string root_ = folder_.path("Norvek");
    const std::string data_folder_ = std::string(150, 'x'); // longer than a socket's address may be
    // Stands before frame_ and icons_, so that the variable is set by the time the engine looks
    // for its folder.
    const environment environment_{{"XDG_CONFIG_HOME"},
                                   {{"XDG_CONFIG_HOME", folder_.native() / data_folder_}}};
    const fast_clock clock_{10};
    framework::loaded_frame frame_;
    std::optional<SyncDatabase> database_;
    std::optional<FileIcon> icons_;
    platform::unique_handle client_;

private:
    // Declared after icons_ and so destroyed earlier, but the destructor's body has already reset
    // icons_, so the callback no longer needs it.
    const platform::unique_handle has_reported_ = platform::create_event(platform::reset::automatic);
    std::vector<std::u16string> reported_;
};

TEST_F(file_icons, show_the_states_of_files_and_folders) {
    for (const char* name : {"docs/deep/a", "Docs 2/b", "clean/c", "failing/d", "moving/e", "unknown/f"})
        folder_.write("Norvek/" + std::string(name));
    folder_.write("Norvek/replaced");
    // Spelled in a different case from the files and the questions on purpose, since states are
    // found without regard to case.
    icons_->set_states({{u"/Docs", synced},
                        {u"/docs/deep", synced},
                        {u"/docs/deep/Z", syncing},
                        {u"/docs/deep/a.TXT", failed},
                        {u"/Docs 2", synced},
                        {u"/clean", synced},
                        {u"/clean/c", synced},
                        {u"/failing", failed},
                        {u"/failing/d", syncing},
                        {u"/moving", syncing},
                        {u"/moving/e", failed},
                        {u"/unknown/f", failed},
                        {u"/replaced", synced},
                        {u"/replaced/g", syncing},
                        {u"/Thumbs.db", synced},
                        {u"/.norvek.cache/h", synced}});
    // A synced or failed folder takes the first unfinished state below it: in "/docs/deep",
    // "a.txt" comes before "z", so failed wins over syncing. "/Docs 2" must not count as lying
    // below "/docs", although its name begins the same way. A folder without a state of its own
    // stays unknown whatever lies in it.
    const std::pair<std::string, file_state> cases[] = {
        {"\\docs\\deep\\A.txt", failed},
        {"\\docs\\deep\\z", syncing},
        {"\\docs", failed}, // the first below it decides
        {"\\docs 2", synced},
        {"\\clean", synced},
        {"\\clean\\c", synced},
        {"\\clean\\missing", unknown},
        {"\\failing", syncing},
        {"\\moving", syncing}, // whatever lies below
        {"\\unknown", unknown},
        {"\\replaced", synced}, // a file, in place of a folder that is still being removed
        {"\\thumbs.db", unknown},
        {"\\.norvek.cache\\h", unknown},
        {"2\\docs", unknown}, // beside the sync folder
        {"", unknown},
    };
    for (const auto& [path, state] : cases) EXPECT_EQ(state_of(root_ + path), state) << path;
    EXPECT_EQ(state_of(platform::to_lower(root_) + "\\DOCS"), failed);
    EXPECT_EQ(state_of("Z:\\docs"), unknown);

    // Replaces the state given as "a.TXT". Now "z" is the first below "/docs" that is not synced,
    // and once it is removed the folder's own state shows.
    icons_->set_states({{u"/docs/deep/a.txt", synced}});
    EXPECT_EQ(state_of(root_ + "\\docs"), syncing);
    icons_->remove_states({u"/docs/deep/z"});
    EXPECT_EQ(state_of(root_ + "\\docs"), synced);
    EXPECT_EQ(state_of(root_ + "\\docs\\deep\\z"), unknown);
}

TEST_F(file_icons, cover_a_sync_folder_that_is_a_whole_drive) {
    // This root ends in a backslash, so the rest of the path begins directly after it, unlike with
    // a folder such as "C:\Norvek".
    ASSERT_TRUE(database_->set_norvek_path(u"C:\\"));
    icons_->set_states({{u"/a", synced}});
    EXPECT_EQ(state_of("C:\\a"), synced);
}

TEST_F(file_icons, answer_malformed_requests) {
    const std::string error = "\x02", no_state(5, '\0');
    const std::string path = path_request(root_ + "\\a");
    icons_->set_states({{u"/a", synced}});
    // The reply for a synced path: kind 0, then the state as the number 2.
    const std::string found = '\0' + number(2);
    // path.substr(5) drops the kind and the length, leaving the text to be sent under a false
    // length. A length of 4095 is accepted and 4096 refused, and a message may have 4096 bytes but
    // not 4097. The longest path therefore has 4091 bytes, as 1 + 4 + 4091 = 4096.
    const struct {
        const char* what;
        std::string request;
        std::string reply;
    } cases[] = {
        {"nothing", "", error},
        {"an unknown kind", "\x07", error},
        {"no length", std::string(4, '\0'), error},
        {"a length of 0", '\0' + number(0) + "a", error},
        {"a length of 4096", '\0' + number(4096) + "a", error},
        {"a negative length", '\0' + number(UINT32_MAX), error},
        {"no path", '\0' + number(2), no_state},
        {"more than the message holds", '\0' + number(4095) + path.substr(5), found},
        {"half a character at the end", '\0' + number(4095) + path.substr(5) + 'x', found},
        {"zeros at the end", path + std::string(4096 - path.size(), '\0'), found},
        {"a longer message", path + std::string(4097 - path.size(), '\0'), error},
        {"the longest path", '\0' + number(4091) + std::string(4091, 'x'), no_state},
    };
    for (const auto& each : cases) EXPECT_EQ(ask(each.request), each.reply) << each.what;
}

TEST_F(file_icons, name_the_sync_folder) {
    const std::u16string root = platform::to_utf16(platform::to_lower(root_));
    // Two bytes for each character, and the folder's name in lower case however it was set.
    const std::string reply = '\1' + number(static_cast<std::uint32_t>(2 * root.size())) + bytes_of(root);
    EXPECT_EQ(ask("\1"), reply);
    EXPECT_EQ(ask("\1" + std::string(4095, '\0')), reply);
    // Without a database the question for the folder is refused, whereas the question for a state
    // still gets a regular reply.
    database_->close();
    EXPECT_EQ(ask("\1"), "\2");
    EXPECT_EQ(state_of(root_), unknown);
}

TEST_F(file_icons, report_what_has_changed) {
    // "/Docs/a" occurs twice and must be reported once.
    icons_->set_states({{u"/Docs/a", syncing}, {u"/b", synced}, {u"/Docs/a", synced}});
    EXPECT_THAT(next_report(), ElementsAre(u"/Docs/a", u"/b"));
    // "/Docs/a" is synced already and "/c" never had a state, so "/b" is all that differs.
    icons_->set_states({{u"/Docs/a", synced}, {u"/b", failed}});
    icons_->remove_states({u"/c"});
    EXPECT_THAT(next_report(), ElementsAre(u"/b"));
    icons_->remove_states({u"/b"}); // the folder above it may look different now
    EXPECT_THAT(next_report(), ElementsAre(u"/b"));

    // Up to 1000 changed paths are listed one by one; 1001 become the single entry "/". The second
    // round sets failed, because the first 1000 paths are synced by then and would not count as
    // changed.
    for (const auto& [count, reported] : {std::pair{1000, 1000}, {1001, 1}}) {
        std::vector<icon_listener::path_state> many;
        for (int i = 0; i < count; ++i)
            many.emplace_back(u'/' + platform::to_utf16(std::to_string(i)), count > 1000 ? failed : synced);
        icons_->set_states(many);
        const auto paths = next_report();
        EXPECT_EQ(paths.size(), reported);
        EXPECT_EQ(paths.front() == u"/", reported == 1);
    }
}

TEST_F(file_icons, report_everything_when_a_client_has_given_up) {
    // The connection is a temporary that closes at the end of the statement, without reading the
    // reply. The loop repeats this until a reply finds its client gone.
    while (!has_reported()) // the engine may answer before the client leaves
        platform::send_message(connect().get(), "\1");
    EXPECT_THAT(next_report(), ElementsAre(u"/"));
}

} // namespace
} // namespace halvesta

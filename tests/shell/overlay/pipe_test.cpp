// The handlers before an engine that misbehaves.
#include "shell/overlay/overlay_library.h"
#include "shell/overlay/scripted_engine.h"
#include "support/fast_clock.h"

namespace olbrisk {
namespace {

// A state reply is a zero byte and a 32-bit number, five bytes in all. An error is the single byte
// 2.
const std::string synced = '\0' + number(2), error(1, '\2');

// Builds the reply that names the root: the byte 1, the length in bytes and the UTF-16 text
// without a terminator. C:\Root has 7 characters, so the length is 14 and the whole reply has 19
// bytes.
std::string root_reply(std::u16string_view root) {
    const std::size_t size = root.size() * sizeof(char16_t);
    return '\1' + number(static_cast<std::uint32_t>(size)) +
           std::string(reinterpret_cast<const char*>(root.data()), size);
}

class overlay_pipe : public testing::Test {
protected:
    com_ptr<IShellIconOverlayIdentifier> make_handler() const {
        return library_.make_handler(synced_handler);
    }

private:
    const overlay_library library_;
    // Open during every test, so a refused claim is due to the pipe and not to a program that
    // seems not to run.
    const platform::unique_handle window_ = open_main_window();
};

TEST_F(overlay_pipe, accepts_only_whole_replies) {
    const std::string root = root_reply(u"C:\\Root");
    // The cases vary a root of 14 bytes and a state of 5 bytes. A length of 15 leaves half a
    // character over, which is ignored, while a text shorter than its length spoils the reply. The
    // state that is too long has 5 + 4092 = 4097 bytes, one more than the 4096 of a full message.
    const struct {
        const char* what;
        std::string root;
        std::string state;
        bool is_synced;
    } cases[] = {
        {"a root in any case", root, synced, true},
        {"a state of one byte", root, synced.substr(0, 2), true},
        {"a root with half a character at its end", '\1' + number(15) + root.substr(5) + 'x', synced, true},
        {"a root with a separator at its end", root_reply(u"c:\\"), synced, true},
        {"another state", root, '\0' + number(1), false},
        {"an unknown state", root, '\0' + number(255), false},
        {"a state without its number", root, std::string(1, '\0'), false},
        {"a state that is too long", root, synced + std::string(4092, '\0'), false},
        {"no state", root, error, false},
        {"no root", error, synced, false},
        {"a root in place of a state", root, root, false},
        {"a state in place of a root", synced, synced, false},
        {"a root without its length", root.substr(0, 3), synced, false},
        {"an empty root", '\1' + number(0) + root.substr(5), synced, false},
        {"a root that is cut short", root.substr(0, root.size() - 2), synced, false},
        {"a root longer than any reply", '\1' + number(UINT32_MAX) + root.substr(5), synced, false},
    };
    for (const auto& each : cases) {
        // Engine and handler are made anew for each case, because a root that was once learned may
        // be kept, as the next test shows.
        const scripted_engine engine(each.root, each.state);
        const auto handler = make_handler();
        const std::string path = "c:\\ROOT\\a";
        EXPECT_EQ(each.is_synced ? claims_at_last(handler, path) : claims(handler, path), each.is_synced)
            << each.what;
    }
}

TEST_F(overlay_pipe, carries_paths_in_their_own_case) {
    scripted_engine engine(root_reply(u"c:\\root"), synced);
    const auto handler = make_handler();
    EXPECT_TRUE(claims_at_last(handler, "C:\\Root\\Äb"));
    const std::u16string_view path = u"C:\\Root\\Äb";
    // A request for a state is a zero byte, the length of the path in bytes and the path, filled
    // up with zeros to 4096 bytes. This path has 10 characters, so 25 bytes are used.
    std::string request = '\0' + number(2 * path.size());
    request.append(reinterpret_cast<const char*>(path.data()), 2 * path.size()).resize(4096);
    const auto requests = engine.take_requests();
    // The root is asked for first. The state may be asked for several times, so the last request
    // is the one to compare.
    EXPECT_EQ(requests.front(), "\1");
    EXPECT_EQ(requests.back(), request);

    const std::string folder = "C:\\Root\\";
    // The longest path that fits: 5 bytes of header and 2045 characters of 2 bytes make 4095. One
    // character more makes 4097, so that path is refused without sending anything.
    EXPECT_TRUE(claims_at_last(handler, folder + std::string(2045 - folder.size(), 'x')));
    EXPECT_THAT(engine.take_requests(), testing::Not(testing::Contains("\1"))); // the root is still known
    EXPECT_FALSE(claims(handler, folder + std::string(2046 - folder.size(), 'x')));
    EXPECT_THAT(engine.take_requests(), testing::IsEmpty());
}

TEST_F(overlay_pipe, does_not_wait_for_an_engine_that_is_silent_busy_or_gone) {
    // The same handler goes through all the stages, so the last one also shows that it recovers
    // from the failures before.
    const auto handler = make_handler();
    const std::string path = "C:\\Root\\a";
    EXPECT_FALSE(claims(handler, path));
    {
        const fast_clock clock(50);
        // The pipe exists, but nobody answers on it.
        platform::unique_handle engine = serve_icon_pipe();
        for (int i = 0; i < 70; ++i) EXPECT_FALSE(claims(handler, path)); // more than can wait for it
    }
    {
        platform::unique_handle engine = serve_icon_pipe();
        // Declared after the pipe, so the thread is joined before the handle that it uses goes
        // away.
        const std::jthread ending([&] {
            platform::wait(engine.get());
            platform::answer_client(engine.get(), [](auto) { return error; }); // only accepts the client
            engine.reset();
        });
        EXPECT_FALSE(claims(handler, path));
    }
    const scripted_engine engine(root_reply(u"c:\\root"), synced);
    EXPECT_TRUE(claims_at_last(handler, path));
}

} // namespace
} // namespace olbrisk

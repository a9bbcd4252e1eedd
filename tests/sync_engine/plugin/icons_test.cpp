// What the engine announces to whoever shows the icons of files.
#include "interfaces/sync/icon_pipe.h"
#include "platform/files/path.h"
#include "platform/ipc/message_pipe.h"
#include "support/fast_clock.h"
#include "sync_engine/plugin/engine_test.h"

namespace {

using icon_pipe::file_state;

class icons : public engine_test {
protected:
    // A derived class's members are destroyed before the base destructor runs, so the stop_host
    // there would come after clock_ is gone.
    ~icons() override { stop_host(); } // before the clock changes

    // Asks over the pipe as an icon viewer would: one command byte, a 32-bit length in bytes, then
    // the UTF-16 text. A path of 10 code units has length 20 and makes a request of 25 bytes.
    file_state state_of(const std::string& path) const {
        const std::u16string text = platform::to_utf16(path);
        const auto size = static_cast<std::uint32_t>(text.size() * sizeof(char16_t));
        std::string request(1, icon_pipe::ask_state);
        request.append(reinterpret_cast<const char*>(&size), sizeof size);
        request.append(reinterpret_cast<const char*>(text.data()), size);
        const std::string data_folder = *platform::find_folder(platform::known_folder::user_data);
        const auto pipe = platform::connect_message_pipe(data_folder + std::string(icon_pipe::path));
        platform::send_message(pipe.get(), request);
        return file_state(platform::receive_message(pipe.get(), 600'000).value_or("??")[1]);
    }
    // Waits for an event that names the path and after which the folder has this state.
    void wait_for(const std::string& path, const std::string& folder, file_state state) {
        do log_->next("path [" + path);
        while (state_of(folder) != state);
    }

    const fast_clock clock_{20};
};

TEST_F(icons, of_the_folders_above_a_deleted_file_do_not_go_on_showing_it) {
    start_host();
    start_syncing();
    const std::string folder = data_.path("sync\\Docs"), file = folder + "\\a";
    data_.write("sync/Docs/a", "text");
    wait_for(file, folder, file_state::synced);

    // While commits are dropped the deletion cannot be completed, which holds the folder in the
    // syncing state long enough to be seen.
    set_switches("commit drop");
    std::filesystem::remove(data_.native() / "sync/Docs/a");
    wait_for(file, folder, file_state::syncing);
    set_switches("");
    wait_for(file, folder, file_state::synced);
    EXPECT_EQ(state_of(file), file_state::unknown);
}

} // namespace

// Downloads one URL through the host and its plug-ins. It continues the download if its files are there.
#include "download/client/download_client.h"
#include "download/client/own_download_manager.h"
#include "download/hub/hub_file.h"
#include "download/hub/test_hub.h"
#include "platform/files/path.h"
#include "platform/process/quit_request.h"
#include "platform/threads/wait.h"
#include "plugin_support/host_access/setting.h"

#include <filesystem>
#include <iostream>

namespace {

using namespace ferrant;

constexpr const char* usage = R"(usage: fetch_url URL FILE [OPTION=VALUE]...
  connections=N    the most that are opened to the server; 1 if not given
  ca_file=FILE     certificates to trust beside the system's
  hub_file=FILE    asks a hub that knows only this file and its mirrors; see write_hub_file
  SECTION.KEY=N    a setting, such as env.user_download_speed_limit=100000
It prints "started" or "continued", and then one of
  completed BYTES_RECEIVED CID GCID | stopped BYTES_RECEIVED | failed CODE
Ctrl-C ends the host while the task runs.
)";

struct command {
    download_order order;
    // Also what a run without this option passes to the task.
    std::int32_t connections = 1;
    std::string ca_file;
    std::string hub_file;
    std::vector<setting_value> settings;
};

// Throws a std::logic_error for an argument that is missing or not understood.
command parse(const std::vector<std::string>& arguments) {
    // The call to at throws if there are fewer than two arguments, so the uses of the first one
    // and of subspan(2) below need no check of their own.
    const std::filesystem::path file = std::filesystem::absolute(arguments.at(1));
    command parsed{
        {arguments[0], platform::from_native_path(file.parent_path().string()).value(), file.filename()}};
    // The client joins folder and name as they are, so the separator must be there.
    if (!parsed.order.folder.ends_with('\\')) parsed.order.folder += '\\';
    for (const std::string& option : std::span(arguments).subspan(2)) {
        const std::string name = option.substr(0, option.find('='));
        // Without a "=" the name is the whole option, and substr then starts beyond its end and
        // throws, which leads to the usage text. From "env.user_download_speed_limit=100000" come
        // the section "env", the key after the first dot and the number 100000.
        const std::string value = option.substr(name.size() + 1);
        if (name == "connections")
            parsed.connections = std::stoi(value);
        else if (name == "ca_file")
            parsed.ca_file = value;
        else if (name == "hub_file")
            parsed.hub_file = value;
        else if (const std::size_t dot = name.find('.'); dot != std::string::npos)
            parsed.settings.push_back({name.substr(0, dot), name.substr(dot + 1), std::stoll(value)});
        else
            throw std::invalid_argument(name);
    }
    return parsed;
}

void print(IP2spTask& task, std::int32_t end) {
    const std::uint64_t received = info_of(task).received_bytes;
    if (end == EXIT_COMPLETED)
        std::cout << "completed " << received << ' ' << cid_of(task) << ' ' << gcid_of(task);
    if (end == EXIT_STOPPED) std::cout << "stopped " << received;
    if (end == EXIT_FAILED) std::cout << "failed " << result_code_of(task);
    std::cout << std::endl;
}

} // namespace

int main(int argc, char** argv) {
    command given;
    try {
        given = parse({argv + 1, argv + argc});
    } catch (const std::exception&) {
        std::cerr << usage;
        return 2;
    }
    const platform::unique_handle quit = platform::create_quit_request();
    const bool has_hub = !given.hub_file.empty();
    // The hub is replaced inside this program, so it can only serve a download manager that runs
    // here too; without a hub file the built library is used.
    download_client client(given.settings, has_hub ? own_download_manager() : nullptr);
    std::optional<test_hub> hub;
    if (has_hub) {
        // The file is read anew for each query, so a change to it during the download takes
        // effect. The hub is declared after the client and is therefore destroyed before it.
        hub.emplace().by_url = [&](const cmd_query&) { return hub_answer{read_hub_file(given.hub_file)}; };
        // Must be set before open, which otherwise limits the task to its origin.
        given.order.searches = true;
    }
    if (!given.ca_file.empty()) plugin_support::module_setting.set_string("ssl", "ca_file", given.ca_file);
    const com_ptr<IP2spTask6> task = client.open(given.order);
    if (!task) {
        std::cerr << "This URL cannot be downloaded." << std::endl;
        return 2;
    }
    std::cout << (info_of(*task).is_file_created ? "continued" : "started") << std::endl;
    // Follows open, which has already set a value of 1, and precedes the start.
    task->SetModeValue(given.connections, 0);
    task->Start();

    std::intptr_t ended = 0;
    task->GetStopEvent(&ended);
    const platform::handle events[] = {platform::handle{ended}, quit.get()};
    // Returns when the task ends or when quitting is asked for; the steps after it are the same
    // for both.
    platform::wait_any(events);
    // The client still listens while the host ends, so a task that was cut off has its end
    // recorded too. Without this step, wait_for_end would go on waiting for the whole download
    // after Ctrl-C.
    client.end_host();
    const std::int32_t end = client.wait_for_end(task.get());
    print(*task, end);
    // A stopped task counts as success, like a completed one. The code 2 is kept for bad arguments
    // and refused URLs.
    return end == EXIT_FAILED ? 1 : 0;
}

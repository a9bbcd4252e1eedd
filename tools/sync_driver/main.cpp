// The sync engine on a console, for tests, benchmarks and demonstrations. README.md says how to use it.
#include "driver.h"
#include "platform/files/path.h"
#include "platform/process/quit_request.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/running_host.h"

#include <filesystem>
#include <iostream>
#include <unistd.h>

namespace sync_driver {
namespace {

com_ptr<IHalvesta2> find_engine() {
    const auto engine = plugin_support::query_service<IHalvesta>().as<IHalvesta2>();
    if (!engine) throw std::runtime_error("the sync engine does not load");
    return engine;
}

// Returns the folder's path in the engine's form. A missing folder is the engine's business: it waits for it.
std::string sync_folder(const std::string& native) {
    const std::filesystem::path folder = weakly_canonical(std::filesystem::absolute(native));
    if (exists(folder) && !is_directory(folder)) throw std::runtime_error(native + " is no folder");
    const auto path = platform::from_native_path(folder.native());
    if (!path) throw std::runtime_error("the path " + native + " holds a backslash or is not UTF-8");
    return *path;
}

// Returns the first line of the input. What follows is left to the driver.
std::string read_password() {
    std::string line;
    for (char character; read(STDIN_FILENO, &character, 1) == 1 && character != '\n';) line += character;
    return line;
}

void run(const options& wanted) {
    const platform::unique_handle quit_request = platform::create_quit_request();
    const std::string folder = sync_folder(wanted.folder);
    platform::set_clock_rate(wanted.clock_rate);
    plugin_support::running_host host;
    if (const auto error = host.start(); error != plugin_support::load_error::none)
        throw std::runtime_error(std::string(describe(error)));
    const com_ptr<IHalvesta2> engine = find_engine();
    driver(*engine, wanted, folder).run(quit_request.get());
}

} // namespace
} // namespace sync_driver

int main(int count, char** arguments) {
    auto wanted = sync_driver::parse_options({arguments + 1, arguments + count});
    if (!wanted) {
        std::cerr << sync_driver::usage << std::endl;
        return 2;
    }
    if (wanted->password == "-") wanted->password = sync_driver::read_password();
    try {
        sync_driver::run(*wanted);
        return 0;
    } catch (const std::exception& failure) {
        std::cerr << "sync_driver: " << failure.what() << std::endl;
        return 1;
    }
}

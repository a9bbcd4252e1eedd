// Plays one download to its end. It continues the download if its files are there.
#include "download/player/download_player.h"
#include "download/tasks/progress/left_files.h"
#include "platform/files/path.h"
#include "plugin_support/text/hex.h"

#include <filesystem>
#include <iostream>
#include <map>

namespace {

using namespace ferrant;

constexpr const char* usage = R"(usage: play_download FILE SIZE [OPTION=NUMBER]...
  content=1        the seed of the file's bytes
  seed=1           the seed of the order and lengths of the pieces
  sources=3        max_stretch=3000000  min_piece=1  max_piece=100000  in_order=0
  size_known=1     hub_bcids=0          wrong_byte=POSITION            stop_after=BYTES
  SECTION.KEY=N    a setting, such as CFileIoSystemImp.flush_threshold=1
It prints "started" or "continued", and then one of
  completed BYTES_WRITTEN CID GCID | stopped BYTES_WRITTEN | failed OPERATION ERROR
)";

struct command {
    download_plan plan;
    std::uint64_t content_seed = 1;
    std::vector<setting_value> settings;
};

// Throws a std::logic_error for an option that is not understood.
void apply_option(const std::string& option, command& to) {
    const std::string name = option.substr(0, option.find('='));
    const std::uint64_t value = std::stoull(option.substr(name.size() + 1));
    if (const std::size_t dot = name.find('.'); dot != std::string::npos)
        return to.settings.push_back({name.substr(0, dot), name.substr(dot + 1), std::int64_t(value)});
    download_plan& plan = to.plan;
    const std::map<std::string, std::function<void()>> setters{
        {"content", [&] { to.content_seed = value; }},
        {"seed", [&] { plan.seed = value; }},
        {"sources", [&] { plan.sources = static_cast<std::uint32_t>(value); }},
        {"max_stretch", [&] { plan.max_stretch = value; }},
        {"min_piece", [&] { plan.min_piece = value; }},
        {"max_piece", [&] { plan.max_piece = std::min(value, played_content::max_piece); }},
        {"in_order", [&] { plan.in_order = value; }},
        {"size_known", [&] { plan.size_known = value; }},
        {"hub_bcids", [&] { plan.hub_bcids = value; }},
        {"wrong_byte", [&] { plan.wrong_byte = value; }},
        {"stop_after", [&] { plan.stop_after = value; }},
    };
    setters.at(name)();
}

bool can_continue(const std::string& path) {
    try {
        return has_task_data(path);
    } catch (const std::runtime_error&) {
        return false;
    }
}

command parse(const std::vector<std::string>& arguments) {
    command parsed;
    const std::filesystem::path file = std::filesystem::absolute(arguments.at(0));
    parsed.plan.folder = platform::from_native_path(file.parent_path().string()).value();
    if (!parsed.plan.folder.ends_with('\\')) parsed.plan.folder += '\\';
    parsed.plan.name = file.filename();
    parsed.plan.size = std::stoull(arguments.at(1));
    parsed.plan.continued = can_continue(parsed.plan.folder + parsed.plan.name);
    for (const std::string& option : std::span(arguments).subspan(2)) apply_option(option, parsed);
    parsed.plan.content = std::make_shared<played_content>(parsed.content_seed);
    return parsed;
}

std::string hex(const content_id& id) {
    return plugin_support::bytes20_to_hex_lower(id.data());
}

void print(const download_result& result) {
    using enum download_result::ending;
    if (result.end == completed)
        std::cout << "completed " << result.bytes_written << ' ' << hex(result.cid) << ' '
                  << hex(result.gcid);
    if (result.end == stopped) std::cout << "stopped " << result.bytes_written;
    if (result.end == failed) std::cout << "failed " << int(result.failed_operation) << ' ' << result.error;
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
    const running_host host(given.settings);
    std::cout << (given.plan.continued ? "continued" : "started") << std::endl;
    const download_result result = play(host, given.plan);
    print(result);
    return result.end == download_result::ending::failed ? 1 : 0;
}

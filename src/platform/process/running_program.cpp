#include "platform/process/running_program.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <string>
#include <sys/stat.h>

namespace platform {
namespace {

// Returns true if a file in the folder was deleted or replaced while the process has it loaded.
bool has_lost_file(const std::string& process, const std::string& folder) {
    std::ifstream maps(process + "/maps");
    for (std::string line; std::getline(maps, line);)
        if (line.ends_with(" (deleted)") && line.find(' ' + folder + '/') != line.npos) return true;
    return false;
}

} // namespace

bool runs_other_files(std::int32_t process) {
    const std::string other = "/proc/" + std::to_string(process);
    const char* const own_program = "/proc/self/exe";
    struct stat program, own;
    // This fails if the process has ended, or is not ours to look at.
    if (stat((other + "/exe").c_str(), &program) != 0 || stat(own_program, &own) != 0) return false;
    const bool is_same = program.st_dev == own.st_dev && program.st_ino == own.st_ino;
    return !is_same || has_lost_file(other, std::filesystem::read_symlink(own_program).parent_path());
}

void request_quit(std::int32_t process) {
    kill(process, SIGTERM);
}

} // namespace platform

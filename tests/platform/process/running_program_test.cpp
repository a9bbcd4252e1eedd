#include "platform/process/running_program.h"

#include "support/running_program.h"

#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

namespace {

TEST(running_program_files, differ_in_another_program_and_after_an_update) {
    running_program other("sh -c 'echo $$; exec sleep 1000'");
    const int other_process = std::stoi(other.find_line(""));
    EXPECT_TRUE(platform::runs_other_files(other_process));
    EXPECT_FALSE(platform::runs_other_files(getpid()));

    const auto program = std::filesystem::read_symlink("/proc/self/exe");
    const std::string library = program.parent_path() / ("library " + std::to_string(getpid()));
    const int file = open(library.c_str(), O_RDWR | O_CREAT, 0600);
    void* const loaded = mmap(nullptr, 1, PROT_READ, MAP_PRIVATE, file, 0);
    close(file);
    EXPECT_FALSE(platform::runs_other_files(getpid()));
    std::filesystem::remove(library);
    EXPECT_TRUE(platform::runs_other_files(getpid()));
    munmap(loaded, 1);
    EXPECT_FALSE(platform::runs_other_files(getpid()));
}

} // namespace

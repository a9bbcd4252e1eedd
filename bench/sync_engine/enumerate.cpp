// Walks a folder with the sync engine's enumerator and adds up sizes and times:
//
//     bench_enumerate 'Z:\dev\shm\tree'        beside        find /dev/shm/tree -printf '%s %T@\n'
#include "sync_engine/base/files/file_enumerator.h"

#include <cstdio>

int main(int argc, char** argv) {
    if (argc != 2) return 2;
    using namespace halvesta;
    file_util::FileEnumerator walk(file_path::from_utf8(argv[1]), true,
                                   file_util::enum_files | file_util::enum_directories);
    std::uint64_t entries = 0, size = 0, newest = 0;
    while (!walk.Next().empty()) {
        const platform::file_info& info = walk.find_info()->info;
        ++entries;
        size += info.size;
        newest = std::max(newest, info.written);
    }
    std::printf("%lu entries, %lu bytes, newest %lu, %s\n", entries, size, newest,
                walk.complete() ? "complete" : "incomplete");
}

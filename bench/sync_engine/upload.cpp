// Uploads one large file to the storage service, from its first chunk to the last, beside curl posting the
// same chunks to a service of its own over one connection, and beside md5sum, since our chunks are verified.
// Every byte comes from the system's cache and is flushed to the disk by the service. Needs four times the
// file's size of room in the current folder.
//
//     build/release/bin/bench_upload [MEBIBYTES]
#include "spent_time.h"
#include "sync_engine/transfer/upload_rig.h"
#include "work_folder.h"

#include <iostream>
#include <random>

namespace {

using namespace halvesta;

void run_command(const std::string& command) {
    if (std::system(command.c_str()) != 0) throw std::runtime_error(command + " failed");
}

void write_random_file(const std::filesystem::path& path, std::uint64_t size) {
    std::mt19937_64 random;
    std::vector<std::uint64_t> block(file_chunk_size / sizeof(std::uint64_t));
    std::ofstream file(path, std::ios::binary);
    for (std::uint64_t at = 0; at < size; at += file_chunk_size) {
        std::ranges::generate(block, std::ref(random));
        file.write(reinterpret_cast<const char*>(block.data()), file_chunk_size);
    }
}

// Tells the service of the file, and stops before the first chunk.
void announce(upload_rig& rig) {
    rig.record("file");
    rig.run([&] { rig.uploads().set_free_space(0); });
    rig.submit({"file"});
    rig.next("short");
}

double time_engine(upload_rig& rig) {
    announce(rig);
    run_command("sync -f " + rig.root().native().string());
    return seconds_of([&] {
        rig.run([&] { rig.uploads().set_free_space(1ull << 40); });
        rig.next("uploaded");
    });
}

// Writes each chunk to a file of its own, and returns a configuration that makes curl post them all.
std::string make_curl_config(upload_rig& rig, const scratch_folder& chunks) {
    const std::string file = rig.root().native() / "file";
    run_command("split -b 4M -a 5 -d " + file + " " + (chunks.native() / "chunk-").string());
    const local_record& local = rig.node("file").local;
    std::ostringstream config;
    for (const block_base& block : local.block_list) {
        char name[16];
        std::snprintf(name, sizeof name, "chunk-%05d", block.index);
        if (block.index > 0) config << "next\n";
        config << "url = \"" << rig.server_url()
               << "\"\nfail\nsilent\noutput = /dev/null\nheader = \"Expect:\"\n"
               << "data-binary = \"@" << (chunks.native() / name).string()
               << "\"\ncookie = \"userid=" << rig.user_id() << ";sessionid=" << rig.session_id()
               << ";filesize=" << local.size << ";gcid=" << hex_encode(local.gcid)
               << ";chunkCount=" << local.block_list.size() << ";chunkIndex=" << block.index
               << ";chunkCid=" << hex_encode(block.hash) << ";pos=" << block.index * file_chunk_size
               << ";chunkLength=" << file_chunk_size << ";type=1\"\n";
    }
    chunks.write("config", config.str());
    return chunks.native() / "config";
}

double time_curl(upload_rig& rig) {
    const scratch_folder chunks;
    const std::string config = make_curl_config(rig, chunks);
    run_command("sync -f " + config);
    const double seconds = seconds_of([&] { run_command("curl -q --noproxy '*' -K " + config); });
    if (!rig.service().protocol_errors().empty()) throw std::runtime_error(rig.service().protocol_errors());
    return seconds;
}

} // namespace

int main(int count, char** arguments) {
    const work_folder work;
    const std::uint64_t size = (count > 1 ? std::stoull(arguments[1]) : 2048) << 20;
    const scratch_folder source;
    const std::string file = source.native() / "file";
    write_random_file(file, size);
    const auto measure = [&](const char* name, double (*time)(upload_rig&)) {
        upload_rig rig;
        std::filesystem::create_hard_link(file, rig.root().native() / "file");
        std::cout << name << ": " << time(rig) << " s" << std::endl;
    };
    measure("curl", [](upload_rig& rig) {
        announce(rig);
        return time_curl(rig);
    });
    std::cout << "md5sum: " << seconds_of([&] { run_command("md5sum " + file + " >/dev/null"); }) << " s\n";
    measure("engine", time_engine);
}

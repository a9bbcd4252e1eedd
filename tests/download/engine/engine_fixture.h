#pragma once

#include "download/service/download_fixture.h"
#include "download/service/task_sink.h"
#include "download/tasks/content_ids/content_id.h"
#include "peers/scripted_http_server.h"
#include "plugin_support/text/hex.h"

namespace ferrant {

// Returns the CID and the GCID of a file, in hexadecimal.
inline std::pair<std::string, std::string> right_ids(std::string_view file) {
    const content_id cid = *calc_cid(file.size(), [&](range sample, void* buffer) {
        file.copy(static_cast<char*>(buffer), sample.length(), sample.pos());
        return true;
    });
    std::vector<content_id> bcids;
    const std::size_t block = calc_block_size(file.size());
    for (std::size_t start = 0; start < file.size(); start += block)
        bcids.push_back(sha1_buffer(file.data() + start, std::min(block, file.size() - start)));
    const content_id gcid = sha1_buffer(bcids.data(), bcids.size() * sizeof(content_id));
    return {plugin_support::bytes20_to_hex_lower(&cid), plugin_support::bytes20_to_hex_lower(&gcid)};
}

// Expects that the task has left the file and nothing else in the folder, and knows its ids.
inline void expect_whole_file(IP2spTask& task, const scratch_folder& folder, std::string_view file) {
    EXPECT_THAT(names_on_disk(folder.native()), testing::ElementsAre("file"));
    EXPECT_TRUE(content_on_disk(folder.native() / "file") == file);
    EXPECT_EQ(std::pair(cid_of(task), gcid_of(task)), right_ids(file));
}

// Has the action called, on the frame thread, at each of the task's events with this name.
inline void on_event(IP2spTask& task, std::string name, std::function<void()> action) {
    task.Advise(platform::make_object<task_sink>([=](const std::string& event) {
                    if (event == name) action();
                }).get());
}

} // namespace ferrant

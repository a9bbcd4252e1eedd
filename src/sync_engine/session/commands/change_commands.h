// The commands that carry changes: from the service (update) and to it (commit).
#pragma once

#include "sync_engine/session/commands/session_commands.h"

namespace halvesta {

enum entry_change : std::uint8_t { entry_changed = 1, entry_removed = 2 }; // changed or new

// The latest state of a path on the service.
struct server_change {
    std::uint8_t kind = 0; // an entry_change
    bool is_folder = false;
    std::u16string path;      // from the root, "/"
    std::string content_hash; // the raw content id
    std::uint64_t size = 0;
    std::uint8_t url_position = 0; // an index into the URLs of the same answer

    auto fields() { return std::tie(kind, is_folder, path, content_hash, size, url_position); }
};
struct update_answer {
    std::uint16_t result = no_result;
    std::uint64_t total_space = 0;
    std::uint64_t used_space = 0;
    std::int32_t root_version = 0; // once the changes are applied
    std::vector<server_change> changes;
    std::vector<std::string> urls;

    void read(byte_stream& in);
};
using cmd_halvesta_update_resp = ssr_response<106, update_answer>;

struct update_request {
    std::string session_id;
    std::int32_t root_version = 0; // of the last list of changes applied
    std::string folder = "/";
    std::uint8_t flag = 1;

    auto fields() const { return std::tie(session_id, root_version, folder, flag); }
};
using cmd_halvesta_update = ssr_request<6, update_request, cmd_halvesta_update_resp>;

// The result for one record of a commit.
struct commit_result {
    std::string action_id;
    std::uint16_t result = 0;

    auto fields() { return std::tie(action_id, result); }
};
struct commit_answer {
    // The commit was based on an old root version. With this result the following fields are present too.
    static constexpr std::uint16_t outdated = 10501;

    std::uint16_t result = no_result;
    std::vector<commit_result> files;
    std::uint64_t used_space = 0;
    std::uint64_t total_space = 0;
    std::int32_t root_version = 0;

    void read(byte_stream& in);
};
using cmd_halvesta_commit_resp = ssr_response<107, commit_answer>;

struct commit_record {
    std::string action_id;
    std::uint8_t action = 0; // an entry_change
    bool is_folder = false;
    std::u16string path;
    std::string old_content_id;
    std::string extension;
    std::string content_hash; // empty for a removal
    std::uint64_t size = 0;

    auto fields() const {
        return std::tie(action_id, action, is_folder, path, old_content_id, extension, content_hash, size);
    }
};
struct commit_request {
    std::string session_id;
    std::string computer_name;
    std::int32_t root_version = 0;
    std::vector<commit_record> records;

    auto fields() const { return std::tie(session_id, computer_name, root_version, records); }
};
using cmd_halvesta_commit = ssr_request<7, commit_request, cmd_halvesta_commit_resp,
                                        ssr_command::compressed | ssr_command::encrypted>;

} // namespace halvesta

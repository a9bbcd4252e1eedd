// What the files of a download report to the task engine. They never call it: they post these messages.
#pragma once

#include "download/tasks/records/error_info.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <memory>
#include <string>
#include <vector>

namespace ferrant {

enum file_message : std::uint32_t {
    message_first_write = 10,     // sent, not posted
    message_file_result = 103,    // object: a file_operation; argument: a task_error, or 0 for "created"
    message_blocks_checked = 104, // object: a block_check_record, which the engine deletes
    message_writes_done = 105,    // answers request_completion
    message_complete = 106,       // every byte is verified and on the disk
    message_origin_status = 112, // object: an origin_status, or the number that the settings put in its place
};

enum class file_operation : std::intptr_t {
    read_file = 0,
    create_file = 1, // also finishing it
    write_file = 2,
};

// Whether two copies of a block from the origin were equal.
enum origin_status : std::int32_t { origin_unstable = -1, origin_stable = 2 };

// The result of comparing one block with the hub's BCID.
struct block_check {
    std::uint32_t block = 0;
    bool verified = false;
    std::vector<std::string> urls; // the sources of a block that failed

    bool operator==(const block_check&) const = default;
};
using block_check_record = std::vector<block_check>;

// Posts the messages above. Those for an engine that has closed are dropped.
class engine_messenger {
public:
    explicit engine_messenger(plugin_support::asyn_message_handler& engine) : engine_(engine) {}

    void send_first_write() const { engine_.send_message(message_first_write, 0, 0); }
    void post_file_result(file_operation operation, task_error error) const {
        engine_.post_message(message_file_result, static_cast<std::intptr_t>(operation), error);
    }
    void post_blocks_checked(block_check_record checks) const {
        auto record = std::make_unique<block_check_record>(std::move(checks));
        if (succeeded(engine_.post_message(message_blocks_checked, std::intptr_t(record.get()), 0)))
            record.release();
    }
    void post_writes_done() const { engine_.post_message(message_writes_done, 0, 0); }
    void post_complete() const { engine_.post_message(message_complete, 0, 0); }
    void post_origin_status(std::int32_t status) const {
        engine_.post_message(message_origin_status, status, 0);
    }

private:
    plugin_support::asyn_message_handler& engine_;
};

} // namespace ferrant

// The numbered messages that the program's windows receive from the engine's events, from each other and from
// other processes.
#pragma once

#include "platform/ipc/window.h"

namespace client {

enum window_message_number : std::uint32_t {
    login_page_result = 1124,       // second: a sync_result; for the open log-in page or failure dialog
    sync_result_message = 1125,     // second: a sync_result
    status_message = 1126,          // record: StatusRecord
    file_notice_message = 1128,     // record: notice_record
    sync_folder_missing = 1129,     // the stored folder does not exist
    path_changed_message = 1131,    // record: the path, a std::string
    notice_clicked = 1132,          // first: 1 for the notice that stays until it is closed, else 0
    register_result_message = 1133, // second: a register_result; for the open registration page
    started_again = platform::program_started_again, // record: an activation token, a std::string
    database_error_message = 1135,
    notify_text_message = 1136,
    space_info_message = 1137,
    guide_is_due = 1138, // a folder was set up: the guide opens 5 s later

    end_program = 0x12, // ends the program with exit code 1, without a question
};

// Results of a log-in that the program finds itself, beside the engine's sync_result.
enum login_result : std::int32_t {
    other_failure = 8, // the engine has no such result yet
    no_stored_account = 100,
};

} // namespace client

// The texts that users see. The program shares them with its page in the file manager.
#pragma once

#include "shell/common/locale.h"

namespace client {

using shell::CLocaleModule;
using shell::FormatLocaleString;
using shell::LoadLocaleString;

// The ids of texts that are shown in several places. Every other text is named where it is used.
namespace shared_text {
enum : std::uint32_t {
    product_name = 213,
    service_failed = 219,
    logging_in = 223,
    password_missing = 224,
    next = 244,
    cancel = 245,
    folder_name = 278, // of the sync folder, in the file manager and as a new folder's proposed name
    notice_title = 280,
    back = 420,
    finish = 421,
    account = 440,
    password = 441,
    failed = 468,
    sync_folder = 472,
    side_bar = 475,
    quit = 552,
};
} // namespace shared_text

} // namespace client

// The engine's texts in the user's language. resources/texts/en-US.txt shows how they are joined.
#pragma once

#include "platform/handle.h"

#include <cstdint>
#include <string>

namespace halvesta {

enum class text_id : std::uint32_t {
    product_name = 213,

    // The headline of the status.
    connecting = 273,
    logged_in = 282,
    up_to_date = 296,
    paused = 309,
    blocked = 310,
    logged_out = 311,
    scanning = 334,
    starting = 339,

    // The lines of a busy status, and of the transfer text.
    downloading = 297,
    uploading = 298,
    preparing = 299,
    hashing = 312,
    transferred_files = 313,
    at_speed = 314,
    updating = 315,
    queued_files = 316,
    transfer_details = 325,
    transferring = 335,
    waiting_files = 336,
    status_line_end = 337,
    transfer_line_end = 338,

    // Notices.
    disk_full = 283,
    space_title = 284,
    download_title = 285,
    before_file_name = 286,
    file_downloaded = 287,
    click_to_show = 288,
    files_downloaded = 289,
    removal_title = 290,
    file_removed = 291,
    before_quota = 292,
    before_file_count = 293,
    before_queued_size = 294,
    cannot_upload = 295,
    files_removed = 300,

    // What is not synced. A path follows.
    not_synced = 371,
    names_not_synced = 372,
    unreadable = 373,
    folder_unwatched = 374,
    root_missing = 375,
    removal_refused = 376,
    not_installed = 377,
    not_removed = 378,
    before_other_count = 379,
    after_other_count = 380,
    cache_name_taken = 381,

    conflict_mark = 301,
};

// Holds the library of texts.
class locale_module {
public:
    // Loads it from the folder "Locales" beside the engine's library. Returns false if that fails.
    bool load();

    // Returns the text, or an empty string if it or the library is missing.
    std::u16string load_string(text_id id) const;

private:
    platform::unique_handle library_;
};

} // namespace halvesta

// How the file manager's extension asks the sync engine which icon a file gets: over a message pipe, whose
// server answers each request with one reply.
//
// A request begins with its kind, and so does its reply, unless it is error_reply. Numbers have 32 bits,
// texts are UTF-16, and both are little-endian:
//
//     ask_state, size of the path in bytes, path  ->  ask_state, file_state
//     ask_root                                    ->  ask_root, size of the root in bytes, root in lower case
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace icon_pipe {

// Below the folder of the user's application data.
inline constexpr std::string_view path =
    "\\Norvek Network\\Norvek\\halvesta_pipe{F29B02D3-BF52-4627-AF4F-F059AEFA872A}";

enum request_kind : std::uint8_t { ask_state = 0, ask_root = 1 };
inline constexpr std::string_view error_reply = "\x02";

inline constexpr std::size_t max_message = 4096; // clients may pad a request up to this size

// What is shown on a path's icon.
enum class file_state : std::int32_t { unknown = 0, syncing = 1, synced = 2, failed = 3 };

} // namespace icon_pipe

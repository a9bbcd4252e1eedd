#pragma once

#include "interfaces/com/guid.h"
#include "interfaces/sync/icon_pipe.h"

namespace olbrisk {

// What distinguishes the handlers, each of which draws one icon on the files of one state.
struct handler_kind {
    std::int32_t number; // the file manager asks the handlers in this order
    std::string_view class_id;
    std::string_view icon_file; // below the library's folder
    icon_pipe::file_state state;

    guid id() const {
        guid parsed;
        parse_guid(class_id, parsed);
        return parsed;
    }
};

inline constexpr handler_kind handler_kinds[] = {
    {1, "{99588D16-5EF4-4919-ABC7-E068A0E1B13E}", "OlbriskOverlays\\icons\\synced.ico",
     icon_pipe::file_state::synced},
    {2, "{38D93EC7-CD91-4361-A526-7DC1991AED70}", "OlbriskOverlays\\icons\\syncing.ico",
     icon_pipe::file_state::syncing},
    {3, "{51736E0D-5C5B-4d93-AD65-1D3C766176BB}", "OlbriskOverlays\\icons\\errors.ico",
     icon_pipe::file_state::failed},
};

} // namespace olbrisk

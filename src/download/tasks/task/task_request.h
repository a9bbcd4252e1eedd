#pragma once

#include "interfaces/com/tag_string.h"

#include <string>

namespace ferrant {

enum class task_kind {
    pre_download, // has no folder yet
    fresh,
    continued, // from the files of an earlier task
};

// What a client has asked for. A pre-download has only the URL and the referrer.
struct task_request {
    task_kind kind = task_kind::fresh;
    std::string url;
    std::string referrer; // ignored if it is no URL
    std::string task_text;
    std::string folder;
    std::string name;
};

inline task_request make_request(task_kind kind, tagSTRING url, tagSTRING referrer, tagSTRING task_text = {},
                                 tagSTRING folder = {}, tagSTRING name = {}) {
    using text = std::string;
    return {kind,
            text(url.view()),
            text(referrer.view()),
            text(task_text.view()),
            text(folder.view()),
            text(name.view())};
}

} // namespace ferrant

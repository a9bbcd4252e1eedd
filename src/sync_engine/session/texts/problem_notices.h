#pragma once

#include "platform/files/path.h"
#include "sync_engine/base/text.h"
#include "sync_engine/session/texts/locale_module.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <set>

namespace halvesta {

// Words what the user should know about the sync folder, each text only once for a path.
class problem_notices {
public:
    using text_callback = std::function<void(text_id what, std::u16string_view text)>;

    problem_notices(const sync_folder& folder, const locale_module& locale, text_callback show,
                    text_callback take_back)
        : folder_(folder), locale_(locale), show_(std::move(show)), take_back_(std::move(take_back)) {}

    // The path is as the service names it.
    void notify(text_id what, const std::u16string& path) {
        if (shown_.emplace(what, path).second) pass_on(show_, what, path);
    }

    // Takes the text back, and has a later call tell it again: the problem was solved.
    void forget(text_id what, const std::u16string& path) {
        if (shown_.erase({what, path}) > 0) pass_on(take_back_, what, path);
    }

private:
    void pass_on(const text_callback& receiver, text_id what, const std::u16string& path) const {
        const auto native = platform::to_native_text(folder_.make_local_path(path).utf8());
        if (native) receiver(what, locale_.load_string(what) + utf8_to_wide(*native));
    }

    const sync_folder& folder_;
    const locale_module& locale_;
    const text_callback show_;
    const text_callback take_back_;
    std::set<std::pair<text_id, std::u16string>> shown_;
};

} // namespace halvesta

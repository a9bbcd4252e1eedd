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

    problem_notices(const sync_folder& folder, const locale_module& locale, text_callback show)
        : folder_(folder), locale_(locale), show_(std::move(show)) {}

    // The path is as the service names it.
    void notify(text_id what, const std::u16string& path) {
        if (!shown_.emplace(what, path).second) return;
        const auto native = platform::to_native_text(folder_.make_local_path(path).utf8());
        if (native) show_(what, locale_.load_string(what) + utf8_to_wide(*native));
    }

    // Has a later call tell it again: the problem was solved.
    void forget(text_id what, const std::u16string& path) { shown_.erase({what, path}); }

private:
    const sync_folder& folder_;
    const locale_module& locale_;
    const text_callback show_;
    std::set<std::pair<text_id, std::u16string>> shown_;
};

} // namespace halvesta

/*
 * Follows links in drive paths by way of their Linux form, and compares places by what is on the
 * disk. is_within resolves both paths first, then climbs from the inner one towards the root.
 */
#include "platform/files/real_path.h"

#include "platform/files/path.h"
#include "platform/text/text.h"

#include <algorithm>
#include <filesystem>

namespace platform {

std::optional<std::string> resolve_links(std::string_view path) {
    auto existing = full_path(path);
    std::string missing;
    while (existing) {
        std::error_code fault;
        const auto native = native_path(*existing);
        const auto real = native ? std::filesystem::canonical(*native, fault) : std::filesystem::path();
        if (native && !fault) {
            // The doubled or trailing separator that this can make is removed by full_path.
            const auto found = from_native_path(real.native());
            return found ? full_path(*found + '\\' + missing) : std::nullopt;
        }
        constexpr std::size_t root_length = 3;
        if (existing->size() == root_length) break;
        const std::size_t last = existing->rfind('\\');
        missing.insert(0, existing->substr(last));
        // If just C:\a exists, C:\a\x\y is cut to C:\a\x, then C:\a, while missing grows to
        // "\x\y". The minimum keeps the separator of "C:\".
        existing->resize(std::max(last, root_length));
    }
    return std::nullopt;
}

bool is_within(std::string_view path, std::string_view folder) {
    const auto native = [](std::string_view each) {
        const auto real = resolve_links(each);
        return std::filesystem::path(real ? to_native_text(*real).value_or("") : "");
    };
    const std::filesystem::path outer = native(folder);
    // The same folder can have several paths, since it can be mounted in several places.
    for (std::filesystem::path inner = native(path); !inner.empty(); inner = inner.parent_path()) {
        std::error_code missing;
        // equivalent fails for a folder that does not exist; then the spelling decides.
        if (equivalent(inner, outer, missing) ||
            (missing && equal_ignoring_case(inner.native(), outer.native())))
            return true;
        // The parent of "/" is "/" again, so the loop would not end by itself.
        if (!inner.has_relative_path()) break;
    }
    return false;
}

} // namespace platform

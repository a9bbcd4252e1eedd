#include "plugin_support/com/string_ex.h"

namespace plugin_support {

STRING_EX::STRING_EX(std::string_view text)
    : tagSTRING{static_cast<std::uint32_t>(text.size()), text.empty() ? "" : text.data()} {}

STRING_ARRAY_EX::STRING_ARRAY_EX(const std::vector<std::string>& texts, bool own_copies) {
    if (own_copies) copies_ = texts;
    for (const std::string& text : own_copies ? copies_ : texts)
        list_.push_back(own_copies && text.empty() ? tagSTRING{0, nullptr} : STRING_EX(text));
    count = static_cast<std::uint32_t>(list_.size());
    items = list_.empty() ? nullptr : list_.data();
}

void string_array_to_vector(tagSTRING_ARRAY texts, std::vector<std::string>& out) {
    out.clear();
    out.reserve(texts.count);
    for (std::uint32_t i = 0; i < texts.count; ++i) out.emplace_back(texts.items[i].view());
}

} // namespace plugin_support

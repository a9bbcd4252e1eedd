#include "plugin_support/com/string_setter.h"

#include "plugin_support/com/string_ex.h"

namespace plugin_support {

HRESULT CStringSetter::Set(std::uint32_t length, const char* data) {
    return platform::unless_memory_is_short([&] { target_->assign(length ? data : "", length); });
}

HRESULT CStringArraySetter::Set(tagSTRING_ARRAY texts) {
    return platform::unless_memory_is_short([&] { string_array_to_vector(texts, *target_); });
}

} // namespace plugin_support

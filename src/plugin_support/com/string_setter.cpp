#include "plugin_support/com/string_setter.h"

#include "plugin_support/com/string_ex.h"

namespace plugin_support {

HRESULT CStringSetter::Set(std::uint32_t length, const char* data) {
    return platform::catch_bad_alloc([&] { target_->assign(length ? data : "", length); });
}

HRESULT CStringArraySetter::Set(tagSTRING_ARRAY texts) {
    return platform::catch_bad_alloc([&] { string_array_to_vector(texts, *target_); });
}

} // namespace plugin_support

// Setters, through which interface methods return strings. The caller creates one on its stack around its own
// string, and the callee uses it only during the call.
#pragma once

#include "interfaces/com/string_array_setter.h"
#include "interfaces/com/string_setter.h"
#include "plugin_support/com/unknown_base.h"

#include <string>
#include <vector>

namespace plugin_support {

// Returns a string to the caller through its setter.
inline HRESULT return_string(std::string_view text, IStringSetter* setter) {
    return setter->Set(static_cast<std::uint32_t>(text.size()), text.data());
}

class CStringSetter : public counted<CUnknownSingleThread, IStringSetter> {
public:
    explicit CStringSetter(std::string* target) : counted("CStringSetter"), target_(target) {}

    HRESULT Set(std::uint32_t length, const char* data) override;

private:
    std::string* target_;
};

class CStringArraySetter : public counted<CUnknownSingleThread, IStringArraySetter> {
public:
    explicit CStringArraySetter(std::vector<std::string>* target)
        : counted("CStringArraySetter"), target_(target) {}

    HRESULT Set(tagSTRING_ARRAY texts) override;

private:
    std::vector<std::string>* target_;
};

} // namespace plugin_support

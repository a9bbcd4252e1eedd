#pragma once

#include <cstdint>
#include <functional>
#include <string>

// Decides whether a handler claims a path. Handlers have the numbers 1 and 2.
using handler_script = std::function<bool(std::int32_t handler, const std::u16string& path)>;

inline constexpr const char* scripted_classes[] = {"{00000000-0000-0000-0000-000000000001}",
                                                   "{00000000-0000-0000-0000-000000000002}"};

// Waits for the end of calls that are under way.
extern "C" [[gnu::visibility("default")]] void set_script(const handler_script& script);

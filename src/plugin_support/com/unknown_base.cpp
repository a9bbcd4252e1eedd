#include "plugin_support/com/unknown_base.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/com/module.h"

#include <string>

namespace plugin_support {

void fail_still_referenced(const char* class_name, bool shared_by_threads) {
    // In GBK: "the reference count of a class derived from this one is wrong at its destruction".
    constexpr std::string_view wrong = " \xC5\xC9\xC9\xFA\xC0\xE0\xCE\xF6\xB9\xB9\xCA\xB1\xD2\xFD\xD3\xC3\xBC"
                                       "\xC6\xCA\xFD\xB2\xBB\xD5\xFD\xC8\xB7\",m_dwRef == 1)";
    std::string expression = "(\"\xC4\xB3 ";
    expression.append(shared_by_threads ? "CUnknownMultiThread" : "CUnknownSingleThread").append(wrong);
    const void* const this_library = reinterpret_cast<const void*>(&fail_still_referenced);
    assert_failed(expression, class_name + ("@" + module_file_name(this_library)), "UnknownBase",
                  shared_by_threads ? 49 : 28);
}

} // namespace plugin_support

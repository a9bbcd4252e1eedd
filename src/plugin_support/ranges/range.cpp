#include "plugin_support/ranges/range.h"

namespace plugin_support {
namespace {

void append_difference(range a, range b, range_list& out) {
    if (b.is_contain(a)) return;
    if (b.end() <= a.pos() || a.end() <= b.pos()) {
        out.push_back(a);
        return;
    }
    if (a.pos() < b.pos()) out.push_back(range::between(a.pos(), b.pos()));
    if (b.end() < a.end()) out.push_back(range::between(b.end(), a.end()));
}

} // namespace

void range::subtract(range a, range b, range_list& out) {
    out.clear();
    append_difference(a, b, out);
}

void range_list_subtract(const range_list& in, range r, range_list& out) {
    out.clear();
    for (const range& a : in) append_difference(a, r, out);
}

} // namespace plugin_support

#include "host/objects/connect_info.h"

#include "host/objects/msg_pool.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/text/text_tools.h"

#include <cstring>
#include <initializer_list>

namespace pindrel {
namespace {

using plugin_support::scoped_lock;

constexpr std::int32_t template_lacks_value = 3; // the level of such lines
constexpr std::int32_t buffer_too_small = -4;

std::string to_text(std::int32_t value) {
    return plugin_support::int32_to_string(value);
}
std::string to_text(std::int64_t value) {
    return plugin_support::uint64_to_string(static_cast<std::uint64_t>(value));
}
std::string to_text(tagSTRING value) {
    return value.data;
}

// Replaces the first "$1" and "$2" with the values. Returns false if the last value has no placeholder.
bool fill_in(std::string& text, std::initializer_list<std::string> values) {
    bool found = true;
    std::string place = "$1";
    for (const std::string& value : values) {
        const std::size_t at = text.find(place);
        found = at != text.npos;
        if (found) text.replace(at, place.size(), value);
        ++place.back();
    }
    return found;
}

} // namespace

HRESULT CConnectInfo::add(std::int32_t level, std::string_view text, std::int32_t tag1, std::int32_t tag2) {
    return platform::catch_bad_alloc([&] {
        std::vector<std::string> pieces;
        plugin_support::split_string(text, '\n', pieces);
        const scoped_lock guard(lock_);
        for (std::string& piece : pieces) {
            if (piece.ends_with('\r')) piece.pop_back();
            if (!piece.empty()) lines_.push_back({tag1, tag2, level, std::move(piece)});
        }
    });
}

template <class... Values>
HRESULT CConnectInfo::add_message(std::int32_t level, std::int32_t number, std::int32_t tag1,
                                  std::int32_t tag2, const Values&... values) {
    return platform::catch_bad_alloc([&] {
        std::string text = plugin_support::singleton_use<msg_pool>()->get(number);
        if (!fill_in(text, {to_text(values)...})) level = template_lacks_value;
        return add(level, text, tag1, tag2);
    });
}

HRESULT CConnectInfo::AddText(std::int32_t level, tagSTRING text, std::int32_t tag1, std::int32_t tag2) {
    return add(level, text.data, tag1, tag2);
}

HRESULT CConnectInfo::AddMessage(std::int32_t level, std::int32_t number, std::int32_t tag1,
                                 std::int32_t tag2) {
    return add_message(level, number, tag1, tag2);
}

HRESULT CConnectInfo::AddMessageInt(std::int32_t level, std::int32_t number, std::int32_t value,
                                    std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, value);
}

HRESULT CConnectInfo::AddMessageInt64(std::int32_t level, std::int32_t number, std::int64_t value,
                                      std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, value);
}

HRESULT CConnectInfo::AddMessageIntInt(std::int32_t level, std::int32_t number, std::int32_t value1,
                                       std::int32_t value2, std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, value1, value2);
}

HRESULT CConnectInfo::AddMessageText(std::int32_t level, std::int32_t number, tagSTRING text,
                                     std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, text);
}

HRESULT CConnectInfo::AddMessageTextText(std::int32_t level, std::int32_t number, tagSTRING text1,
                                         tagSTRING text2, std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, text1, text2);
}

HRESULT CConnectInfo::AddMessageIntText(std::int32_t level, std::int32_t number, std::int32_t value,
                                        tagSTRING text, std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, value, text);
}

HRESULT CConnectInfo::AddMessageTextInt(std::int32_t level, std::int32_t number, tagSTRING text,
                                        std::int32_t value, std::int32_t tag1, std::int32_t tag2) {
    return add_message(level, number, tag1, tag2, text, value);
}

HRESULT CConnectInfo::TakeLines(char* buffer, std::uint32_t size, std::uint32_t* used, std::int32_t* flag) {
    const scoped_lock guard(lock_);
    std::uint32_t count = 0;
    std::size_t end = sizeof count;
    for (; !lines_.empty(); lines_.pop_front(), ++count) {
        const line& next = lines_.front();
        const auto length = static_cast<std::uint32_t>(next.text.size());
        const std::uint32_t head[] = {static_cast<std::uint32_t>(next.tag1),
                                      static_cast<std::uint32_t>(next.tag2),
                                      static_cast<std::uint32_t>(next.level), length};
        if (end + sizeof head + length > size) break;
        std::memcpy(buffer + end, head, sizeof head);
        std::memcpy(buffer + end + sizeof head, next.text.data(), length);
        end += sizeof head + length;
    }
    if (size < sizeof count || (count == 0 && !lines_.empty())) {
        *flag = buffer_too_small;
        return S_OK;
    }
    std::memcpy(buffer, &count, sizeof count);
    *used = static_cast<std::uint32_t>(end);
    *flag = lines_.empty() ? 0 : 1;
    return S_OK;
}

} // namespace pindrel

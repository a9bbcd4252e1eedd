#include "download/tasks/records/connect_info.h"

#include "plugin_support/com/string_ex.h"

namespace ferrant {
namespace {

using plugin_support::STRING_EX;

std::int32_t number_of(line_level level) {
    return static_cast<std::int32_t>(level);
}

} // namespace

void connect_info::add_text(line_level level, const std::string& text, const client_identifier& from) const {
    if (channel_) channel_->AddText(number_of(level), STRING_EX(text), from.number, from.owner);
}

void connect_info::add_message(line_level level, std::int32_t number, const client_identifier& from) const {
    if (channel_) channel_->AddMessage(number_of(level), number, from.number, from.owner);
}

void connect_info::add_message(line_level level, std::int32_t number, std::uint64_t value,
                               const client_identifier& from) const {
    if (channel_)
        channel_->AddMessageInt64(number_of(level), number, static_cast<std::int64_t>(value), from.number,
                                  from.owner);
}

void connect_info::add_message(line_level level, std::int32_t number, const std::string& value,
                               const client_identifier& from) const {
    if (channel_)
        channel_->AddMessageText(number_of(level), number, STRING_EX(value), from.number, from.owner);
}

void connect_info::add_message(line_level level, std::int32_t number, const std::string& first,
                               const std::string& second, const client_identifier& from) const {
    if (channel_)
        channel_->AddMessageTextText(number_of(level), number, STRING_EX(first), STRING_EX(second),
                                     from.number, from.owner);
}

} // namespace ferrant

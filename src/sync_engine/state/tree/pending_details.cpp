#include "sync_engine/state/tree/pending_details.h"

#include "sync_engine/base/numbers.h"

#include <nlohmann/json.hpp>

namespace halvesta {
namespace {

std::string_view text_member(const nlohmann::json& object, std::string_view name) {
    const auto member = object.find(name);
    if (member == object.end() || !member->is_string()) return {};
    return member->get_ref<const std::string&>();
}

} // namespace

std::string make_pending_details(const pending_details& details) {
    return "{\n\t\"is_dir\" : \"" + std::to_string(static_cast<int>(details.dir)) +
           "\",\n\t\"old_gcid\" : \"" + hex_encode(details.old_gcid) + "\"\n}";
}

std::optional<pending_details> parse_pending_details(std::string_view text) {
    if (text.empty()) return std::nullopt;
    const auto object = nlohmann::json::parse(text, nullptr, /*allow_exceptions=*/false);
    if (!object.is_object()) return std::nullopt;
    pending_details details{.old_gcid = hex_decode(text_member(object, "old_gcid"))};
    if (std::int32_t flag; string_to_int(text_member(object, "is_dir"), flag))
        details.dir = static_cast<dir_flag>(flag);
    return details;
}

} // namespace halvesta

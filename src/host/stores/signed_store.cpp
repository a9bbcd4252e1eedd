#include "host/stores/signed_store.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "platform/files/whole_file.h"
#include "plugin_support/crypto/digest.h"
#include "plugin_support/text/hex.h"

namespace pindrel {
namespace {

using plugin_support::scoped_lock;

const std::string* find(const value_sections& sections, std::string_view section, std::string_view key) {
    const auto values = sections.find(section);
    if (values == sections.end()) return nullptr;
    const auto value = values->second.find(key);
    return value == values->second.end() ? nullptr : &value->second;
}

} // namespace

std::string signed_store::sign(std::string_view key, std::string_view value) const {
    plugin_support::sha1_context hash;
    for (const std::string_view part : {std::string_view(kind_.salt), value, key})
        hash.update(part.data(), part.size());
    std::uint8_t digest[20];
    hash.final(digest);
    return plugin_support::bytes20_to_hex_upper(digest);
}

std::optional<std::string> signed_store::find_string(std::string_view section, std::string_view key) const {
    const scoped_lock guard(lock_);
    const std::string* const value = find(sections_, section, key);
    const std::string* const signature = find(sections_, std::string(section) + kind_.shadow, key);
    if (!value || !signature || *signature != sign(key, *value)) return std::nullopt;
    return *value;
}

void signed_store::set_string(std::string_view section, std::string_view key, std::string_view value) {
    const scoped_lock guard(lock_);
    const std::string name(section), key_name(key);
    sections_[name + kind_.shadow][key_name] = sign(key, value);
    sections_[name][key_name] = value;
    dirty_ = true;
}

bool signed_store::delete_key(std::string_view section, std::string_view key) {
    const scoped_lock guard(lock_);
    if (!find(sections_, section, key)) return false;
    const std::string name(section), key_name(key);
    sections_[name].erase(key_name);
    sections_[name + kind_.shadow].erase(key_name);
    dirty_ = true;
    return true;
}

bool signed_store::save() {
    const scoped_lock guard(lock_);
    if (!dirty_) return true;
    dirty_ = (unreadable_ && !set_unreadable_file_aside()) ||
             !platform::write_whole_file(kind_.file, encode(sections_));
    dirty_ ? log_.note_failure("error " + std::to_string(platform::last_error())) : log_.note_success();
    return !dirty_;
}

bool signed_store::set_unreadable_file_aside() {
    unreadable_ = !platform::move_file(kind_.file, kind_.file + ".bad", platform::if_exists::replace) &&
                  !platform::means_missing(platform::last_error());
    return !unreadable_;
}

void signed_store::load() {
    const scoped_lock guard(lock_);
    const auto bytes = platform::read_whole_file(kind_.file);
    if (!bytes) {
        const std::uint32_t error = platform::last_error();
        unreadable_ = !platform::means_missing(error);
        if (unreadable_)
            platform::write_debug_text(kind_.file + " cannot be read: error " + std::to_string(error));
        return;
    }
    if (bytes->empty()) return;
    if (auto sections = decode(*bytes)) {
        sections_ = std::move(*sections);
    } else {
        platform::write_debug_text(kind_.file + " is corrupt, and its values are lost");
        dirty_ = true;
        save();
    }
}

} // namespace pindrel

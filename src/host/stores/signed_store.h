#pragma once

#include "host/stores/value_store.h"
#include "plugin_support/base/failure_log.h"
#include "plugin_support/com/lock.h"

#include <map>

namespace pindrel {

// A store's content: sections by name, and within them values by key.
using value_section = std::map<std::string, std::string, std::less<>>;
using value_sections = std::map<std::string, value_section, std::less<>>;

// A persistent store in a file of its own. Each value has a signature, under its key in a shadow section; a
// value without a valid one was not written here and reads as missing.
class signed_store : public value_store {
public:
    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;
    bool delete_key(std::string_view section, std::string_view key); // false if there is no such key

    // Writes unsaved changes. Returns false on failure; the file is then unchanged and the next save retries.
    bool save();

protected:
    struct kind {
        std::string file;
        std::string shadow; // the suffix that turns a section's name into its shadow's
        std::string salt;
    };
    explicit signed_store(kind what) : kind_(std::move(what)), log_("saving " + kind_.file) {}
    ~signed_store() = default;

    // Loads the file; the derived class's constructor calls this once. A file that cannot be read is later
    // kept under another name, and a corrupt one is emptied.
    void load();

    virtual std::string encode(const value_sections& sections) const = 0;
    virtual std::optional<value_sections> decode(std::string_view bytes) const = 0;

private:
    std::string sign(std::string_view key, std::string_view value) const;
    bool set_unreadable_file_aside();

    const kind kind_;
    mutable plugin_support::mutex lock_; // guards the members below and the file
    value_sections sections_;
    bool dirty_ = false;
    bool unreadable_ = false; // the file exists but could not be read
    plugin_support::failure_log log_;
};

} // namespace pindrel

#pragma once

#include "host/stores/value_store.h"
#include "plugin_support/com/lock.h"

#include <map>

namespace pindrel {

// Every value of a store: sections by name, and in them texts by key.
using value_section = std::map<std::string, std::string, std::less<>>;
using value_sections = std::map<std::string, value_section, std::less<>>;

// Values that outlive the process in a file of their own. Each has a signature, under its key in a shadow
// section; a value without the right one was not written here and reads as absent.
class signed_store : public value_store {
public:
    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;
    bool delete_key(std::string_view section, std::string_view key); // false when there is none

    // True when the file holds every change. Otherwise it is what it was, and the next save tries again.
    bool save();

protected:
    struct kind {
        std::string file;
        std::string shadow; // behind a section's name, it gives that of the shadow
        std::string salt;
    };
    explicit signed_store(kind what) : kind_(std::move(what)) {}
    ~signed_store() = default;

    // Takes in what the file holds; to be called once, by the constructor of the class that knows its format.
    // A file that cannot be read is kept under another name, and one that makes no sense is emptied.
    void load();

    virtual std::string encode(const value_sections& sections) const = 0;
    virtual std::optional<value_sections> decode(std::string_view bytes) const = 0;

private:
    std::string sign(std::string_view key, std::string_view value) const;
    bool set_unreadable_file_aside();

    const kind kind_;
    mutable plugin_support::mutex lock_; // of everything below, and of the file
    value_sections sections_;
    bool dirty_ = false;
    bool unreadable_ = false; // there is a file whose content we do not know
};

} // namespace pindrel

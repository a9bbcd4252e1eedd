#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/host/zu_data.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Holds one of the host's records of named values. If the host cannot create one it holds none: the setters
// then do nothing and the getters return nothing or their fallback. Copies of the holder share the record.
class zu_data {
public:
    // Creates an empty record.
    zu_data();
    // Shares a record of the host, and copies that of any other library, which may be unloaded first. Holds
    // none if `source` is null.
    explicit zu_data(IZuData* source);

    IZuData* get() const { return record_.get(); }

    void set_name(std::string_view name);
    void set_value(std::string_view name, std::int64_t value);
    void set_string(std::string_view name, std::string_view value);
    void set_data(std::string_view name, const zu_data& value); // copies the record
    void clear();

    // Returns the fallback if the value is missing or not an integer.
    std::int64_t get_value(std::string_view name, std::int64_t fallback) const;
    std::string name() const;

    std::string encode() const; // as bencode
    // Replaces the record's contents. Leaves it empty if the text is no bencode.
    void decode(std::string_view bencode);

private:
    com_ptr<IZuData> record_;
};

} // namespace plugin_support

// The registry: a tree of keys that hold named texts and 32-bit numbers. Names match ignoring the case of A
// to Z.
//
// It is one file in the user's data folder, "registry.json", which every call reads anew. Changes are
// serialized across threads and processes, and each is atomic, also in a crash. A damaged file fails every
// read with registry_corrupt; the next change keeps it as "registry.json.bad" and starts an empty one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Here, all belong to the user. classes_root is `Software\Classes` below current_user.
enum class registry_root { current_user, local_machine, classes_root };

// The name of a key, which need not exist. A missing key or value fails with file_not_found, and a name or
// text that is not UTF-8 with invalid_parameter.
class registry_key {
public:
    // The path looks like `SOFTWARE\Maker\Product`; redundant separators are ignored.
    registry_key(registry_root root, std::string_view path);

    bool exists() const;
    // Returns the names of the keys right below this one, sorted without regard to case.
    std::vector<std::string> subkeys() const;
    // Creates the key and its missing parents. Returns true if it exists afterwards.
    bool create() const;
    // Deletes the key with everything below it.
    bool delete_tree() const;

    // Each returns the value, or nullopt if it is missing or of the other type. The empty name is that of the
    // key's default value.
    std::optional<std::string> read_text(std::string_view name) const;
    std::optional<std::uint32_t> read_number(std::string_view name) const;

    // Each sets a value, whatever its type was. The key must exist.
    bool write_text(std::string_view name, std::string_view text) const;
    bool write_number(std::string_view name, std::uint32_t number) const;

    bool delete_value(std::string_view name) const;

private:
    std::string path_; // with the root's name first
};

} // namespace platform

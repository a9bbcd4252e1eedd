/*
 * Changes environment variables for one scope: the constructor records and clears them, and the
 * destructor writes the recorded state back.
 */
#pragma once

#include <cstdlib>
#include <map>
#include <optional>
#include <string>

// Sets the named environment variables, and unsets the others that the test is about.
class environment {
public:
    environment(std::initializer_list<const char*> all, std::map<std::string, std::string> set) {
        for (const char* name : all) {
            const char* old = std::getenv(name);
            old_[name] = old ? std::optional<std::string>(old) : std::nullopt;
            unsetenv(name);
        }
        // Names outside `all` are not recorded, so list a variable there too if its old value must
        // return.
        for (const auto& [name, value] : set) setenv(name.c_str(), value.c_str(), 1);
    }
    ~environment() {
        for (const auto& [name, value] : old_)
            value ? setenv(name.c_str(), value->c_str(), 1) : unsetenv(name.c_str());
    }

private:
    std::map<std::string, std::optional<std::string>> old_;
};

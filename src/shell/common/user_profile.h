#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace shell {

// "user.db": who is logged in, where the sync folder is and how much space is used. The program writes it,
// and the property page shows it.
class user_profile {
public:
    // Binds the profile of this user, and creates its folder.
    static user_profile InitUserProfile();

    std::string GetUserAccount() const;
    void SetUserAccount(std::string_view name) const; // empty: nobody logs in automatically
    std::string GetUserFlag() const;
    void SetUserFlag(std::string_view flag) const; // "Y" while a user is logged in, else "N"
    bool IsUserFlagSet() const;                    // true only for "Y"
    std::string GetUserSyncDir() const;
    void SetUserSyncDir(std::string_view folder) const; // a path in the system's form

    // The space of the account, as texts. A percentage follows the first two.
    struct space_texts {
        std::string used, free, total;
    };
    space_texts GetUserSpace() const;
    std::int32_t GetUserPe() const; // the used percentage
    // Writes all of these, unless nobody is logged in.
    void write_space(std::uint64_t used, std::uint64_t total) const;

private:
    explicit user_profile(std::string path) : path_(std::move(path)) {}
    std::string read(std::string_view key) const;
    void write(std::string_view key, std::string_view value) const;

    std::string path_;
};

} // namespace shell

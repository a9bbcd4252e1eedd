// What the program keeps about the account, outside the engine. Paths have the system's form.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

struct IHalvesta2;

namespace client {

// "user.db": who is logged in, where the sync folder is and how much space is used. The property page reads
// it too.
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
    void SetUserSyncDir(std::string_view folder) const;
    // Writes the space keys, unless nobody is logged in.
    void write_space(std::uint64_t used, std::uint64_t total) const;

private:
    explicit user_profile(std::string path) : path_(std::move(path)) {}
    std::string read(std::string_view key) const;
    void write(std::string_view key, std::string_view value) const;

    std::string path_;
};

// Returns the folder of this user's data, or that of the data for all users, without an end separator. It may
// not exist yet.
std::string GetDataFolder(bool common);

// An account's folder has its name. For a name that is no single folder name, these functions return false.

// Opens the account's databases in the engine. Returns false without an engine, or if they do not open.
bool OpenAccountStore(IHalvesta2* engine, std::string_view account);
// Returns true if the account has databases here, and the engine has a sync folder.
bool AccountHasSyncFolder(IHalvesta2* engine, std::string_view account);

// Delete the engine's settings of the account, and the host's stored values. Return false if there is no
// file.
bool DeleteAccountInfoFile(std::string_view account);
bool DeleteCommonDataFile();

// Forgets the open account's password and the host's stored values, so that the next start asks the user to
// log in. Returns false without an engine, or if it fails; the host's values are gone in any case.
bool ForgetLogin(IHalvesta2* engine);

// Return what the engine has stored for the open account, or an empty text.
std::string GetStoredAccountName(IHalvesta2* engine);
std::string GetStoredSyncFolder(IHalvesta2* engine);

} // namespace client

// What the program keeps about the account, outside the engine. Paths have the system's form.
#pragma once

#include <string>
#include <string_view>

struct IHalvesta2;

namespace client {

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

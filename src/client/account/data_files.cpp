#include "client/account/data_files.h"

#include "interfaces/sync/halvesta.h"
#include "platform/com/bstr.h"
#include "platform/files/directory.h"
#include "platform/files/whole_file.h"
#include "platform/text/text.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/files/paths.h"

#include <optional>

namespace client {
namespace {

std::string account_root() {
    return GetDataFolder(/*common=*/false) + "\\account";
}

// Returns the path of a file in the account's folder, or nullopt for a name that would lead elsewhere.
std::optional<std::string> account_file(std::string_view account, std::string_view file) {
    if (!plugin_support::is_single_name(account)) return std::nullopt;
    return account_root().append("\\").append(account).append("\\").append(file);
}

} // namespace

std::string GetDataFolder(bool common) {
    std::string folder = plugin_support::get_app_data_dir(/*create=*/false, common);
    folder.pop_back(); // the separator
    return folder;
}

bool OpenAccountStore(IHalvesta2* engine, std::string_view account) {
    if (!engine || !plugin_support::is_single_name(account)) return false;
    return engine->OpenAccountData(platform::to_utf16(account_root()).c_str(),
                                   platform::to_utf16(account).c_str()) == S_OK;
}

bool AccountHasSyncFolder(IHalvesta2* engine, std::string_view account) {
    const auto store = account_file(account, "pref.db");
    return engine && store && platform::get_file_info(*store) && !GetStoredSyncFolder(engine).empty();
}

bool DeleteAccountInfoFile(std::string_view account) {
    const auto file = account_file(account, "info.dat");
    return file && platform::delete_whole_file(*file);
}

bool DeleteCommonDataFile() {
    return platform::delete_whole_file(GetDataFolder(/*common=*/true) + "\\norvek.dat");
}

bool ForgetLogin(IHalvesta2* engine) {
    const bool is_forgotten = engine && engine->ForgetPassword() == S_OK;
    DeleteCommonDataFile();
    return is_forgotten;
}

std::string GetStoredAccountName(IHalvesta2* engine) {
    std::string name, digest;
    plugin_support::CStringSetter set_name(&name), set_digest(&digest);
    return engine && engine->GetAccount(&set_name, &set_digest) == S_OK ? name : "";
}

std::string GetStoredSyncFolder(IHalvesta2* engine) {
    platform::unique_bstr folder;
    if (!engine || engine->GetSyncFolder(folder.out()) != S_OK) return {};
    return platform::to_utf8(platform::view(folder.get()));
}

} // namespace client

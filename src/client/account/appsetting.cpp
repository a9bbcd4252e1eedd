#include "client/account/appsetting.h"

#include "client/account/data_files.h"
#include "client/shell/shell_integration.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "platform/files/file_info.h"
#include "platform/files/whole_file.h"
#include "platform/settings/profile.h"
#include "platform/text/text.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/text/decimal.h"

namespace client {
namespace {

constexpr std::string_view values_section = "Quickmere Setting Value";

std::string settings_file() {
    return plugin_support::get_app_data_dir(/*create=*/true, /*common=*/false) + "Appsetting.cfg";
}

std::string read_text(const std::string& file, std::string_view key) {
    constexpr std::size_t max_length = 299;
    const auto value = platform::read_profile(file, values_section, key);
    return value ? platform::to_utf8(platform::to_utf16(*value).substr(0, max_length)) : "";
}

// Also understands what a user may have written: "1", "on" and "yes".
bool read_flag(const std::string& file, std::string_view key) {
    const std::string value = read_text(file, key);
    return !value.empty() && std::string_view("1OoYy").find(value.front()) != std::string_view::npos;
}

std::string_view flag_text(bool flag) {
    return flag ? "Y" : "N";
}

} // namespace

CAppsetting::CAppsetting() : SyncDirectory(to_utf8(LoadLocaleString(shared_text::folder_name))) {}

bool CAppsetting::Load() {
    const std::string file = settings_file();
    if (!platform::get_file_info(file)) return false;
    AutoStart = IsAutoStart();
    EnableTaskbarTips = read_flag(file, "EnableTaskbarTips");
    SyncDirectory = read_text(file, "SyncDirectory");
    ComputerName = read_text(file, "ComputerName");
    UpGradeMode = plugin_support::string_to_long(read_text(file, "UpGradeMode"));
    EnableVirtualDisk = read_flag(file, "EnableVirtualDisk");
    FileTransDetailDlgPos = read_text(file, "FileTransDetailDlgPos");
    return true;
}

bool CAppsetting::Save() const {
    using platform::profile_line;
    std::string text = "\uFEFF[Quickmere Setting Head]\r\n" + profile_line("version", "1");
    text.append("[").append(values_section).append("]\r\n");
    text += profile_line("EnableTaskbarTips", flag_text(EnableTaskbarTips));
    text += profile_line("SyncDirectory", SyncDirectory);
    text += profile_line("ComputerName", ComputerName);
    text += profile_line("UpGradeMode", std::to_string(UpGradeMode));
    text += profile_line("EnableVirtualDisk", flag_text(EnableVirtualDisk));
    text += profile_line("FileTransDetailDlgPos", FileTransDetailDlgPos);
    const std::u16string wide = platform::to_utf16(text);
    return platform::write_whole_file(settings_file(),
                                      {reinterpret_cast<const char*>(wide.data()), wide.size() * 2});
}

void CAppsetting::ApplyAutoStart() const {
    SetAutoStart(AutoStart);
}

} // namespace client

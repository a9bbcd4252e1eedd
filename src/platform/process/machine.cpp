/*
 * Answers questions about the machine and its user by asking the system afresh on each call;
 * nothing is cached or shared between the functions. Memory, names and random bytes come from
 * system calls, the screen from the kernel's files under /sys, and the language from the
 * environment. The locale found there is matched against a fixed table, first by language and
 * country, then by language alone.
 */
#include "platform/process/machine.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <pwd.h>
#include <string>
#include <sys/random.h>
#include <unistd.h>
#include <vector>

namespace platform {
namespace {

struct language {
    std::string_view locale;
    std::uint16_t id;
};

// The first row of a language is also the fallback for its other countries.
constexpr language languages[] = {
    {"en_US", 0x0409}, {"en_GB", 0x0809}, {"en_AU", 0x0C09}, {"en_CA", 0x1009}, {"en_IN", 0x4009},
    {"zh_CN", 0x0804}, {"zh_TW", 0x0404}, {"zh_HK", 0x0C04}, {"zh_SG", 0x1004}, {"zh_MO", 0x1404},
    {"ja_JP", 0x0411}, {"ko_KR", 0x0412}, {"vi_VN", 0x042A}, {"th_TH", 0x041E}, {"id_ID", 0x0421},
    {"ms_MY", 0x043E}, {"hi_IN", 0x0439}, {"ar_SA", 0x0401}, {"he_IL", 0x040D}, {"fa_IR", 0x0429},
    {"tr_TR", 0x041F}, {"ru_RU", 0x0419}, {"uk_UA", 0x0422}, {"pl_PL", 0x0415}, {"cs_CZ", 0x0405},
    {"sk_SK", 0x041B}, {"hu_HU", 0x040E}, {"ro_RO", 0x0418}, {"bg_BG", 0x0402}, {"el_GR", 0x0408},
    {"de_DE", 0x0407}, {"de_CH", 0x0807}, {"de_AT", 0x0C07}, {"nl_NL", 0x0413}, {"nl_BE", 0x0813},
    {"fr_FR", 0x040C}, {"fr_BE", 0x080C}, {"fr_CA", 0x0C0C}, {"fr_CH", 0x100C}, {"it_IT", 0x0410},
    {"es_ES", 0x0C0A}, {"es_MX", 0x080A}, {"es_AR", 0x2C0A}, {"ca_ES", 0x0403}, {"pt_BR", 0x0416},
    {"pt_PT", 0x0816}, {"da_DK", 0x0406}, {"sv_SE", 0x041D}, {"nb_NO", 0x0414}, {"fi_FI", 0x040B},
};

// An empty variable counts as unset, so LC_ALL="" still lets LANG decide. The result points into
// the environment and must not be kept across a setenv.
std::string_view message_locale() {
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (const char* value = std::getenv(name); value && *value) return value;
    return {};
}

} // namespace

// Both factors are widened first, so that the product does not overflow where long has 32 bits.
std::uint64_t physical_memory() {
    return std::uint64_t(sysconf(_SC_PHYS_PAGES)) * std::uint64_t(sysconf(_SC_PAGESIZE));
}

screen_size primary_screen() {
    std::vector<std::filesystem::path> connectors;
    // With an error code, a missing folder gives an empty loop instead of an exception, and the
    // result is 0 by 0.
    std::error_code none;
    for (const auto& entry : std::filesystem::directory_iterator("/sys/class/drm", none))
        connectors.push_back(entry.path());
    // Directory order is unspecified; sorting makes the choice among several connected screens
    // repeatable.
    std::ranges::sort(connectors);
    for (const auto& connector : connectors) {
        std::string status, mode;
        std::ifstream(connector / "status") >> status;
        std::ifstream(connector / "modes") >> mode; // the preferred mode comes first
        screen_size size{};
        if (status == "connected" && std::sscanf(mode.c_str(), "%ux%u", &size.width, &size.height) == 2)
            return size;
    }
    return {};
}

std::uint16_t language_id() {
    const std::string_view locale = message_locale();
    // For "de_LU.UTF-8", no row equals "de_LU", so the code "de" picks the first German row,
    // 0x0407. Comparing the whole code keeps "fil" from matching "fi". "C" or an empty locale
    // matches nothing and ends as American English.
    const std::string_view language_code = locale.substr(0, locale.find_first_of("_.@"));
    for (const language& known : languages)
        if (known.locale == locale.substr(0, 5)) return known.id;
    for (const language& known : languages)
        if (known.locale.substr(0, 2) == language_code) return known.id;
    return languages[0].id;
}

std::optional<std::string> user_name() {
    std::array<char, 4096> buffer;
    passwd entry{};
    passwd* found = nullptr;
    // An unknown user id is no error for this call: it returns 0 and leaves `found` null.
    if (getpwuid_r(getuid(), &entry, buffer.data(), buffer.size(), &found) != 0 || !found)
        return std::nullopt;
    return found->pw_name;
}

std::optional<std::string> host_name() {
    std::array<char, HOST_NAME_MAX + 1> buffer{};
    // The last byte is withheld and stays zero, so that even a truncated name is terminated.
    if (gethostname(buffer.data(), buffer.size() - 1) != 0) return std::nullopt;
    return buffer.data();
}

std::optional<guid> create_guid() {
    guid id;
    if (getrandom(&id, sizeof id, 0) != sizeof id) return std::nullopt;
    // Only the top four bits change: 0xABCD becomes 0x4BCD.
    id.data3 = (id.data3 & 0x0FFF) | 0x4000;   // version 4
    id.data4[0] = (id.data4[0] & 0x3F) | 0x80; // the standard variant
    return id;
}

} // namespace platform

#include "plugin_support/files/file_types.h"

#include "platform/text/text.h"

#include <algorithm>

namespace plugin_support {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view known_exts[] = {
    "asf",  "avi",  "mp3",  "mpeg", "mpga", "rm",  "rmvb", "wma",     "wmp", "wmv",  "gz",    "ra",  "rar",
    "tar",  "zip",  "arj",  "cab",  "msi",  "exe", "iso",  "pdf",     "tdu", "bin",  "lzh",   "swf", "chm",
    "flv",  "mov",  "gif",  "mpq",  "csf",  "mpg", "zup",  "txt",     "hlp", "wps",  "htm",   "z",   "pic",
    "cpp",  "h",    "wav",  "aif",  "au",   "ram", "int",  "torrent", "xls", "sys",  "dll",   "adt", "com",
    "c",    "asm",  "for",  "lib",  "lst",  "msg", "obj",  "pas",     "wki", "bas",  "map",   "",    "bak",
    "tmp",  "dot",  "bat",  "cal",  "mac",  "voc", "ppt",  "ini",     "mht", "html", "shtml", "js",  "css",
    "db",   "dat",  "xml",  "box",  "ind",  "dsw", "dsp",  "pdb",     "log", "php",  "aspx",  "mp4", "gho",
    "vss",  "cod",  "mdl",  "bcf",  "img",  "drv", "wri",  "wql",     "wkl", "vqf",  "viv",   "vbs", "ttf",
    "tiff", "tif",  "sit",  "scr",  "sch",  "rsf", "qt",   "pub",     "ps",  "pm5",  "pcb",   "njx", "m3u",
    "lnk",  "jpeg", "jiff", "ipx",  "ico",  "hqx", "eps",  "dwg",     "dbf", "cur",  "cpx",   "cdr", "awd",
    "ani",  "aiff", "sav",  "vcd",  "vxd",  "doc", "scm",  "jar",     "asp", "ipa",  "jpg"};

constexpr std::string_view media_exts[] = {"asf", "mp3", "mpeg", "mpg",  "mpga", "rm",  "rmvb", "wma", "wmv",
                                           "flv", "vob", "dat",  "vbs",  "avi",  "rmm", "mov",  "qt",  "xvid",
                                           "m1v", "m2v", "mp4",  "midi", "ra",   "wav", "au",   "mp2", "mp1",
                                           "mka", "ogg", "ac3",  "aiff", "asx",  "qta", "rmi",  "wm",  "ram"};

struct file_header {
    std::string_view type;
    std::string_view bytes;
};

// The first match wins, so a header comes before any that is its prefix.
constexpr file_header headers[] = {
    {"jpg", "\xFF\xD8\xFF"sv},
    {"png", "\x89PNG\r\n\x1A\n\0\0\0\rIHDR"sv},
    {"tif", "MM\0*"sv},
    {"tif", "II*\0"sv},
    {"tif", "MM\0+"sv},
    {"bmp", "BM"sv},
    {"gif", "GIF"sv},
    {"dwg", "AC10"sv},
    {"psd", "8BPS"sv},
    {"rtf", "{\\rtf"sv},
    {"xml", "<?xml"sv},
    {"html", "html>"sv},
    {"rar", "Rar!"sv},
    {"pdf", "%PDF-1."sv},
    {"zip", "PK\x03\x04"sv},
    {"swf", "CWS"sv},
    {"rm", ".RMF\0\0\0\x12\0"sv},
    {"rmvb", ".RMF"sv},
    {"mid", "MThd"sv},
    {"mpg", "\0\0\x01"sv},
    {"qdf", "\xAC\x9E\xBD\x8F\0\0"sv},
    {"pwl", "\xE3\x82\x85\x96"sv},
    {"pwl", "\xB0MFN"sv},
    {"dbx", "\xCF\xAD\x12\xFE"sv},
    {"pst", "!BDN"sv},
};

} // namespace

bool is_known_file_ext(std::string_view ext) {
    return std::ranges::count(known_exts, std::string_view(platform::to_lower(ext)));
}

bool is_media_ext(std::string_view ext) {
    return std::ranges::count(media_exts, ext);
}

int detect_file_type(std::size_t count, const void* bytes, std::string& type) {
    const std::string_view begin(static_cast<const char*>(bytes), count);
    const auto found = std::ranges::find_if(
        headers, [&](const file_header& header) { return begin.starts_with(header.bytes); });
    const bool known = found != std::end(headers);
    type = known ? found->type : "";
    return known ? 100 : 0;
}

} // namespace plugin_support

#include "shell/common/conversions.h"

#include "platform/files/path.h"
#include "plugin_support/text/decimal.h"
#include "plugin_support/text/size_text.h"

#include <algorithm>

namespace shell {

QString to_qstring(std::string_view utf8) {
    return QString::fromUtf8(utf8.substr(0, utf8.find('\0')));
}

std::string to_utf8(const QString& text) {
    return text.left(text.indexOf(QChar::Null)).toStdString();
}

std::string FormatSize(std::uint64_t bytes) {
    return plugin_support::size_text(bytes);
}

std::string FormatPercent(std::uint64_t part, std::uint64_t whole) {
    if (part >= whole) return "99.9%";
    const double percent = static_cast<double>(part) / static_cast<double>(whole) * 100;
    return plugin_support::double_to_string(std::max(percent, 0.1), percent == 100 ? 0 : 1) + '%';
}

QString shown_path(std::string_view path) {
    const bool is_full = path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
    const auto native = is_full ? platform::to_native_text(path) : std::nullopt;
    return to_qstring(native ? *native : path);
}

} // namespace shell

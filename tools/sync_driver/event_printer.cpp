#include "event_printer.h"

#include "platform/com/bstr.h"
#include "platform/files/path.h"
#include "platform/text/text.h"

#include <algorithm>
#include <iostream>

namespace sync_driver {
namespace {

std::string number(auto value) {
    return std::to_string(static_cast<std::int32_t>(value));
}

std::string text_of(const char16_t* bstr) {
    return platform::to_utf8(platform::view(bstr));
}

std::string path_of(const char16_t* bstr) {
    const std::string path = text_of(bstr);
    return path.empty() ? path : platform::to_native_text(path).value_or(path);
}

HRESULT print(std::string line, std::initializer_list<std::string> fields = {}) {
    for (std::string field : fields) {
        std::ranges::replace_if(field, [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
        line += '\t' + field;
    }
    std::cout << line + '\n' << std::flush;
    return S_OK;
}

} // namespace

HRESULT event_printer::OnSyncResult(sync_result result, const char16_t*) {
    return print("result", {number(result)});
}

HRESULT event_printer::OnStatus(status_kind kind, status_icon icon, const char16_t* text) {
    return print("status", {number(kind), number(icon), text_of(text)});
}

HRESULT event_printer::OnSpaceInfo(std::uint64_t used, std::uint64_t total) {
    return print("space", {std::to_string(used), std::to_string(total)});
}

HRESULT event_printer::OnFileNotice(notice_kind kind, std::int32_t, const char16_t* title,
                                    const char16_t* message, const char16_t* path) {
    return print("notice", {number(kind), text_of(title), text_of(message), path_of(path)});
}

HRESULT event_printer::OnAuthCode(auth_result result, std::uint32_t, const char*, std::uint64_t,
                                  std::uint32_t, const char*) {
    return print("auth", {number(result)});
}

HRESULT event_printer::OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t, std::int32_t,
                                       std::int32_t) {
    return print("transfer", {number(active), text_of(text)});
}

HRESULT event_printer::OnPathChanged(const char16_t* path) {
    return print("path", {path_of(path)});
}

HRESULT event_printer::OnRegisterResult(register_result result, const char16_t*) {
    return print("register", {number(result)});
}

HRESULT event_printer::OnDatabaseError() {
    return print("database_error");
}

HRESULT event_printer::OnNotifyText(const char16_t* text) {
    return print("text", {text_of(text)});
}

} // namespace sync_driver

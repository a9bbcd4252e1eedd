#pragma once

#include "interfaces/sync/halvesta_events.h"
#include "platform/com/bstr.h"
#include "platform/com/com_object.h"
#include "platform/text/text.h"

#include <condition_variable>
#include <functional>
#include <vector>

// Records the engine's events as lines, such as "result 0" and "space 0 1000", and lets a test wait for them.
class event_log final : public platform::com_object<IHalvestaEvents> {
public:
    // Is called inside each event, on the frame thread. Set it before advising the log.
    std::function<void(const std::string& line)> on_event = [](auto&) {};

    // Waits for the next line that begins with the text, passing over all others, and returns it.
    std::string next(std::string_view start) {
        std::unique_lock guard(lines_lock_);
        for (;; ++read_) {
            if (!added_.wait_for(guard, std::chrono::minutes(2), [&] { return read_ < lines_.size(); }))
                throw std::runtime_error("no event " + std::string(start));
            if (lines_[read_].starts_with(start)) return lines_[read_++];
        }
    }
    // Waits for the end of the next log-in.
    std::string next_result() {
        for (;;)
            if (std::string line = next("result"); line != "result 4") return line;
    }

    // Returns all lines so far that begin with the text.
    std::vector<std::string> all(std::string_view start = {}) {
        const std::scoped_lock guard(lines_lock_);
        std::vector<std::string> found;
        for (const std::string& line : lines_)
            if (line.starts_with(start)) found.push_back(line);
        return found;
    }

private:
    HRESULT OnSyncResult(sync_result result, const char16_t*) override { return add("result", result); }
    HRESULT OnStatus(status_kind kind, status_icon icon, const char16_t* text) override {
        return add("status", kind, icon, text);
    }
    HRESULT OnSpaceInfo(std::uint64_t used, std::uint64_t total) override {
        return add("space", used, total);
    }
    HRESULT OnFileNotice(notice_kind kind, std::int32_t, const char16_t* title, const char16_t* message,
                         const char16_t* path) override {
        return add("notice", kind, title, message, path);
    }
    HRESULT OnAuthCode(auth_result result, std::uint32_t, const char* session_id, std::uint64_t user_id,
                       std::uint32_t, const char* code) override {
        return add("auth", result, session_id, user_id, code);
    }
    HRESULT OnTransferState(std::int32_t active, const char16_t* text, std::uint32_t display, std::int32_t,
                            std::int32_t) override {
        return add("transfer", active, text, display);
    }
    HRESULT OnPathChanged(const char16_t* path) override { return add("path", path); }
    HRESULT OnRegisterResult(register_result result, const char16_t*) override {
        return add("register", result);
    }
    HRESULT OnDatabaseError() override { return add("database_error"); }
    HRESULT OnNotifyText(const char16_t* text) override { return add("text", text); }

    static std::string field(const char* text) { return text; }
    static std::string field(const char16_t* text) {
        return '[' + platform::to_utf8(platform::view(text)) + ']';
    }
    static std::string field(auto number) { return std::to_string(static_cast<std::uint64_t>(number)); }

    HRESULT add(std::string line, auto... fields) {
        ((line += ' ' + field(fields)), ...);
        on_event(line);
        const std::scoped_lock guard(lines_lock_);
        lines_.push_back(std::move(line));
        added_.notify_all();
        return S_OK;
    }

    std::mutex lines_lock_;
    std::condition_variable added_;
    std::vector<std::string> lines_;
    std::size_t read_ = 0;
};

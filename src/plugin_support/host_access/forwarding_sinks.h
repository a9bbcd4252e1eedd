// COM objects that pass each call on to a plain C++ handler, which must outlive their last call. Nothing in
// the program uses them: what listens to settings implements ISettingEvents itself, and nothing serves a
// debug console.
#pragma once

#include "interfaces/host/debug_console_object.h"
#include "interfaces/host/setting_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

namespace plugin_support {

class CSettingEvents final : public platform::com_object<ISettingEvents> {
public:
    class handler {
    public:
        virtual void on_int64_changed(std::string_view section, std::string_view key, std::int64_t before,
                                      std::int64_t now) = 0;
        virtual void on_bool_changed(std::string_view section, std::string_view key, bool before,
                                     bool now) = 0;
        virtual void on_string_changed(std::string_view section, std::string_view key,
                                       std::string_view before, std::string_view now) = 0;

    protected:
        ~handler() = default;
    };

    explicit CSettingEvents(handler& target) : target_(target) {}

    HRESULT OnInt64Changed(tagSTRING section, tagSTRING key, std::int64_t before, std::int64_t now) override {
        return platform::catch_bad_alloc(
            [&] { target_.on_int64_changed(section.view(), key.view(), before, now); });
    }
    HRESULT OnIntChanged(tagSTRING section, tagSTRING key, std::int32_t before, std::int32_t now) override {
        return platform::catch_bad_alloc(
            [&] { target_.on_bool_changed(section.view(), key.view(), before != 0, now != 0); });
    }
    HRESULT OnStringChanged(tagSTRING section, tagSTRING key, tagSTRING before, tagSTRING now) override {
        return platform::catch_bad_alloc(
            [&] { target_.on_string_changed(section.view(), key.view(), before.view(), now.view()); });
    }

private:
    handler& target_;
};

class CDebugConsoleObject final : public platform::com_object<IDebugConsoleObject> {
public:
    class handler {
    public:
        virtual std::string status() = 0;
        virtual std::string run_command(const std::vector<std::string>& words) = 0;
        virtual std::string help() = 0;
        virtual std::string query(std::string_view question) = 0;

    protected:
        ~handler() = default;
    };

    explicit CDebugConsoleObject(handler& target) : target_(target) {}

    HRESULT GetStatus(IStringSetter* result) override {
        return platform::catch_bad_alloc([&] { return_string(target_.status(), result); });
    }
    HRESULT RunCommand(tagSTRING_ARRAY words, IStringSetter* result) override {
        return platform::catch_bad_alloc([&] {
            std::vector<std::string> copies;
            string_array_to_vector(words, copies);
            return_string(target_.run_command(copies), result);
        });
    }
    HRESULT GetHelp(IStringSetter* result) override {
        return platform::catch_bad_alloc([&] { return_string(target_.help(), result); });
    }
    HRESULT Query(tagSTRING question, IStringSetter* result) override {
        return platform::catch_bad_alloc([&] { return_string(target_.query(question.view()), result); });
    }

private:
    handler& target_;
};

} // namespace plugin_support

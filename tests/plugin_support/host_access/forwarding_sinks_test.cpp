#include "plugin_support/host_access/forwarding_sinks.h"

#include <gtest/gtest.h>
#include <sstream>

namespace plugin_support {
namespace {

struct recorder final : CSettingEvents::handler, CDebugConsoleObject::handler {
    using text = std::string_view;

    void on_int64_changed(text section, text key, std::int64_t before, std::int64_t now) override {
        add(section, key, before, now);
    }
    void on_bool_changed(text section, text key, bool before, bool now) override {
        add(section, key, before, now);
    }
    void on_string_changed(text section, text key, text before, text now) override {
        add(section, key, before, now);
    }
    void add(auto... values) { ((changes << values << ' '), ...); }

    std::string status() override { return "status"; }
    std::string run_command(const std::vector<std::string>& words) override { return words.back(); }
    std::string help() override { return "help"; }
    std::string query(text question) override { return std::string(question) + '?'; }

    std::ostringstream changes;
};

TEST(forwarding_sinks, pass_on_changes_of_settings) {
    recorder target;
    const auto sink = platform::make_object<CSettingEvents>(target);
    sink->OnInt64Changed(STRING_EX("env"), STRING_EX("a"), -1, 5'000'000'000);
    sink->OnIntChanged(STRING_EX("env"), STRING_EX("b"), 0, 256);
    sink->OnStringChanged(STRING_EX("env"), STRING_EX("c"), {}, STRING_EX("new"));
    EXPECT_EQ(target.changes.str(), "env a -1 5000000000 env b 0 1 env c  new ");
}

TEST(forwarding_sinks, return_the_answers_to_a_console) {
    recorder target;
    const auto console = platform::make_object<CDebugConsoleObject>(target);
    std::string answer;
    CStringSetter setter(&answer);
    const auto text_of = [&](HRESULT result) { return result == S_OK ? answer : "failed"; };
    EXPECT_EQ(text_of(console->GetStatus(&setter)), "status");
    EXPECT_EQ(text_of(console->RunCommand(STRING_ARRAY_EX({"show", "all"}), &setter)), "all");
    EXPECT_EQ(text_of(console->GetHelp(&setter)), "help");
    EXPECT_EQ(text_of(console->Query(STRING_EX("why"), &setter)), "why?");
}

} // namespace
} // namespace plugin_support

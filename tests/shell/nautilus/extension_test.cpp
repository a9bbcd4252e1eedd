// The extension, loaded as Nautilus does it, with icon handlers that do what a test says.
#include "handlers/scripted_handlers.h"
#include "platform/process/module.h"
#include "platform/settings/registry.h"
#include "stand_in_nautilus.h"
#include "support/session_bus.h"

#include <atomic>
#include <future>
#include <gmock/gmock.h>
#include <thread>

namespace {

using platform::registry_root;
using testing::ElementsAre;
using testing::IsEmpty;

namespace fs = std::filesystem;

std::string native_library(const char* name) {
    return fs::read_symlink("/proc/self/exe").parent_path() / name;
}

void write_value(registry_root root, const std::string& path, std::string_view text) {
    const platform::registry_key key(root, path);
    ASSERT_TRUE(key.create());
    ASSERT_TRUE(key.write_text("", text));
}

std::vector<std::string> labels_of(GList* items) {
    std::vector<std::string> labels;
    for (const GList* item = items; item; item = item->next) {
        char* label = nullptr;
        g_object_get(item->data, "label", &label, nullptr);
        labels.emplace_back(label);
        g_free(label);
    }
    if (items) nautilus_menu_item_list_free(items);
    return labels;
}

// The session in which Nautilus runs. The extension never leaves it.
class session {
public:
    session() {
        setenv("DBUS_SESSION_BUS_ADDRESS", bus_.address().c_str(), 1);
        connection = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
        g_dbus_connection_set_exit_on_close(connection, FALSE);
        const std::string list =
            "SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Explorer\\ShellIconOverlayIdentifiers\\";
        for (int i = 0; i < 2; ++i) {
            const std::string id = scripted_classes[i];
            write_value(registry_root::classes_root, "CLSID\\" + id + "\\InProcServer32",
                        platform::library_path("ScriptedHandlers.dll"));
            write_value(registry_root::local_machine, list + "Handler" + std::to_string(i), id);
        }
        const fs::path data = fs::path(std::getenv("HOME")) / ".local/share/norvek";
        fs::create_directories(data);
        fs::create_symlink(native_library("norvek-nautilus.so"), data / "nautilus-extension.so");
        extension.emplace(native_library("norvek-nautilus-loader.so"));
    }

    void announce(const std::vector<const char*>& paths) const {
        GVariant* const list = g_variant_new_strv(paths.data(), static_cast<gssize>(paths.size()));
        g_dbus_connection_emit_signal(connection, nullptr, "/example/norvek/Shell", "example.norvek.Shell",
                                      "Changed", g_variant_new("(@as)", list), nullptr);
    }

    GDBusConnection* connection = nullptr;
    std::optional<loaded_extension> extension;

private:
    const session_bus bus_;
};

class nautilus_extension : public testing::Test {
protected:
    nautilus_extension() {
        set_script_ = platform::find_function<decltype(set_script)>(library_.get(), "set_script");
        static session& only = *new session;
        session_ = &only;
    }
    ~nautilus_extension() override { use({}); }

    void use(const handler_script& script) const { set_script_(script); }

    session* session_ = nullptr;
    std::atomic<bool> is_synced = false, is_answered = false; // for scripts

private:
    const platform::unique_handle library_ = platform::load_library("ScriptedHandlers.dll");
    decltype(set_script)* set_script_ = nullptr;
};

TEST_F(nautilus_extension, shows_the_emblem_of_the_first_handler_that_claims_a_file) {
    use([](std::int32_t handler, const std::u16string& path) {
        return path == u"C:\\Both" || (handler == 2 && path == u"C:\\My files\\Two");
    });
    const std::string home = std::getenv("HOME");
    shown_file both(*session_->extension, home + "/Both"), two(*session_->extension, home + "/My files/Two");
    shown_file none(*session_->extension, home + "/None");
    EXPECT_TRUE(run_until([&] { return both.answers && two.answers && none.answers; }));
    EXPECT_THAT(both.emblems, ElementsAre("norvek-one"));
    EXPECT_THAT(two.emblems, ElementsAre("norvek-two"));
    EXPECT_THAT(none.emblems, IsEmpty());
    for (const std::string& foreign : {std::string("trash:///a"), home + "/a\\b", home + "/\xFF"})
        EXPECT_EQ(shown_file(*session_->extension, foreign).answers, 1) << foreign;
}

TEST_F(nautilus_extension, never_waits_for_a_handler_nor_answers_what_was_cancelled) {
    std::promise<void> gate;
    use([opened = gate.get_future().share()](std::int32_t, const std::u16string&) {
        opened.wait();
        return true;
    });
    const std::string home = std::getenv("HOME");
    shown_file closed(*session_->extension, home + "/closed"), open(*session_->extension, home + "/open");
    const auto ended = std::make_unique<shown_file>(*session_->extension, home + "/ended");
    closed.close();
    gate.set_value();
    EXPECT_TRUE(run_until([&] { return open.answers > 0; }));
    EXPECT_EQ(closed.answers, 0);
}

TEST_F(nautilus_extension, asks_again_for_what_has_changed) {
    use([this](std::int32_t, const std::u16string&) { return is_synced.load(); });
    const std::string home = std::getenv("HOME");
    shown_file file(*session_->extension, home + "/Norvek/A.txt"), other(*session_->extension, home + "/B");
    ASSERT_TRUE(run_until([&] { return file.answers && other.answers; }));
    EXPECT_THAT(file.emblems, IsEmpty());

    is_synced = true;
    session_->announce({"c:\\norvek\\a.txt", "c:\\norvek\\never shown"});
    EXPECT_TRUE(run_until([&] { return !file.emblems.empty(); }));
    session_->announce({});
    EXPECT_TRUE(run_until([&] { return !other.emblems.empty(); }));
}

TEST_F(nautilus_extension, loses_no_change_during_a_request) {
    // The handler answers what holds when it is asked, but only after the change.
    std::promise<void> gate;
    use([this, opened = gate.get_future().share()](std::int32_t, const std::u16string& path) {
        const bool result = is_synced;
        if (path == u"C:\\slow") opened.wait();
        return result;
    });
    const std::string home = std::getenv("HOME");
    shown_file other(*session_->extension, home + "/other");
    ASSERT_TRUE(run_until([&] { return other.answers > 0; }));
    shown_file slow(*session_->extension, home + "/slow");
    is_synced = true;
    session_->announce({"c:\\slow", "c:\\other"});
    ASSERT_TRUE(run_until([&] { return other.is_asking(); })); // so the notice has arrived
    gate.set_value();
    EXPECT_TRUE(run_until([&] { return !slow.emblems.empty(); }));
}

TEST_F(nautilus_extension, loses_no_change_before_nautilus_has_taken_in_the_answer) {
    use([this](std::int32_t handler, const std::u16string&) {
        const bool result = is_synced;
        if (handler == 2) is_answered = true;
        return result;
    });
    shown_file file(*session_->extension, std::string(std::getenv("HOME")) + "/file");
    while (!is_answered) std::this_thread::yield();
    is_synced = true;
    session_->announce({"c:\\file"});
    // Time for both to reach the main loop, so that it takes them in one go.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_TRUE(run_until([&] { return !file.emblems.empty(); }));
}

TEST_F(nautilus_extension, asks_for_everything_again_when_norvek_starts_and_ends) {
    is_synced = true;
    use([this](std::int32_t, const std::u16string&) { return is_synced.load(); });
    const guint name =
        g_bus_own_name_on_connection(session_->connection, "example.norvek.Shell",
                                     G_BUS_NAME_OWNER_FLAGS_NONE, nullptr, nullptr, nullptr, nullptr);
    shown_file file(*session_->extension, std::string(std::getenv("HOME")) + "/file");
    ASSERT_TRUE(run_until([&] { return !file.emblems.empty(); }));
    // The first answer may come before the news of the start.
    session_->announce({});
    const int answers = file.answers;
    ASSERT_TRUE(run_until([&] { return file.answers > answers && !file.is_asking(); }));

    is_synced = false;
    g_bus_unown_name(name);
    EXPECT_TRUE(run_until([&] { return file.emblems.empty(); }));
}

TEST_F(nautilus_extension, offers_the_page_on_the_folder_of_the_virtual_disk) {
    const std::string home = std::getenv("HOME"), id = "{0A17B3CE-E591-426b-A3C1-E8D9F163F21E}";
    const std::string entry =
        "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\MyComputer\\NameSpace\\" + id;
    const std::string bag = "CLSID\\" + id + "\\Instance\\InitPropertyBag";
    shown_file disk(*session_->extension, home + "/My_disk"),
        other(*session_->extension, home + "/My_disk/a");
    auto* const provider = NAUTILUS_MENU_PROVIDER(session_->extension->object());
    const auto labels = [&](const std::vector<shown_file*>& chosen) {
        GList* files = nullptr;
        for (const shown_file* file : chosen) files = g_list_append(files, file->info());
        auto found = labels_of(nautilus_menu_provider_get_file_items(provider, files));
        g_list_free(files);
        return found;
    };
    EXPECT_THAT(labels({&disk}), IsEmpty());
    write_value(registry_root::current_user, entry, "My_disk");
    write_value(registry_root::classes_root, bag, "");
    ASSERT_TRUE(platform::registry_key(registry_root::classes_root, bag).write_text("Target", "C:\\my_disk"));
    session_->announce({});
    EXPECT_TRUE(run_until([&] { return !labels({&disk}).empty(); }));
    EXPECT_THAT(labels({&disk}), ElementsAre("My__disk"));
    EXPECT_THAT(labels_of(nautilus_menu_provider_get_background_items(provider, disk.info())),
                ElementsAre("My__disk"));
    EXPECT_THAT(labels({&other}), IsEmpty());
    EXPECT_THAT(labels({&disk, &other}), IsEmpty());
    platform::registry_key(registry_root::current_user, entry).delete_tree();
    session_->announce({});
    EXPECT_TRUE(run_until([&] { return labels({&disk}).empty(); }));
}

} // namespace

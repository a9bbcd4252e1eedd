// The handlers and the engine's real pipe.
#include "framework/loaded_frame.h"
#include "platform/files/path.h"
#include "platform/settings/registry.h"
#include "plugin_support/com/module_frame.h"
#include "shell/overlay/overlay_library.h"
#include "support/environment.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"
#include "sync_engine/state/icons/file_icon.h"

namespace olbrisk {
namespace {

using halvesta::file_state;
using platform::registry_key;
using platform::registry_root;

// The engine's part that serves the handlers.
class icon_server {
public:
    // The global frame pointer is set before anything is built and cleared only after the parts
    // are gone, so code that consults it in between finds this frame.
    explicit icon_server(const scratch_folder& folder) {
        plugin_support::module_frame = frame_.frame.get();
        frame_.run([this] {
            // The icons are built from the database, so the database has to come first.
            database_.emplace();
            icons_.emplace(*database_, [](const std::vector<std::u16string>&) {});
        });
        EXPECT_TRUE(database_->open(halvesta::file_path::from_utf8(folder.path())));
        // This folder is the root that the states are relative to: u"/Docs/a" in set() stands for
        // Norvek\Docs\a in the scratch folder.
        EXPECT_TRUE(database_->set_norvek_path(platform::to_utf16(folder.path("Norvek"))));
    }
    ~icon_server() {
        // Takes the parts down in the reverse order of building, again through the frame, because
        // the icons were given the database.
        frame_.run([this] {
            icons_.reset();
            database_.reset();
        });
        plugin_support::module_frame = nullptr;
    }

    void set(std::vector<halvesta::icon_listener::path_state> states) {
        icons_->set_states(std::move(states));
    }

private:
    framework::loaded_frame frame_;
    // Both are optional so that they can be built and destroyed inside frame_.run instead of
    // together with the members.
    std::optional<halvesta::SyncDatabase> database_;
    std::optional<halvesta::FileIcon> icons_;
};

class overlay_handlers : public testing::Test {
protected:
    // The order of these members matters: environment_ takes its path from folder_, and the
    // library is loaded only once XDG_CONFIG_HOME points into that folder. They are destroyed in
    // reverse, so the library goes first.
    const scratch_folder folder_;
    const environment environment_{{"XDG_CONFIG_HOME"}, {{"XDG_CONFIG_HOME", folder_.native() / "config"}}};
    const overlay_library library_;
};

TEST_F(overlay_handlers, claim_the_files_of_their_state) {
    for (const char* name : {"Docs/a", "Docs/b", "Bad/c"}) folder_.write("Norvek/" + std::string(name));
    icon_server engine(folder_);
    // The folders get the state synced themselves, yet each holds a file in another state. The
    // handlers are expected to go by the content: Docs counts as syncing because of b, and Bad as
    // failed because of c.
    engine.set({{u"/Docs", file_state::synced},
                {u"/Docs/a", file_state::synced},
                {u"/Docs/b", file_state::syncing},
                {u"/Bad", file_state::synced},
                {u"/Bad/c", file_state::failed}});
    const auto synced = library_.make_handler(synced_handler),
               syncing = library_.make_handler(syncing_handler), error = library_.make_handler(error_handler);
    const std::string root = folder_.path("Norvek");
    EXPECT_FALSE(claims(synced, root + "\\Docs\\a")); // the program does not run

    const platform::unique_handle window = open_main_window();
    // Pairs each path with the one handler that may claim it, or with nullptr if none may. The
    // second path differs from the first only in case. The path with "2" begins with the same text
    // as the root but does not lie below it.
    const std::pair<std::string, com_ptr<IShellIconOverlayIdentifier>> cases[] = {
        {root + "\\Docs\\a", synced},
        {platform::to_lower(root) + "\\DOCS\\A", synced},
        {root + "\\Docs", syncing},
        {root + "\\Bad", error},
        {root + "\\Bad\\c", error},
        {root + "\\unknown", nullptr},
        {root, nullptr},
        {root + "2\\Docs", nullptr},
        {folder_.path(), nullptr},
        {"", nullptr},
    };
    // Asks all three handlers about each of the ten paths, so a path claimed by two handlers fails
    // as well. Only an expected claim is asked for repeatedly, since an answer that comes too late
    // looks like a refusal.
    for (const auto& [path, owner] : cases)
        for (const auto& handler : {synced, syncing, error})
            EXPECT_EQ(handler == owner ? claims_at_last(handler, path) : claims(handler, path),
                      handler == owner)
                << path;

    // Only b changes. With it synced nothing in Docs is syncing any more, so the folder has to
    // move from the syncing handler to the synced one.
    engine.set({{u"/Docs/b", file_state::synced}});
    EXPECT_TRUE(claims_at_last(synced, root + "\\Docs"));
}

TEST_F(overlay_handlers, leave_the_process_that_loads_them_as_it_was) {
    icon_server engine(folder_);
    // No such file is written to the folder; the state alone has to be enough for a claim.
    engine.set({{u"/a", file_state::synced}});
    const platform::unique_handle window = open_main_window();
    const std::string host = *platform::native_path(platform::library_path("guest_host"));
    // Single quotes keep the shell from taking the backslashes in the Windows path as escapes, and
    // keep paths with spaces in one piece.
    std::string command = "'" + host + "' '" + folder_.path("Norvek\\a") + "'";
    for (const char* const library : {"Olbrisk.dll", "norvek-nautilus.so"})
        command += " '" + *platform::native_path(platform::library_path(library)) + "'";
    // The error output is merged into the normal output, so the test reads both as one stream.
    running_program guest(command + " 2>&1");
    EXPECT_EQ(guest.find_line(""), "claimed\n");
}

TEST_F(overlay_handlers, name_their_icons) {
    // Only the first element names its type; the list takes its element type from it and the other
    // two are converted.
    for (const auto& [id, name] : {std::pair{synced_handler, "synced.ico"},
                                   {syncing_handler, "syncing.ico"},
                                   {error_handler, "errors.ico"}}) {
        const auto handler = library_.make_handler(id);
        // The buffer is filled with x so that the end of the text has to come from the handler.
        // Without a terminator from it, the string read below would run on through the remaining
        // x's and not match.
        std::u16string buffer(1000, u'x');
        // The start values differ from the expected zeros, so a handler that writes nothing is
        // noticed.
        std::int32_t index = -1, priority = -1;
        std::uint32_t flags = 0;
        EXPECT_EQ(handler->GetPriority(&priority), S_OK);
        EXPECT_EQ(priority, 0);
        ASSERT_EQ(handler->GetOverlayInfo(buffer.data(), 1000, &index, &flags), S_OK);
        EXPECT_EQ(index, 0);
        EXPECT_EQ(flags, IShellIconOverlayIdentifier::has_icon_file);
        const std::u16string icon = buffer.c_str();
        const std::string library = platform::library_path("Olbrisk.dll");
        const std::string folder = library.substr(0, library.rfind('\\'));
        EXPECT_EQ(platform::to_utf8(icon), folder + "\\OlbriskOverlays\\icons\\" + name);
        EXPECT_TRUE(std::filesystem::exists(*platform::native_path(platform::to_utf8(icon))));

        // The size counts the terminator. A path of 8 characters such as C:\a.ico does not fit
        // into 8 but fits into 9.
        const auto size = static_cast<std::int32_t>(icon.size());
        EXPECT_EQ(handler->GetOverlayInfo(buffer.data(), size, &index, &flags), E_FAIL);
        EXPECT_EQ(handler->GetOverlayInfo(buffer.data(), size + 1, &index, &flags), S_OK);
    }
}

// The first argument of DllInstall chooses between installing (1) and removing (0).
TEST_F(overlay_handlers, are_found_through_the_registry) {
    const auto install = library_.find<HRESULT(std::int32_t, const char16_t*)>("DllInstall");
    const std::string overlays = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\ShellIconOverlayIde"
                                 "ntifiers\\!!JixQuickmereExt";
    const registry_key program(registry_root::classes_root, "AppID\\{AB437328-99B9-4B17-8D65-6CBAC07994EA}");
    ASSERT_EQ(install(1, u"user"), S_OK);
    EXPECT_EQ(program.read_text(""), "Olbrisk");
    // Follows the entries as a reader of the registry would: the numbered overlay key gives a
    // class id, the id gives the path of the library, and the id also has to yield a working
    // handler.
    for (int i = 1; i <= 3; ++i) {
        const registry_key overlay(registry_root::local_machine, overlays + std::to_string(i));
        const std::string class_id = overlay.read_text("").value_or("");
        const registry_key server(registry_root::classes_root, "CLSID\\" + class_id + "\\InProcServer32");
        EXPECT_EQ(server.read_text(""), platform::library_path("Olbrisk.dll"));
        guid id;
        // The test stops here if the text is no id, because the next line uses what was parsed.
        ASSERT_TRUE(parse_guid(class_id, id));
        EXPECT_TRUE(library_.make_handler(id));
    }

    // The second round finds nothing left to remove and still has to succeed.
    for (int round = 0; round < 2; ++round) EXPECT_EQ(install(0, nullptr), S_OK);
    // The first overlay and the class of the synced handler stand for all three here.
    EXPECT_FALSE(registry_key(registry_root::local_machine, overlays + "1").exists());
    EXPECT_FALSE(
        registry_key(registry_root::classes_root, "CLSID\\{99588D16-5EF4-4919-ABC7-E068A0E1B13E}").exists());
    EXPECT_FALSE(program.exists());
    EXPECT_TRUE(registry_key(registry_root::classes_root, "AppID").exists()); // others use it too
}

TEST_F(overlay_handlers, come_from_class_factories) {
    const auto get_class = library_.find<decltype(DllGetClassObject)>("DllGetClassObject");
    const auto can_unload = library_.find<decltype(DllCanUnloadNow)>("DllCanUnloadNow");
    // Starts as some pointer that is not null, so that the check for null below shows that the
    // failed call cleared it.
    void* made = this;
    EXPECT_EQ(get_class(IUnknown::iid, IClassFactory::iid, &made), CLASS_E_CLASSNOTAVAILABLE);
    EXPECT_EQ(made, nullptr);
    EXPECT_EQ(get_class(synced_handler, IClassFactory::iid, nullptr), E_POINTER);
    EXPECT_EQ(get_class(synced_handler, IShellIconOverlayIdentifier::iid, &made), E_NOINTERFACE);
    // The refused calls above must not leave anything counted as in use. One living factory is
    // then enough to keep the library loaded.
    EXPECT_EQ(can_unload(), S_OK);
    const auto factory = library_.make_factory(synced_handler);
    EXPECT_EQ(can_unload(), S_FALSE);
    EXPECT_EQ(factory->LockServer(1), E_NOTIMPL);
    // Any outer object asks for aggregation, which is refused before the wanted interface matters.
    // The next call has no outer object and fails only because a handler is not a class factory.
    EXPECT_EQ(factory->CreateInstance(factory.get(), IUnknown::iid, &made), CLASS_E_NOAGGREGATION);
    EXPECT_EQ(factory->CreateInstance(nullptr, IClassFactory::iid, &made), E_NOINTERFACE);
}

} // namespace
} // namespace olbrisk

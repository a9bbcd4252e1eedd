#include "platform/process/module.h"

#include "platform/error.h"
#include "platform/files/path.h"
#include "platform/islands/counter.h"

#include "interfaces/com/plugin_exports.h"
#include "support/running_program.h"
#include "support/scratch_folder.h"

#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <set>

namespace {

using namespace platform;
using testing::Contains;

com_ptr<ICounter> make_counter(const unique_handle& library) {
    com_ptr<IClassFactory> factory;
    com_ptr<ICounter> made;
    if (const auto get = find_function<decltype(DllGetClassObject)>(library.get(), "DllGetClassObject"))
        get(counter_class, IClassFactory::iid, factory.out_void());
    if (factory) factory->CreateInstance(nullptr, ICounter::iid, made.out_void());
    return made;
}

TEST(module, shares_no_static_with_its_neighbours) {
    const std::int32_t own = make_object<counter>()->Count();
    const unique_handle rook = load_library("Rook.dll");
    const unique_handle crow = load_library("crow.dll"); // any case
    ASSERT_TRUE(rook && crow);
    EXPECT_EQ(make_counter(rook)->Count(), 3);
    EXPECT_EQ(make_counter(rook)->Count(), 6);
    EXPECT_EQ(make_counter(crow)->Count(), 3);
    EXPECT_EQ(make_object<counter>()->Count(), own + 3);
}

TEST(module, starts_afresh_when_it_is_loaded_again) {
    for (int time = 0; time < 2; ++time) {
        const unique_handle rook = load_library("Rook.dll");
        EXPECT_EQ(make_counter(rook)->Count(), 3);
    }
    EXPECT_FALSE(loaded_library_path("Rook.dll"));
}

TEST(module, counts_its_locks_alone) {
    const unique_handle rook = load_library("Rook.dll"), crow = load_library("Crow.dll");
    const auto can_unload = [](const unique_handle& library) {
        return find_function<decltype(DllCanUnloadNow)>(library.get(), "DllCanUnloadNow")();
    };
    const com_ptr<ICounter> alive = make_counter(rook);
    EXPECT_EQ(can_unload(rook), S_FALSE);
    EXPECT_EQ(can_unload(crow), S_OK);
    EXPECT_EQ(library_locks, 0);
}

TEST(module, exports_only_what_is_named) {
    running_program listing("nm --dynamic --defined-only --format=just-symbols '" +
                            native_path(library_path("Rook.dll")).value() + "'");
    for (const char* const name :
         {"DllCanUnloadNow\n", "DllGetClassObject\n", "DllRegisterServer\n", "DllUnregisterServer\n", ""})
        EXPECT_EQ(listing.find_line(""), name);
}

TEST(module, finds_only_the_exports_of_the_library_itself) {
    const unique_handle rook = load_library("Rook.dll");
    EXPECT_EQ(find_export(rook.get(), "malloc"), nullptr);
    EXPECT_EQ(last_error(), export_not_found);
}

TEST(module, says_why_it_cannot_load) {
    const scratch_folder folder;
    folder.write("Pigeon.dll", "a text");
    EXPECT_FALSE(load_library(folder.path("Pigeon.dll")));
    EXPECT_EQ(last_error(), not_a_library);
    EXPECT_FALSE(load_library("Pigeon.dll"));
    EXPECT_EQ(last_error(), library_not_found);
}

TEST(module, is_found_by_a_code_address) {
    const unique_handle rook = load_library("Rook.dll");
    const auto module = find_module(find_export(rook.get(), "DllCanUnloadNow"));
    ASSERT_TRUE(module);
    EXPECT_EQ(module->path, library_path("Rook.dll"));
    EXPECT_EQ(loaded_library_path("ROOK.DLL"), module->path);

    EXPECT_EQ(find_module(reinterpret_cast<void*>(&make_counter))->path, program_path());
    EXPECT_TRUE(program_path().ends_with("\\platform_tests"));

    const int data = 0;
    EXPECT_FALSE(find_module(&data));
    EXPECT_TRUE(is_readable(&data));
    EXPECT_FALSE(is_readable(nullptr));
    EXPECT_FALSE(is_readable(reinterpret_cast<void*>(0x10)));
}

TEST(module, lists_what_the_process_has_mapped) {
    const unique_handle rook = load_library("Rook.dll");
    const std::vector<std::string> modules = loaded_modules();
    EXPECT_EQ(modules.front(), program_path());
    EXPECT_THAT(modules, Contains(library_path("Rook.dll")));

    std::set<std::string> listed, mapped;
    for (const std::string& module : modules)
        listed.insert(std::filesystem::canonical(native_path(module).value()));
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);)
        if (const std::size_t path = line.find('/'); path != line.npos && line.find(" r-xp ") != line.npos)
            mapped.insert(line.substr(path));
    EXPECT_EQ(listed, mapped);
    EXPECT_EQ(listed.size(), modules.size());
}

TEST(file_version, is_read_without_loading) {
    EXPECT_EQ(read_file_version("Rook.dll"), (file_version{1, 2, 3, 40000}));
    EXPECT_EQ(read_file_version(library_path("Crow.dll")), (file_version{1, 0, 0, 1}));
    EXPECT_FALSE(loaded_library_path("Rook.dll"));
    for (const char* other : {"Pigeon.dll", R"(Z:\bin\sh)", R"(Z:\etc\passwd)", R"(Z:\dev\null)", "Z:\\"})
        EXPECT_FALSE(read_file_version(other)) << other;
}

// Reading a damaged file terminates and stays in bounds, whatever its headers claim.
TEST(file_version, survives_any_damage) {
    const scratch_folder folder;
    const std::string path = folder.path("Damaged.dll");
    const std::filesystem::path file = folder.native() / "Damaged.dll";
    std::filesystem::copy_file(*native_path(library_path("Rook.dll")), file);
    std::fstream bytes(file, std::ios::binary | std::ios::in | std::ios::out);
    for (int position = 0; position < 1024; ++position) {
        const char sound = static_cast<char>(bytes.seekg(position).get());
        bytes.seekp(position).put('\xFF').flush();
        read_file_version(path);
        bytes.seekp(position).put(sound).flush();
    }
    EXPECT_TRUE(read_file_version(path));
    for (int size = 1024; size >= 0; --size) {
        std::filesystem::resize_file(file, size);
        read_file_version(path);
    }
}

} // namespace

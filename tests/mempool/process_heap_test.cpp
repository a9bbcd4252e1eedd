// The pool as the heap of the whole process.
#include "mempool/mempool.h"

#include <dlfcn.h>
#include <filesystem>
#include <gmock/gmock.h>
#include <new>
#include <sstream>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool pool_serves_new = false; // the sanitizers bring a heap of their own
#else
constexpr bool pool_serves_new = true;
#endif

// The path comes from the running program itself, so the working directory does not matter; the
// plug-in must lie next to the program.
const std::string plugin_path =
    std::filesystem::read_symlink("/proc/self/exe").replace_filename("mempool_plugin.dll");

// The plug-in, loaded while this object lives.
class loaded_plugin {
public:
    // RTLD_NOW resolves the symbols at once, so a missing one fails here and not in the middle of
    // a test.
    loaded_plugin() : library_(dlopen(plugin_path.c_str(), RTLD_NOW | RTLD_LOCAL)) {
        if (library_ == nullptr) throw std::runtime_error(dlerror());
    }
    ~loaded_plugin() { dlclose(library_); }
    loaded_plugin(const loaded_plugin&) = delete;
    loaded_plugin& operator=(const loaded_plugin&) = delete;

    // The result is valid only while this object lives. Nothing checks that the type fits the
    // symbol, and an unknown name gives a null pointer.
    template <class Function>
    Function* function(const char* name) const {
        return reinterpret_cast<Function*>(dlsym(library_, name));
    }

private:
    void* library_;
};

TEST(process_heap, every_operator_comes_from_the_pool) {
    if (!pool_serves_new) GTEST_SKIP() << "the sanitizer brings its own heap";
    // These are the mangled names of operator new and delete, plain and for arrays, with and
    // without a size and an alignment. The lookup finds the definition that wins in this process,
    // and dladdr names the library that holds it.
    for (const char* name : {"_Znwm", "_Znam", "_ZnwmSt11align_val_t", "_ZnamSt11align_val_t", "_ZdlPv",
                             "_ZdaPv", "_ZdlPvm", "_ZdaPvm", "_ZdlPvSt11align_val_t", "_ZdaPvSt11align_val_t",
                             "_ZdlPvmSt11align_val_t", "_ZdaPvmSt11align_val_t"}) {
        Dl_info found{};
        ASSERT_NE(dladdr(dlsym(RTLD_DEFAULT, name), &found), 0) << name;
        EXPECT_THAT(found.dli_fname, testing::EndsWith("/Yemmet.dll")) << name;
    }
}

TEST(process_heap, the_cpp_library_frees_what_a_plugin_allocated) {
    const loaded_plugin plugin;
    std::string text;
    plugin.function<void(std::string&)>("write_text")(text);
    EXPECT_EQ(text, std::string(1000, 'x'));
    // The C++ library itself replaces the block by a larger one here.
    std::istringstream line(std::string(5000, 'y'));
    std::getline(line, text);
    EXPECT_EQ(text, std::string(5000, 'y'));
}

TEST(process_heap, a_plugin_starts_afresh_when_it_is_loaded_again) {
    std::string text;
    for (int round = 0; round < 3; ++round) {
        const loaded_plugin plugin;
        auto* count_calls = plugin.function<std::size_t()>("count_calls");
        // The static list of the plug-in must be built anew in each round; a library that stayed
        // loaded would answer 3 in the second one.
        EXPECT_EQ(count_calls(), 1);
        EXPECT_EQ(count_calls(), 2);
        plugin.function<void(std::string&)>("write_text")(text);
    }
    // RTLD_NOLOAD only returns a library that is still loaded, so null proves that the last
    // dlclose really removed it.
    EXPECT_EQ(dlopen(plugin_path.c_str(), RTLD_NOW | RTLD_NOLOAD), nullptr);
    EXPECT_EQ(text, std::string(1000, 'x')) << "blocks outlive the library that took them";
}

TEST(process_heap, new_aligns_as_asked) {
    for (std::size_t alignment = 1; alignment <= 1 << 17; alignment *= 2) {
        for (const std::size_t size : {0, 1, 100, 5000, 40000}) {
            const auto wanted = static_cast<std::align_val_t>(alignment);
            void* block = operator new(size, wanted);
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % alignment, 0) << size << " by " << alignment;
            operator delete(block, size, wanted);
        }
    }
}

TEST(process_heap, new_reports_that_memory_ran_out) {
    if (!pool_serves_new) GTEST_SKIP() << "the sanitizer brings its own heap";
    static int asked;
    asked = 0;
    // A failing operator new calls the handler and tries again. The second call removes the
    // handler, so the next failure throws: asked ends at 2.
    const std::new_handler before = std::set_new_handler([] {
        if (++asked == 2) std::set_new_handler(nullptr);
    });
    volatile std::size_t too_much = std::size_t{1} << 62;
    EXPECT_THROW(static_cast<void>(operator new(too_much)), std::bad_alloc);
    EXPECT_EQ(asked, 2);
    std::set_new_handler(before);
    EXPECT_EQ(operator new(too_much, std::nothrow), nullptr);
    EXPECT_EQ(block_alloc(too_much), nullptr);
}

TEST(process_heap, a_fork_leaves_the_child_a_sound_pool) {
    const auto use = [] {
        for (std::size_t size = 32; size <= 32768; size *= 2) block_free(block_alloc(size));
        slip_free(slip_alloc());
    };
    // These threads may be inside the pool at the moment of a fork. The child has only the forking
    // thread, so a lock that another one held would never be released there.
    std::vector<std::jthread> busy;
    for (int i = 0; i < 4; ++i)
        busy.emplace_back([use](std::stop_token stop) {
            while (!stop.stop_requested()) use();
        });
    for (int i = 0; i < 50; ++i) {
        const pid_t child = fork();
        if (child == 0) {
            alarm(60); // in case of a deadlock
            use();
            // Leaves without running the destructors and exit handlers that the child has copied
            // from the parent.
            _exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        ASSERT_EQ(status, 0);
    }
}

TEST(process_heap, notices_a_slip_that_is_freed_twice) {
    constexpr const char* complaint = "is_free.* NOT TURE";
    std::vector<void*> slips(1000); // they fill whole chunks
    std::ranges::generate(slips, slip_alloc);
    const auto free_all = [&] { std::ranges::for_each(slips, slip_free); };
    // The statement of a death test runs in a child process, so the slips stay allocated here and
    // free_all below frees each one once.
    EXPECT_DEATH((slip_free(slips[500]), slip_free(slips[500])), complaint);
    EXPECT_DEATH((free_all(), slip_free(slips[500])), complaint); // whose chunk was given back
    free_all();
}

TEST(process_heap, debugging_hooks) {
    EXPECT_DEATH(
        block_size(nullptr),
        R"(\("memory_size calls not debug", false\) NOT TURE, FILE: .*memory_pool.cpp, LINE: [0-9]+)");
    mm_clear();
    // Everything starts at 1, so the zeros below can only come from mm_debugger.
    std::uint32_t slips[9], blocks[8], count = 1;
    std::fill_n(slips, 9, 1);
    std::fill_n(blocks, 8, 1);
    mm_debugger(slips, blocks, nullptr, &count);
    EXPECT_THAT(slips, testing::Each(0));
    EXPECT_THAT(blocks, testing::Each(0));
    EXPECT_EQ(count, 0);
}

} // namespace

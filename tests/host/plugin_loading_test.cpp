/*
 * Runs the host with plug-ins that obey the test and checks when they load, answer queries and
 * unload. Each test builds a scripted_host from a table of names and delays, puts handlers into
 * the shared script, calls Init, makes requests and ends with Uninit. Three views are compared,
 * and they can differ: the script's events tell which plug-ins ran, loaded() what the host lists,
 * and loaded_library_path what is still mapped. Handlers run inside the host's own calls, so a
 * query made by a handler enters the host again.
 */
#include "host/scripted_host.h"
#include "platform/process/module.h"
#include "platform/threads/message_queue.h"

#include <filesystem>
#include <future>
#include <syslog.h>
#include <thread>

namespace pindrel {
namespace {

using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;

// Queries the host on another thread and waits for the result, as a plug-in with workers does when it
// unloads.
bool another_thread_finds(scripted_host& host, std::string_view plugin) {
    // The wait in get() matters: when an unload handler calls this, a host that held the query
    // back until the unload was over would never return.
    return std::async(std::launch::async, [&] { return host.offers(plugin); }).get();
}

TEST(plugin_loading, loads_at_the_start_after_a_delay_and_on_request) {
    constexpr int hour = 60 * 60 * 1000;
    // A delay of 0 loads in Init, a positive one after that many milliseconds, and -1 only on
    // request.
    scripted_host system{{"finch", 0}, {"heron", hour}, {"wren", -1}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll"));
    // The timers get their chance here, but heron is due only after 3,600,000 ms.
    system.pass(1001);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll"));
    system.pass(hour);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll", "heron.dll"));
    EXPECT_TRUE(system.offers("wren"));
    EXPECT_TRUE(system.offers("finch"));
    EXPECT_EQ(system.host->Uninit(), S_OK);
    // Unloading runs in the reverse order of loading, whatever caused each load.
    EXPECT_THAT(system.script->events, ElementsAre("+finch", "+heron", "+wren", "-wren", "-heron", "-finch"));
    EXPECT_THAT(system.loaded(), IsEmpty());
}

TEST(plugin_loading, works_in_every_mode_of_the_frame) {
    const struct {
        const char *section, *key;
        // True where the handlers must run on the thread that called Init, false where they must
        // run on another.
        bool on_this_thread;
    } modes[] = {
        {"no", "mode", false}, {"system", "force_win98", false}, {"asyn_frame", "run_in_ui_thread", true}};
    for (const auto& [section, key, on_this_thread] : modes) {
        SCOPED_TRACE(key);
        scripted_host system{{"finch", 0}, {"wren", -1}};
        plugin_settings(*system.settings).set_int(section, key, 1);
        // The starter is captured when the lambda is made, on the test's thread; the other id is
        // taken when a handler runs.
        const auto check_thread = [&, starter = platform::current_thread_id()] {
            EXPECT_EQ(platform::current_thread_id() == starter, on_this_thread);
            return S_OK;
        };
        system.script->on_load = system.script->on_unload = {{"finch", check_thread}, {"wren", check_thread}};
        ASSERT_EQ(system.host->Init({}), S_OK);
        // The requests come from a third thread, so that in each mode the host has to carry them
        // over to the thread where plug-ins run.
        const auto worker = platform::start_thread([&] {
            EXPECT_TRUE(system.offers("wren"));
            EXPECT_EQ(system.host->UnloadPlugin(STRING_EX("wren.dll")), S_OK);
        });
        // With run_in_ui_thread the worker's requests are carried out on this thread, so it must
        // go on dispatching messages. A plain join would block both threads.
        platform::dispatch_messages_until(worker.get());
        EXPECT_EQ(system.host->Uninit(), S_OK);
        EXPECT_THAT(system.script->events, ElementsAre("+finch", "+wren", "-wren", "-finch"));
    }
}

TEST(plugin_loading, unloads_a_plugin_before_those_that_it_needed) {
    scripted_host system{{"finch", 0}, {"heron", -1}, {"wren", -1}};
    // Finch asks for wren during its own load, so wren is complete first although finch was
    // started first. The order of unloading follows completion, which lets finch use wren until
    // its end.
    system.script->on_load["finch"] = [&] { return system.offers("wren") ? S_OK : E_FAIL; };
    system.script->on_load["wren"] = [&] {
        EXPECT_FALSE(system.offers("finch")); // it is being loaded, and is not loaded again
        return S_OK;
    };
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_THAT(system.loaded(), ElementsAre("wren.dll", "finch.dll"));
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_THAT(system.script->events, ElementsAre("+wren", "+finch", "-finch", "-wren"));
}

TEST(plugin_loading, forgets_a_plugin_that_fails) {
    scripted_host system{{"finch", 0}};
    system.script->on_load["finch"] = [] { return E_FAIL; };
    // Init succeeds even though a plug-in of the table has failed.
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_THAT(system.loaded(), IsEmpty());
    // The failed library is unmapped as well, not just left out of the list.
    EXPECT_FALSE(platform::loaded_library_path("finch.dll"));

    // From here a load would succeed, so a list that stays empty shows that none was tried.
    system.script->on_load.clear();
    system.pass(1001);
    EXPECT_THAT(system.loaded(), IsEmpty()); // the timer does not retry it
    // A request, unlike the timer, does try again.
    EXPECT_TRUE(system.offers("finch"));
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_FALSE(platform::loaded_library_path("finch.dll"));
}

TEST(plugin_loading, logs_each_reason_for_a_failure_once) {
    scripted_host system{{"finch", 0}, {"missing", 0}};
    system.script->on_load["finch"] = [] { return E_FAIL; };
    // LOG_PERROR copies each message to stderr behind the name "log". This has to precede Init,
    // which already logs.
    openlog("log", LOG_PERROR, LOG_USER);
    testing::internal::CaptureStderr();
    ASSERT_EQ(system.host->Init({}), S_OK);
    // Both plug-ins now fail for the second time with the same reason: four failures, but two
    // lines in the log.
    EXPECT_FALSE(system.offers("missing"));
    EXPECT_FALSE(system.offers("finch"));
    const std::string lines = testing::internal::GetCapturedStderr();
    // Without LOG_PERROR the later tests no longer print their messages to stderr.
    openlog(nullptr, 0, LOG_USER);
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_EQ(lines, "log: loading a plug-in has failed: finch.dll refuses, result 80004005\n"
                     "log: loading a plug-in has failed: missing.dll, error 126\n");
}

TEST(plugin_loading, tries_again_at_the_start_when_a_request_came_too_early) {
    scripted_host system{{"finch", 0}, {"heron", 0}, {"wren", 0}};
    // Finch succeeds only if wren is refused, and wren fails while no event is logged. So finch's
    // request fails, "+finch" is logged, heron follows, and wren succeeds when its own turn comes.
    system.script->on_load["finch"] = [&] { return system.offers("wren") ? E_FAIL : S_OK; };
    system.script->on_load["wren"] = [&] { return system.script->events.empty() ? E_FAIL : S_OK; };
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll", "heron.dll", "wren.dll"));
    EXPECT_EQ(system.host->Uninit(), S_OK);
}

TEST(plugin_loading, refuses_requests_while_a_plugin_unloads) {
    scripted_host system{{"finch", 0}, {"heron", 0}, {"wren", -1}};
    // Asks on the thread that runs the unload and on another one; both must be refused at once
    // instead of waiting.
    const auto ask = [&] {
        EXPECT_FALSE(system.offers("wren"));
        EXPECT_FALSE(another_thread_finds(system, "wren"));
        return S_OK;
    };
    // Heron's handler runs in UnloadPlugin and finch's in Uninit, so both ways of unloading are
    // covered.
    system.script->on_unload = {{"finch", ask}, {"heron", ask}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    EXPECT_EQ(system.host->UnloadPlugin(STRING_EX("heron.dll")), S_OK);
    // The plug-in is no longer loaded, which is an error of its own and runs no second handler.
    EXPECT_EQ(system.host->UnloadPlugin(STRING_EX("heron.dll")), E_UNEXPECTED);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll"));
    EXPECT_TRUE(system.offers("wren")); // refused only during the unload
    EXPECT_EQ(system.host->UnloadPlugin(STRING_EX("wren.dll")), S_OK);
    EXPECT_TRUE(platform::loaded_library_path("wren.dll")); // its code may still be running
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_FALSE(platform::loaded_library_path("wren.dll"));
    EXPECT_THAT(system.script->events, ElementsAre("+finch", "+heron", "-heron", "+wren", "-wren", "-finch"));
}

TEST(plugin_loading, keeps_the_code_of_objects_in_use) {
    scripted_host system{{"heron", 0}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    com_ptr<IUnknown> service;
    // The service is the plug-in object itself, so this reference outlives Uninit and points into
    // heron.dll.
    system.host->QueryObject(service_of("heron"), service.out_void());
    EXPECT_EQ(system.host->Uninit(), S_OK);
    service = nullptr; // Release runs the plug-in's code
    EXPECT_TRUE(platform::loaded_library_path("heron.dll"));
}

TEST(plugin_loading, loads_by_name) {
    scripted_host system{{"finch", -1}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    // The wrong class is refused before the plug-in's Load runs: the events show a single
    // "+finch".
    EXPECT_EQ(system.host->LoadPlugin(STRING_EX("finch.dll"), CLSID_ZuData), E_UNEXPECTED);
    EXPECT_EQ(system.host->LoadPlugin(STRING_EX("finch.dll"), script_plugin_class), S_OK);
    // Wren is not in the table, but a load by name does not need it to be.
    EXPECT_EQ(system.host->LoadPlugin(STRING_EX("wren.dll"), script_plugin_class), S_OK);
    // Loading it again succeeds without a second "+wren".
    EXPECT_EQ(system.host->LoadPlugin(STRING_EX("wren.dll"), script_plugin_class), S_OK);
    EXPECT_EQ(system.host->LoadPlugin(STRING_EX("none.dll"), script_plugin_class), E_FAIL);
    EXPECT_EQ(system.host->Uninit(), S_OK);
    EXPECT_THAT(system.script->events, ElementsAre("+finch", "+wren", "-wren", "-finch"));
}

TEST(plugin_loading, takes_a_list_in_place_of_the_table) {
    scripted_host system{{"heron", 0}, {"wren", -1}};
    // The list alternates library and class. Finch loads though the table lacks it, framework.dll
    // is not taken as a plug-in, and heron.dll at the end has no class and is skipped.
    const std::string class_id = ';' + plugin_support::guid_to_string(script_plugin_class) + ';';
    ASSERT_EQ(system.host->Init(STRING_EX("finch.dll" + class_id + "framework.dll" + class_id + "heron.dll")),
              S_OK);
    EXPECT_THAT(system.loaded(), ElementsAre("finch.dll"));
    // The table has wren, but the list replaces it.
    EXPECT_FALSE(system.offers("wren"));
    EXPECT_EQ(system.host->Uninit(), S_OK);
}

// Heron may stay mapped: one thread can hold a reference while another unloads it.
TEST(plugin_loading, serves_many_threads_at_once) {
    scripted_host system{{"finch", -1}, {"heron", -1}};
    ASSERT_EQ(system.host->Init({}), S_OK);
    {
        // The threads join at the end of this block, so the checks after it meet no request under
        // way.
        std::vector<std::jthread> threads;
        for (int n = 0; n < 6; ++n)
            threads.emplace_back([&] {
                for (int i = 0; i < 50; ++i) {
                    // The results are ignored, since a query is refused while another thread
                    // unloads a plug-in.
                    system.offers("heron");
                    system.offers("finch");
                    // A third name would mean that a plug-in is listed twice.
                    EXPECT_LE(system.loaded().size(), 2u);
                    system.host->UnloadPlugin(STRING_EX("heron.dll"));
                }
            });
    }
    EXPECT_TRUE(system.offers("heron"));
    EXPECT_TRUE(system.offers("finch"));
    EXPECT_EQ(system.host->Uninit(), S_OK);

    std::map<std::string, int> loaded;
    // Replays the log: a count of 2 would be a load on top of a load, and -1 an unload without
    // one. At the end each count must be back at 0.
    for (const std::string& event : system.script->events) {
        int& count = loaded[event.substr(1)];
        count += event.front() == '+' ? 1 : -1;
        EXPECT_TRUE(count == 0 || count == 1) << event;
    }
    EXPECT_EQ(loaded, (std::map<std::string, int>{{"finch", 0}, {"heron", 0}}));
}

// Linux lists a process's threads in /proc/self/task and its open descriptors in /proc/self/fd,
// one entry each.
std::ptrdiff_t count_entries(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

// A thread that was joined can be listed for another moment.
bool count_drops_to(std::ptrdiff_t count, const char* folder) {
    for (int i = 0; i < 5000 && count_entries(folder) > count; ++i) platform::sleep(1);
    return count_entries(folder) <= count;
}

// The threads of one plug-in query another all the time: whenever the host stops, some are waiting for it, or
// hold a reference to it.
TEST(plugin_loading, starts_and_stops_again_and_again) {
    scripted_host system{{"finch", 0}, {"wren", -1}};
    std::atomic<bool> stopped;
    std::vector<std::thread> workers;
    system.script->on_load["finch"] = [&] {
        // The previous run left this true, and the new workers would end at once.
        stopped = false;
        for (int i = 0; i < 3; ++i)
            workers.emplace_back([&] {
                while (!stopped) system.offers("wren");
            });
        return S_OK;
    };
    system.script->on_unload["finch"] = [&] {
        stopped = true;
        // A worker may be inside a query now, so the host must answer it during the unload, or
        // this join never returns.
        for (std::thread& worker : workers) worker.join();
        workers.clear();
        return S_OK;
    };

    std::ptrdiff_t threads = 0, descriptors = 0;
    for (int run = 0; run < 10; ++run) {
        ASSERT_EQ(system.host->Init({}), S_OK);
        ASSERT_EQ(system.host->Uninit(), S_OK);
        EXPECT_THAT(system.loaded(), IsEmpty());
        EXPECT_FALSE(platform::loaded_library_path("wren.dll"));
        // The first run sets the level, with whatever it leaves behind once; the nine others must
        // not add to it.
        if (run > 0) continue;
        threads = count_entries("/proc/self/task");
        descriptors = count_entries("/proc/self/fd");
    }
    EXPECT_TRUE(count_drops_to(threads, "/proc/self/task"));
    EXPECT_TRUE(count_drops_to(descriptors, "/proc/self/fd"));
}

} // namespace
} // namespace pindrel

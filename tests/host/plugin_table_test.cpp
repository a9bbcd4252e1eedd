/*
 * Checks the built-in plug-in table and the load delays that stored statistics can change in it.
 * The delays are stored first, because read_plugin_table takes them over when it builds the table.
 */
#include "host/plugin_table.h"

#include "host/stores/setting.h"
#include "host/stores/stat_data.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace pindrel {
namespace {

TEST(plugin_table, is_built_in_with_delays_that_can_be_changed) {
    const scratch_folder folder;
    setting settings("");
    stat_data statistics(folder.path("norvek.dat"), settings);
    statistics.set_int(load_delay_section, "Ferrant.dll", 5000);
    statistics.set_int(load_delay_section, "Quorel.dll", 5000); // but not this one
    plugin_table table = read_plugin_table(settings, statistics);
    const auto delay_of = [&](const char* library) { return table.find(library)->load_delay; };
    EXPECT_EQ(delay_of("Ferrant.dll"), 5000);
    EXPECT_EQ(delay_of("Quorel.dll"), 0);
    EXPECT_EQ(delay_of("Halvesta.dll"), 2000);
    EXPECT_EQ(delay_of("stat.dll"), plugin_entry::on_request);
    EXPECT_EQ(table.plugins.size(), 9u);
    // A service whose library had no entry in the table could not be loaded on request.
    for (const auto& [service, library] : table.providers) EXPECT_TRUE(table.find(library)) << library;
}

} // namespace
} // namespace pindrel

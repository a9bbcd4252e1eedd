/*
 * Checks that peer_conf keeps signed values in a text file and gives back only what it wrote
 * itself. Each test sets values, saves, and opens a second store on the same file, so the answers
 * come from the disk and not from memory.
 */
#include "host/stores/peer_conf.h"

#include "platform/files/whole_file.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace {

using namespace pindrel;

class peer_configuration : public testing::Test {
protected:
    peer_conf open() const { return peer_conf(file, settings); }

    const scratch_folder folder;
    const std::string file = folder.path("pconf.ini");
    const setting settings{""};
};

TEST_F(peer_configuration, persists_when_it_is_saved) {
    {
        peer_conf store = open();
        store.set_string("Agent", "Host", " a = b ");
        // Section names are case-sensitive: this empty value must not replace the one above.
        store.set_string("agent", "Host", "");
        EXPECT_TRUE(store.save());
        // Ending the block must not write this; only save() does.
        store.set_string("Agent", "Host", "never saved");
    }
    EXPECT_EQ(open().find_string("Agent", "Host"), " a = b ");
    EXPECT_EQ(open().find_string("agent", "Host"), "");
    // The signatures are the SHA-1 digests of "N5cJ9hKs2pWd7GtA a = b Host" and "N5cJ9hKs2pWd7GtAHost".
    EXPECT_EQ(platform::read_whole_file(file),
              "[Agent]\r\nHost= a = b \r\n\r\n"
              "[Agent_sig]\r\nHost=74CC85EDAA93AC1FABB4727B35BF626B97C2998B\r\n\r\n"
              "[agent]\r\nHost=\r\n\r\n"
              "[agent_sig]\r\nHost=365BC9D947CFD5C56DCE89B22ED803DC777DB03B\r\n\r\n");
}

TEST_F(peer_configuration, rejects_what_others_write) {
    // The entry is well formed, but its signature is not the digest of its value, so it counts as
    // absent.
    folder.write("pconf.ini", "loose\r\n[a]\r\nk=v\r\n[a_sig]\r\nk=0123456789012345678901234567890123456789");
    EXPECT_FALSE(open().find_string("a", "k"));
}

TEST_F(peer_configuration, lets_no_entry_touch_another) {
    peer_conf store = open();
    store.set_string("good", "k", "v");
    const struct {
        // Written as they are, these would start a section or a line of their own, or move the
        // border between key and value.
        const char *section, *key, *value;
    } hostile[] = {
        {"a]\r\n[good", "k", "x"},
        {"a", "[good]", "x"},
        {"a", "b\r\n[good]\r\nk", "x"},
        {"a", "b", "x\r\n[good]"},
        {"a", "b", "\n[good]"},
        {"a", "k=", "x"},
        {"a", "", "x"},
    };
    for (const auto& each : hostile) store.set_string(each.section, each.key, each.value);
    store.set_string("a", "k", "v");
    // A bracket alone does no harm in a section name, so this entry is kept.
    store.set_string("a]", "k", "w");
    EXPECT_TRUE(store.save());

    const peer_conf read = open();
    EXPECT_EQ(read.find_string("good", "k"), "v");
    EXPECT_EQ(read.find_string("a", "k"), "v");
    EXPECT_EQ(read.find_string("a]", "k"), "w");
    EXPECT_FALSE(read.find_string("a", "b"));
}

} // namespace

/*
 * Follows the name of a download from its start to its end, with real folders and made-up sources.
 * A situation holds the facts, and download turns them into the records that the namer works on
 * and answers its questions about sources. first_name chooses a name and numbers it if it is
 * taken, write feeds in bytes that may reveal the type, and final_name gives the name for the
 * finished file. The last test calls choose_source_name directly, without a namer.
 */
#include "download/tasks/naming/file_namer.h"

#include "download/tasks/naming/safe_name.h"
#include "download/tasks/naming/source_choice.h"
#include "download/tasks/progress/cfgfile_manager.h"
#include "platform/text/text.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/back_agent.h"
#include "support/listing_agent.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

namespace ferrant {
namespace {

using testing::EndsWith;
using testing::SizeIs;

// Makes "avi" and "rar" the listed extensions while it exists.
class listed_extensions {
public:
    // The agent is a global of the module, so two of these objects must not overlap: the first to
    // go would take the list from the other.
    listed_extensions() { plugin_support::module_back_agent = platform::make_object<listing_agent>(); }
    ~listed_extensions() { plugin_support::module_back_agent = nullptr; }
};

// The name differs from the one in the URL and a size is given, as after a reply from the server.
name_source answered(const std::string& name, std::uint64_t size = 1) {
    return {.file_name = name, .url_file_name = "get.php", .size = size};
}
// Nothing is known but the URL, so both names are the same and the size keeps its default.
name_source silent(const std::string& name) {
    return {.file_name = name, .url_file_name = name};
}

// What is known about a download when it is named.
struct situation {
    std::string name = "start";
    bool name_given = false;
    bool keeps_name = false;
    bool by_cid = false;
    resource_mode mode = resource_mode::all_sources;
    std::uint64_t size = 0;
    std::string forced, alternative, hub_extension;
    name_source origin = silent("start");
    std::vector<name_source> others;
};

// A namer with its records. The URL of a source is its file name.
class download final : private name_sources {
public:
    explicit download(situation facts) : facts_(std::move(facts)) {
        parameters_.is_name_given = facts_.name_given;
        parameters_.mode = facts_.mode;
        // A true keeps_name leaves the default policy in place, which is the one that holds on to
        // the caller's name.
        if (!facts_.keeps_name) parameters_.naming_policy = 0;
        info_.hub_file_extension = facts_.hub_extension;
        file.set_folder(folder.path(""));
        file.set_file_name(facts_.name);
        file.set_file_size(facts_.size);
        record.forced_name = facts_.forced;
        record.alternative_name = facts_.alternative;
    }

    // The name is chosen before it is made unique, as a number found for the old name would say
    // nothing about the new one.
    std::string first_name() {
        namer.choose_file_name(facts_.by_cid);
        namer.make_name_unique();
        return file.get_file_name();
    }
    std::string final_name() { return namer.final_name(file.get_file_name()); }
    void write(std::uint64_t position, std::string_view bytes) {
        namer.sniff_header({position, bytes.size()}, bytes.data());
    }

private:
    std::optional<name_source> origin() const override { return facts_.origin; }
    std::vector<name_source> others() const override { return facts_.others; }
    // Any URL is found, so a test can pass a bare file name as one.
    std::optional<name_source> find(std::string_view url) const override { return silent(std::string(url)); }

    const situation facts_;
    task_parameters parameters_{{}, {}};
    task_information info_;

public:
    const scratch_folder folder;
    file_information& file = *info_.file_info_ptr();
    cfgdata_info record;
    // This must stay the last member, as it is made from those above. The constructor's body fills
    // in the records only after the namer exists.
    file_namer namer{parameters_, info_, record, *this};
};

// Where a row gives no last name, the first one must hold to the end. For the given name "my.txt"
// the type of the origin replaces the extension and gives "my.avi", but ".v2" does not count as a
// type, so "my.v2" becomes "my.v2.avi".
TEST(file_namer, names_a_download_at_its_start_and_its_end) {
    // The URL has a query, so ".php" gives way to the extension from the hub, which is also put in
    // lower case: "get.zip".
    const name_source script{.file_name = "get.php", .size = 1, .url_has_query = true};
    // The picture has the larger source size and wins for a download of up to 10'485'759 bytes.
    // From 10'485'760 bytes on, the film wins instead.
    const std::vector<name_source> pictures = {answered("cover.jpg", 2), answered("film.mp4")};
    const struct {
        situation facts;
        std::string first, last = first;
    } cases[] = {
        {{.origin = answered("Film.AVI")}, "Film.AVI"},
        {{.name = "old.avi", .origin = answered("film.avi")}, "old.avi"},
        {{.name = "old.avi", .mode = resource_mode::origin_only, .origin = answered("film.avi")}, "film.avi"},
        // The caller's name.
        {{.name = "my.txt", .keeps_name = true, .alternative = "x", .origin = answered("a.avi")}, "my.txt"},
        {{.name = "my.txt", .name_given = true, .origin = answered("film.avi")}, "my.avi"},
        {{.name = "my.v2", .name_given = true, .origin = answered("film.avi")}, "my.v2.avi"},
        {{.name = "my.txt", .name_given = true, .origin = answered("film")}, "my.txt"},
        {{.keeps_name = true, .forced = "must.txt"}, "must.txt"},
        {{.forced = "must.txt", .origin = answered("film.avi")}, "must.txt"},
        {{.alternative = "hint.v2", .origin = answered("film.avi")}, "hint.v2.avi"},
        {{.alternative = "hint.txt", .origin = answered("film.avi")}, "start.avi", "hint.avi"},
        {{.name = "my.v2", .by_cid = true, .origin = silent("film.avi")}, "my.v2.avi"},
        {{.name = "my.txt", .by_cid = true, .origin = silent("film.avi")}, "my.txt"},
        // Other sources and the hub.
        {{.size = (10 << 20) - 1, .others = pictures}, "cover.jpg"},
        {{.size = 10 << 20, .others = pictures}, "film.mp4"},
        {{.hub_extension = "ZIP", .origin = script}, "get.zip"},
        {{.hub_extension = "zip", .origin = answered("film.avi")}, "film.avi"},
        // Nothing leads out of the folder.
        {{.origin = answered("..\\x.avi")}, "x.avi"},
        {{.others = {answered("/etc/a:b*\n.avi")}}, "ab.avi"},
        {{.mode = resource_mode::origin_only, .origin = answered("a\\..")}, "start"},
        {{.hub_extension = "\\..\\..\\x"}, "start.x"},
        {{.hub_extension = "/.."}, "start"},
        {{.hub_extension = std::string(300, 'x')}, "start"},
        {{.forced = "..\\..\\x"}, "x"},
        {{.forced = ".?."}, "start"},
        {{.alternative = "C:\\x"}, "start", "x"},
    };
    for (const auto& [facts, first, last] : cases) {
        // A new object brings a new scratch folder, so no row finds a name taken by the one
        // before.
        download tested(facts);
        EXPECT_EQ(tested.first_name(), first);
        tested.folder.write(plugin_support::cfg_file_name(first)); // its own does not take its name away
        EXPECT_EQ(tested.final_name(), last);
    }
}

TEST(file_namer, takes_the_type_from_the_first_bytes_or_else_the_first_source) {
    download tested({});
    tested.first_name();
    // The first source has no extension to offer, so "a.Mp3" decides and "b.avi" comes too late.
    for (const char* url : {"no extension", "a.Mp3", "b.avi"}) tested.namer.note_first_source(url);
    tested.write(8, std::string(100, 'x'));
    // Bytes 0 to 3 and 8 to 107 are now there, but 4 to 7 are missing. The start is not used with
    // such a gap, and the type still comes from the source.
    tested.write(0, "Rar!");
    EXPECT_EQ(tested.final_name(), "start.mp3");
    // A signature at byte 16 is not at the start and must not count. The next write closes the
    // gap, and "Rar!" then decides.
    tested.write(16, "%PDF-1.");
    tested.write(4, "1234");
    EXPECT_EQ(tested.final_name(), "start.rar");
    // Writing the start again replaces what was seen there before, as happens when a wrong block
    // is repaired.
    tested.write(0, "%PDF-1.4 written anew");
    EXPECT_EQ(tested.final_name(), "start.pdf");
}

TEST(file_namer, keeps_a_listed_extension_against_less_reliable_rules) {
    const listed_extensions listed;
    download tested({.name = "film.avi", .origin = silent("film.avi")});
    // A source's extension does not displace the listed "avi", but the bytes of the file do.
    tested.namer.note_first_source("a.mp3");
    EXPECT_EQ(tested.final_name(), "film.avi");
    tested.write(0, "%PDF-1.4 and more");
    EXPECT_EQ(tested.final_name(), "film.pdf");
}

TEST(file_namer, numbers_a_name_that_is_taken_and_the_forced_name_follows) {
    download tested({.forced = "a.txt"});
    tested.folder.write("a.txt");
    // The temporary data file of another download also takes a name, so both "a.txt" and
    // "a(1).txt" are ruled out.
    tested.folder.write("a(1).txt.vq");
    EXPECT_EQ(tested.first_name(), "a(2).txt");
    EXPECT_EQ(tested.final_name(), "a(2).txt");

    // The forced name can change during the download, so it is checked against the folder again at
    // the end. The numbered result is stored in the record.
    tested.record.forced_name = "b.txt";
    tested.folder.write("b.txt");
    EXPECT_EQ(tested.final_name(), "b(1).txt");
    EXPECT_EQ(tested.record.forced_name, "b(1).txt");
}

TEST(file_namer, cuts_long_names_so_that_all_their_files_can_be_made) {
    // The single byte in front shifts the characters of three bytes, so a cut at a multiple of
    // three bytes would split one and fail the UTF-8 check.
    std::string chinese = "a";
    for (int i = 0; i < 100; ++i) chinese += "文";
    const std::string latin(300, 'x');
    const std::pair<situation, std::string> cases[] = {
        {{.name = latin + ".txt", .keeps_name = true}, ".txt"},
        {{.forced = chinese + ".txt"}, ".txt"},
        {{.origin = answered(chinese + ".rmvb")}, ".rmvb"},
        {{.origin = answered("a." + latin)}, ""},
    };
    for (const auto& [facts, extension] : cases) {
        const scratch_folder folder;
        // Eleven equal names need the numbers 1 to 10, so the cut must also leave room for a
        // number of two digits.
        for (int same_name = 0; same_name < 11; ++same_name) {
            download tested(facts);
            // All eleven share this folder in place of their own, or none would find its name
            // taken.
            tested.file.set_folder(folder.path(""));
            const std::string name = tested.first_name();
            EXPECT_THAT(name, EndsWith(extension));
            // The name must be cut no further than needed.
            EXPECT_GT(name.size(), 240);
            EXPECT_TRUE(platform::is_utf8(name));
            // Both temporary files are left in the folder, so the next download has to take
            // another number. They must not change this download's own final name.
            cfgfile_manager(plugin_support::cfg_file_name(folder.path(name)), tested.record);
            folder.write(plugin_support::data_file_name(name));
            EXPECT_EQ(tested.final_name(), name);
        }
        EXPECT_THAT(names_on_disk(folder.native()), SizeIs(2 * 11));
    }
    // A name of 243 bytes is short enough to stay as it is.
    EXPECT_EQ(fit_name(latin.substr(0, 243)).size(), 243);
}

TEST(source_choice, prefers_the_origin_then_the_best_source_then_a_listed_name) {
    const listed_extensions listed;
    // Neither the largest size nor a listed extension helps a source that has failed.
    const name_source failed{.file_name = "failed.avi", .size = 9, .has_failed = true};
    // The name differs from the one in the URL but no size is given, so an answered source is
    // preferred to this origin.
    const name_source redirected{.file_name = "new.rar", .url_file_name = "get.php"};
    // A listed extension outweighs size: "b.avi" beats the larger "文.txt". Among the unlisted
    // "b.txt", "c.txt" and "d.txt" the larger "c.txt" wins. With no answer from anyone, the first
    // listed name, "c.avi", is taken, and if there is none the origin keeps its own.
    const struct {
        name_source origin;
        std::vector<name_source> others;
        const char* choice;
        bool by_cid = false;
    } cases[] = {
        {answered("a.txt"), {answered("b.avi")}, "a.txt"},
        {silent("a.avi"), {answered("b.rar")}, "a.avi"},
        {silent("a.avi"), {answered("b.rar")}, "b.rar", true},
        {redirected, {failed, answered("b.txt")}, "b.txt"},
        {redirected, {answered("文.txt", 2), answered("b.avi")}, "b.avi"},
        {redirected, {answered("文.avi", 2), answered("b.rar")}, "b.rar"},
        {redirected, {answered("b.txt", 2), answered("文.txt")}, "文.txt"},
        {redirected, {answered("b.txt"), answered("c.txt", 2), answered("d.txt")}, "c.txt"},
        {redirected, {silent("b.avi")}, "new.rar"},
        {silent("a.txt"), {silent("b.txt"), silent("c.avi"), silent("d.rar")}, "c.avi"},
        {silent("a.txt"), {silent("b.txt")}, "a.txt"},
    };
    for (const auto& [origin, others, choice, by_cid] : cases)
        EXPECT_EQ(choose_source_name(origin, others, {.created_by_cid = by_cid}), choice);
}

} // namespace
} // namespace ferrant

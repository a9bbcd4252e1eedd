#include "client/started_program.h"
#include "companions/converter/control_file.h"
#include "platform/text/text.h"
#include "support/scratch_folder.h"
#include "support/small_volume.h"

#include <algorithm>
#include <gmock/gmock.h>
#include <thread>

namespace {

namespace fs = std::filesystem;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

std::string output_of(const std::string& command) {
    std::string output;
    std::FILE* const pipe = popen(command.c_str(), "r");
    for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0) << command;
    return output;
}

std::string program() {
    return fs::read_symlink("/proc/self/exe").parent_path() / "Tarnwick";
}

// Runs the converter, and returns what it prints, the errors last.
std::string run(const std::string& arguments) {
    return output_of(program() + ' ' + arguments + " 2>&1");
}

std::string records_of(const fs::path& control_file) {
    const std::string content = content_on_disk(control_file);
    EXPECT_EQ(tarnwick::CQxPersist(content).content(), content);
    return output_of("/usr/bin/python3 -IS " RECORD_READER " '" + control_file.string() + "' 2>&1");
}

void write(const fs::path& file, std::string_view content) {
    std::ofstream(file, std::ios::binary) << content;
}

std::string task_list(const std::vector<std::string>& items, std::size_t count) {
    std::string xml = "<?xml version=\"1.0\"?>\n<boost_serialization>\n<ref>\n<m_sourcelist>\n<count>" +
                      std::to_string(count) + "</count>\n";
    for (const std::string& item : items) xml += "<item> " + item + "\n</item>\n";
    return xml + "</m_sourcelist>\n</ref>\n</boost_serialization>\n";
}

// Writes a control folder's list of tasks, and for each task its XML files.
void write_tasks(const fs::path& folder, const std::vector<std::string>& names,
                 std::string_view description = "<qdxdoc/>", std::string_view meta = "<qdxmeta/>") {
    std::vector<std::string> items;
    for (const std::string& name : names) {
        items.push_back(name + ".qdx");
        write(folder / (name + ".qdx-150.xml"), description);
        write(folder / (name + ".qdx-m150.xml"), meta);
    }
    write(folder / "task.xml", task_list(items, items.size()));
}

class converter : public testing::Test {
protected:
    std::string convert() const { return run(folder.native().string() + '/'); }
    std::string records(const std::string& task) const {
        return records_of(folder.native() / (task + ".dat"));
    }
    bool is_converted(const std::string& task) const { return fs::exists(folder.native() / (task + ".dat")); }

    const scratch_folder folder;
};

TEST_F(converter, writes_all_that_the_xml_files_say) {
    write_tasks(folder.native(), {"full", "empty"});
    folder.write(
        "full.qdx-150.xml",
        "<QdxDoc Status='3' priority=' -1x' paramdir='65538' peers_count='70000' seeds_count='99999999999'"
        " filepath='D:\\电影\\a&amp;b☃.rm'>\n <name/>\n <bitfield>\n  aBc\n </bitfield></QdxDoc>");
    folder.write("full.qdx-m150.xml", "<qdxmeta protocol='7' url='http://a.example/?电影=1'/>");
    EXPECT_EQ(convert(), "");
    EXPECT_EQ(records("full"), "status 3\npriority 65535\nparamdir 2\npeers 70000\nseeds 2147483647\n"
                               "filepath D:\\电影\\a&b?.rm\nhidden 0\nbitfield AB00\nprotocol 7\n"
                               "url http://a.example/?电影=1\n");
    EXPECT_EQ(records("empty"), "status 0\npriority 0\nparamdir 1\npeers 0\nseeds 0\nfilepath \nhidden 0\n"
                                "bitfield \nprotocol 0\nurl \n");
}

TEST_F(converter, reads_every_encoding) {
    const auto bytes = [](std::u16string text, bool big_endian) {
        if (big_endian)
            for (char16_t& unit : text) unit = static_cast<char16_t>(unit << 8 | unit >> 8);
        return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
    };
    const auto document = [](const std::string& encoding) {
        return "<?xml version='1.0' encoding='" + encoding + "'?><qdxmeta url='电影'/>";
    };
    const auto gbk = [](const std::string& text) {
        return *platform::to_code_page(platform::gbk_code_page, platform::to_utf16(text));
    };
    const std::string cases[] = {
        "<qdxmeta url='电影'/>",
        "\xEF\xBB\xBF" + document("utf-8"),
        bytes(u"\uFEFF" + platform::to_utf16(document("UTF-16")), false),
        bytes(u"\uFEFF" + platform::to_utf16(document("UTF-16")), true),
        gbk(document("gb2312")),
        gbk(document("GBK")),
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        const std::string name = "任务" + std::to_string(i);
        folder.write(name + ".qdx-150.xml", "<qdxdoc/>");
        folder.write(name + ".qdx-m150.xml", cases[i]);
        folder.write("task.xml", task_list({name + ".qdx"}, 1));
        EXPECT_EQ(convert(), "");
        EXPECT_THAT(records(name), EndsWith("url 电影\n")) << i;
    }
}

TEST_F(converter, converts_only_new_tasks_that_are_listed) {
    write_tasks(folder.native(), {"new.1", "beyond", "unlisted", "Case", "done", "unreadable"});
    folder.write(
        "task.xml",
        task_list({"abc", "", "new.1.qdx", "case.qdx", "done.rm~", "unreadable.qdx", "beyond.qdx"}, 6));
    folder.write("done.dat", "by the player");
    fs::create_symlink("unreadable.dat", folder.native() / "unreadable.dat");
    EXPECT_THAT(convert(), StartsWith(folder.native().string() + "/unreadable.dat: "));
    EXPECT_EQ(content_on_disk(folder.native() / "done.dat"), "by the player");
    EXPECT_TRUE(fs::is_symlink(folder.native() / "unreadable.dat"));

    std::vector<std::string> converted;
    for (const std::string& name : names_on_disk(folder.native()))
        if (name.ends_with(".dat")) converted.push_back(name);
    EXPECT_THAT(converted, testing::UnorderedElementsAre("new.1.dat", "done.dat", "unreadable.dat"));

    const auto written = fs::last_write_time(folder.native() / "new.1.dat");
    convert();
    EXPECT_EQ(fs::last_write_time(folder.native() / "new.1.dat"), written);
}

TEST_F(converter, takes_its_argument_as_a_prefix) {
    fs::create_directories(folder.native() / "tamhidden");
    write_tasks(folder.native() / "tamhidden", {"a"});
    const std::string there = "cd " + folder.native().string() + " && " + program();
    EXPECT_EQ(output_of(there + " tamhidden"), "the control path param is wrong or task xml does no exist\n");
    EXPECT_EQ(output_of(there + " tamhidden/ more") + output_of(there), "");
    EXPECT_FALSE(is_converted("tamhidden/a"));
    EXPECT_EQ(output_of(there + " tamhidden/"), "");
    EXPECT_THAT(records("tamhidden/a"), HasSubstr("hidden 2\n"));
}

TEST_F(converter, explains_a_damaged_list) {
    const std::string report = "XML Parsing error inside file '" + folder.native().string() + "/task.xml'.\n";
    const std::pair<const char*, std::string> cases[] = {
        {"<boost_serialization>\n <ref>",
         report + "no element found\nAt line 2, column 7.\nparse the total xml node error\n"},
        {"\n <other/>", report +
                            "The root element has another name.\nAt line 2, column 2.\n"
                            "First Tag should be 'boost_serialization'.\nparse the total xml node error\n"},
        {"<boost_serialization><ref><m_sourcelist/></ref></boost_serialization>", "xml node is empty\n"},
    };
    for (const auto& [xml, message] : cases) {
        folder.write("task.xml", xml);
        EXPECT_EQ(convert(), message);
    }
}

// Each leaves no control file, and is converted once it is mended; the others go on.
TEST_F(converter, fails_only_the_task_that_is_at_fault) {
    std::string multiplying = "<!DOCTYPE qdxdoc [<!ENTITY e0 'ffffffffff'>";
    for (char level = '1'; level <= '9'; ++level) {
        multiplying += std::string("<!ENTITY e") + level + " '";
        for (int i = 0; i < 10; ++i) multiplying += std::string("&e") + static_cast<char>(level - 1) + ';';
        multiplying += "'>";
    }
    multiplying += "]><qdxdoc><bitfield>&e9;</bitfield></qdxdoc>";
    const auto with_bits = [](std::size_t digits) {
        return "<qdxdoc><bitfield>" + std::string(digits, 'f') + "</bitfield></qdxdoc>";
    };
    const auto with_path = [](std::size_t length) {
        return "<qdxdoc filepath='" + std::string(length, 'p') + "'/>";
    };
    constexpr std::size_t most_digits = 65535 - 1069;
    const std::pair<std::string, const char*> cases[] = {
        {"<qdxdoc><bitfield>ff</bitfield>", "xml node is empty\n"},
        {"<qdxmeta/>", "First Tag should be 'qdxdoc'.\nxml node is empty\n"},
        {"<?xml version='1.0' encoding='KOI8-R'?><qdxdoc/>", "xml node is empty\n"},
        {multiplying, "xml node is empty\n"},
        {"<qdxdoc><bitfield>f-</bitfield></qdxdoc>", "/bad.dat: the bitfield is not hexadecimal\n"},
        {with_bits(most_digits + 2), "/bad.dat: its values are too long together\n"},
        {with_path(1022), "/bad.dat: the file path is too long\n"},
    };
    for (const auto& [xml, message] : cases) {
        write_tasks(folder.native(), {"bad", "good"});
        folder.write("bad.qdx-150.xml", xml);
        fs::remove(folder.native() / "good.dat");
        EXPECT_THAT(convert(), EndsWith(message));
        EXPECT_FALSE(is_converted("bad"));
        EXPECT_TRUE(is_converted("good"));
    }

    fs::remove(folder.native() / "bad.qdx-150.xml");
    EXPECT_EQ(convert(), folder.native().string() + "/bad.qdx-150.xml文件不存在!\n");
    EXPECT_FALSE(is_converted("bad"));
    for (const std::string& longest : {with_bits(most_digits), with_path(1021)}) {
        folder.write("bad.qdx-150.xml", longest);
        EXPECT_EQ(convert(), "");
        EXPECT_THAT(records("bad"), HasSubstr(std::string(1021, longest[9] == 'b' ? 'F' : 'p')));
        fs::remove(folder.native() / "bad.dat");
    }
}

TEST_F(converter, reads_no_other_file_for_an_entity) {
    folder.write("secret", "FF");
    write_tasks(folder.native(), {"a"},
                "<!DOCTYPE qdxdoc [<!ENTITY e SYSTEM 'secret'>]><qdxdoc><bitfield>&e;</bitfield></qdxdoc>");
    convert();
    EXPECT_THAT(records("a"), HasSubstr("bitfield \n"));
}

TEST(converter_on_a_full_disk, leaves_no_partial_file) {
    const small_volume volume("tmpfs", 256 << 10);
    if (!volume) GTEST_SKIP() << "mounting is not permitted";
    write_tasks(volume.native(), {"a"},
                "<qdxdoc><bitfield>" + std::string(60'000, 'f') + "</bitfield></qdxdoc>");
    write(volume.native() / "filler", std::string(1 << 20, 'x'));
    const std::string folder = volume.native().string() + '/';
    EXPECT_EQ(run(folder), folder + "a.dat: There is not enough space on the disk.\n");
    EXPECT_THAT(names_on_disk(volume.native()), testing::SizeIs(4));

    fs::remove(volume.native() / "filler");
    EXPECT_EQ(run(folder), "");
    EXPECT_THAT(records_of(volume.native() / "a.dat"), HasSubstr("bitfield FFFF"));
}

TEST_F(converter, leaves_no_partial_file_when_it_is_killed) {
    std::vector<std::string> names;
    for (int i = 0; i < 200; ++i) names.push_back("task" + std::to_string(i));
    write_tasks(folder.native(), names,
                "<qdxdoc><bitfield>" + std::string(60'000, 'f') + "</bitfield></qdxdoc>");
    const auto whole_files = [&] {
        return std::ranges::count_if(names, [&](const std::string& name) {
            const fs::path file = folder.native() / (name + ".dat");
            if (!fs::exists(file)) return false;
            EXPECT_EQ(fs::file_size(file), 61'076u);
            return true;
        });
    };
    for (const int converted : {1, 50, 100}) {
        started_program running({program(), folder.native().string() + '/'}, folder.native() / "errors");
        while (running.runs() && whole_files() < converted) std::this_thread::yield();
        running.end(SIGKILL);
        whole_files();
    }
    EXPECT_EQ(convert(), "");
    EXPECT_EQ(whole_files(), 200);
}

} // namespace

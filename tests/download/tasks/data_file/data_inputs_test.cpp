#include "download/tasks/data_file/data_inputs.h"

#include "download/tasks/data_file/connect_info_for_p2p.h"
#include "download/tasks/data_file/task_test.h"

namespace ferrant {
namespace {

using testing::ElementsAre;

// Keeps every notice as a text.
struct listener final : platform::com_object<IDataInputEvents> {
    HRESULT OnRangeResult(std::int32_t code, std::uint64_t position, std::uint64_t length) override {
        notices.push_back(std::to_string(code) + ' ' +
                          range_queue(range(position, length)).to_short_string());
        held = nullptr;
        return S_OK;
    }
    HRESULT OnRangesChanged(tagRANGE_ARRAY all, tagRANGE_ARRAY changed) override {
        notices.push_back(text(all) + " by " + text(changed));
        return S_OK;
    }

    static std::string text(tagRANGE_ARRAY array) {
        range_queue ranges;
        plugin_support::array_to_range_queue(array, ranges);
        return ranges.to_short_string();
    }

    std::vector<std::string> notices;
    com_ptr<IDataInput> held; // released at the next result
};

class data_inputs : public task_test {
protected:
    // Returns the bytes that come at once, or nothing if the range is not readable.
    static std::optional<std::string> read(IDataInput& input, range r) {
        std::string bytes(r.length(), 0);
        std::uint32_t count = 0;
        EXPECT_EQ(input.Read(r.pos(), bytes.data(), r.length(), IFileIoSystem::urgent, &count), S_OK);
        return count != IFileIoSystem::not_valid ? std::optional(bytes.substr(0, count)) : std::nullopt;
    }

    const com_ptr<listener> sink = platform::make_object<listener>();
};

TEST_F(data_inputs, follow_what_is_stored_and_discarded) {
    create(block);
    run([&] {
        CDataInput4Rix input(files().get_read_buffer().get());
        EXPECT_EQ(input.Advise(sink.get()), S_OK);
        EXPECT_EQ(input.Advise(sink.get()), E_UNEXPECTED);
        write({0, 100});
        write({50, 250});
        EXPECT_EQ(read(input, {10, 290}), content.copy({10, 290}));
        files().discard_ranges(range(0, 20));
        EXPECT_EQ(read(input, {10, 290}), std::nullopt);
        EXPECT_THAT(sink->notices, ElementsAre("[0,100] by [0,100]", "[0,300] by [100,200]", "-1 [0,20]",
                                               "[20,280] by " + text({range()})));

        files().close_files(); // the input outlives the download
        EXPECT_EQ(read(input, {50, 10}), std::nullopt);
        input.set_read_buffer(nullptr);
        EXPECT_EQ(input.PreRead(0, 1), E_FAIL);
    });
}

TEST_F(data_inputs, can_be_put_over_the_finished_file) {
    create(5000);
    run([&] { write({0, 5000}); });
    take(message_complete);
    com_ptr<read_buffer> buffer;
    run([&] {
        buffer = files().get_read_buffer(true);
        ASSERT_TRUE(files().finish_files());
        buffer->open_unit(folder.path("file"), 5000, range(0, 5000), unit_access::read_only);
        files().close_files();
        buffer->Advise(sink.get());
        EXPECT_EQ(read(*buffer, {0, 5000}), "");
    });
    wait_until([&] { return !sink->notices.empty(); });
    run([&] {
        EXPECT_THAT(sink->notices, ElementsAre("0 [0,5000]"));
        EXPECT_EQ(read(*buffer, {0, 5000}), content.copy({0, 5000}));
        buffer = nullptr;
    });
}

TEST_F(data_inputs, may_be_released_by_a_listener_during_its_notice) {
    folder.write("file", content.copy({0, 5000}));
    run([&] {
        const auto buffer = com_ptr<read_buffer>::attach(new read_buffer);
        buffer->open_unit(folder.path("file"), 5000, range(0, 5000), unit_access::read_only);
        buffer->Advise(sink.get());
        sink->held = com_ptr<IDataInput>(buffer.get());
        EXPECT_EQ(read(*buffer, {0, 5000}), "");
    });
    wait_until([&] { return !sink->held; });
}

TEST_F(data_inputs, of_peers_announce_verified_ranges_in_place_of_stored_ones) {
    create(block);
    run([&] {
        data_input_for_p2p input(*files().get_read_buffer(), range(0, 100));
        input.update_verified(range(0, 200)); // nobody listens
        input.Advise(sink.get());
        input.Advise(sink.get());
        write({0, 500});
        input.update_verified(range(0, 300));
        files().discard_ranges(range(400, 100));
        input.Unadvise(sink.get());
        files().discard_ranges(range(300, 100));
        EXPECT_THAT(sink->notices, ElementsAre("[0,300] by [100,200]", "-1 [400,100]"));
    });
}

TEST(connect_info_for_p2p, numbers_resources_behind_those_of_the_task) {
    const auto channel = platform::make_object<recording_channel>();
    connect_info_for_p2p info(*channel);
    info.set_base(5);
    info.AddText(0, {}, 2, 0);
    info.AddMessage(0, 1, -1, 0);
    info.AddMessageIntInt(0, 1, 0, 0, 0, 0);
    EXPECT_THAT(channel->resources, ElementsAre(7, -1, 5));
}

} // namespace
} // namespace ferrant

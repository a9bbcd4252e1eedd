// The life of a download's files: creation, other sizes, continuing, finishing and failing.
#include "download/tasks/data_file/file_errors.h"
#include "download/tasks/data_file/task_test.h"
#include "platform/error.h"
#include "plugin_support/base/exceptions.h"

#include <map>
#include <ranges>

namespace ferrant {
namespace {

using std::filesystem::file_size;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class task_files : public task_test {
protected:
    // Leaves the files of a download that has these bytes.
    void leave_partial_download(std::uint64_t size, range written) {
        create(size);
        run([&] { write(written); });
        drain();
        new_task();
    }
};

TEST_F(task_files, have_whole_pages_until_they_are_finished) {
    create(10'000);
    EXPECT_EQ(file_size(folder.native() / "file.vq"), 12'288);
    EXPECT_THAT(channel->messages, ElementsAre(41, 44));
    run([&] { write({0, 20'000}); }); // more than the file has
    expect_completion(10'000);
    EXPECT_THAT(names(), ElementsAre("file"));
    run([&] { write({0, 100}); }); // a late pipe
    EXPECT_THAT(names(), ElementsAre("file"));
}

TEST_F(task_files, wait_for_the_hub_when_the_size_is_small) {
    run([&] {
        EXPECT_EQ(files().set_file_size(5000, false), size_verdict::wait);
        write({0, 5000});
        files().set_size_from_downloaded();
    });
    EXPECT_FALSE(has_come(message_complete));
    EXPECT_THAT(names(), IsEmpty());
    run([&] {
        files().set_hub_done();
        files().prepare_files();
    });
    expect_completion(5000);
}

TEST_F(task_files, take_a_free_name_at_the_start_and_again_at_the_end) {
    folder.write("file.vq.cfg", "another download's");
    create(100);
    folder.write("file(1)", "the user's");
    run([&] { write({0, 100}); });
    expect_completion(100, "file(1)(1)");
    EXPECT_EQ(content_on_disk(folder.native() / "file(1)"), "the user's");
    EXPECT_THAT(names(), UnorderedElementsAre("file.vq.cfg", "file(1)", "file(1)(1)"));
}

TEST_F(task_files, never_replace_a_file_that_took_their_name_after_it_was_chosen) {
    folder.write("file", "the user's");
    for (const std::uint64_t size : {0, 5000}) {
        run([&] {
            cfgdata_info record;
            record.file_size = size;
            record.uses_temp_suffix = false;
            download_files pair(record, [](std::uint32_t) {}, [](task_error) {});
            EXPECT_THROW(pair.create(folder.path("file")), plugin_support::file_exception);
            pair.remove();
        });
        ASSERT_THAT(names(), ElementsAre("file"));
        EXPECT_EQ(content_on_disk(folder.native() / "file"), "the user's");
    }
}

TEST_F(task_files, are_both_there_when_they_are_closed_while_their_space_is_reserved) {
    run([&] {
        files().set_known_size(block);
        write({0, 100});
        files().close_files();
        EXPECT_THAT(names(), UnorderedElementsAre("file.vq", "file.vq.cfg"));
    });
}

TEST_F(task_files, stay_in_their_folder_whatever_the_origin_calls_them) {
    run([&] {
        task->parameters.naming_policy = 0;
        task->parameters.is_name_given = false;
        task->origin_source = name_source{.file_name = "..\\x.zip", .size = 100};
    });
    create(100);
    run([&] { write({0, 100}); });
    expect_completion(100, "x.zip");
}

TEST_F(task_files, need_no_temporary_suffix) {
    run([&] { task->parameters.uses_temp_suffix = false; });
    leave_partial_download(9000, {0, 5000});
    EXPECT_THAT(names(), UnorderedElementsAre("file", "file.vq.cfg"));
    ASSERT_EQ(continue_task(), no_task_error);
    run([&] {
        files().new_bcid_operation();
        files().set_name("forced");
        write({5000, 4000});
    });
    expect_completion(9000, "forced");
    EXPECT_THAT(names(), ElementsAre("forced"));
}

TEST_F(task_files, start_over_with_a_changed_size) {
    for (const bool while_creating : {false, true}) {
        SCOPED_TRACE(while_creating);
        if (!while_creating) create(3 * block);
        run([&] {
            files().set_known_size(3 * block);
            write_wrong({0, 3 * block - 1});
            ASSERT_EQ(files().set_file_size(2 * block, false), size_verdict::changed);
            files().reset_files();
        });
        EXPECT_FALSE(has_come(message_complete)); // although all bytes of the new size were there
        run([&] { write({0, 2 * block}); });
        expect_completion(2 * block);
        std::filesystem::remove(folder.native() / "file");
        EXPECT_THAT(names(), IsEmpty());
        new_task();
    }
}

TEST_F(task_files, start_over_with_the_same_size) {
    create(block);
    run([&] { write_wrong({0, 5000}); });
    drain();
    run([&] {
        files().reset_files();
        write({0, block});
    });
    expect_completion(block);
}

TEST_F(task_files, name_no_old_bytes_once_new_ones_can_be_written) {
    leave_partial_download(block, {0, 5000});
    ASSERT_EQ(continue_task(), no_task_error);
    run([&] {
        files().reset_files();
        write({0, 100});
        EXPECT_EQ(saved_ranges(), range_queue());
    });
}

TEST_F(task_files, that_are_stopped_during_their_creation_answer_when_asked_again) {
    run([&] {
        files().set_known_size(8 * block); // a large file gets its size in the background
        write({0, 5000});
        files().request_completion();
    });
    expect_file_result(file_operation::create_file, no_task_error);
    EXPECT_FALSE(has_come(message_writes_done));
    drain();
    new_task();
    EXPECT_EQ(saved_ranges(), range(0, 5000));
}

TEST_F(task_files, that_are_stopped_with_a_settled_size_are_whole_when_continued) {
    create(0);
    run([&] {
        write({0, block + 5000});
        files().set_size_from_downloaded();
    });
    drain();
    ASSERT_EQ(continue_task(), no_task_error);
    run([&] {
        ASSERT_EQ(missing(), text({}));
        files().new_bcid_operation();
    });
    if (!HasFatalFailure()) expect_completion(block + 5000);
}

TEST_F(task_files, that_start_over_during_a_stop_still_answer_it) {
    create(3 * block);
    run([&] {
        write({0, 5000});
        files().request_completion();
        files().reset_files(); // for a size that a pipe announced just before the stop
    });
    EXPECT_TRUE(has_come(message_writes_done));
}

TEST_F(task_files, keep_their_bytes_when_the_size_becomes_known_and_the_name_changes) {
    const std::uint64_t size = 5 * block + 77;
    create(0);
    run([&] {
        EXPECT_EQ(missing(), text({range()}));
        write({0, block + 100});
    });
    drain();
    run([&] {
        write({block + 100, 2 * block});
        files().flush(); // under way when the file is moved
        files().set_name("moved");
        files().set_known_size(size);
        write(range::between(3 * block + 100, size));
    });
    expect_completion(size, "moved");
    EXPECT_THAT(names(), ElementsAre("moved"));
}

TEST_F(task_files, can_be_resized_while_blocks_and_edge_pages_are_read) {
    leave_partial_download(3 * block, {0, 2 * block + 100});
    ASSERT_EQ(continue_task(), no_task_error);
    run([&] {
        files().new_bcid_operation();
        files().set_known_size(4 * block);
        write(range::between(2 * block + 100, 4 * block));
        files().keep_only_source(origin); // has every block read back while the file is closed
    });
    expect_completion(4 * block);
}

TEST_F(task_files, complete_when_a_size_arrives_after_the_last_byte) {
    for (const std::uint64_t first_size : {std::uint64_t{0}, 3 * block}) {
        create(first_size);
        run([&] { write({0, block + 5000}); });
        drain();
        run([&] { files().set_known_size(block + 100); });
        expect_completion(block + 100);
        std::filesystem::remove(folder.native() / "file");
        new_task();
    }
}

TEST_F(task_files, that_cannot_be_continued_stay_and_say_why) {
    EXPECT_EQ(continue_task(), error_progress_file_missing);
    new_task();
    leave_partial_download(block, {0, 5000});
    const std::string progress = content_on_disk(folder.native() / "file.vq.cfg");

    folder.write("file.vq.cfg", progress.substr(0, 40));
    EXPECT_EQ(continue_task(), error_cannot_continue);
    folder.write("file.vq.cfg", std::string(progress).replace(1, 1, 1, char{102}));
    EXPECT_EQ(continue_task(), error_progress_file_too_new);
    EXPECT_THAT(names(), UnorderedElementsAre("file.vq", "file.vq.cfg"));

    folder.write("file.vq.cfg", progress);
    std::filesystem::remove(folder.native() / "file.vq");
    EXPECT_EQ(continue_task(), error_cannot_continue);
    run([&] { write({0, 100}); }); // which tries again
    expect_file_result(file_operation::create_file, error_cannot_continue);
    EXPECT_THAT(names(), ElementsAre("file.vq.cfg"));
}

TEST_F(task_files, are_continued_with_the_source_that_was_settled_on) {
    create(2 * block);
    run([&] {
        write({0, block});
        files().set_kind_other("http://mirror.example/", "");
    });
    drain();
    new_task();
    run([&] {
        task->parameters.is_continued_task = true;
        write({block, block}); // the first write opens them if nothing else has
        EXPECT_EQ(task->parameters.mode, resource_mode::single_mirror);
        EXPECT_TRUE(task->info.is_data_started);
        EXPECT_EQ(task->info.state, result_state::data_flowing);
    });
    EXPECT_TRUE(has_come(message_first_write));
    expect_completion(2 * block);
}

TEST_F(task_files, forget_what_a_cut_data_file_lacks_before_it_grows_again) {
    leave_partial_download(block, {0, 20'000});
    std::filesystem::resize_file(folder.native() / "file.vq", 5000);
    ASSERT_EQ(continue_task(), no_task_error);
    EXPECT_EQ(saved_ranges().to_short_string(), text({{0, 5000}}));
}

TEST_F(task_files, can_be_continued_after_the_last_rename_failed) {
    create(5000);
    run([&] { write({0, 5000}); });
    take(message_complete);
    {
        const plugin_support::file_ex reader(folder.path("file.vq"), plugin_support::file_ex::read_only);
        run([&] { EXPECT_FALSE(files().finish_files()); });
    }
    expect_file_result(file_operation::create_file, error_disk_full);
    EXPECT_THAT(channel->messages, Contains(151));
    ASSERT_EQ(continue_task(), no_task_error);
    run([&] { files().new_bcid_operation(); });
    expect_completion(5000);
}

TEST_F(task_files, are_not_finished_with_a_hole) {
    create(2 * block);
    run([&] { write({0, 2 * block}); });
    take(message_complete);
    run([&] {
        files().discard_ranges(range(0, block));
        EXPECT_FALSE(files().finish_files());
    });
    EXPECT_THAT(names(), Contains("file.vq"));
}

TEST_F(task_files, are_not_finished_with_a_block_that_failed_after_their_completion) {
    create(2 * block);
    run([&] {
        write({0, block});
        write_wrong({block, block});
    });
    take(message_complete);
    run([&] {
        apply_right_bcids(2 * block);
        EXPECT_FALSE(files().finish_files());
    });
    EXPECT_THAT(names(), Contains("file.vq"));
}

TEST_F(task_files, that_cannot_be_created_fail_the_task_and_let_pipes_drain) {
    run([&] {
        task->info.file_info_ptr()->set_folder(folder.path("missing\\"));
        files().set_known_size(block);
        write({0, 100});
        write({100, 100});
        EXPECT_EQ(task->info.error.error_code, error_cannot_write);
        EXPECT_EQ(missing(), text({{0, block}}));
    });
    expect_file_result(file_operation::create_file, error_cannot_write);
    EXPECT_FALSE(has_come(message_file_result));
}

TEST_F(task_files, that_are_closed_want_no_bytes_and_notify_nobody) {
    run([&] {
        files().set_known_size(block);
        files().close_files();
        EXPECT_EQ(missing(), text({}));
        write({0, 100});
        EXPECT_THAT(messages, IsEmpty());
    });
    EXPECT_THAT(names(), IsEmpty());
}

TEST_F(task_files, give_a_pre_download_its_cid_from_the_cache_or_the_disk) {
    const std::uint64_t size = 100'000;
    const auto cid = calc_cid(
        size, [&](range r, void* out) { return content.copy(r).copy(static_cast<char*>(out), r.length()); });
    run([&] {
        task->parameters.is_prev_download = true;
        task->info.file_info_ptr()->set_folder("");
        files().set_known_size(size);
        write({0, 60'000});
        EXPECT_FALSE(files().compute_local_cid());
        write({74'400, 25'600});
        EXPECT_TRUE(files().compute_local_cid());
        EXPECT_EQ(std::exchange(task->info.cid, {}), cid);

        task->info.is_tcid_ok = false;
        task->info.file_info_ptr()->set_folder(folder.path(""));
        files().prepare_files();
    });
    take(message_file_result);
    wait_until([&] { return files().compute_local_cid(); }); // the first call starts the flush
    EXPECT_EQ(task->info.cid, cid);
}

// What a kill or a power cut can leave, and what only looks like it.
TEST_F(task_files, take_the_place_of_useless_ones_but_never_of_somebody_elses) {
    leave_partial_download(9000, {0, 5000});
    const std::string sound = content_on_disk(folder.native() / "file.vq.cfg");
    const std::string newer = std::string(sound).replace(1, 1, "\x7f");
    const std::string data(12'288, '\0'), large(3 << 20, 'x');

    using files = std::map<std::string, std::string>;
    const struct {
        files left;
        std::string name; // of the next download
        files kept;
    } cases[] = {
        {{{"file.vq.cfg", sound}}, "file", {}},
        {{{"file.vq.cfg", sound}, {"~file.vq.cfg.tmp", "half"}}, "file", {}},
        {{{"~file.vq.cfg.tmp", "half"}}, "file", {}},
        {{{"file.vq.cfg", ""}}, "file", {}},
        {{{"file.vq.cfg", ""}, {"file.vq", data}}, "file", {}},
        {{{"file.vq.cfg", sound}, {"file", "finished"}}, "file(1)", {{"file", "finished"}}},
        {{{"file", "finished"}, {"file(1).vq.cfg", sound}}, "file(1)", {{"file", "finished"}}},

        {{{"file.vq.cfg", sound}, {"file.vq", data}}, "file(1)", {{"file.vq.cfg", sound}, {"file.vq", data}}},
        {{{"file.vq.cfg", "notes"}}, "file(1)", {{"file.vq.cfg", "notes"}}},
        {{{"file.vq.cfg", newer}}, "file(1)", {{"file.vq.cfg", newer}}},
        {{{"file.vq", "the user's"}}, "file(1)", {{"file.vq", "the user's"}}},
        {{{"FILE.vq.cfg", "notes"}}, "file(1)", {{"FILE.vq.cfg", "notes"}}},
        {{{"file.vq.cfg", ""}, {"file.vq", large}}, "file(1)", {{"file.vq.cfg", ""}, {"file.vq", large}}},
        {{{"file.vq.cfg", sound}, {"file.vq.1", "a"}, {"file.vq.2", "stream"}},
         "file(1)",
         {{"file.vq.cfg", sound}, {"file.vq.1", "a"}, {"file.vq.2", "stream"}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(std::views::keys(c.left)));
        for (const std::string& name : names()) std::filesystem::remove(folder.native() / name);
        for (const auto& [name, content] : c.left) folder.write(name, content);
        new_task();
        create(100);
        run([&] { write({0, 100}); });
        expect_completion(100, c.name);
        std::filesystem::remove(folder.native() / c.name);
        files found;
        for (const std::string& name : names()) found[name] = content_on_disk(folder.native() / name);
        EXPECT_TRUE(found == c.kept) << testing::PrintToString(names());
    }
}

TEST_F(task_files, leave_a_name_to_a_download_that_is_just_creating_its_files) {
    const cfgfile_manager progress(folder.path("file.vq.cfg"), cfgdata_info());
    create(100);
    EXPECT_THAT(names(), UnorderedElementsAre("file.vq.cfg", "file(1).vq", "file(1).vq.cfg"));
}

TEST_F(task_files, leave_data_alone_beside_an_empty_progress_file_that_is_in_use) {
    folder.write("file.vq.cfg", "");
    folder.write("file.vq", "data");
    const plugin_support::file_ex user(folder.path("file.vq.cfg"), plugin_support::file_ex::open_existing);
    create(100);
    EXPECT_THAT(names(), UnorderedElementsAre("file.vq.cfg", "file.vq", "file(1).vq", "file(1).vq.cfg"));
}

TEST_F(task_files, are_deleted_only_with_their_progress_file_and_not_while_in_use) {
    create(5000);
    delete_task_files(folder.path("file"));
    EXPECT_THAT(names(), UnorderedElementsAre("file.vq", "file.vq.cfg"));
    new_task();
    {
        const auto reader = platform::open_file(folder.path("file.vq"));
        EXPECT_FALSE(delete_task_files(folder.path("file")));
        EXPECT_THAT(names(), UnorderedElementsAre("file.vq", "file.vq.cfg")); // so that it can be tried again
    }
    folder.write("file", "the user's");
    for (int call = 0; call < 2; ++call) delete_task_files(folder.path("file"));
    EXPECT_THAT(names(), ElementsAre("file"));

    folder.write("film.vq.cfg", "damaged");
    folder.write("film.vq/part");
    folder.write("link.vq.cfg");
    folder.write("kept/part");
    std::filesystem::create_directory_symlink("kept", folder.native() / "link.vq");
    delete_task_files(folder.path("film"));
    delete_task_files(folder.path("link"));
    EXPECT_THAT(names(), UnorderedElementsAre("file", "kept"));
    EXPECT_THAT(names_on_disk(folder.native() / "kept"), ElementsAre("part"));
}

TEST(creation_error, names_the_file_system_only_for_a_file_that_is_too_large_for_it) {
    constexpr std::uint64_t large = std::uint64_t{4} << 30;
    EXPECT_EQ(creation_error(platform::disk_full, large, "FAT32"), error_too_large_for_fat32);
    EXPECT_EQ(creation_error(platform::file_too_large, large, "FAT16"), error_too_large_for_fat16);
    EXPECT_EQ(creation_error(platform::disk_full, large - 1, "FAT32"), error_disk_full);
    EXPECT_EQ(creation_error(platform::disk_full, large, "NTFS"), error_disk_full);
    EXPECT_EQ(creation_error(platform::access_denied, large, "FAT32"), error_cannot_write);
}

} // namespace
} // namespace ferrant

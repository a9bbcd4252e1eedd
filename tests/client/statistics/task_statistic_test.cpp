/*
 * Checks which usage records reach the engine, and when the counters behind them are cleared or
 * saved. An engine that decodes each record into a map takes the place of the real one. The
 * counters live in one shared structure: reports read and clear it, SaveCounters writes it to a
 * file, and ReportPreviousSession sends what that file holds at a later start. Because take()
 * empties the list, each expectation covers just the records since the one before.
 */
#include "client/statistics/task_statistic.h"

#include "client/engine/download_service.h"
#include "client/stand_in_engine.h"
#include "interfaces/host/zu_data.h"
#include "platform/files/whole_file.h"
#include "platform/settings/registry.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/folders.h"
#include "support/fast_clock.h"

#include <gmock/gmock.h>

namespace client {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using values = std::map<std::string, std::string>;

// Reads a record that holds only texts.
values values_of(IZuData& record) {
    std::string bencode;
    plugin_support::CStringSetter setter(&bencode);
    record.Encode(&setter);
    std::vector<std::string> texts;
    // A bencoded dictionary is framed by "d" and "e", so reading starts behind the first letter. A
    // text is its length in bytes, a colon and the bytes.
    for (std::size_t at = 1; bencode.at(at) != 'e';) {
        // In "d4:name16:quickmere_actione" the first round reads 4 at position 1, finds the colon
        // at 2, takes "name" from 3 and goes on at 7. The second takes 16 bytes from 10 and stops
        // at the "e" at 26.
        const std::size_t length = std::stoul(bencode.substr(at)), colon = bencode.find(':', at);
        texts.push_back(bencode.substr(colon + 1, length));
        at = colon + 1 + length;
    }
    values read;
    // Keys and values alternate, so the number of texts has to be even.
    for (std::size_t i = 0; i < texts.size(); i += 2) read[texts[i]] = texts[i + 1];
    return read;
}

class recording_engine final : public stand_in_engine {
public:
    std::vector<values> take() { return std::exchange(records_, {}); }
    int flushes = 0;

private:
    HRESULT ReportStatistics(const statistics_holder* holder, std::int32_t flush) override {
        // Decoded during the call, so that no pointer to the caller's record has to be kept.
        records_.push_back(values_of(*holder->record));
        flushes += flush;
        return S_OK;
    }

    std::vector<values> records_;
};

values with(values some, const values& more) {
    // insert() leaves keys that are already there as they are, so the first map wins over the
    // second.
    some.insert(more.begin(), more.end());
    return some;
}

class task_statistic : public testing::Test {
protected:
    task_statistic() {
        service_.use(engine_);
        EXPECT_EQ(service_.Init(), load_error::none); // records come from the host
    }
    // Without this, the next test would find the counters of a previous session.
    ~task_statistic() override { platform::delete_whole_file(file_); }

    // The expected record when the six counters are equal: "0" after a reset, or an empty text
    // when no session was saved.
    static values actions(const std::string& each_count) {
        return {{"name", "quickmere_action"},
                {"quickmere_trayicon_rbuttondown", each_count},
                {"quickmere_trayicon_dlbuttondown", each_count},
                {"quickmere_open_local_disk", each_count},
                {"quickmere_open_web_disk", each_count},
                {"quickmere_open_operation", each_count},
                {"quickmere_open_help", each_count}};
    }

    const fast_clock clock_{1000}; // for the wait at the end
    const std::string file_ = plugin_support::get_app_data_dir(true, false) + "setting.st";
    const com_ptr<SyncObserver> observer_ = platform::make_object<SyncObserver>();
    const com_ptr<recording_engine> engine_ = platform::make_object<recording_engine>();
    // The service refers to the observer, and the statistics to the service, so the order of these
    // members matters.
    DownloadService service_{*observer_};
    quickmere_task_statistic statistics_{service_};
};

TEST_F(task_statistic, reports_each_action_once) {
    // Six different numbers, so that two counters under each other's key would be noticed.
    statistics_.count.tray_right_clicks = 1;
    statistics_.count.tray_double_clicks = 2;
    statistics_.count.folder_opened = 3;
    statistics_.count.web_space_opened = 4;
    statistics_.count.operations_opened = 5;
    statistics_.count.help_opened = 6;
    statistics_.ReportActions();
    // The first report has cleared the counters, so the second sends zeros.
    statistics_.ReportActions();
    EXPECT_THAT(engine_->take(), ElementsAre(values{{"name", "quickmere_action"},
                                                    {"quickmere_trayicon_rbuttondown", "1"},
                                                    {"quickmere_trayicon_dlbuttondown", "2"},
                                                    {"quickmere_open_local_disk", "3"},
                                                    {"quickmere_open_web_disk", "4"},
                                                    {"quickmere_open_operation", "5"},
                                                    {"quickmere_open_help", "6"}},
                                             actions("0")));
}

TEST_F(task_statistic, keeps_the_counters_while_there_is_no_engine) {
    service_.use({});
    statistics_.count.help_opened = 1;
    statistics_.count.start_kind = "quickmere_disk_startup";
    // With no engine to take them, neither report may clear anything.
    statistics_.ReportActions();
    statistics_.ReportOpenType();
    EXPECT_EQ(statistics_.count.help_opened, 1);
    service_.use(engine_);
    statistics_.ReportOpenType();
    EXPECT_THAT(engine_->take(), ElementsAre(values{{"name", "quickmere_open_type"},
                                                    {"quickmere_open_source", "quickmere_disk_startup"}}));
    // A report that was delivered clears the shared counters, including this one, which is not
    // part of the record.
    EXPECT_EQ(statistics_.count.help_opened, 0);
}

TEST_F(task_statistic, reports_the_steps_that_were_taken_in_a_wizard) {
    // No step has been taken yet, so the record holds its name alone: steps without a count are
    // left out instead of being sent as zero.
    statistics_.ReportWizard();
    statistics_.count.wizard = {1, 2, 3, 4, 5, 6, 7, 8};
    statistics_.ReportWizard();
    EXPECT_THAT(engine_->take(), ElementsAre(values{{"name", "quickmere_wizard"}},
                                             values{{"name", "quickmere_wizard"},
                                                    {"quickmere_wizard_tollamir_desc", "1"},
                                                    {"quickmere_wizard_package_experience", "2"},
                                                    {"quickmere_wizard_frist_page", "3"},
                                                    {"quickmere_wizard_choose_login", "4"},
                                                    {"quickmere_wizard_choose_reg", "5"},
                                                    {"quickmere_wizard_reg_page", "6"},
                                                    {"quickmere_wizard_login_page", "7"},
                                                    {"quickmere_wizard_login_success", "8"}}));
}

TEST_F(task_statistic, leaves_what_is_unreported_to_the_next_starts) {
    const platform::registry_key product(platform::registry_root::local_machine,
                                         "SOFTWARE\\Norvek Network\\Norvek");
    EXPECT_TRUE(product.create() && product.write_text("Channel", "7"));
    const values start{{"name", "quickmere_start"}, {"quickmere_open_start", ""}, {"quickmere_channel", "7"}};

    // With no saved file the counters are sent as empty texts, which keeps "nothing known" apart
    // from "0".
    statistics_.ReportPreviousSession(); // there was none
    EXPECT_THAT(engine_->take(), ElementsAre(start, actions("")));

    action_counters& count = statistics_.count;
    // The six counters become 1 and the remaining members return to their defaults, so the lines
    // below set those that the test needs.
    count = {1, 1, 1, 1, 1, 1};
    // The text behind the line break looks like a saved counter. It must be cut off: the folder
    // expected below ends at the break, and help_opened still reads 1.
    count.chosen_folder = "C:\\文件\nquickmere_open_help=9";
    count.auto_start_kept = count.taskbar_tips_kept = false;
    // Saving also sends the record of the end of the session, the one record so far that asks for
    // a flush.
    statistics_.SaveCounters();
    EXPECT_THAT(engine_->take(),
                ElementsAre(values{
                    {"name", "quickmere_quit"}, {"quickmere_open_quit", ""}, {"quickmere_channel", "7"}}));
    EXPECT_EQ(engine_->flushes, 1);

    // A chosen folder gives two entries, the change and the new path, and each flag set to false
    // gives a "0".
    const values last = with(actions("1"), {{"quickmere_dir_change", "1"},
                                            {"quickmere_dir_new", "C:\\文件"},
                                            {"quickmere_auto_startup", "0"},
                                            {"quickmere_taskbar_sync", "0"}});
    // A new object stands for a new start. Reading leaves the file in place, so the second run
    // must report the same numbers.
    for (int run = 0; run < 2; ++run) { // also after a session that has not ended in order
        quickmere_task_statistic(service_).ReportPreviousSession();
        EXPECT_THAT(engine_->take(), ElementsAre(start, last));
    }

    // After a reset the folder and the flags are back at their defaults, and their four keys are
    // absent from the record instead of being sent empty.
    statistics_.Reset();
    statistics_.SaveCounters();
    // Drops the record that saving has just sent, which is not looked at here.
    engine_->take();
    statistics_.ReportPreviousSession();
    EXPECT_THAT(engine_->take(), ElementsAre(start, actions("0")));
    // The registry outlasts the test object, so the key is removed by hand.
    EXPECT_TRUE(product.delete_tree());
}

} // namespace
} // namespace client

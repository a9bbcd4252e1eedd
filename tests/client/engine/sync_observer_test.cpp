/*
 * Calls the observer's event methods directly, without an engine, and checks the value that it
 * keeps and the message that it posts. Two windows on the test's own thread receive the messages,
 * which wait in the queue until take() dispatches them. The handles and the UI mode set on the
 * observer beforehand decide which window is told, if one is. The sample text has letters outside
 * ASCII, so comparing it also checks the conversion from UTF-16.
 */
#include "client/engine/sync_observer.h"

#include "client/messages.h"
#include "platform/com/bstr.h"
#include "platform/threads/message_queue.h"

#include <gmock/gmock.h>

namespace client {
namespace {

using platform::unique_bstr;
using platform::window_message;
using testing::ElementsAre;
using testing::IsEmpty;

// A window of this thread that keeps its messages.
class window {
public:
    platform::handle handle() const { return window_.get(); }
    void close() { window_.reset(); }

    // Dispatches what is queued and empties the list, so each call returns only what has come
    // since the one before.
    std::vector<window_message> take() {
        platform::dispatch_messages();
        return std::exchange(messages_, {});
    }
    // Uses up the messages as take() does; their records cannot be looked at afterwards.
    std::vector<std::uint32_t> take_numbers() {
        std::vector<std::uint32_t> numbers;
        for (const window_message& message : take()) numbers.push_back(message.number);
        return numbers;
    }

private:
    std::vector<window_message> messages_;
    // The callback holds the address of this object, which must therefore stay where it was built.
    // The list is declared first, so it exists before the window can write to it and until the
    // window is gone.
    platform::unique_handle window_ = platform::create_window(
        "", "", [this](const window_message& message) { messages_.push_back(message); });
};

class sync_observer : public testing::Test {
protected:
    // The windows are declared below, but all members are built by the time this body runs.
    sync_observer() { observer_->MainWindowHandle = main_.handle(); }

    const com_ptr<SyncObserver> observer_ = platform::make_object<SyncObserver>();
    window main_, page_;
    const unique_bstr text_{u"größer 文件"};
    const std::string expected_text_ = "größer 文件";
};

TEST_F(sync_observer, keeps_the_last_values_and_posts_a_message_for_each_event) {
    const unique_bstr path(u"C:\\Norvek\\a"), title(u"title");
    observer_->OnStatus(status_kind::logged_in, status_icon::working, text_.get());
    observer_->OnStatus(status_kind::logged_in, status_icon::paused, title.get());
    observer_->OnPathChanged(path.get());
    observer_->OnFileNotice(notice_kind::file_downloaded, 0, title.get(), text_.get(), path.get());
    const auto messages = main_.take();
    // Ends the test here if a message is lost, since the lines below index up to 3.
    ASSERT_EQ(messages.size(), 4);
    // Each message carries its own record: the first still has its text although the second status
    // has replaced LastStatus.
    EXPECT_EQ(std::any_cast<StatusRecord>(messages[0].record).text, expected_text_);
    EXPECT_EQ(std::any_cast<StatusRecord>(messages[1].record).icon, status_icon::paused);
    EXPECT_EQ(std::any_cast<std::string>(messages[2].record), "C:\\Norvek\\a");
    EXPECT_EQ(std::any_cast<notice_record>(messages[3].record).body, expected_text_);
    EXPECT_EQ(observer_->LastStatus.get().text, "title");

    // Both numbers are above 4,294,967,295, so they would be cut off if they passed through 32
    // bits.
    observer_->OnSpaceInfo(5'000'000'000, 10'000'000'000);
    EXPECT_EQ(observer_->SpaceInfo.get().used, 5'000'000'000);
    observer_->OnDatabaseError();
    observer_->OnNotifyText(path.get());
    EXPECT_EQ(observer_->NotifyText.get(), "C:\\Norvek\\a");
    observer_->OnTransferState(1, text_.get(), 7, 0, 0);
    EXPECT_EQ(observer_->TransferState.get().text, expected_text_);
    // Four events but three messages: a transfer state is only kept, to be read when wanted.
    EXPECT_THAT(main_.take_numbers(),
                ElementsAre(space_info_message, database_error_message, notify_text_message));
}

TEST_F(sync_observer, drops_file_notices_that_the_user_has_turned_off) {
    observer_->EnableTaskbarTips = false;
    observer_->OnFileNotice(notice_kind::disk_full, 0, text_.get(), text_.get(), text_.get());
    EXPECT_THAT(main_.take(), IsEmpty());
    observer_->OnFileNotice(notice_kind::quota_cleared, 0, text_.get(), text_.get(), text_.get());
    EXPECT_EQ(main_.take().size(), 1); // it closes one from before
}

TEST_F(sync_observer, shows_a_log_in_where_the_user_has_started_it) {
    // The handle alone redirects nothing. The UI mode is not login_page yet, so the refusal goes
    // to the main window.
    observer_->LoginPageDlg = page_.handle();
    observer_->OnSyncResult(sync_result::refused, text_.get());
    const auto to_main = main_.take();
    ASSERT_EQ(to_main.size(), 1);
    EXPECT_EQ(to_main[0].number, sync_result_message);
    EXPECT_EQ(to_main[0].second, 1);
    EXPECT_EQ(observer_->LastSyncResult.get().text, expected_text_);

    observer_->CurrentUiMode = ui_mode::login_page;
    observer_->OnSyncResult(sync_result::logged_in, text_.get());
    EXPECT_THAT(page_.take_numbers(), ElementsAre(login_page_result));

    // No handle has been set for this mode's dialog. The result is dropped and does not fall back
    // to the page or the main window.
    observer_->CurrentUiMode = ui_mode::login_failure; // whose dialog is already closed
    observer_->OnSyncResult(sync_result::logged_in, text_.get());
    EXPECT_THAT(page_.take(), IsEmpty());
    // Covers both results since the last take(): the one shown on the page was not sent here as
    // well.
    EXPECT_THAT(main_.take(), IsEmpty());
}

TEST_F(sync_observer, reports_registrations_only_to_their_page) {
    // There is no page yet, so this result is lost. It is not kept for the page that opens next,
    // which gets one message and not two.
    observer_->OnRegisterResult(register_result::accepted, text_.get());
    observer_->RegisterPageDlg = page_.handle();
    observer_->OnRegisterResult(register_result::name_taken, text_.get());
    const auto messages = page_.take();
    ASSERT_EQ(messages.size(), 1);
    EXPECT_EQ(messages[0].second, 151);
    EXPECT_THAT(main_.take(), IsEmpty());
}

} // namespace
} // namespace client

/*
 * Checks how writers are woken once a full cache has room again. The fixture creates a file of 64
 * blocks, fill_cache writes until the cache blocks, and the pipes then register with Advise. A
 * wake-up reaches OnWritable, which counts the call before it runs the action of the test, so that
 * action may look at the count.
 */
#include "download/tasks/data_file/task_test.h"

namespace ferrant {
namespace {

struct waiting_pipe final : platform::com_object<IDataOutputEvents> {
    HRESULT OnWritable() override { return ++calls, on_writable(), S_OK; }

    std::function<void()> on_writable = [] {};
    int calls = 0;
};

class waiting_pipes : public task_test {
protected:
    waiting_pipes() : task_test({{"CFileIoSystemImp", "buffer_size", 1}}) { create(64 * block); }

    // The position is kept between calls, so filling again writes new blocks, not old ones.
    void fill_cache() {
        for (; !files().IsBlocked(); position_ += block) write({position_, block});
    }

    const com_ptr<waiting_pipe> first = platform::make_object<waiting_pipe>();
    const com_ptr<waiting_pipe> second = platform::make_object<waiting_pipe>();

private:
    std::uint64_t position_ = 0;
};

TEST_F(waiting_pipes, may_wait_again_while_they_are_woken) {
    first->on_writable = [&] {
        if (first->calls == 3) return;
        fill_cache();
        files().Advise(first.get());
    };
    run([&] {
        fill_cache();
        // The second pipe registers twice but must be called once.
        for (waiting_pipe* pipe : {first.get(), second.get(), second.get()}) files().Advise(pipe);
    });
    wait_until([&] { return first->calls == 3; });
    EXPECT_EQ(second->calls, 1);
}

TEST_F(waiting_pipes, are_not_woken_after_an_earlier_one_has_removed_them) {
    first->on_writable = [&] { files().Unadvise(second.get()); };
    run([&] {
        fill_cache();
        files().Advise(first.get());
        files().Advise(second.get());
    });
    wait_until([&] { return first->calls == 1; });
    EXPECT_EQ(second->calls, 0);
}

} // namespace
} // namespace ferrant

/*
 * Checks in which order queued file requests are handed out, without a frame or any real file. A
 * script places requests and takes some in between; whatever is left is drained at the end, and
 * the order taken is compared with the expected one. Requests for one file form a batch, sorted by
 * position with flushes last, and creations go ahead of all batches.
 */
#include "framework/files/file_request_queue.h"

#include <gtest/gtest.h>
#include <sstream>

namespace framework {
namespace {

// Plays a script on a queue. "A300" is a write to file A at position 300, "A!" a flush of file A, "+x" a
// creation, and "take" takes the next request.
class queue_script : asyn_io_handler_base {
public:
    // Returns the requests in the order in which they were taken.
    std::string play(const std::string& script) {
        std::istringstream steps(script);
        for (std::string step; steps >> step;) {
            if (step == "take")
                take();
            else
                place(step);
        }
        while (take()) {
        }
        return taken_;
    }

private:
    void on_io_complete(asyn_io_operation&) override {}

    void place(const std::string& step) {
        // The queue keeps pointers to these records. A deque leaves its elements where they are as
        // it grows, so the pointers stay valid.
        asyn_io_operation& record =
            records_.emplace_back(manager_, static_cast<asyn_io_handler_base&>(*this));
        // The letter itself serves as the handle, which is enough to tell files apart.
        record.begin(request_type::none, platform::handle{step[0]});
        record.undo_begin();
        const file_request request{.record = &record, .path = step};
        // Creations are sorted out first, since what follows the plus is a name and not a
        // position.
        if (step[0] == '+') return queue_.place_create(request);
        if (step[1] == '!') return queue_.place_flush(request);
        record.position = std::stoull(step.substr(1));
        queue_.place_io(request);
    }

    bool take() {
        const std::optional<file_request> next = queue_.take_next();
        if (next) taken_ += (taken_.empty() ? "" : " ") + next->path;
        return next.has_value();
    }

    asyn_io_manager manager_;
    std::deque<asyn_io_operation> records_;
    file_request_queue queue_;
    std::string taken_;
};

TEST(file_request_queue, orders_requests) {
    const struct {
        const char* rule;
        const char* script;
        const char* order;
    } cases[] = {
        {"by position, then flushes", "B1 A300 A100 A200 A! A50", "B1 A50 A100 A200 A300 A!"},
        {"file by file", "C1 A2 B2 A1 B1", "C1 A1 A2 B1 B2"},
        {"creations first, as they came", "A1 +x B1 +y", "+x +y A1 B1"},
        {"the batch in progress is not joined", "C1 A1 A2 B1 take take A0", "C1 A1 A2 B1 A0"},
        {"no batch is in progress during a creation", "+x A2 A1", "+x A1 A2"},
        {"a flush follows all earlier writes", "A1 B1 A2 A!", "A1 B1 A2 A!"},
        {"a finished batch is forgotten", "A1 take B1 A! A2", "A1 B1 A2 A!"},
    };
    // In the fourth case A1 has been taken when A0 arrives, so A0 opens a new batch behind B1
    // instead of going before A2. Each case gets a fresh queue.
    for (const auto& [rule, script, order] : cases) EXPECT_EQ(queue_script().play(script), order) << rule;
}

} // namespace
} // namespace framework

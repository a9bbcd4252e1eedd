/*
 * Follows asynchronous operations from creation to delivery: they are posted, pass through their
 * layers and reach the sink on the frame thread, unless they were detached before. The fixture's
 * sink records every outcome, and a test posts, calls settle() and then looks at the record. An
 * operation needs a parameter before it can be posted, and cannot be posted again while it is
 * pending. The last test uses asyn_io_handler with a bare manager, without a frame.
 */
#include "framework/devices/operation_object.h"
#include "framework/frame/asyn_io_handler.h"
#include "framework/request.h"

#include <future>

namespace framework {
namespace {

using platform::make_object;
using testing::ElementsAre;

class operations : public testing::Test {
protected:
    operations() {
        sink->on_complete = [this](auto* operation) { completed.push_back(outcome_of(operation)); };
    }

    com_ptr<IAsynIoOperation> create() {
        com_ptr<IAsynIoOperation> made;
        started.run([&] { EXPECT_EQ(frame.CreateAsynIoOperation(sink.get(), made.out()), S_OK); });
        return made;
    }
    // Waits until everything posted so far has been delivered.
    void settle() {
        // An empty task is enough, as it gets its turn behind the completions queued earlier.
        started.run([] {});
    }

    started_frame started;
    IAsynFrame& frame = *started.frame;
    com_ptr<operation_sink> sink = make_object<operation_sink>();
    std::vector<outcome> completed;
};

TEST_F(operations, complete_with_the_result_that_was_set) {
    const auto operation = create();
    operation->SetIoResult(5, 7);
    EXPECT_EQ(frame.PostCompletion(operation.get()), E_INVALIDARG); // without a parameter
    operation->SetOpParam(0);
    // Both posts belong to one task on the frame thread. Otherwise the first could be delivered in
    // between, and the second would be accepted.
    started.run([&] {
        EXPECT_EQ(frame.PostCompletion(operation.get()), S_OK);
        EXPECT_EQ(frame.PostCompletion(operation.get()), E_INVALIDARG); // already pending
    });
    settle();
    // Once delivered, the operation can be posted again and still carries its result, hence the
    // two equal outcomes.
    EXPECT_EQ(frame.PostCompletion(operation.get()), S_OK); // from this thread
    settle();
    EXPECT_THAT(completed, ElementsAre(outcome{5, 7}, outcome{5, 7}));
}

TEST_F(operations, are_not_delivered_once_they_are_detached) {
    std::vector<com_ptr<IAsynIoOperation>> made{create(), create(), create()};
    for (const auto& operation : made) operation->SetOpParam(0);
    // One task again, so that nothing is delivered before it is detached. The three cases are an
    // operation detached by itself, one detached through its sink while pending, and one posted
    // after its sink was detached.
    started.run([&] {
        frame.PostCompletion(made[0].get());
        made[0]->Detach();
        frame.PostCompletion(made[1].get());
        EXPECT_EQ(frame.DetachOperations(sink.get()), S_OK);
        frame.PostCompletion(made[2].get());
    });
    settle();
    EXPECT_TRUE(completed.empty());
    for (const auto& operation : made) {
        operation->AddRef();
        // Release returns the remaining count, so the added reference serves only to read it: 1 is
        // the one in the vector.
        EXPECT_EQ(operation->Release(), 1u); // no request holds it any more
    }
}

// The sink's library may be unloaded by then. The operation itself stays usable while it is referenced.
TEST_F(operations, abandon_their_sink_when_the_frame_stops) {
    const auto operation = create();
    operation->SetOpParam(0);
    const auto object = make_object<message_sink>(); // stands in for an accepted connection
    operation->SetOpObject(object.get());
    started.stop();
    com_ptr<IUnknown> kept;
    operation->GetOpObject(kept.out());
    EXPECT_EQ(kept, object.get());
    // After the stop, posting and detaching still succeed, but creating a new operation is
    // refused.
    EXPECT_EQ(frame.PostCompletion(operation.get()), S_OK);
    EXPECT_EQ(operation->Detach(), S_OK);
    EXPECT_EQ(frame.CreateAsynIoOperation(sink.get(), com_ptr<IAsynIoOperation>().out()), E_ACCESSDENIED);
    // The frame gave up its reference without calling Release, so the test does it here. The
    // remaining 1 is the fixture's own.
    EXPECT_EQ(sink->Release(), 1u); // the reference that the frame abandoned
}

TEST_F(operations, keep_a_window_inside_their_buffer) {
    const auto operation = create();
    CAsynIoOperation& own = *CAsynIoOperation::from(operation.get());
    EXPECT_EQ(operation->NewOpBuffer(0), E_INVALIDARG);
    EXPECT_EQ(operation->NewOpBuffer(200), S_OK);
    char* data = nullptr;
    std::uint32_t size = 0;
    operation->GetOpBuffer(&data, &size);
    // Marks the last byte that survives the change from 200 to 100 bytes, to show that the
    // contents are kept.
    data[99] = 'x';
    EXPECT_EQ(operation->NewOpBuffer(100), S_OK);
    operation->GetOpBuffer(&data, &size);
    EXPECT_EQ(size, 100u);
    EXPECT_EQ(data[99], 'x');

    EXPECT_FALSE(own.has_buffer_window());
    // A window must not be empty and must end inside the buffer: 100 + 1 is too far, 99 + 1 just
    // fits. In 32 bits, 2 + 0xFFFFFFFF would wrap to 1 and seem to fit.
    EXPECT_EQ(operation->SetOpBufferRange(0, 0), E_INVALIDARG);
    EXPECT_EQ(operation->SetOpBufferRange(100, 1), E_INVALIDARG);
    EXPECT_EQ(operation->SetOpBufferRange(2, 0xFFFFFFFF), E_INVALIDARG); // no wrap around
    EXPECT_EQ(operation->SetOpBufferRange(99, 1), S_OK);
    EXPECT_TRUE(own.has_buffer_window());
    // The window still begins at 99, beyond the new end at 50, so it no longer counts as one.
    operation->NewOpBuffer(50); // the window is not adjusted
    EXPECT_FALSE(own.has_buffer_window());
}

TEST_F(operations, deliver_to_their_layers_first) {
    // Records the number in its context. Number 2 starts a further request in place of passing the
    // result on; the others pass it on.
    struct layer final : platform::com_object<CAsynIoOperationLayer> {
        void OnLayerComplete(CAsynIoOperation& operation, const layer_record& record) override {
            completed.push_back(record.context[0]);
            if (record.context[0] == 2) { // starts another inner request
                // Record 2 is already off the stack here, so 3 comes to lie directly above 1.
                // Posting it completes it in a later turn of the frame thread.
                operation.push_layer(this, {3});
                operation.take_record().post();
            } else {
                // Hands the result to the next layer below or, when none is left, to the sink.
                operation.deliver();
            }
        }

        std::vector<std::uint32_t> completed;
    };
    const auto operation = create();
    operation->SetOpParam(0);
    const auto layers = make_object<layer>();
    started.run([&] {
        CAsynIoOperation& own = *CAsynIoOperation::from(operation.get());
        for (const std::uint32_t number : {1, 2, 4}) own.push_layer(layers.get(), {number});
        // Takes 4 off again before anything is posted, so its completion must not show up.
        own.pop_layer();
        frame.PostCompletion(operation.get());
    });
    settle();
    settle(); // the second request, too
    // 2 is on top and completes first, its new request 3 follows, and only then is 1 reached. The
    // sink is told once, at the very end.
    EXPECT_THAT(layers->completed, ElementsAre(2, 3, 1));
    EXPECT_EQ(completed.size(), 1u);
    layers->AddRef();
    // No record holds the layer any longer; what remains is the reference of this test.
    EXPECT_EQ(layers->Release(), 1u);
}

TEST(operation, of_another_library_is_not_recognised) {
    EXPECT_EQ(CAsynIoOperation::from(nullptr), nullptr);
    const auto frame = make_frame().as<IAsynFrame>();
    EXPECT_EQ(frame->PostCompletion(nullptr), E_INVALIDARG);
}

TEST(asyn_io_handler, is_not_called_for_what_it_has_released) {
    struct handler final : asyn_io_handler {
        using asyn_io_handler::asyn_io_handler;
        void on_io_complete(asyn_io_operation& operation) override {
            ++completed;
            // The operation is released inside its own completion, which must be allowed. A second
            // completion would make set_value throw.
            release_operation(operation);
            done.set_value();
        }

        int completed = 0;
        std::promise<void> done;
    };
    asyn_io_manager manager;
    struct : frame_plugin {
        void on_frame_start() override { asked(); }
        void on_loop_leave() override {}
        void on_frame_stop() override {}
        std::function<void()> asked;
    } notices;
    handler kept(manager);
    // Runs when the manager starts. The handler "gone" is destroyed at the end of this function
    // with an operation still posted, and "released" is given back after its post; neither may be
    // delivered.
    notices.asked = [&] {
        handler gone(manager);
        gone.create_operation(10)->post();
        gone.create_operation(0);
        asyn_io_operation* const released = kept.create_operation(0);
        released->post();
        kept.release_operation(*released);
        // Posted last and the only one to arrive. If the released one were delivered too, the
        // count would be 2.
        kept.create_operation(0)->post();
    };
    ASSERT_TRUE(manager.start(notices));
    kept.done.get_future().wait();
    manager.stop();
    // Read only after the stop, when no further completion can change it.
    EXPECT_EQ(kept.completed, 1);
}

} // namespace
} // namespace framework

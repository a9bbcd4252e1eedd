// Requests of a frame's client, for tests that wait for their completion.
#pragma once

#include "framework/started_frame.h"

#include <semaphore>

namespace framework {

struct outcome {
    std::int32_t error;
    std::uint32_t bytes;

    friend bool operator==(const outcome&, const outcome&) = default;
    friend void PrintTo(const outcome& it, std::ostream* out) { *out << it.error << ", " << it.bytes; }
};

inline outcome outcome_of(IAsynIoOperation* operation) {
    outcome found{};
    operation->GetIoResult(&found.error, &found.bytes);
    return found;
}

// One operation, with a buffer if it is given a size. Its window is the whole buffer.
class request {
public:
    explicit request(started_frame& frame, std::uint32_t size = 0) : frame_(frame) {
        frame_.run([&] { frame_.frame->CreateAsynIoOperation(sink_.get(), operation_.out()); });
        operation_->SetOpParam(0);
        if (size == 0) return;
        operation_->NewOpBuffer(size);
        operation_->SetOpBufferRange(0, size);
    }
    request(started_frame& frame, std::string_view text)
        : request(frame, static_cast<std::uint32_t>(text.size())) {
        std::ranges::copy(text, data());
    }
    ~request() {
        frame_.run([&] { operation_->Detach(); });
    }

    // Calls a device with the operation, on the frame thread.
    HRESULT start(const std::function<HRESULT(IAsynIoOperation*)>& call) {
        HRESULT answer{};
        frame_.run([&] { answer = call(operation_.get()); });
        return answer;
    }

    outcome wait() {
        ended_.acquire();
        return result();
    }
    bool has_ended() { return ended_.try_acquire(); }

    // Starts the request and waits for its outcome.
    outcome run(const std::function<HRESULT(IAsynIoOperation*)>& call) {
        EXPECT_EQ(start(call), S_OK);
        return wait();
    }

    outcome result() const { return outcome_of(operation_.get()); }
    char* data() const {
        char* found = nullptr;
        operation_->GetOpBuffer(&found, nullptr);
        return found;
    }
    std::string text(std::size_t size) const { return {data(), size}; }
    IAsynIoOperation* operator->() const { return operation_.get(); }
    IAsynIoOperation* get() const { return operation_.get(); }

private:
    started_frame& frame_;
    std::counting_semaphore<> ended_{0};
    com_ptr<operation_sink> sink_ = [this] {
        auto made = platform::make_object<operation_sink>();
        made->on_complete = [this](IAsynIoOperation*) { ended_.release(); };
        return made;
    }();
    com_ptr<IAsynIoOperation> operation_;
};

} // namespace framework

#pragma once

#include "interfaces/cache/data_output.h"
#include "interfaces/cache/data_output_events.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <functional>

namespace ferrant {

// Behaves as a data pipe does: it writes once in each turn of the frame, and waits while its output is
// blocked.
class played_pipe final
    : public plugin_support::counted<plugin_support::CUnknownSingleThread, IDataOutputEvents>,
      private plugin_support::asyn_message_handler {
public:
    // `write_next` writes one piece, or returns false if there is none: the pipe is then idle until `resume`.
    played_pipe(IDataOutput& output, std::function<bool()> write_next)
        : counted("played_pipe"), output_(output), write_next_(std::move(write_next)) {}
    ~played_pipe() override { output_.Unadvise(this); }

    void resume() {
        if (!std::exchange(busy_, true)) post_message(0, 0, 0);
    }
    HRESULT OnWritable() override {
        take_turn();
        return S_OK;
    }

private:
    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override { take_turn(); }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    void take_turn() {
        if (output_.IsBlocked())
            output_.Advise(this);
        else if ((busy_ = write_next_()))
            post_message(0, 0, 0);
    }

    IDataOutput& output_;
    const std::function<bool()> write_next_;
    bool busy_ = false; // a message or an OnWritable is to come
};

} // namespace ferrant

#pragma once

#include "download/hub_protocol/hub_info.h"

#include <memory>

namespace ferrant {

// Receives the answer of each query, on the frame thread. It may delete the handler.
class hub_query_owner {
public:
    virtual void on_hub_result(hub_info& result) = 0;
    virtual void on_hub_failure(const hub_failure& failure) = 0;

protected:
    ~hub_query_owner() = default;
};

// Asks the hub one question at a time. A handler that is deleted takes its undelivered answer with it. Frame
// thread only.
class hub_query_handler : private plugin_support::asyn_message_handler {
public:
    // The owner must outlive it.
    explicit hub_query_handler(hub_query_owner& owner) : owner_(owner) {}
    ~hub_query_handler() override { close(); }

    virtual void query_hub(const cmd_query& query) = 0;
    virtual void query_hub_by_aux(const cmd_query_by_aux& query) = 0;
    virtual void query_hub_by_aux(const cmd_query_auxiliary& query) = 0;

protected:
    // Each delivers the answer when the frame thread is next free, never from inside the call.
    void post_result(hub_info result);
    void post_failure(const hub_failure& failure);

private:
    enum answer_message : std::uint32_t { message_hub_result = 109, message_hub_failure = 110 };

    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t) override;
    void on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) override;
    void post(answer_message type, void* answer);

    hub_query_owner& owner_;
    bool is_answer_posted_ = false; // and not delivered yet
};

} // namespace ferrant

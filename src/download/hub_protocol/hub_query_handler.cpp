/*
 * Carries a hub answer to the owner through a posted message. The answer travels as a heap object
 * whose address is the message's first parameter, and the message type alone tells which type to
 * cast it back to. Whoever ends the message, by delivery or cancellation, frees the object.
 */
#include "download/hub_protocol/hub_query_handler.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {

void hub_query_handler::post_result(hub_info result) {
    post(message_hub_result, new hub_info(std::move(result)));
}

void hub_query_handler::post_failure(const hub_failure& failure) {
    post(message_hub_failure, new hub_failure(failure));
}

void hub_query_handler::post(answer_message type, void* answer) {
    debug_assert(!is_answer_posted_);
    const auto object = reinterpret_cast<std::intptr_t>(answer);
    is_answer_posted_ = succeeded(post_message(type, object, 0));
    // No message carries the object if posting failed, so it is freed here.
    if (!is_answer_posted_) on_message_canceled(type, object, 0);
}

// The owner is called last, because it may delete the handler.
void hub_query_handler::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t) {
    // Cleared before the owner is called, so that the owner can start the next query from its
    // callback.
    is_answer_posted_ = false;
    if (type == message_hub_result) {
        const std::unique_ptr<hub_info> result(reinterpret_cast<hub_info*>(object));
        owner_.on_hub_result(*result);
    } else {
        const std::unique_ptr<hub_failure> failure(reinterpret_cast<hub_failure*>(object));
        owner_.on_hub_failure(*failure);
    }
}

void hub_query_handler::on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) {
    if (type == message_hub_result)
        delete reinterpret_cast<hub_info*>(object);
    else
        delete reinterpret_cast<hub_failure*>(object);
}

} // namespace ferrant

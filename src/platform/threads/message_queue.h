// Each thread's queue of messages: calls that any thread may post and that its owner runs, in posting order.
#pragma once

#include "platform/threads/wait.h"

namespace platform {

// Returns the calling thread's queue, which is created on first use and closed when the thread ends. It can
// be waited for like a manual event that is set while messages are queued. Returns handle::none, with the
// reason in last_error(), if it cannot be created.
handle current_message_queue();

// Queues a message for the queue's thread. `receiver` only serves to find it again in discard_messages.
// Returns false if that thread has ended.
bool post_message(handle queue, const void* receiver, std::function<void()> message);

// Removes the receiver's messages from the calling thread's queue without running them. A receiver calls this
// before it is destroyed.
void discard_messages(const void* receiver);

// Runs the calling thread's messages, at most as many as were queued on entry, so that a message which posts
// itself again cannot keep it from returning. A message may dispatch in turn.
void dispatch_messages();

// Runs the calling thread's next message. Returns false if there is none.
bool dispatch_message();

// Dispatches the calling thread's messages until `object` is signalled. Returns false if the wait fails.
bool dispatch_messages_until(handle object);

} // namespace platform

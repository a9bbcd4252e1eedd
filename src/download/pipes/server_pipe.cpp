/*
 * Stands between the owner, who assigns ranges and gets events, and a protocol that fetches them
 * in steps. Whatever may let the pipe go on calls schedule, whose wake-up leads to run, and run
 * takes steps until one has to wait. Events, sent messages and writes may call back into the pipe
 * and even close it, so code that follows them asks can_report again, and a reference keeps the
 * pipe alive. Positions are the server's inside the pipe; the owner's are greater by
 * window_.pos(), and the output's by media_start_.
 */
#include "download/pipes/server_pipe.h"

#include "download/pipes/pipe_messages.h"
#include "download/pipes/server_pipe_manager.h"
#include "platform/error.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/zu_data.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {
namespace {

using platform::catch_bad_alloc;
using plugin_support::asyn_message_handler;

constexpr std::uint32_t unit_length = 64 * 1024;

template <class I>
com_ptr<I> fetch(asyn_message_handler& owner, pipe_message type) {
    // The message is sent, not posted, so the pointer is filled in on return, or still null if the
    // owner has nothing to give.
    com_ptr<I> fetched;
    owner.send_message(type, reinterpret_cast<std::intptr_t>(fetched.out()), 0);
    return fetched;
}

// Posts a message, which then owns its object. An owner that has closed gets none.
void post(const resource_context* context, std::uint32_t type, void* object) {
    const auto word = reinterpret_cast<std::intptr_t>(object);
    if (!context || !context->message_target || failed(context->message_target->post_message(type, word, 0)))
        free_pipe_message(type, word);
}

// Returns ranges of one file as positions in another. An open end stays open.
range_queue moved(range_queue ranges, std::uint64_t from, std::uint64_t to) {
    for (range& r : ranges.ranges())
        r = range(r.pos() - from + to, r.end() == range::open ? range::open : r.length());
    return ranges;
}

// Returns what remains of a range without its first bytes.
range without_start(range r, std::uint64_t length) {
    // Without its first 30 bytes, 100 to 200 becomes 130 to 200. Without 150 it becomes the empty
    // range at 200.
    return range::between(std::min(r.pos() + length, r.end()), r.end());
}

// Returns true if the limit, or one above it, is nearly used up. A limit serves whoever asks first, so some
// of its pipes may then get nothing for a long time.
bool is_used_up(ISpeedLimit* limit) {
    if (!limit) return false;
    // Starts as unlimited, so a limit that does not report its value counts as free.
    std::uint32_t allowed = ISpeedLimit::unlimited;
    std::uint32_t speed = 0;
    com_ptr<ISpeedLimit> parent;
    limit->GetLimit(&allowed);
    limit->GetSpeed(&speed);
    limit->GetParent(parent.out());
    // Three quarters count as nearly used up: with 1000 allowed, a speed of 750 is enough.
    // Dividing first keeps the product from overflowing.
    return (allowed != ISpeedLimit::unlimited && speed >= allowed / 4 * 3) || is_used_up(parent.get());
}

} // namespace

server_pipe::server_pipe(com_ptr<server_resource> resource)
    : resource_(std::move(resource)), media_start_(resource_->media_start),
      window_(without_start(resource_->context_->pipes.window_, media_start_)) {}

server_pipe::~server_pipe() {
    debug_assert(state_ == pipe_state::closed);
}

HRESULT server_pipe::GetCanDownloadRanges(IRangesSetter* setter) {
    // Until the first connection of this opening stands, the pipe offers nothing.
    if (state_ != pipe_state::open || !opening_.has_connected) return setter->SetRanges(0, nullptr);
    const range file(window_.pos(), resource_->size() != 0 ? resource_->size() : range::open);
    const range offered = range::intersection(file, window_);
    return setter->SetRanges(1, &offered);
}

HRESULT server_pipe::GetRanges(IRangesSetter* setter) {
    return catch_bad_alloc([&] {
        const range_queue ranges = moved(assignment_, 0, window_.pos());
        const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(ranges);
        return setter->SetRanges(array.count, array.items);
    });
}

HRESULT server_pipe::SetRanges(std::uint32_t count, const range* ranges) {
    if (count != 0 && !ranges) return E_INVALIDARG;
    // The owner is about to replace the ranges, and does not answer a pipe that has none.
    if (awaits_answer_ && !announced_.has_ranges) return S_OK;
    return catch_bad_alloc([&] {
        range_queue wanted(range_list(ranges, ranges + count));
        // Cut to the window before the move, which subtracts the window's start.
        wanted.intersect_range(window_);
        assign(moved(std::move(wanted), window_.pos(), 0));
    });
}

HRESULT server_pipe::GetPosition(std::uint64_t* position) {
    *position = can_report() ? body_position() : no_position;
    if (*position != no_position) *position += window_.pos();
    return S_OK;
}

HRESULT server_pipe::Open() {
    const resource_context* const context = resource_->context_;
    // A halted pipe has to be closed before it can be opened again.
    if (state_ != pipe_state::closed || is_retired_ || !context) return E_UNEXPECTED;
    if (!context->message_target) return E_FAIL;
    // The owner runs its own code while it answers the messages, and might let go of the pipe.
    const com_ptr<server_pipe> alive(this);
    auto output = fetch<IDataOutput>(*context->message_target, message_get_output);
    auto limit = fetch<ISpeedLimit>(*context->message_target, message_get_speed_limit);
    // The output is required, while a missing limit only means that reads are not slowed down.
    // Nothing has been changed up to here.
    if (!output) return E_FAIL;
    resource_->is_tried_ = true;
    return catch_bad_alloc([&] {
        wake_up_ = create_operation(0);
        if (!wake_up_) return E_FAIL;
        output_ = std::move(output);
        limit_ = std::move(limit);
        // Forgets all that was reported during the last opening, so that OnOpened comes again.
        opening_ = {};
        state_ = pipe_state::open;
        schedule();
        return S_OK;
    });
}

HRESULT server_pipe::Close() {
    // Happens even if the pipe is closed already, as ranges can be assigned to a closed one.
    assignment_.clear();
    if (state_ == pipe_state::closed) return S_OK;
    const com_ptr<server_pipe> alive(this);
    return catch_bad_alloc([&] {
        // Stopped before the event, so a handler of OnClosed finds a closed pipe and may open it
        // again.
        stop(pipe_state::closed);
        raise(&IDataPipeEvents::OnClosed);
    });
}

HRESULT server_pipe::GetUnitLength(std::uint32_t* length) {
    *length = unit_length;
    return S_OK;
}

HRESULT server_pipe::GetExpectedLength(std::uint32_t* length) {
    *length = expected_length_;
    return S_OK;
}

HRESULT server_pipe::SetExpectedLength(std::uint32_t length) {
    expected_length_ = length;
    return S_OK;
}

HRESULT server_pipe::GetResource(IResource** resource) {
    *resource = com_ptr<IResource>(resource_).detach();
    return S_OK;
}

HRESULT server_pipe::GetTransport(std::int32_t* transport) {
    *transport = transport_tcp;
    return S_OK;
}

std::int32_t server_pipe::MustStayOpen() {
    // The first three mean that a slow pipe is not the server's fault. Without ranges, a new
    // request would have to start the file over.
    return is_paused_ || is_blocked_ || is_used_up(limit_.get()) || !resource_->supports_ranges();
}

HRESULT server_pipe::GetName(IStringSetter* name) {
    return plugin_support::return_string("server_pipe", name);
}

HRESULT server_pipe::GetData(IZuData** record) {
    return catch_bad_alloc([&] {
        plugin_support::zu_data data;
        data.set_value("ip", resource_->server_ip());
        *record = com_ptr<IZuData>(data.get()).detach();
        return *record ? S_OK : E_FAIL;
    });
}

HRESULT server_pipe::OnWritable() {
    // This also tells stop that there is no subscription left to cancel.
    is_blocked_ = false;
    schedule();
    return S_OK;
}

void server_pipe::start_reading() {
    // Only the first answer to an announcement counts. Without one outstanding, this does nothing.
    if (!std::exchange(awaits_answer_, false)) return;
    const bool had_work = !assignment_.ranges().empty();
    cut_to_announced_size();
    // If the accepted size has cut away all the work, the next step reports the pipe as idle. A
    // pipe that had no work before has nothing to report.
    opening_.is_done = had_work && assignment_.ranges().empty();
    schedule();
}

void server_pipe::replace_ranges(range_queue ranges) {
    if (state_ != pipe_state::open) return;
    // These ranges are in the server's positions already, unlike those of SetRanges. They must be
    // in place before start_reading cuts them to the size.
    assign(std::move(ranges));
    start_reading();
}

void server_pipe::refuse_size() {
    const com_ptr<server_pipe> alive(this);
    fail(pipe_failure::final("the size " + std::to_string(announced_.size) + " is not that of the file"));
}

void server_pipe::resume() {
    is_paused_ = false;
    schedule();
}

void server_pipe::assign(range_queue ranges) {
    // Elsewhere an empty list means no work, and the front range is taken to have bytes, so empty
    // ranges must not get in.
    std::erase_if(ranges.ranges(), [](const range& r) { return r.length() == 0; });
    assignment_ = std::move(ranges);
    // New work, or its withdrawal, cancels a report of completion that has not gone out yet.
    opening_.is_done = false;
    // While the owner has not accepted the size, it must not cut anything. start_reading does it
    // later.
    if (answer_ && !awaits_answer_) cut_to_announced_size();
    schedule();
}

void server_pipe::cut_to_announced_size() {
    // A size of 0 may mean unknown, so it cuts nothing.
    if (announced_.size != 0) assignment_.intersect_range({0, announced_.size});
}

void server_pipe::schedule() {
    if (state_ != pipe_state::open || is_scheduled_) return;
    // The exception is a pipe that was closed and opened again within a step: the reset is still
    // to come, and the new opening needs a wake-up of its own after it.
    if (is_in_step_ && !needs_reset_) return; // a step that has called a sink is followed by another
    is_scheduled_ = succeeded(wake_up_->post_complete());
}

void server_pipe::on_io_complete(plugin_support::asyn_io_operation*) {
    is_scheduled_ = false;
    run();
}

void server_pipe::run() {
    vorhelm_assert(!is_in_step_);
    const com_ptr<server_pipe> alive(this);
    is_in_step_ = true;
    while (can_report() && take_step()) {
    }
    is_in_step_ = false;
    // A reset that stop has put off is done here, when no step is using the connection or its
    // bytes any more.
    if (std::exchange(needs_reset_, false)) reset_protocol();
}

bool server_pipe::take_step() {
    try {
        if (!resource_->context_) return false; // its store is gone
        // The first step of an opening only reports OnOpened. The protocol starts with the next.
        if (std::exchange(opening_.is_reported, true)) return step();
        report(&IDataPipeEvents::OnOpened);
    } catch (const std::bad_alloc&) {
        fail(pipe_failure::passing("no memory", platform::not_enough_memory));
    }
    // Also returned after a failure, where the loop in run ends because the pipe is no longer
    // open.
    return true;
}

void server_pipe::stop(pipe_state next) {
    // Set first, so that anything called from here on finds the pipe no longer open.
    state_ = next;
    if (std::exchange(is_blocked_, false)) output_->Unadvise(this);
    output_ = nullptr;
    limit_ = nullptr;
    delete_operation(std::exchange(wake_up_, nullptr));
    // The wake-up went with its operation. If the flag stayed set, a reopened pipe would not
    // schedule another.
    is_scheduled_ = false;
    awaits_answer_ = false;
    if (is_in_step_)
        needs_reset_ = true;
    else
        reset_protocol();
    // Ends the measurement now even if the reset has to wait. A second call does nothing.
    end_answer();
}

void server_pipe::retire() {
    // Set before closing, so that a handler of OnClosed cannot open the pipe again.
    is_retired_ = true;
    Close();
}

plugin_support::proxy_info server_pipe::proxy() const {
    return resource_->context_->settings.get(resource_->current_url().protocol());
}

void server_pipe::report(HRESULT (IDataPipeEvents::*event)()) {
    debug_assert(is_in_step_);
    if (can_report()) raise(event);
}

void server_pipe::post_with_reference(std::uint32_t type) {
    // The detached reference belongs to the message, and free_pipe_message releases it.
    post(resource_->context_, type, com_ptr<server_pipe>(this).detach());
}

void server_pipe::report_connecting() {
    connection_ = {};
    // Noted for this connection, because the resource may be redirected again while the pipe is
    // still talking to the old URL.
    opening_.redirects = resource_->redirects_;
    report(&IDataPipeEvents::OnTransportConnecting);
}

void server_pipe::report_connected(std::uint32_t server_ip) {
    opening_.has_connected = true;
    resource_->server_ip_ = server_ip;
    report(&IDataPipeEvents::OnTransportConnected);
    // A pipe that was opened without work asks for some in this way.
    if (assignment_.ranges().empty()) report(&IDataPipeEvents::OnReadFinished);
}

void server_pipe::report_request() {
    if (!std::exchange(connection_.has_requested, true)) report(&IDataPipeEvents::OnApplicationConnecting);
}

void server_pipe::announce(const file_description& file) {
    debug_assert(can_report());
    // Must come after the protocol has compared the answer with what the resource knew, as this
    // changes it.
    resource_->note_answer(file);
    announced_ = file;
    if (!file.has_ranges) assignment_.assign_range({});
    awaits_answer_ = true;
    // The time for note_speed runs from here to end_answer, including the wait for the owner.
    answer_ = {.start_tick = platform::tick64()};
    post(resource_->context_, message_pipe_size, new pipe_size_record{this, file.size});
}

bool server_pipe::may_write() {
    if (is_paused_ || is_blocked_) return false;
    if (!output_->IsBlocked()) return true;
    // As long as this is set, stop cancels the subscription.
    is_blocked_ = true;
    if (failed(output_->Advise(this))) throw std::bad_alloc();
    return false;
}

void server_pipe::deliver(std::string_view chunk) {
    const range where(assignment_.ranges().front().pos(), chunk.size());
    // A chunk must lie within the front range, and the protocol must have moved its own position
    // past it.
    vorhelm_assert(assignment_.ranges().front().is_contain(where));
    vorhelm_assert(body_position() == where.end() || body_position() == no_position);
    // All bookkeeping is done before the write and the events, which may assign new ranges or
    // close the pipe. Of 500 bytes at 1000, a chunk of 200 leaves 300 at 1200.
    assignment_.remove_range(where);
    opening_.is_done = assignment_.ranges().empty();
    opening_.has_received = true;
    answer_->bytes += chunk.size();
    resource_->note_data(chunk.size());
    // note_progress has to stay on the left: it must see each chunk, while has_data may be set
    // only when it returns true.
    const bool is_first = resource_->note_progress(where.end()) && !std::exchange(connection_.has_data, true);

    write(where.pos(), chunk);
    if (is_first) report(&IDataPipeEvents::OnConnected);
    // Read anew, because the write or the event may have cut the resource off from its store.
    if (const resource_context* const context = resource_->context_; context && context->message_target)
        context->message_target->send_message(message_bytes_received, reinterpret_cast<std::intptr_t>(this),
                                              static_cast<std::intptr_t>(chunk.size()));
    if (can_report()) raise(&IDataPipeEvents::OnData, window_.pos() + where.pos(), where.length());
    // The resource may allow further pipes now, which should not wait for the dispatcher's timer.
    if (is_first && can_report() && resource_->context_) resource_->context_->pipes.redispatch(*resource_);
}

// The output reports its failures to the owner by itself.
void server_pipe::write(std::uint64_t position, std::string_view bytes) {
    debug_assert(is_in_step_);
    vorhelm_assert(may_read());
    // Closing sets output_ to null, but this reference keeps the output until Write returns. The
    // bytes stay too, since a reset waits for the end of the step.
    const com_ptr<IDataOutput> output = output_; // the write may close the pipe
    output->Write(media_start_ + position, bytes.size(), bytes.data(),
                  plugin_support::STRING_EX(resource_->text()));
}

bool server_pipe::report_if_done() {
    // Cleared before the events, because their handlers may assign ranges that are done in their
    // turn. True tells the caller to look at the assignment afresh.
    if (!std::exchange(opening_.is_done, false)) return false;
    report(&IDataPipeEvents::OnIdle);
    report(&IDataPipeEvents::OnReadFinished);
    return true;
}

void server_pipe::end_answer() {
    if (!answer_) return;
    // Taken out first, so that each answer is measured once, however often this is called.
    const auto [start_tick, bytes] = *std::exchange(answer_, std::nullopt);
    resource_->note_speed(bytes, platform::tick64() - start_tick);
}

void server_pipe::report_end_of_stream(std::uint64_t size) {
    // The end of the stream is reported in place of OnIdle.
    opening_.is_done = false;
    if (size == 0) write(0, ""); // only a write makes the file
    // The write above may have closed the pipe.
    if (can_report()) post_with_reference(message_end_of_stream);
}

void server_pipe::fail(const pipe_failure& failure) {
    if (state_ != pipe_state::open) return;
    resource_->log_failure(failure);
    if (failure.is_final) return resource_->give_up(*this);
    debug_assert(is_in_step_);
    // The assignment is kept, so GetRanges still tells what this pipe has not fetched.
    stop(pipe_state::halted);
    raise(&IDataPipeEvents::OnFailed, failure.code);
}

void server_pipe::give_up() {
    // A second call during the same opening must not post a second message.
    if (std::exchange(opening_.is_given_up, true)) return;
    if (state_ == pipe_state::open) stop(pipe_state::halted);
    assignment_.clear();
    post_with_reference(message_pipe_closed);
}

void server_pipe::redirect(const plugin_support::url_record& target) {
    // With a maximum of 5, a pipe whose URL is 4 redirects deep may follow one more, and at 5 it
    // fails.
    if (opening_.redirects >= resource_->max_redirects_)
        return fail(pipe_failure::final("too many redirects"));
    post_redirect(target, opening_.redirects + 1);
}

void server_pipe::leave_to_another() {
    // The URL and the depth stay as they are, since no server has redirected anything. The message
    // only has the pipe replaced.
    post_redirect(resource_->current_url(), resource_->redirects_);
}

void server_pipe::post_redirect(const plugin_support::url_record& target, std::int32_t depth) {
    debug_assert(can_report());
    // Stopped before the message goes out, so the pipe fetches nothing more while it waits to be
    // removed.
    stop(pipe_state::halted);
    assignment_.clear();
    post(resource_->context_, message_redirect,
         new redirect_record{.pipe = this, .url = target, .depth = depth});
}

} // namespace ferrant

/*
 * Plays the engine's task, its resources and their pipes in memory, without network or threads.
 * Tests call connect, deliver and fail, which move a pipe from connecting through standing and
 * requested to receiving and raise the matching events. After each event the task's on_call hook
 * runs, where a test can call back into the bridge and close or release things. The pipes
 * therefore hold a reference to themselves while they work, and check after an event whether they
 * were closed meanwhile.
 */
#include "download/dispatcher/fake_download.h"

#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/ranges/list_setters.h"

namespace wendle {
namespace {

HRESULT return_ranges(const range_queue& ranges, IRangesSetter* setter) {
    const tagRANGE_ARRAY list = plugin_support::range_queue_to_array(ranges);
    return setter->SetRanges(list.count, list.items);
}

} // namespace

// Can be called repeatedly: once the missing ranges are cut to the real size, cutting them again
// changes nothing.
void fake_task::learn_size() {
    file_size = real_size;
    missing.intersect_range({0, real_size});
}

HRESULT fake_task::GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* size) {
    *size = file_size;
    return return_ranges(missing, setter);
}

HRESULT fake_task::GetCorrectingRanges(IRangesSetter* setter) {
    // The comparison serves as the count, so an empty block is passed on as zero ranges.
    return setter->SetRanges(wrong_block.length() != 0, &wrong_block);
}

// Allows just the exact wrong block, and not to a pipe of the blamed resource. A refusal is
// S_FALSE, which is still a success code.
HRESULT fake_task::CheckCorrectPipe(std::uint64_t position, std::uint64_t length, IDataPipe* pipe,
                                    std::int32_t* allowed) {
    com_ptr<IResource> resource;
    pipe->GetResource(resource.out());
    *allowed = range(position, length) == wrong_block && resource.get() != blamed;
    return *allowed ? S_OK : S_FALSE;
}

HRESULT fake_task::GetCorrectProcessInfo(std::uint64_t, std::uint64_t, ICorrectProcessInfoSetter* setter) {
    const tagRANGE_ARRAY ranges = plugin_support::range_queue_to_array(corrected);
    return setter->AddInfo(plugin_support::STRING_EX("http://origin/file"), ranges.count, ranges.items);
}

HRESULT fake_task::GetUrl(IStringSetter* setter) {
    return plugin_support::return_string(url, setter);
}

HRESULT fake_task::GetPriorityRanges(IRangesSetter* setter) {
    return return_ranges(priority, setter);
}

fake_pipe::fake_pipe(fake_resource& resource) : resource_(&resource) {}
fake_pipe::~fake_pipe() = default;

// Returns false if the pipe was closed during the event. Closes are counted because the stage
// alone could mislead: a handler may close the pipe and open it again.
template <class... Parameters, class... Arguments>
bool fake_pipe::notify(HRESULT (IDataPipeEvents::*event)(Parameters...), Arguments... arguments) {
    const int closes = closes_;
    raise(event, arguments...);
    resource_->task->on_call();
    return closes == closes_;
}

void fake_pipe::connect() {
    if (now != stage::connecting) return;
    const com_ptr<fake_pipe> self(this);
    // Set before the events, so that a handler calling SetRanges finds the connection ready and
    // can send its request.
    now = stage::standing;
    if (notify(&IDataPipeEvents::OnTransportConnected)) notify(&IDataPipeEvents::OnReadFinished);
}

void fake_pipe::take_answer() {
    fake_task& task = *resource_->task;
    resource_->answered = true;
    task.learn_size();
    // A server without ranges sends the file from its start, whatever was requested. This applies
    // to the first answer only; later it would bring back bytes already delivered.
    if (!resource_->serves_ranges && now == stage::requested) assigned = range();
    assigned.intersect_range({0, task.real_size});
}

// Delivers one chunk at most, from the front of the first assigned range. Without a request or a
// range it does nothing.
void fake_pipe::deliver(std::uint64_t most_bytes) {
    if (now < stage::requested || assigned.ranges().empty()) return;
    const com_ptr<fake_pipe> self(this);
    // Has to run before the stage becomes receiving, since it looks for the requested stage.
    take_answer();
    if (std::exchange(now, stage::receiving) == stage::requested) {
        if (!notify(&IDataPipeEvents::OnConnected)) return;
        resource_->task->on_first_data(*resource_);
        // The handlers above may have closed the pipe or taken its ranges, so both are checked
        // again.
        if (now != stage::receiving || assigned.ranges().empty()) return;
    }
    const range first = assigned.ranges().front();
    const range chunk(first.pos(), std::min(first.length(), most_bytes));
    assigned.remove_range(chunk);
    // The connection can continue after the chunk, unless the chunk completes its range and
    // reaches body_end.
    position = chunk == first && chunk.end() >= body_end ? no_position : chunk.end();
    // The task takes the data before OnData is raised, so handlers already see it as received.
    resource_->task->receive(*resource_, chunk);
    // OnIdle follows only if the OnData handler left the pipe open and assigned nothing new.
    if (notify(&IDataPipeEvents::OnData, chunk.pos(), chunk.length()) && assigned.ranges().empty() &&
        notify(&IDataPipeEvents::OnIdle))
        notify(&IDataPipeEvents::OnReadFinished);
}

// Only reports the failure; the stage stays as it is until someone calls Close.
void fake_pipe::fail(std::int32_t error) {
    const com_ptr<fake_pipe> self(this);
    if (now != stage::closed) notify(&IDataPipeEvents::OnFailed, error);
}

HRESULT fake_pipe::QueryInterface(const guid& id, void** out) {
    if (id == IPeerPipe::iid && resource_->kind < first_peer_kind) return E_NOINTERFACE;
    return com_object::QueryInterface(id, out);
}

HRESULT fake_pipe::GetTransport(std::int32_t* transport) {
    return *transport = resource_->transport, S_OK;
}

HRESULT fake_pipe::SupportsRanges() {
    // Until the first answer the server is taken to support ranges.
    return resource_->serves_ranges || !resource_->answered ? S_OK : S_FALSE;
}

HRESULT fake_pipe::GetCanDownloadRanges(IRangesSetter* setter) {
    // Nothing can be downloaded before the connection stands. After that the range is open-ended
    // until an answer has told the size.
    if (now < stage::standing) return setter->SetRanges(0, nullptr);
    return return_ranges(resource_->answered ? range(0, resource_->task->real_size) : range(), setter);
}

HRESULT fake_pipe::GetRanges(IRangesSetter* setter) {
    return return_ranges(assigned, setter);
}

HRESULT fake_pipe::SetRanges(std::uint32_t count, const range* ranges) {
    const com_ptr<fake_pipe> self(this);
    assigned = plugin_support::range_list(ranges, ranges + count);
    // The connection can go on only where it stopped, so a new first range that starts elsewhere
    // gives up the position.
    if (count > 0 && ranges->pos() != position) position = no_position;
    if (count > 0 && now == stage::standing) {
        now = stage::requested;
        notify(&IDataPipeEvents::OnApplicationConnecting);
    }
    resource_->task->on_call();
    return S_OK;
}

HRESULT fake_pipe::Open() {
    if (now != stage::closed) return E_UNEXPECTED;
    const com_ptr<fake_pipe> self(this);
    // Counted before the result is checked, so failed attempts are included. They raise no event
    // and leave the pipe closed.
    ++opens;
    if (failed(resource_->open_result)) return resource_->open_result;
    now = stage::connecting;
    notify(&IDataPipeEvents::OnTransportConnecting);
    return S_OK;
}

HRESULT fake_pipe::Close() {
    const com_ptr<fake_pipe> self(this);
    assigned.clear();
    position = no_position;
    // The stage changes before OnClosed is raised, so closing again from a handler returns here
    // and the event comes once per close.
    if (std::exchange(now, stage::closed) == stage::closed) return S_OK;
    // Raised before the event, so that a notify still running further up the stack learns of the
    // close.
    ++closes_;
    notify(&IDataPipeEvents::OnClosed);
    return S_OK;
}

HRESULT fake_pipe::GetResource(IResource** out) {
    *out = com_ptr<IResource>(resource_.get()).detach();
    return S_OK;
}

HRESULT fake_resource::CreatePipe(IDataPipe** pipe) {
    *pipe = com_ptr(pipes.emplace_back(platform::make_object<fake_pipe>(*this))).detach();
    task->on_call();
    return S_OK;
}

HRESULT fake_resource::ClosePipe(IDataPipe* pipe) {
    // Erasing may drop the last other reference, and Close still needs the pipe. It is erased
    // first, so handlers of OnClosed no longer find it in the list.
    const com_ptr<IDataPipe> closing(pipe);
    std::erase_if(pipes, [&](const auto& own) { return own.get() == pipe; });
    return pipe->Close();
}

// An abandoned resource allows none. One that has not answered, or serves no ranges, allows a
// single pipe, whatever mode_value says.
HRESULT fake_resource::GetAllowedPipes(std::int32_t* count) {
    *count = abandoned ? 0 : answered && serves_ranges ? mode_value : 1;
    return S_OK;
}

HRESULT fake_resource::GetHostName(IStringSetter* setter) {
    return plugin_support::return_string(host, setter);
}

HRESULT fake_resource::GetUrl(IStringSetter* setter) {
    return plugin_support::return_string("http://" + host + "/file", setter);
}

// Leaves existing pipes open; closing them is up to the caller. Tests react to the flag from
// on_call.
HRESULT fake_resource::Abandon() {
    abandoned = true;
    task->on_call();
    return S_OK;
}

} // namespace wendle

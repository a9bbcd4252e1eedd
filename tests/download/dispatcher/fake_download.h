// A task, its sources and their pipes, which behave as the download manager's do. The test plays the network.
#pragma once

#include "download/dispatcher/fake_peer_pipe.h"
#include "interfaces/dispatcher/data_pipe.h"
#include "interfaces/dispatcher/data_pipe_events.h"
#include "interfaces/dispatcher/error_correct.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "interfaces/dispatcher/resource.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/ranges/range_queue.h"

#include <functional>

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

class fake_resource;

class fake_task : public platform::com_object<IErrorCorrect, IPriorityRangesGetter, IUndownloadRangesGetter,
                                              ITaskInfoForDispatcher> {
public:
    // Begins with the size unknown.
    explicit fake_task(std::uint64_t real_size) : real_size(real_size) {}
    void learn_size();
    bool complete() const { return missing.ranges().empty(); }
    // Takes bytes that a source has delivered.
    virtual void receive(fake_resource&, range bytes) { missing.remove_range(bytes); }

    HRESULT GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* size) override;
    HRESULT GetPriorityRanges(IRangesSetter* setter) override;
    HRESULT GetCorrectingRanges(IRangesSetter* setter) override;
    HRESULT CheckCorrectPipe(std::uint64_t position, std::uint64_t length, IDataPipe* pipe,
                             std::int32_t* allowed) override;
    HRESULT GetCorrectProcessInfo(std::uint64_t position, std::uint64_t length,
                                  ICorrectProcessInfoSetter* setter) override;
    HRESULT GetTaskType(std::int32_t* type) override { return *type = ORDINARY_TASK, S_OK; }
    HRESULT GetUrl(IStringSetter* setter) override;
    HRESULT GetCid(IStringSetter*) override { return S_FALSE; }
    HRESULT GetGcid(IStringSetter*) override { return S_FALSE; }
    HRESULT GetFilePath(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT GetSourceStatistics(source_statistics*) override { return E_NOTIMPL; }
    HRESULT GetCdnThreshold(std::int32_t*) override { return E_NOTIMPL; }

    const std::uint64_t real_size;
    const std::string url = "http://me:secret@origin/file?sessionid=secret";
    std::uint64_t file_size = 0;
    range_queue missing{range()};
    range_queue priority;

    // A wrong block, its source, which may not correct it, and what the origin has delivered of it again.
    range wrong_block{0, 0};
    fake_resource* blamed = nullptr;
    range_queue corrected;

    // The engine's part. `on_first_data` follows a connection's first byte. `on_call` runs inside every call
    // that changes a pipe or a resource, and between a pipe's events.
    std::function<void(fake_resource&)> on_first_data = [](fake_resource&) {};
    std::function<void()> on_call = [] {};
};

class fake_pipe final : public platform::com_object<IDataPipe, fake_peer_pipe>,
                        plugin_support::CEventsRaiser<IDataPipeEvents> {
public:
    enum class stage { closed, connecting, standing, requested, receiving };

    explicit fake_pipe(fake_resource& resource);
    ~fake_pipe() override;

    // The network's part. Each does nothing at a stage at which it cannot happen.
    void connect();
    void deliver(std::uint64_t most_bytes = range::open); // of the first assigned range
    void fail(std::int32_t error = 10054);

    HRESULT QueryInterface(const guid& id, void** out) override;
    HRESULT Advise(IDataPipeEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDataPipeEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT SupportsRanges() override;
    HRESULT IsHeld() override { return S_FALSE; }
    HRESULT GetCanDownloadRanges(IRangesSetter* setter) override;
    HRESULT GetRanges(IRangesSetter* setter) override;
    HRESULT GetRequestedRanges(IRangesSetter* setter) override { return setter->SetRanges(0, nullptr); }
    HRESULT SetRanges(std::uint32_t count, const range* ranges) override;
    HRESULT IsPartialSource() override { return S_FALSE; }
    HRESULT GetPosition(std::uint64_t* out) override { return *out = position, S_OK; }
    HRESULT Open() override;
    HRESULT Close() override;
    HRESULT GetUnitLength(std::uint32_t* length) override { return *length = 65536, S_OK; }
    HRESULT GetExpectedLength(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetExpectedLength(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT GetResource(IResource** out) override;
    HRESULT GetTransport(std::int32_t* transport) override;
    std::int32_t MustStayOpen() override { return paused || SupportsRanges() != S_OK; }

    bool advised() { return !sinks().empty(); }

    stage now = stage::closed;
    range_queue assigned;
    std::uint64_t position = no_position;
    std::uint64_t body_end = 0; // of an answer that goes on behind the assignment
    bool paused = false;
    int opens = 0;

private:
    // Raises an event. Returns false if the pipe was closed meanwhile.
    template <class... Parameters, class... Arguments>
    bool notify(HRESULT (IDataPipeEvents::*event)(Parameters...), Arguments... arguments);
    void take_answer();

    const com_ptr<fake_resource> resource_;
    int closes_ = 0;
};

// It holds its pipes until they are closed through it, and they hold it.
class fake_resource final : public platform::com_object<IResource2> {
public:
    explicit fake_resource(fake_task& task, std::string host = "origin", bool origin = true)
        : task(&task), host(std::move(host)), origin(origin) {}

    HRESULT CreatePipe(IDataPipe** pipe) override;
    HRESULT ClosePipe(IDataPipe* pipe) override;
    HRESULT GetAllowedPipes(std::int32_t* count) override;
    HRESULT GetKind(std::int32_t* out) override { return *out = kind, S_OK; }
    HRESULT GetNatRelation(std::int32_t* relation) override { return *relation = nat_relation, S_OK; }
    HRESULT GetHostName(IStringSetter* setter) override;
    HRESULT GetUrl(IStringSetter* setter) override;
    HRESULT IsOrigin() override { return origin ? S_OK : S_FALSE; }
    HRESULT IsPeer() override { return S_FALSE; }
    HRESULT GetSpeedHint(std::int32_t* out) override { return *out = speed_hint, S_OK; }
    std::uint32_t AddErrorBlock() override { return 0; }
    HRESULT GetRetryInterval(std::int32_t* milliseconds) override { return *milliseconds = no_hint, S_OK; }
    HRESULT GetUsableScore(std::int32_t*) override { return S_OK; }
    HRESULT Abandon() override;
    HRESULT IsFailed() override { return abandoned ? S_OK : S_FALSE; }
    std::int32_t IsReady() override { return 1; }
    HRESULT SetFirstHubFlag(std::uint8_t) override { return E_NOTIMPL; }
    HRESULT GetReceivedBytes(std::uint64_t*) override { return E_NOTIMPL; }
    HRESULT SetSecondHubFlag(std::uint8_t) override { return E_NOTIMPL; }
    HRESULT GetLevel(std::uint8_t* out) override { return *out = level, S_OK; }
    HRESULT SetLevel(std::uint8_t value) override { return level = value, S_OK; }
    HRESULT GetUsePriority(std::uint8_t* priority) override { return *priority = not_set, S_OK; }
    HRESULT SetUsePriority(std::uint8_t) override { return E_NOTIMPL; }

    const com_ptr<fake_task> task;
    const std::string host;
    const bool origin;
    std::int32_t kind = kind_http;
    std::int32_t nat_relation = 0;
    std::int32_t transport = IDataPipe::transport_tcp;
    std::int32_t mode_value = 5; // the pipes that it allows once ranges have been seen
    std::int32_t speed_hint = no_hint;
    std::uint8_t level = not_set;
    bool serves_ranges = true;
    HRESULT open_result = S_OK;

    bool answered = false;
    bool abandoned = false;
    std::vector<com_ptr<fake_pipe>> pipes; // in the order of creation
};

} // namespace wendle

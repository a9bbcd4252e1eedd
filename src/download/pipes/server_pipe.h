#pragma once

#include "download/pipes/server_resource.h"
#include "download/tasks/range_types.h"
#include "interfaces/data_output.h"
#include "interfaces/data_output_events.h"
#include "interfaces/data_pipe.h"
#include "interfaces/data_pipe_events.h"
#include "interfaces/speed_limit.h"
#include "plugin_support/com/events_raiser.h"

#include <memory>

namespace ferrant {

// Why a pipe cannot go on.
struct pipe_failure {
    bool is_final = false; // else opening the pipe again may help
    std::int32_t code = 0; // an error of the platform or of a layer, or the server's status
    std::string reason;    // for the log
};

// What all pipes to servers share: the assignment, the events for the dispatcher, the messages to the owner
// (pipe_messages.h) and the way into the output. A derived class adds a protocol. Frame thread only, except
// for the last release of a pipe that has been removed.
//
// Calls from outside only record what they bring. The pipe acts on it in `step`, which always runs directly
// from the frame; so no data is written, and no event but OnClosed raised, inside such a call.
class server_pipe : public platform::com_object<IDataPipe, IDataOutputEvents>,
                    private plugin_support::CEventsRaiser<IDataPipeEvents> {
public:
    HRESULT Advise(IDataPipeEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDataPipeEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT SupportsRanges() override { return resource_->supports_ranges() ? S_OK : S_FALSE; }
    HRESULT IsHeld() override { return S_FALSE; }
    HRESULT GetCanDownloadRanges(IRangesSetter* setter) override;
    HRESULT GetRanges(IRangesSetter* setter) override;
    HRESULT GetRequestedRanges(IRangesSetter* setter) override { return setter->SetRanges(0, nullptr); }
    HRESULT SetRanges(std::uint32_t count, const range* ranges) override;
    HRESULT IsPartialSource() override { return S_FALSE; }
    HRESULT GetPosition(std::uint64_t* position) override;
    HRESULT Open() override;
    HRESULT Close() override;
    HRESULT GetUnitLength(std::uint32_t* length) override;
    HRESULT GetExpectedLength(std::uint32_t* length) override;
    HRESULT SetExpectedLength(std::uint32_t length) override;
    HRESULT GetResource(IResource** resource) override;
    HRESULT GetTransport(std::int32_t* transport) override;
    std::int32_t MustStayOpen() override;
    HRESULT OnWritable() override;

    server_resource& resource() const { return *resource_; }
    // Returns what remains of the assignment.
    const range_queue& ranges() const { return assignment_; }
    // Each returns what its last message_pipe_size was about.
    std::uint64_t announced_size() const { return announced_size_; }
    bool is_page() const { return is_page_; }

    // The owner's answers to message_pipe_size. Until one comes, the pipe passes on no data.
    void start_reading();
    void replace_ranges(range_queue ranges);
    // A final failure: the resource fails, unless another of its pipes receives.
    void refuse_size();

    // A paused pipe passes on no data.
    void pause() { is_paused_ = true; }
    void resume();

protected:
    explicit server_pipe(com_ptr<server_resource> resource);
    ~server_pipe() override;

private:
    const com_ptr<server_resource> resource_;
    range_queue assignment_;
    std::uint64_t announced_size_ = 0;
    bool is_page_ = false;
    bool is_paused_ = false;
};

} // namespace ferrant

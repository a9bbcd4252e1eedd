#pragma once

#include "download/pipes/pipe_failure.h"
#include "download/pipes/server_resource.h"
#include "download/tasks/range_types.h"
#include "interfaces/cache/data_output.h"
#include "interfaces/cache/data_output_events.h"
#include "interfaces/dispatcher/data_pipe.h"
#include "interfaces/dispatcher/data_pipe_events.h"
#include "interfaces/frame/speed_limit.h"
#include "interfaces/servers/stat_object.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/framework_client/asyn_io_handler.h"

#include <optional>

namespace ferrant {

// What all pipes to servers share: the assignment, the events for the dispatcher, the messages to the owner
// (pipe_messages.h) and the way into the output. A derived class adds a protocol. Frame thread only, except
// for the last release of a pipe that has been removed.
//
// Calls from outside only record what they bring. The pipe acts on it in `step`, which always runs directly
// from the frame; so no data is written, and no event but OnClosed raised, inside such a call. A sink may
// close the pipe inside a step. The step's further reports then do nothing, and the protocol is reset only
// when the step has returned, so that its buffers outlive the sink's call.
//
// Its owner and the protocol know positions in the server's file. The dispatcher's file may hold that as a
// part (server_pipe_manager's window): IDataPipe and its events speak of positions there.
class server_pipe : public platform::com_object<IDataPipe, IDataOutputEvents, IStatObject>,
                    private plugin_support::CEventsRaiser<IDataPipeEvents>,
                    private plugin_support::asyn_io_handler {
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
    HRESULT GetName(IStringSetter* name) override;
    HRESULT GetData(IZuData** record) override; // with the server's "ip"
    HRESULT OnReportResult(guid, std::int32_t, IZuData*) override { return S_OK; }

    server_resource& resource() const { return *resource_; }
    // Returns what remains of the assignment.
    const range_queue& ranges() const { return assignment_; }
    // Each returns what its last message_pipe_size was about.
    std::uint64_t announced_size() const { return announced_.size; }
    bool is_page() const { return announced_.is_page; }
    bool has_type() const { return announced_.has_type; }

    // The owner's answers to message_pipe_size. Until one comes, the pipe passes on no data.
    void start_reading();
    void replace_ranges(range_queue ranges);
    // A final failure: the resource fails, unless another of its pipes receives.
    void refuse_size();

    // A paused pipe passes on no data.
    void pause() { is_paused_ = true; }
    void resume();

protected:
    // The resource must be in a store.
    explicit server_pipe(com_ptr<server_resource> resource);
    ~server_pipe() override;

    // Does the next thing that the protocol can do. Returns false if it has to wait.
    virtual bool step() = 0;
    // Drops the connection and returns to the state before the first step.
    virtual void reset_protocol() = 0;
    // Returns the position of the next byte of an unfinished body, or no_position.
    virtual std::uint64_t body_position() const = 0;

    // Steps for as long as there is something to do. Call it, last, when a request has completed.
    void run();

    ISpeedLimit* speed_limit() const { return limit_.get(); }
    // Returns the proxy for the URL in use.
    plugin_support::proxy_info proxy() const;

    // What a step reports about its connection.
    void report_connecting();
    void report_connected(std::uint32_t server_ip);
    void report_request();

    // Returns true if another pipe of the resource receives. A final failure then ends this one alone.
    bool is_one_of_several() const { return resource_->find_receiver_beside(*this); }

    // Tells resource and owner what the server has answered. A server without ranges sends the whole file,
    // which becomes the assignment.
    void announce(const file_description& file);
    // Returns true once the owner has answered, unless the pipe is paused.
    bool may_read() const { return !awaits_answer_ && !is_paused_; }

    // Returns true if the output takes data now. Otherwise the pipe runs again when it does.
    bool may_write();
    // Passes on the first bytes of the assignment.
    void deliver(std::string_view chunk);
    // Asks for work if the assignment has just been done. Returns true if it was.
    bool report_if_done();
    // Notes that no more of the answer will be read.
    void end_answer();
    // Reports the end of a file whose size was not announced, or of an empty one.
    void report_end_of_stream(std::uint64_t size);

    // Each ends the steps until the pipe is opened again.
    void fail(const pipe_failure& failure);
    void redirect(const plugin_support::url_record& target);
    // Makes way for a pipe of another protocol, which the URL in use, or its proxy, needs by now.
    void leave_to_another();

private:
    friend class server_pipe_manager;
    friend class server_resource;

    enum class pipe_state { closed, open, halted };

    // What a pipe knows from Open to Close.
    struct opening {
        bool is_reported = false;
        bool has_connected = false;
        bool has_received = false;
        bool is_given_up = false;
        bool is_done = false;       // data has emptied the assignment, and nobody was told yet
        std::int32_t redirects = 0; // that lead to the URL that it uses
    };
    // The events that each connection raises once.
    struct connection_events {
        bool has_requested = false;
        bool has_data = false;
    };
    struct answer_meter {
        std::uint64_t start_tick = 0;
        std::uint64_t bytes = 0;
    };

    void on_io_complete(plugin_support::asyn_io_operation* operation) override;
    void schedule();
    bool take_step();
    bool can_report() const { return state_ == pipe_state::open && !needs_reset_; }
    void report(HRESULT (IDataPipeEvents::*event)());
    void post_with_reference(std::uint32_t type);
    void post_redirect(const plugin_support::url_record& target, std::int32_t depth);
    void write(std::uint64_t position, std::string_view bytes);
    void assign(range_queue ranges);
    void cut_to_announced_size();
    void stop(pipe_state next);

    // For its resource.
    bool is_receiving() const { return state_ == pipe_state::open && opening_.has_received; }
    bool is_given_up() const { return opening_.is_given_up; }
    void give_up();
    // For the manager: closes the pipe for good.
    void retire();

    const com_ptr<server_resource> resource_;
    const std::uint64_t media_start_; // where the server's file begins in the manager's window
    const range window_;              // the server's file in that of the dispatcher
    pipe_state state_ = pipe_state::closed;
    bool is_retired_ = false;
    opening opening_;
    connection_events connection_;
    com_ptr<IDataOutput> output_; // while it is open, like the limit and the wake-up
    com_ptr<ISpeedLimit> limit_;

    plugin_support::asyn_io_operation* wake_up_ = nullptr; // completes without I/O, to run the pipe
    bool is_scheduled_ = false;
    bool is_in_step_ = false;
    bool needs_reset_ = false; // the pipe has stopped inside the current step

    range_queue assignment_;
    std::uint32_t expected_length_ = 0;

    file_description announced_; // by the last answer
    bool awaits_answer_ = false;
    bool is_paused_ = false;
    bool is_blocked_ = false;
    std::optional<answer_meter> answer_; // while one is being read
};

} // namespace ferrant

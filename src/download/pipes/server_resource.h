#pragma once

#include "download/pipes/file_description.h"
#include "download/tasks/naming/name_sources.h"
#include "download/tasks/records/resource_info_ex.h"
#include "download/tasks/records/resource_setting.h"
#include "interfaces/dispatcher/resource.h"
#include "platform/com/com_object.h"
#include "plugin_support/framework_client/asyn_message_handler.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace ferrant {

class server_pipe;
class server_pipe_manager;
struct pipe_failure;
struct redirect_record;

// What the resources of one store, and their pipes, use of the task.
struct resource_context {
    resource_info_ex& info;
    const resource_setting& settings;
    server_pipe_manager& pipes;
    plugin_support::asyn_message_handler* message_target; // receives those of pipe_messages.h; may be null
};

// What a resource's requests say beside URL and range. Empty texts are not sent.
struct request_options {
    std::string user_agent; // empty for the default
    std::string cookie;
    std::string if_modified_since;
    std::string flash_version;
    bool has_range = true; // false asks for the whole file
};

// What the hub has said of an origin. It is kept without effect.
struct origin_hub_values {
    std::int32_t first = 0;
    std::uint8_t second = 0;
    std::int32_t third = 0;
    std::uint8_t flag = 0;
};

// How fast one answer arrived. The last two fields are summed to average several samples.
struct speed_sample {
    std::uint64_t bytes = 0;
    std::uint32_t milliseconds = 0;
    std::uint32_t bytes_per_second = 0;
    std::uint32_t count = 1;
};

// One server that has the file: its URLs, what it has answered, and how many pipes it allows. Create it with
// make_object. It makes pipes only while it is in a store, which it may outlive. Frame thread only, except
// for its reference count.
class server_resource final : public platform::com_object<IResource2> {
public:
    using url_record = plugin_support::url_record;

    // What the reports to the hub say of its URL.
    enum mark : std::uint32_t { mark_redirected = 8, mark_failed = 16 };

    server_resource(const url_record& url, const url_record& referrer, bool is_origin,
                    const resource_values& values = {});

    HRESULT CreatePipe(IDataPipe** pipe) override;
    HRESULT ClosePipe(IDataPipe* pipe) override;
    HRESULT GetAllowedPipes(std::int32_t* count) override;
    HRESULT GetKind(std::int32_t* kind) override;
    HRESULT GetNatRelation(std::int32_t* relation) override;
    HRESULT GetHostName(IStringSetter* host) override;
    HRESULT GetUrl(IStringSetter* url) override;
    HRESULT IsOrigin() override { return is_origin_ ? S_OK : S_FALSE; }
    HRESULT IsPeer() override { return S_FALSE; }
    HRESULT GetSpeedHint(std::int32_t* bytes_per_second) override;
    std::uint32_t AddErrorBlock() override { return ++error_blocks_; }
    HRESULT GetRetryInterval(std::int32_t* milliseconds) override;
    HRESULT GetUsableScore(std::int32_t*) override { return S_OK; }
    HRESULT Abandon() override;
    HRESULT IsFailed() override { return is_active() ? S_FALSE : S_OK; }
    std::int32_t IsReady() override { return 1; }
    HRESULT SetFirstHubFlag(std::uint8_t level) override { return SetLevel(level); }
    HRESULT GetReceivedBytes(std::uint64_t* bytes) override;
    HRESULT SetSecondHubFlag(std::uint8_t use_priority) override { return SetUsePriority(use_priority); }
    HRESULT GetLevel(std::uint8_t* level) override;
    HRESULT SetLevel(std::uint8_t level) override;
    HRESULT GetUsePriority(std::uint8_t* priority) override;
    HRESULT SetUsePriority(std::uint8_t priority) override;

    // Its URLs.
    bool is_origin() const { return is_origin_; }
    const url_record& url() const { return url_; }
    const url_record& referrer() const { return referrer_; }
    // Returns the URL in use: the target of the last redirect, else its own.
    const url_record& current_url() const { return current_url_; }
    // Returns the text that identifies it, also after redirects. It may hold a session id; see url_for_log.
    const std::string& text() const { return text_; }
    bool is_rtsp() const;
    // Returns true if the URL in use is fetched over FTP, for a resource in a store. An HTTP proxy fetches
    // plain FTP files by itself, so it is asked over HTTP.
    bool needs_ftp_pipe() const;
    // Makes the redirect's target the URL in use, unless another pipe's redirect has led as far already.
    void take_redirect(const redirect_record& redirect);

    // What its owner sets.
    request_options options;
    bool client_flag = false; // kept for the task's client
    origin_hub_values hub_values;
    // Where its file begins in that of the other servers. Pipes that it has made already keep to the old
    // place.
    std::uint64_t media_start = 0;
    // Asks the optional classifier whether it knows the URL.
    void classify_url();
    // Asks it where a file of `size` bytes begins, if it knows the URL. Else returns media_start.
    std::uint64_t find_media_start(std::uint64_t size, std::uint64_t whole_size) const;
    // Sets how many pipes it allows once the server has answered with a range.
    void set_mode_value(std::int32_t pipes) { mode_value_ = pipes; }

    // Its state, a p2sp_resource::state.
    std::int32_t get_dispatch_state() const { return state_; }
    void set_dispatch_state(std::int32_t state);
    void mark_dispatched();
    bool is_active() const { return state_ != p2sp_resource::FAILED; }
    // Returns why one of its pipes last failed, for the log, or an empty text.
    const std::string& last_failure() const { return last_failure_; }
    // Counts a pipe that its owner has handed back.
    void count_failure() { ++failures_; }
    std::uint32_t failures() const { return failures_; }

    // What the server has answered.
    bool is_tried() const { return is_tried_; } // a pipe of it was opened
    bool is_valid() const { return is_valid_; } // it has told the size of the file
    std::uint32_t marks() const { return marks_; }
    std::uint32_t server_ip() const { return server_ip_; } // first octet lowest; 0 if unknown, or by proxy
    std::uint64_t size() const { return size_; }           // 0 until it is known
    // Returns true until the server has answered without ranges.
    bool supports_ranges() const { return has_ranges_.value_or(true); }
    const std::string& last_modified() const { return last_modified_; }
    name_source describe_name() const;
    std::uint64_t received_bytes() const { return received_bytes_; }
    std::uint32_t info_index() const { return info_index_; } // of its entry in the resource_info_ex
    const std::vector<speed_sample>& speed_samples() const { return speed_samples_; }

private:
    friend class server_pipe;
    friend class server_pipe_manager;
    friend class server_res_store;

    void* find_other_interface(const guid& id) override;

    // For its store.
    void attach(const resource_context& context);
    void detach() { context_ = nullptr; }

    // For the pipe manager.
    void note_pipe_count(std::size_t pipes);

    // For its pipes.
    void note_answer(const file_description& file);
    void note_data(std::uint64_t length);
    void note_speed(std::uint64_t bytes, std::uint64_t milliseconds);
    // Notes how far a body has come. Returns false if an earlier try without ranges came as far.
    bool note_progress(std::uint64_t end);
    // Writes a failure to the log, unless it is the same as the last.
    void log_failure(const pipe_failure& failure);
    // Returns another pipe that receives, or null.
    const server_pipe* find_receiver_beside(const server_pipe& pipe) const;
    // Gives up the pipe, and the whole resource unless another pipe receives.
    void give_up(server_pipe& pipe);

    const url_record url_;
    const url_record referrer_;
    const std::string text_;
    const bool is_origin_;
    const resource_values values_;
    url_record current_url_;
    std::int32_t redirects_ = 0; // from url_ to current_url_
    const std::int32_t max_redirects_;

    const resource_context* context_ = nullptr; // null outside a store
    std::uint32_t info_index_ = 0;              // of its entry in context_->info
    std::int32_t state_ = p2sp_resource::IDLE;
    std::int32_t mode_value_ = 1;
    std::optional<std::int32_t> tolerated_pipes_; // what was left when the server refused one
    std::uint8_t level_ = not_set;
    std::uint8_t use_priority_ = not_set;

    bool is_known_media_ = false;
    bool is_tried_ = false;
    bool is_valid_ = false;
    std::uint32_t marks_ = 0;
    std::uint32_t server_ip_ = 0;
    std::uint32_t failures_ = 0;
    std::uint64_t size_ = 0;
    std::optional<bool> has_ranges_; // unknown before the first answer
    std::string reported_name_;
    std::string last_modified_;

    std::uint64_t received_bytes_ = 0;
    std::uint64_t furthest_position_ = 0; // that a body without ranges has reached
    std::uint32_t error_blocks_ = 0;
    std::vector<speed_sample> speed_samples_;
    std::string last_failure_;
};

} // namespace ferrant

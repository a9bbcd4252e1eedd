#pragma once

#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/search/p2s_res_searcher.h"
#include "download/tasks/sub_task/auxiliary_res_searcher.h"
#include "download/tasks/sub_task/sub_task_servers.h"

namespace ferrant {

// What the hub has said about a sub-task's range.
struct hub_file {
    std::uint64_t size = 0; // 0: nothing
    std::optional<content_id> cid;
    std::optional<content_id> gcid;
    std::int32_t gcid_level = gcid_from_peers;
    hub_peer_values peers;
    std::vector<com_ptr<server_resource>> servers; // while it is new
    bool is_new = false;                           // it cannot be judged before the range's size is known
};

// Asks the hub for one run of a P2SP sub-task. An answer counts if it is about a file of the range's size
// and, where the client has named content ids, about that file. Frame thread only.
class sub_task_search final : private hub_query_owner, private auxiliary_res_searcher::listener {
public:
    class listener {
    public:
        // An answer has counted, and may have brought content ids.
        virtual void on_file_known() = 0;

    protected:
        ~listener() = default;
    };

    // `servers` gets those that the hub names. All must outlive it.
    sub_task_search(sub_task_parameters& parameters, sub_task_servers& servers, sub_task_events& events,
                    listener& owner)
        : parameters_(parameters), servers_(servers), events_(events), owner_(owner) {}

    // Asks by what the client has named, unless the sub-task is inactive. What the hub has said is forgotten.
    void start();
    void close();
    // Call it when the parameters' size has changed.
    void on_size_changed();

    // Asks by other facts, and ends the search. Returns false while an earlier such query is unanswered.
    bool query_auxiliary(cmd_query_auxiliary facts);

    // Returns true if the hub may still name a server.
    bool is_searching() const;
    const auxiliary_res_searcher* auxiliary_searcher() const { return auxiliary_searcher_.get(); }

    const std::optional<content_id>& cid() const { return cid_; }
    const std::optional<content_id>& gcid() const { return gcid_; }
    const hub_peer_values& peer_values() const { return peer_values_; }
    const hub_file& known() const { return known_; }
    const hub_file& auxiliary() const { return auxiliary_; }
    // Returns true if the hub has named BCIDs for the origin's URL.
    bool has_vouched() const { return has_vouched_; }

private:
    void on_hub_result(hub_info& answer) override;
    void on_hub_failure(const hub_failure& failure) override;
    void on_auxiliary_result(hub_info& answer) override;
    void on_auxiliary_failure(const hub_failure& failure) override;

    void raise_result(const hub_info& answer, std::size_t server_count);
    void raise_failure(const hub_failure& failure);
    bool fits(const hub_file& file) const;
    bool use(hub_file& file);
    void use_auxiliary();

    sub_task_parameters& parameters_;
    sub_task_servers& servers_;
    sub_task_events& events_;
    listener& owner_;

    std::unique_ptr<p2s_res_searcher> searcher_;
    std::unique_ptr<auxiliary_res_searcher> auxiliary_searcher_;
    hub_file known_;
    hub_file auxiliary_;
    bool has_vouched_ = false;
    // Of the range; the client's, or those of an answer that counted.
    std::optional<content_id> cid_;
    std::optional<content_id> gcid_;
    hub_peer_values peer_values_;
};

} // namespace ferrant

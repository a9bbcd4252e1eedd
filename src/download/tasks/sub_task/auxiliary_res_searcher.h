#pragma once

#include "download/hub_protocol/hub_factory.h"

namespace ferrant {

// Asks the hub about a sub-task by other facts than its URL and its content ids. Frame thread only.
class auxiliary_res_searcher final : private hub_query_owner {
public:
    class listener {
    public:
        // The receiver calls on_rejected, unless the answer is of use.
        virtual void on_auxiliary_result(hub_info& answer) = 0;
        virtual void on_auxiliary_failure(const hub_failure& failure) = 0;

    protected:
        ~listener() = default;
    };

    // The owner must outlive it.
    auxiliary_res_searcher(hub_endpoint endpoint, listener& owner) : endpoint_(endpoint), owner_(owner) {}

    // Returns false while an earlier query is unanswered. One whose answer was of use stays so.
    bool query(cmd_query_auxiliary facts);
    // Allows another query.
    void on_rejected(const std::optional<content_id>& gcid);

    bool is_answered() const { return is_answered_; }
    // Tells the hub what the facts of the query belong to, unless it has said so itself.
    void insert(cmd_insert_url_aux_info known) const;

private:
    void on_hub_result(hub_info& answer) override { owner_.on_auxiliary_result(answer); }
    void on_hub_failure(const hub_failure& failure) override;

    const hub_endpoint endpoint_;
    listener& owner_;
    cmd_query_auxiliary facts_;
    bool is_answered_ = true;
    std::optional<content_id> answered_gcid_;
    std::unique_ptr<hub_query_handler> handler_;
};

} // namespace ferrant

#include "download/tasks/sub_task/auxiliary_res_searcher.h"

namespace ferrant {

bool auxiliary_res_searcher::query(cmd_query_auxiliary facts) {
    if (!std::exchange(is_answered_, false)) return false;
    facts_ = std::move(facts);
    handler_ = get_hub_factory().create_query_handler(endpoint_, *this);
    handler_->query_hub_by_aux(facts_);
    return true;
}

void auxiliary_res_searcher::on_rejected(const std::optional<content_id>& gcid) {
    is_answered_ = true;
    answered_gcid_ = gcid;
}

void auxiliary_res_searcher::on_hub_failure(const hub_failure& failure) {
    is_answered_ = true;
    owner_.on_auxiliary_failure(failure);
}

void auxiliary_res_searcher::insert(cmd_insert_url_aux_info known) const {
    if (answered_gcid_ == known.gcid) return;
    known.kind = facts_.kind;
    known.text1 = facts_.text1;
    known.text2 = facts_.text2;
    get_hub_factory().commands(endpoint_).send_insert_url_aux_info(std::move(known));
}

} // namespace ferrant

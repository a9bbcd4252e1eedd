#include "download/tasks/data_file/block_repair.h"

namespace ferrant {

std::optional<simple_data_receiver> block_repair::receive(range block, const file_piece& piece,
                                                          std::string_view url) {
    auto receiver = std::ranges::find_if(
        simple_, [&](const simple_data_receiver& r) { return r.block() == block && r.url() == url; });
    if (receiver == simple_.end()) receiver = simple_.emplace(simple_.end(), block, url);
    receiver->receive(piece);
    if (!receiver->is_complete()) return std::nullopt;
    simple_data_receiver complete = std::move(*receiver);
    simple_.erase(receiver);
    return complete;
}

range_queue block_repair::remove_if(const receiver_test& test) {
    range_queue lost;
    for (const simple_data_receiver& receiver : simple_)
        if (test(receiver)) lost.unite(receiver.received());
    std::erase_if(simple_, test);
    return lost;
}

std::vector<simple_data_receiver> block_repair::take_best() {
    std::vector<simple_data_receiver> taken;
    for (const range& block : mixed_.held_list()) {
        const auto is_for_block = [&](const simple_data_receiver& r) { return r.block() == block; };
        const auto best = std::ranges::max_element(simple_, {}, [&](const simple_data_receiver& r) {
            return is_for_block(r) ? r.received().total_length() : 0;
        });
        if (best == simple_.end() || !is_for_block(*best)) continue;
        taken.push_back(std::move(*best));
        simple_.erase(best);
        std::erase_if(simple_, is_for_block);
    }
    return taken;
}

range_queue block_repair::received() const {
    range_queue all;
    for (const simple_data_receiver& receiver : simple_) all.unite(receiver.received());
    return all;
}

std::vector<source_ranges> block_repair::collect_source_ranges(range block) const {
    std::vector<source_ranges> sources;
    for (const simple_data_receiver& receiver : simple_)
        if (receiver.block() == block) sources.push_back({receiver.url(), receiver.received()});
    return sources;
}

} // namespace ferrant

#include "download/dispatcher/density/density_calculator.h"

#include "plugin_support/base/assertion.h"

#include <map>
#include <tuple>

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

namespace {

constexpr std::uint64_t owned_block_size = 128 * 1024;

std::vector<block_density> touched_blocks(const range_queue& examined, std::uint64_t file_size,
                                          std::uint64_t block_size) {
    std::vector<block_density> blocks;
    std::uint64_t covered = 0; // of the last block
    for (const range& r : examined.ranges()) {
        const std::uint64_t end = std::min(r.end(), file_size);
        for (std::uint64_t pos = r.pos(); pos < end; pos = blocks.back().block.end()) {
            if (blocks.empty() || blocks.back().block.end() <= pos) {
                const std::uint64_t begin = pos - pos % block_size;
                blocks.push_back({range::between(begin, std::min(begin + block_size, file_size)), 0, 0});
                covered = 0;
            }
            block_density& last = blocks.back();
            covered += std::min(end, last.block.end()) - pos;
            last.density =
                static_cast<std::uint32_t>((last.block.length() - covered) * 1024 / last.block.length());
        }
    }
    return blocks;
}

std::uint64_t round_up_to_block(std::uint64_t pos) {
    return (pos + owned_block_size - 1) / owned_block_size * owned_block_size;
}

} // namespace

std::vector<block_density> calc_block_density(const source_sets& sources, const range_queue& examined,
                                              std::uint64_t file_size, std::uint64_t block_size) {
    if (file_size == 0) return {};
    vorhelm_assert(block_size != 0);
    std::vector<block_density> blocks = touched_blocks(examined, file_size, block_size);
    for (const range_queue* source : sources) {
        auto owned = source->ranges().begin();
        for (block_density& each : blocks) {
            while (owned != source->ranges().end() && owned->end() <= each.block.pos()) ++owned;
            if (owned == source->ranges().end() || !owned->is_contain(each.block)) ++each.lack_count;
        }
    }
    return blocks;
}

std::vector<owner_count> owner_counts(const range_queue& undownloaded, const source_sets& sources,
                                      std::uint64_t file_size) {
    std::map<std::uint64_t, std::int64_t> changes; // of the number of owners, by position
    for (const range_queue* source : sources) {
        for (const range& r : source->ranges()) {
            const std::uint64_t begin = round_up_to_block(r.pos());
            const std::uint64_t end = r.end() >= file_size ? file_size : r.end() - r.end() % owned_block_size;
            if (begin >= end) continue;
            ++changes[begin];
            --changes[end];
        }
    }

    std::vector<owner_count> counts;
    range_list parts;
    std::int64_t owners = 0;
    for (auto change = changes.begin(); change != changes.end(); ++change) {
        owners += change->second;
        if (owners == 0) continue;
        undownloaded.intersect_range_to(range::between(change->first, std::next(change)->first), parts);
        for (const range& part : parts) counts.push_back({part, static_cast<std::uint32_t>(owners)});
    }
    std::ranges::sort(counts, {}, [](const owner_count& each) {
        return std::tuple(each.owners, each.piece.length(), each.piece.pos());
    });
    return counts;
}

range_queue select_rarest(const std::vector<owner_count>& pieces, std::uint64_t missing,
                          std::size_t max_count, std::uint32_t divisor) {
    if (pieces.empty() || pieces.front().owners == pieces.back().owners) return {};
    range_list rarest;
    std::uint64_t length = 0;
    const std::size_t count = std::min(max_count, pieces.size() / divisor);
    for (std::size_t i = 0; i < count && length <= missing / divisor; ++i) {
        rarest.push_back(pieces[i].piece);
        length += pieces[i].piece.length();
    }
    return rarest;
}

} // namespace wendle

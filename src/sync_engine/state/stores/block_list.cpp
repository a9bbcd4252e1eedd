#include "sync_engine/state/stores/block_list.h"

#include "plugin_support/base/assertion.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/split.h"

#include <algorithm>
#include <ranges>

namespace halvesta {
namespace {

// The text does not number the chunks, so none may be missing.
bool has_every_chunk(std::span<const block_base> blocks) {
    const auto count = static_cast<std::int32_t>(blocks.size());
    return std::ranges::equal(blocks, std::views::iota(0, count), {}, &block_base::index);
}

} // namespace

plugin_support::range file_chunk_range(std::uint64_t index, std::uint64_t file_size) {
    const std::uint64_t position = index * file_chunk_size;
    return {position, position < file_size ? std::min(file_chunk_size, file_size - position) : 0};
}

std::string block_list_to_text(std::span<const block_base> blocks) {
    if (!std::ranges::is_sorted(blocks, {}, &block_base::index)) {
        std::vector<block_base> sorted(blocks.begin(), blocks.end());
        std::ranges::stable_sort(sorted, {}, &block_base::index);
        return block_list_to_text(sorted);
    }
    debug_assert(has_every_chunk(blocks));
    std::string text;
    for (const block_base& block : blocks) {
        if (&block != blocks.data()) text += ';';
        text += hex_encode(block.hash);
    }
    return text;
}

std::vector<block_base> block_list_from_text(std::string_view text, std::int64_t file_size) {
    if (text.empty()) return {};
    std::vector<std::string> pieces;
    split_string_trimmed(text, ';', pieces);
    const auto size = static_cast<std::uint64_t>(std::max<std::int64_t>(file_size, 0));
    std::vector<block_base> blocks;
    blocks.reserve(pieces.size());
    for (std::size_t i = 0; i < pieces.size(); ++i)
        blocks.push_back({.index = static_cast<std::int32_t>(i),
                          .hash = hex_decode(pieces[i]),
                          .range = file_chunk_range(i, size)});
    return blocks;
}

} // namespace halvesta

/*
 * Computes the SHA-1 ids and the block size of a file. get_cid_ranges alone decides which bytes a
 * CID covers, so the check for coverage and the calculation cannot disagree. The calc_cid
 * overloads for files on the disk pass a reader to the general one, which joins the samples in one
 * buffer and hashes them.
 */
#include "download/tasks/content_ids/content_id.h"

#include "plugin_support/crypto/digest.h"
#include "plugin_support/wire/block_size.h"

#include <algorithm>
#include <vector>

namespace ferrant {
namespace {

constexpr std::uint64_t sample_length = 25'600;

} // namespace

std::uint32_t calc_block_size(std::uint64_t file_size) {
    const auto size = static_cast<std::uint32_t>(plugin_support::block_size_for_file_size(file_size));
    return std::max(size, min_block_size); // also for a file that is shorter than one block
}

content_id sha1_buffer(const void* bytes, std::size_t length) {
    plugin_support::sha1_context hash;
    hash.update(bytes, length);
    content_id digest;
    hash.final(digest);
    return digest;
}

range_queue get_cid_ranges(std::uint64_t file_size) {
    range_queue samples;
    // From 76,800 bytes on the three samples cannot overlap: at exactly that size they start at 0,
    // 25,600 and 51,200 and cover the whole file.
    if (file_size < 3 * sample_length) {
        samples.add_range({0, file_size});
    } else {
        for (const std::uint64_t position : {std::uint64_t{0}, file_size / 3, file_size - sample_length})
            samples.add_range({position, sample_length});
    }
    return samples;
}

bool cid_ranges_covered(std::uint64_t file_size, const range_queue& at_hand) {
    return at_hand.contains(get_cid_ranges(file_size));
}

std::optional<content_id> calc_cid(std::uint64_t file_size, const sample_reader& read) {
    const range_queue samples = get_cid_ranges(file_size);
    std::vector<std::uint8_t> bytes(samples.total_length());
    std::uint8_t* next = bytes.data();
    for (const range& sample : samples.ranges()) {
        if (!read(sample, next)) return std::nullopt;
        next += sample.length();
    }
    return sha1_buffer(bytes.data(), bytes.size());
}

content_id calc_cid(plugin_support::file_ex& file, std::uint64_t file_size) {
    // The result can be dereferenced unchecked: this reader returns true or throws, so the
    // calculation never ends without a value.
    return *calc_cid(file_size != 0 ? file_size : file.length(), [&](range sample, void* buffer) {
        file.seek(sample.pos());
        file.read_all(buffer, sample.length());
        return true;
    });
}

content_id calc_cid_of_path(std::string_view path, std::uint64_t file_size) {
    plugin_support::file_ex file(path, plugin_support::file_ex::read_only);
    return calc_cid(file, file_size);
}

} // namespace ferrant

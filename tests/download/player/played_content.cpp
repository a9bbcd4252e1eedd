#include "download/player/played_content.h"

#include <random>

namespace ferrant {

played_content::played_content(std::uint64_t seed) {
    std::mt19937_64 random(seed);
    std::vector<std::uint64_t> words(period / sizeof(std::uint64_t) + 1);
    std::ranges::generate(words, std::ref(random));
    while (bytes_.size() < period + max_piece)
        bytes_.append(reinterpret_cast<const char*>(words.data()), period);
}

std::string played_content::copy(range r) const {
    std::string bytes;
    for (std::uint64_t position = r.pos(); position < r.end(); position += max_piece)
        bytes.append(at(position), std::min(max_piece, r.end() - position));
    return bytes;
}

std::vector<content_id> played_content::bcids(std::uint64_t file_size) const {
    const std::uint64_t block_size = calc_block_size(file_size);
    std::vector<content_id> ids;
    for (std::uint64_t position = 0; position < file_size; position += block_size)
        ids.push_back(sha1_buffer(at(position), std::min(block_size, file_size - position)));
    return ids;
}

} // namespace ferrant

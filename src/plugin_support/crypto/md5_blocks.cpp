#include "plugin_support/crypto/md5_blocks.h"

#include "plugin_support/base/assertion.h"

#include <bit>
#include <cstring>
#include <utility>

namespace plugin_support {
namespace {

static_assert(std::endian::native == std::endian::little); // as MD5's words are

// One word of each of the eight messages.
using words = std::uint32_t __attribute__((vector_size(32)));

constexpr std::size_t piece_size = 64;

// The names are those of RFC 1321, which defines the algorithm.
struct md5_state {
    words a, b, c, d;
};

constexpr std::uint32_t sines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};
constexpr int shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <std::size_t step>
[[gnu::always_inline]] inline void mix(md5_state& state, const words (&piece)[16]) {
    constexpr std::size_t round = step / 16;
    constexpr std::size_t word = (std::array{1, 5, 3, 7}[round] * step + std::array{0, 1, 5, 0}[round]) % 16;
    constexpr int shift = shifts[round][step % 4];
    const auto [a, b, c, d] = state;
    words sum = a + piece[word] + sines[step];
    if constexpr (round == 0) sum += d ^ (b & (c ^ d));
    if constexpr (round == 1) sum += c ^ (d & (b ^ c));
    if constexpr (round == 2) sum += b ^ c ^ d;
    if constexpr (round == 3) sum += c ^ (b | ~d);
    state = {d, b + (sum << shift | sum >> (32 - shift)), b, c};
}

template <std::size_t... step>
void mix_all(md5_state& state, const words (&piece)[16], std::index_sequence<step...>) {
    (mix<step>(state, piece), ...);
}

void add_piece(md5_state& state, const words (&piece)[16]) {
    const md5_state before = state;
    mix_all(state, piece, std::make_index_sequence<64>());
    state = {state.a + before.a, state.b + before.b, state.c + before.c, state.d + before.d};
}

} // namespace

std::array<md5_digest, 8> md5_of_eight_blocks(const void* data, std::size_t block_size) {
    vorhelm_assert(block_size % piece_size == 0);
    md5_state state{words{} + 0x67452301, words{} + 0xefcdab89, words{} + 0x98badcfe, words{} + 0x10325476};
    words piece[16];
    const auto* const blocks = static_cast<const std::uint8_t*>(data);
    for (std::size_t position = 0; position < block_size; position += piece_size) {
        for (std::size_t word = 0; word < 16; ++word)
            for (std::size_t block = 0; block < 8; ++block)
                std::memcpy(&piece[word][block], blocks + block * block_size + position + 4 * word, 4);
        add_piece(state, piece);
    }

    // The end of each message: a set bit, zeros, and the message's length in bits.
    const std::uint64_t bits = 8 * static_cast<std::uint64_t>(block_size);
    std::memset(piece, 0, sizeof piece);
    piece[0] += 0x80;
    piece[14] += static_cast<std::uint32_t>(bits);
    piece[15] += static_cast<std::uint32_t>(bits >> 32);
    add_piece(state, piece);

    std::array<md5_digest, 8> digests;
    for (std::size_t i = 0; i < digests.size(); ++i) {
        const std::uint32_t digest[] = {state.a[i], state.b[i], state.c[i], state.d[i]};
        std::memcpy(digests[i].data(), digest, sizeof digest);
    }
    return digests;
}

} // namespace plugin_support

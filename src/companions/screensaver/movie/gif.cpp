#include "companions/screensaver/movie/gif.h"

#include <algorithm>
#include <vector>

namespace {

// Packs codes of a growing number of bits into bytes, the lowest bits first.
class code_writer {
public:
    void add(unsigned code, int width) {
        bits_ |= code << count_;
        for (count_ += width; count_ >= 8; count_ -= 8, bits_ >>= 8) bytes_ += static_cast<char>(bits_);
    }
    std::string finish() {
        if (count_ > 0) bytes_ += static_cast<char>(bits_);
        return std::move(bytes_);
    }

private:
    std::string bytes_;
    unsigned bits_ = 0;
    int count_ = 0;
};

// Compresses with the format's variant of LZW: a code stands for a pixel, or for a known sequence and the
// pixel after it.
std::string compress(std::span<const std::uint8_t> pixels) {
    constexpr unsigned clear = 256, end = 257, max_codes = 4096;
    using successors = std::array<std::uint16_t, 256>; // the code of a sequence and one more pixel, or 0
    std::vector<successors> codes(end + 1);
    int width = 9;
    code_writer out;
    out.add(clear, width);

    unsigned sequence = pixels.front();
    for (const std::uint8_t pixel : pixels.subspan(1)) {
        if (const std::uint16_t longer = codes[sequence][pixel]) {
            sequence = longer;
            continue;
        }
        out.add(sequence, width);
        if (codes.size() < max_codes) {
            if (codes.size() == 1u << width) ++width;
            codes[sequence][pixel] = static_cast<std::uint16_t>(codes.size());
            codes.emplace_back();
        }
        sequence = pixel;
    }
    out.add(sequence, width);
    if (codes.size() == 1u << width && width < 12) ++width;
    out.add(end, width);
    return out.finish();
}

} // namespace

gif::gif(std::uint16_t width, std::uint16_t height, const std::array<gif_color, 256>& palette)
    : width_(width), height_(height) {
    add_number(width);
    add_number(height);
    content_ += {'\xF7', 0, 0}; // a palette of 256 colours
    for (const auto& [red, green, blue] : palette)
        content_ += {static_cast<char>(red), static_cast<char>(green), static_cast<char>(blue)};
    content_ += std::string_view("!\xFF\x0BNETSCAPE2.0\x03\x01\0\0\0", 19); // repeat for ever
}

void gif::add_number(std::uint16_t value) {
    content_ += {static_cast<char>(value), static_cast<char>(value >> 8)};
}

void gif::add_frame(std::span<const std::uint8_t> pixels, std::uint16_t hundredths_of_a_second) {
    content_ += std::string_view("!\xF9\x04\0", 4); // an extension of 4 bytes: the duration
    add_number(hundredths_of_a_second);
    content_ += std::string_view("\0\0", 2);
    content_ += std::string_view(",\0\0\0\0", 5); // a picture at (0, 0)
    add_number(width_);
    add_number(height_);
    content_ += std::string_view("\0\x08", 2); // of 8 bits for each pixel

    const std::string data = compress(pixels); // in blocks, each behind its size
    for (std::size_t position = 0; position < data.size();) {
        const std::string block = data.substr(position, 255);
        content_ += static_cast<char>(block.size());
        content_ += block;
        position += block.size();
    }
    content_ += '\0';
}

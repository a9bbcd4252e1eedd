// Writing animated GIF files whose frames all use one palette.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

struct gif_color {
    std::uint8_t red, green, blue;
};

class gif {
public:
    gif(std::uint16_t width, std::uint16_t height, const std::array<gif_color, 256>& palette);

    // Adds a frame, row by row, with an index into the palette for each pixel.
    void add_frame(std::span<const std::uint8_t> pixels, std::uint16_t hundredths_of_a_second);

    // Returns the file's content. It repeats for ever.
    std::string finish() const { return content_ + ';'; }

private:
    void add_number(std::uint16_t value);

    const std::uint16_t width_, height_;
    std::string content_ = "GIF89a";
};

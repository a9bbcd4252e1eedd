#pragma once

#include <cstdint>
#include <string>

namespace ferrant {

// Returns the content of a file. In Python: bytes((i * i >> 7) % 251 for i in range(size))
inline std::string sample_file(std::uint64_t size) {
    std::string content(size, '\0');
    for (std::uint64_t i = 0; i < size; ++i) content[i] = static_cast<char>((i * i >> 7) % 251);
    return content;
}

} // namespace ferrant

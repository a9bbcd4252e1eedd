#include "plugin_support/files/file_types.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

using namespace std::string_view_literals;

TEST(file_types, are_known_by_extension) {
    const struct {
        const char* ext;
        bool known, media;
    } cases[] = {
        {"mp3", true, true},  {"MP3", true, false},  {"jpg", true, false},   {"", true, false},
        {"ogg", false, true}, {"xyz", false, false}, {".mp3", false, false}, {"mp", false, false},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(is_known_file_ext(c.ext), c.known) << c.ext;
        EXPECT_EQ(is_media_ext(c.ext), c.media) << c.ext;
    }
}

TEST(file_types, are_known_by_their_first_bytes) {
    const struct {
        std::string_view bytes;
        const char* type;
    } cases[] = {
        {"BM", "bmp"},
        {"\xFF\xD8\xFF", "jpg"},
        {"\xFF\xD8", ""},
        {"B", ""},
        {"", ""},
        {"\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR\0\0\x04"sv, "png"},
        {".RMF\0\0\0\x12\0\1"sv, "rm"},
        {".RMF\0\0\0\x10\0\1"sv, "rmvb"},
        {"MM\0+"sv, "tif"},
        {"\0\0\1\xBA"sv, "mpg"},
        {"plain text", ""},
    };
    for (const auto& c : cases) {
        std::string type = "left over";
        EXPECT_EQ(detect_file_type(c.bytes.size(), c.bytes.data(), type), *c.type ? 100 : 0) << c.type;
        EXPECT_EQ(type, c.type);
    }
}

} // namespace
} // namespace plugin_support

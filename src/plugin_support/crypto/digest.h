// SHA-1 and MD5, which peers, servers and stored files use as identifiers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

struct evp_md_ctx_st;
struct evp_md_st;

namespace plugin_support {

// The state of an incremental digest. A copy continues independently. After construction and after final() it
// is ready for a new message.
class digest_context {
public:
    digest_context(const digest_context& other);
    digest_context& operator=(const digest_context& other);

    void init();
    void update(const void* data, std::size_t length);

protected:
    explicit digest_context(const evp_md_st* algorithm);
    ~digest_context() = default;

    void final(std::uint8_t* digest);

private:
    struct free_context {
        void operator()(evp_md_ctx_st* context) const;
    };
    std::unique_ptr<evp_md_ctx_st, free_context> context_;
};

class sha1_context : public digest_context {
public:
    sha1_context();
    void final(std::span<std::uint8_t, 20> digest) { digest_context::final(digest.data()); }
};

class md5_context : public digest_context {
public:
    md5_context();
    void final(std::span<std::uint8_t, 16> digest) { digest_context::final(digest.data()); }
};

inline void sha1_init(sha1_context& context) {
    context.init();
}
inline void sha1_update(sha1_context& context, const void* data, std::size_t length) {
    context.update(data, length);
}
inline void sha1_final(sha1_context& context, std::span<std::uint8_t, 20> digest) {
    context.final(digest);
}

inline void md5_init(md5_context& context) {
    context.init();
}
inline void md5_update(md5_context& context, const void* data, std::size_t length) {
    context.update(data, length);
}
inline void md5_final(md5_context& context, std::span<std::uint8_t, 16> digest) {
    context.final(digest);
}

} // namespace plugin_support

#pragma once

#include <memory>

struct evp_cipher_ctx_st;

namespace plugin_support {

// AES on single 16-byte blocks, with a key of 16, 24 or 32 bytes. Blocks are not chained (ECB), as stored
// files and servers require. Input and output may be the same buffer.
class CAES {
public:
    CAES(int key_size, const void* key);

    void encrypt_block(const void* in, void* out);
    void decrypt_block(const void* in, void* out);

private:
    struct free_context {
        void operator()(evp_cipher_ctx_st* context) const;
    };
    using context = std::unique_ptr<evp_cipher_ctx_st, free_context>;

    static context make_context(int key_size, const void* key, bool encrypt);
    static void transform(const context& with, const void* in, void* out);

    context encryption_;
    context decryption_;
};

} // namespace plugin_support

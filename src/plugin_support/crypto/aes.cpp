#include "plugin_support/crypto/aes.h"

#include "platform/assertion.h"

#include <openssl/evp.h>

namespace plugin_support {

void CAES::free_context::operator()(evp_cipher_ctx_st* context) const {
    EVP_CIPHER_CTX_free(context);
}

CAES::CAES(int key_size, const void* key)
    : encryption_(make_context(key_size, key, true)), decryption_(make_context(key_size, key, false)) {}

void CAES::encrypt_block(const void* in, void* out) {
    transform(encryption_, in, out);
}

void CAES::decrypt_block(const void* in, void* out) {
    transform(decryption_, in, out);
}

CAES::context CAES::make_context(int key_size, const void* key, bool encrypt) {
    const EVP_CIPHER* cipher = key_size == 16   ? EVP_aes_128_ecb()
                               : key_size == 24 ? EVP_aes_192_ecb()
                               : key_size == 32 ? EVP_aes_256_ecb()
                                                : nullptr;
    if (!cipher) platform::fail("An AES key has 16, 24 or 32 bytes");
    context made(EVP_CIPHER_CTX_new());
    if (EVP_CipherInit_ex(made.get(), cipher, nullptr, static_cast<const unsigned char*>(key), nullptr,
                          encrypt) != 1 ||
        EVP_CIPHER_CTX_set_padding(made.get(), 0) != 1)
        platform::fail("OpenSSL cannot set up AES");
    return made;
}

void CAES::transform(const context& with, const void* in, void* out) {
    int written = 0;
    if (EVP_CipherUpdate(with.get(), static_cast<unsigned char*>(out), &written,
                         static_cast<const unsigned char*>(in), 16) != 1)
        platform::fail("OpenSSL cannot transform an AES block");
}

} // namespace plugin_support

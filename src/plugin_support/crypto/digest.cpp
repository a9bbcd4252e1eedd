#include "plugin_support/crypto/digest.h"

#include "platform/assertion.h"

#include <openssl/evp.h>

namespace plugin_support {
namespace {

// Checks an OpenSSL result. A call fails only if memory ran out or OpenSSL was built without the digest.
void expect(int result) {
    if (result != 1) platform::fail("OpenSSL cannot compute a digest");
}

} // namespace

void digest_context::free_context::operator()(evp_md_ctx_st* context) const {
    EVP_MD_CTX_free(context);
}

digest_context::digest_context(const evp_md_st* algorithm) : context_(EVP_MD_CTX_new()) {
    expect(EVP_DigestInit_ex(context_.get(), algorithm, nullptr));
}

digest_context::digest_context(const digest_context& other) : context_(EVP_MD_CTX_new()) {
    *this = other;
}

digest_context& digest_context::operator=(const digest_context& other) {
    if (this != &other) expect(EVP_MD_CTX_copy_ex(context_.get(), other.context_.get()));
    return *this;
}

void digest_context::init() {
    expect(EVP_DigestInit_ex(context_.get(), nullptr, nullptr)); // the same algorithm again
}

void digest_context::update(const void* data, std::size_t length) {
    expect(EVP_DigestUpdate(context_.get(), data, length));
}

void digest_context::final(std::uint8_t* digest) {
    expect(EVP_DigestFinal_ex(context_.get(), digest, nullptr));
    init();
}

sha1_context::sha1_context() : digest_context(EVP_sha1()) {}

md5_context::md5_context() : digest_context(EVP_md5()) {}

} // namespace plugin_support

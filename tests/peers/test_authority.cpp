/*
 * Makes P-256 keys and certificates with OpenSSL and writes them as PEM files into a scratch
 * folder. The constructor creates a root that signs itself and writes it without its key. Each
 * call of issue() then makes a fresh key and certificate, signed by that root or by itself, and
 * puts both into one file. Extensions are added before signing, because the signature covers them.
 */
#include "peers/test_authority.h"

#include <openssl/pem.h>
#include <openssl/x509v3.h>

namespace {

constexpr long day = 24 * 60 * 60;

// Turns OpenSSL's failure results into an exception, so that a test stops here rather than at a
// puzzling handshake.
void check(bool succeeded) {
    if (!succeeded) throw std::runtime_error("cannot make a certificate");
}

std::shared_ptr<EVP_PKEY> make_key() {
    return {EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256"), EVP_PKEY_free};
}

std::shared_ptr<X509> make_certificate(const std::string& subject, long serial, EVP_PKEY* key,
                                       long days_left) {
    const std::shared_ptr<X509> made(X509_new(), X509_free);
    X509_set_version(made.get(), X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(made.get()), serial);
    // The start lies two days back, so that -1 days left still gives a proper period, from two
    // days ago to yesterday, which has expired.
    X509_gmtime_adj(X509_getm_notBefore(made.get()), -2 * day);
    X509_gmtime_adj(X509_getm_notAfter(made.get()), days_left * day);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "O", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>(subject.c_str()), -1, -1, 0);
    check(X509_set_pubkey(made.get(), key));
    return made;
}

// `value` is in the syntax of OpenSSL's configuration files. The certificate gets a copy of the
// extension, so this one is freed here.
void add_extension(X509* certificate, int id, const std::string& value) {
    const std::shared_ptr<X509_EXTENSION> extension(X509V3_EXT_conf_nid(nullptr, nullptr, id, value.c_str()),
                                                    X509_EXTENSION_free);
    check(extension && X509_add_ext(certificate, extension.get(), -1));
}

void sign(X509* certificate, X509* issuer, EVP_PKEY* issuer_key) {
    // The issuer's name is part of what is signed, so it is set first. With a certificate as its
    // own issuer, both names are equal.
    X509_set_issuer_name(certificate, X509_get_subject_name(issuer));
    check(X509_sign(certificate, issuer_key, EVP_sha256()) != 0);
}

// Writes the certificate, and the key unless it is null.
void write_pem(const std::string& path, X509* certificate, EVP_PKEY* key) {
    const std::shared_ptr<BIO> file(BIO_new_file(path.c_str(), "w"), BIO_free);
    check(file && PEM_write_bio_X509(file.get(), certificate));
    if (key) check(PEM_write_bio_PrivateKey(file.get(), key, nullptr, nullptr, 0, nullptr, nullptr));
}

} // namespace

test_authority::test_authority()
    : key_(make_key()), certificate_(make_certificate("Test authority", 1, key_.get(), 1)) {
    // Without this mark, clients would not accept the certificate as an issuer of others.
    add_extension(certificate_.get(), NID_basic_constraints, "critical,CA:TRUE");
    sign(certificate_.get(), certificate_.get(), key_.get());
    write_pem(ca_file(), certificate_.get(), nullptr);
}

std::string test_authority::issue(const certificate_terms& terms) {
    // Serial 1 is the authority's own, so the first certificate gets 2 and the file "2.pem".
    const int serial = ++issued_ + 1;
    const auto key = make_key();
    const auto certificate = make_certificate("Test server", serial, key.get(), terms.expired ? -1 : 1);
    add_extension(certificate.get(), NID_subject_alt_name, terms.names);
    if (terms.self_signed)
        sign(certificate.get(), certificate.get(), key.get());
    else
        sign(certificate.get(), certificate_.get(), key_.get());
    const std::string path = folder_.native() / (std::to_string(serial) + ".pem");
    write_pem(path, certificate.get(), key.get());
    return path;
}

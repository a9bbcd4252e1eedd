#pragma once

#include "support/scratch_folder.h"

#include <memory>
#include <openssl/types.h>

// What a server's certificate says, and who signs it.
struct certificate_terms {
    std::string names = "DNS:localhost,IP:127.0.0.1"; // the subject's alternative names
    bool expired = false;
    bool self_signed = false;
};

// A certificate authority that lasts as long as the object. All its files are PEM files with Linux paths.
class test_authority {
public:
    test_authority();

    // Returns the file with the authority's own certificate, for the setting "ca_file".
    std::string ca_file() const { return folder_.native() / "ca.pem"; }

    // Returns a new file with a server's certificate and its private key.
    std::string issue(const certificate_terms& terms = {});

private:
    scratch_folder folder_;
    std::shared_ptr<EVP_PKEY> key_;
    std::shared_ptr<X509> certificate_;
    int issued_ = 0;
};

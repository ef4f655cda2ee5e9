// The certificates that servers are judged by.
#pragma once

#include <openssl/x509.h>

#include <memory>
#include <string>
#include <vector>

namespace base::http {

using Certificates = std::shared_ptr<X509_STORE>;

// Those that the system trusts, and those of these files. To read them takes longer than anything else about
// a new connection, so it is done once, and again when one of the files has changed. Null when one can't be
// read.
Certificates trusted(const std::vector<std::string>& files);

}  // namespace base::http

#pragma once

#include <string>

namespace server {

// A certificate authority that lives as long as the process, and one certificate of it for localhost and
// 127.0.0.1; also as it would be after its last day. The key never leaves memory.
struct Authority {
  std::string ca_pem, certificate_pem, expired_pem, key_pem;
};
const Authority& authority();

// The authority's certificate as a file, for clients that want a path; removed at the end of the process.
const std::string& ca_file();

}  // namespace server

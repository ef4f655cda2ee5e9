#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Encodings, digests and random bytes. Bytes are held in std::string.
namespace base {

enum class Base64 { standard, url };  // "+/" with padding; "-_" without
std::string base64_encode(std::string_view bytes, Base64 variant = Base64::standard);
// Strict: the variant's alphabet only, correct padding (the url variant takes none). No white space.
std::optional<std::string> base64_decode(std::string_view text, Base64 variant = Base64::standard);
// For mail and servers: skips white space and takes missing padding.
std::optional<std::string> base64_decode_lenient(std::string_view text);

std::string hex(std::string_view bytes);  // lower case

std::string sha256(std::string_view bytes);     // 32 bytes
uint64_t fnv1a(std::string_view bytes);         // 64 bits
std::string fnv1a_hex(std::string_view bytes);  // the same as 16 digits

std::string random_bytes(size_t count);  // from the operating system; ends the process when it has none
std::string random_uuid();               // version 4, lower case

std::string url_encode(std::string_view text);  // all but letters, digits and "-._~"
std::string url_decode(std::string_view text);  // "%XX" only; broken sequences stay

}  // namespace base

#include "server/ntlm.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/provider.h>
#include <unicode/unistr.h>

#include <stdexcept>

#include "server/text.h"

namespace server {
namespace {

constexpr std::string_view signature("NTLMSSP\0", 8);

std::string number(uint64_t value, size_t bytes) {
  std::string text;
  for (size_t i = 0; i < bytes; ++i) text += static_cast<char>(value >> 8 * i);
  return text;
}

uint32_t read_number(std::string_view from, size_t at, size_t bytes) {
  uint32_t value = 0;
  for (size_t i = 0; i < bytes && at + i < from.size(); ++i)
    value |= static_cast<uint32_t>(static_cast<unsigned char>(from[at + i])) << 8 * i;
  return value;
}

// A field of a message: its length twice, then where it begins.
std::string_view field(std::string_view message, size_t at) {
  const uint32_t length = read_number(message, at, 2), offset = read_number(message, at + 4, 4);
  return offset <= message.size() ? message.substr(offset, length) : "";
}

std::string utf16(const icu::UnicodeString& text) {
  std::string bytes;
  for (int32_t i = 0; i < text.length(); ++i) bytes += number(static_cast<uint16_t>(text[i]), 2);
  return bytes;
}
icu::UnicodeString from_utf16(std::string_view bytes) {
  icu::UnicodeString text;
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) text += static_cast<char16_t>(read_number(bytes, i, 2));
  return text;
}

std::string md4(std::string_view bytes) {
  // Long out of use, so OpenSSL keeps it in a module of its own.
  static OSSL_LIB_CTX* const context = OSSL_LIB_CTX_new();
  static OSSL_PROVIDER* const legacy = OSSL_PROVIDER_load(context, "legacy");
  static EVP_MD* const kind = legacy ? EVP_MD_fetch(context, "MD4", nullptr) : nullptr;
  std::string digest(16, '\0');
  if (!kind || !EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(digest.data()),
                           nullptr, kind, nullptr))
    throw std::runtime_error("MD4 is not available");
  return digest;
}

std::string hmac_md5(std::string_view key, std::string_view bytes) {
  std::string digest(16, '\0');
  HMAC(EVP_md5(), key.data(), static_cast<int>(key.size()),
       reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(),
       reinterpret_cast<unsigned char*>(digest.data()), nullptr);
  return digest;
}

std::string challenge_message(const std::string& challenge) {
  constexpr uint32_t unicode = 0x1, target = 0x4, ntlm = 0x200, always_sign = 0x8000, domain = 0x10000,
                     extended = 0x80000, target_info = 0x800000;
  const std::string name = utf16("FIRMA");
  const std::string info = number(2, 2) + number(name.size(), 2) + name + number(0, 4);
  constexpr size_t head = 48;
  return std::string(signature) + number(2, 4) + number(name.size(), 2) + number(name.size(), 2) +
         number(head, 4) +
         number(unicode | target | ntlm | always_sign | domain | extended | target_info, 4) + challenge +
         number(0, 8) + number(info.size(), 2) + number(info.size(), 2) + number(head + name.size(), 4) +
         name + info;
}

}  // namespace

std::optional<std::string> Ntlm::check(std::string_view message, const std::string& challenge) {
  const std::string_view response = field(message, 20);
  const std::string_view domain = field(message, 28), user = field(message, 36);
  if (response.size() <= 24) return std::nullopt;  // the first version, which servers refuse by now
  std::string name;
  from_utf16(user).toUTF8String(name);
  const auto password = site_.password(name);
  if (!password || password->empty()) return std::nullopt;
  const std::string key = hmac_md5(md4(utf16(icu::UnicodeString::fromUTF8(*password))),
                                   utf16(from_utf16(user).toUpper()) + std::string(domain));
  if (hmac_md5(key, challenge + std::string(response.substr(16))) != response.substr(0, 16))
    return std::nullopt;
  return name;
}

Ntlm::Verdict Ntlm::judge(uint64_t connection, std::string_view authorization) {
  const std::lock_guard lock(mutex_);
  if (!authorization.starts_with("NTLM ")) return {users_[connection], ""};
  const std::string message = base64_decoded(authorization.substr(5)).value_or("");
  if (!message.starts_with(signature)) return {};
  users_.erase(connection);
  if (read_number(message, 8, 4) == 1) {
    const std::string& challenge = challenges_[connection] = random_token(6);
    return {"", base64(challenge_message(challenge))};
  }
  const auto challenge = challenges_.extract(connection);
  if (challenge.empty() || read_number(message, 8, 4) != 3) return {};
  const auto user = check(message, challenge.mapped());
  if (!user) site_.refuse();
  return {users_[connection] = user.value_or(""), ""};
}

}  // namespace server

#include <curl/curl.h>

#include <boost/beast/http/status.hpp>

#include <charconv>
#include <memory>

#include "base/http.h"
#include "base/unicode.h"

namespace base::http {

std::string Url::origin() const {
  std::string out = scheme + "://" + host;
  const bool usual = (scheme == "http" && port == 80) || (scheme == "https" && port == 443);
  if (port != 0 && !usual) out += ":" + std::to_string(port);
  return out;
}

std::optional<Url> parse_url(std::string_view text) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> handle(curl_url(), curl_url_cleanup);
  constexpr unsigned kAnyScheme = CURLU_NON_SUPPORT_SCHEME;
  if (!handle || text.contains('\0') ||
      curl_url_set(handle.get(), CURLUPART_URL, std::string(text).c_str(), kAnyScheme) != CURLUE_OK)
    return std::nullopt;

  const auto part = [&](CURLUPart which, unsigned flags = 0) -> std::string {
    char* value = nullptr;
    if (curl_url_get(handle.get(), which, &value, flags) != CURLUE_OK) return {};
    const std::unique_ptr<char, decltype(&curl_free)> owner(value, curl_free);
    return value;
  };
  Url url;
  url.scheme = lower_ascii(part(CURLUPART_SCHEME));
  url.user = part(CURLUPART_USER, CURLU_URLDECODE);
  url.password = part(CURLUPART_PASSWORD, CURLU_URLDECODE);
  url.host = lower_ascii(part(CURLUPART_HOST));
  url.path = part(CURLUPART_PATH);
  url.query = part(CURLUPART_QUERY);
  url.fragment = part(CURLUPART_FRAGMENT);
  const std::string port = part(CURLUPART_PORT, CURLU_DEFAULT_PORT);
  std::from_chars(port.data(), port.data() + port.size(), url.port);
  return url;
}

std::string status_text(int status) {
  const auto known = boost::beast::http::int_to_status(static_cast<unsigned>(status));
  if (known == boost::beast::http::status::unknown) return std::to_string(status);
  const auto reason = boost::beast::http::obsolete_reason(known);
  return std::to_string(status) + " " + std::string(reason.data(), reason.size());
}

}  // namespace base::http

#include "server/text.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdio>

namespace server {

std::string percent_decoded(std::string_view text, bool plus_is_space) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    unsigned value = 0;
    if (text[i] == '%' && i + 2 < text.size() &&
        std::from_chars(&text[i + 1], &text[i + 1] + 2, value, 16).ptr == &text[i + 1] + 2) {
      out += static_cast<char>(value);
      i += 2;
    } else {
      out += plus_is_space && text[i] == '+' ? ' ' : text[i];
    }
  }
  return out;
}

std::string percent_encoded(std::string_view text) {
  std::string out;
  for (const unsigned char c : text) {
    if (std::isalnum(c) || c == '-' || c == '.' || c == '_' || c == '~') {
      out += static_cast<char>(c);
    } else {
      char code[4];
      std::snprintf(code, sizeof code, "%%%02X", c);
      out += code;
    }
  }
  return out;
}

std::vector<std::pair<std::string, std::string>> form_decoded(std::string_view text) {
  std::vector<std::pair<std::string, std::string>> pairs;
  for (const std::string& part : split(text, '&')) {
    const size_t equals = part.find('=');
    pairs.emplace_back(
        percent_decoded(std::string_view(part).substr(0, equals), true),
        equals == std::string::npos ? "" : percent_decoded(std::string_view(part).substr(equals + 1), true));
  }
  return pairs;
}

std::string base64(std::string_view bytes) {
  std::string out((bytes.size() + 2) / 3 * 4 + 1, '\0');
  const int size = EVP_EncodeBlock(reinterpret_cast<unsigned char*>(out.data()),
                                   reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
  out.resize(size);
  return out;
}

std::string base64url(std::string_view bytes) {
  std::string out = base64(bytes);
  std::ranges::replace(out, '+', '-');
  std::ranges::replace(out, '/', '_');
  out.erase(out.find_last_not_of('=') + 1);
  return out;
}

std::optional<std::string> base64_decoded(std::string_view text) {
  std::string packed;
  packed.reserve(text.size());
  for (const char c : text)
    if (!std::isspace(static_cast<unsigned char>(c))) packed += c;
  if (packed.size() % 4) return std::nullopt;
  const size_t padding = packed.ends_with("==") ? 2 : packed.ends_with("=") ? 1 : 0;
  std::string out(packed.size() / 4 * 3, '\0');
  const int size = EVP_DecodeBlock(reinterpret_cast<unsigned char*>(out.data()),
                                   reinterpret_cast<const unsigned char*>(packed.data()), packed.size());
  if (size < 0) return std::nullopt;
  out.resize(size - padding);
  return out;
}

std::string sha256(std::string_view bytes) {
  std::string out(32, '\0');
  EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(out.data()), nullptr, EVP_sha256(),
             nullptr);
  return out;
}

std::string lower(std::string_view ascii) {
  std::string out(ascii);
  for (char& c : out)
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  return out;
}

std::string trimmed(std::string_view text) {
  const size_t first = text.find_first_not_of(" \t\r\n");
  if (first == std::string_view::npos) return "";
  return std::string(text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1));
}

std::vector<std::string> split(std::string_view text, char at) {
  std::vector<std::string> parts;
  while (!text.empty()) {
    const size_t end = text.find(at);
    if (end != 0) parts.emplace_back(text.substr(0, end));
    if (end == std::string_view::npos) break;
    text.remove_prefix(end + 1);
  }
  return parts;
}

std::string text_of_html(std::string_view html) {
  static constexpr std::pair<std::string_view, std::string_view> entities[] = {
      {"&nbsp;", " "}, {"&lt;", "<"}, {"&gt;", ">"}, {"&quot;", "\""}, {"&#39;", "'"}, {"&amp;", "&"}};
  std::string out;
  for (size_t i = 0; i < html.size(); ++i) {
    if (html[i] == '<') {
      const size_t end = html.find('>', i);
      if (end == std::string_view::npos) break;
      const std::string tag = lower(html.substr(i + 1, std::min<size_t>(end - i - 1, 5)));
      if (tag.starts_with("br") || tag.starts_with("/p") || tag.starts_with("/div") || tag.starts_with("/tr"))
        out += '\n';
      if (tag.starts_with("style") || tag.starts_with("title")) {
        const size_t close = html.find("</", end);
        i = close == std::string_view::npos ? html.size() : close - 1;
        continue;
      }
      i = end;
    } else if (html[i] == '&') {
      const auto* found =
          std::ranges::find_if(entities, [&](const auto& e) { return html.substr(i).starts_with(e.first); });
      if (found == std::end(entities)) {
        out += '&';
      } else {
        out += found->second;
        i += found->first.size() - 1;
      }
    } else {
      out += html[i];
    }
  }
  return trimmed(out);
}

std::string escaped(std::string_view text) {
  std::string out;
  for (const char c : text) {
    if (c == '&')
      out += "&amp;";
    else if (c == '<')
      out += "&lt;";
    else if (c == '>')
      out += "&gt;";
    else if (c == '"')
      out += "&quot;";
    else
      out += c;
  }
  return out;
}

int64_t now_ms() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

std::string iso_time(int64_t ms) {
  using namespace std::chrono;
  const sys_time<milliseconds> time{milliseconds(ms)};
  const auto day = floor<days>(time);
  const year_month_day date(day);
  const hh_mm_ss clock(floor<seconds>(time) - day);
  char out[40];
  std::snprintf(out, sizeof out, "%04d-%02u-%02uT%02d:%02d:%02dZ", int(date.year()), unsigned(date.month()),
                unsigned(date.day()), int(clock.hours().count()), int(clock.minutes().count()),
                int(clock.seconds().count()));
  return out;
}

std::optional<int64_t> read_time(std::string_view text, bool* local) {
  using namespace std::chrono;
  const auto number = [&](size_t at, size_t length) -> int {
    int value = -1;
    if (at + length > text.size()) return -1;
    const char* end = text.data() + at + length;
    return std::from_chars(text.data() + at, end, value).ptr == end ? value : -1;
  };
  if (text.size() < 10 || text[4] != '-' || text[7] != '-') return std::nullopt;
  const year_month_day date(year(number(0, 4)), month(std::max(0, number(5, 2))),
                            day(std::max(0, number(8, 2))));
  if (!date.ok()) return std::nullopt;
  int64_t ms = sys_days(date).time_since_epoch().count() * int64_t{86'400'000};
  if (local) *local = true;
  if (text.size() == 10) return ms;
  if (text.size() < 19 || text[10] != 'T' || text[13] != ':' || text[16] != ':') return std::nullopt;
  const int hour = number(11, 2), minute = number(14, 2), second = number(17, 2);
  if (hour < 0 || hour > 24 || minute < 0 || minute > 59 || second < 0 || second > 60) return std::nullopt;
  ms += ((hour * 60 + minute) * 60 + second) * int64_t{1000};
  size_t at = 19;
  if (at < text.size() && text[at] == '.') {
    int scale = 100;
    for (++at; at < text.size() && std::isdigit(static_cast<unsigned char>(text[at])); ++at, scale /= 10)
      ms += (text[at] - '0') * scale;
  }
  if (at == text.size()) return ms;
  if (local) *local = false;
  if (text.substr(at) == "Z") return ms;
  if (text.size() != at + 6 || (text[at] != '+' && text[at] != '-') || text[at + 3] != ':')
    return std::nullopt;
  const int hours = number(at + 1, 2), minutes = number(at + 4, 2);
  if (hours < 0 || minutes < 0) return std::nullopt;
  return ms - (text[at] == '+' ? 1 : -1) * (hours * 60 + minutes) * int64_t{60'000};
}

std::string random_token(size_t bytes) {
  std::string out(bytes, '\0');
  RAND_bytes(reinterpret_cast<unsigned char*>(out.data()), bytes);
  return base64url(out);
}

}  // namespace server

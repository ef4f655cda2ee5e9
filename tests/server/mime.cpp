#include "server/mime.h"

#include <algorithm>
#include <map>
#include <vector>

#include "server/text.h"

namespace server {
namespace {

struct Part {
  std::vector<std::pair<std::string, std::string>> headers;  // unfolded, names in lower case
  std::string_view body;

  std::string header(std::string_view name) const {
    for (const auto& [key, value] : headers)
      if (key == name) return value;
    return "";
  }
};

std::string from_latin1(std::string_view text) {
  std::string out;
  for (const unsigned char c : text) {
    if (c < 0x80) {
      out += static_cast<char>(c);
    } else {
      out += static_cast<char>(0xC0 | c >> 6);
      out += static_cast<char>(0x80 | (c & 0x3F));
    }
  }
  return out;
}

std::string to_utf8(std::string text, std::string_view charset) {
  const std::string name = lower(charset);
  return name.starts_with("iso-8859") || name == "windows-1252" ? from_latin1(text) : text;
}

std::string quoted_printable(std::string_view text, bool header) {
  std::string out;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '=' && text.substr(i + 1).starts_with("\r\n"))
      i += 2;
    else if (text[i] == '=' && text.substr(i + 1).starts_with("\n"))
      i += 1;
    else if (text[i] == '=' && i + 2 < text.size())
      out += percent_decoded("%" + std::string(text.substr(i + 1, 2)), false), i += 2;
    else
      out += header && text[i] == '_' ? ' ' : text[i];
  }
  return out;
}

// "=?utf-8?B?…?=" in header texts.
std::string decoded_words(std::string_view text) {
  std::string out;
  bool after_word = false;
  while (!text.empty()) {
    const size_t start = text.find("=?");
    const size_t charset_end = start == text.npos ? text.npos : text.find('?', start + 2);
    const size_t end = charset_end == text.npos || charset_end + 3 > text.size()
                           ? text.npos
                           : text.find("?=", charset_end + 3);
    if (end == text.npos) break;
    const std::string_view before = text.substr(0, start);
    if (!after_word || !trimmed(before).empty()) out += before;
    const std::string_view data = text.substr(charset_end + 3, end - charset_end - 3);
    std::string word = lower(text.substr(charset_end + 1, 1)) == "b" ? base64_decoded(data).value_or("")
                                                                     : quoted_printable(data, true);
    out += to_utf8(std::move(word), text.substr(start + 2, charset_end - start - 2));
    text.remove_prefix(end + 2);
    after_word = true;
  }
  return out + std::string(text);
}

// The value and the parameters of "text/plain; charset=utf-8; name*=UTF-8''%C3%A4.txt".
std::pair<std::string, std::map<std::string, std::string>> parameters(std::string_view text) {
  std::vector<std::string> parts(1);
  bool quoted = false;
  for (size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '"')
      quoted = !quoted;
    else if (quoted && text[i] == '\\' && i + 1 < text.size())
      parts.back() += text[++i];
    else if (text[i] == ';' && !quoted)
      parts.emplace_back();
    else
      parts.back() += text[i];
  }
  std::map<std::string, std::string> found;
  for (size_t i = 1; i < parts.size(); ++i) {
    const size_t equals = parts[i].find('=');
    if (equals == std::string::npos) continue;
    std::string key = lower(trimmed(std::string_view(parts[i]).substr(0, equals)));
    std::string value = trimmed(std::string_view(parts[i]).substr(equals + 1));
    const bool encoded = key.ends_with('*');
    if (encoded) key.pop_back();
    const size_t star = key.find('*');  // "filename*0": one piece of a long value
    const bool first = star == std::string::npos || key.substr(star) == "*0";
    if (encoded) {
      const size_t charset = value.find('\''),
                   language = charset == std::string::npos ? charset : value.find('\'', charset + 1);
      if (first && language != std::string::npos)
        value = to_utf8(percent_decoded(std::string_view(value).substr(language + 1), false),
                        value.substr(0, charset));
      else
        value = percent_decoded(value, false);
    } else {
      value = decoded_words(value);
    }
    if (star == std::string::npos)
      found[key] = value;
    else
      found[key.substr(0, star)] += value;
  }
  return {lower(trimmed(parts[0])), std::move(found)};
}

std::expected<Part, std::string> read_part(std::string_view text) {
  Part part;
  while (true) {
    const size_t end = text.find('\n');
    std::string_view line = text.substr(0, end);
    if (line.ends_with('\r')) line.remove_suffix(1);
    text.remove_prefix(end == text.npos ? text.size() : end + 1);
    if (line.empty()) break;
    if (line[0] == ' ' || line[0] == '\t') {
      if (part.headers.empty()) return std::unexpected("a continuation without a header");
      part.headers.back().second += line;
      continue;
    }
    const size_t colon = line.find(':');
    if (colon == line.npos) return std::unexpected("not a header line: " + std::string(line.substr(0, 80)));
    part.headers.emplace_back(lower(trimmed(line.substr(0, colon))), trimmed(line.substr(colon + 1)));
  }
  part.body = text;
  return part;
}

std::vector<Address> addresses(std::string_view header) {
  std::vector<Address> found;
  std::string current;
  bool quoted = false;
  const auto finish = [&] {
    const size_t open = current.rfind('<'), close = current.rfind('>');
    Address address;
    if (open != std::string::npos && close != std::string::npos && close > open) {
      address.email = trimmed(std::string_view(current).substr(open + 1, close - open - 1));
      std::string name = trimmed(std::string_view(current).substr(0, open));
      if (name.size() > 1 && name.front() == '"' && name.back() == '"')
        name = name.substr(1, name.size() - 2);
      std::string plain;
      for (size_t i = 0; i < name.size(); ++i)
        plain += name[i] == '\\' && i + 1 < name.size() ? name[++i] : name[i];
      address.name = decoded_words(plain);
    } else {
      address.email = trimmed(current);
    }
    if (!address.email.empty()) found.push_back(std::move(address));
    current.clear();
  };
  for (size_t i = 0; i < header.size(); ++i) {
    const char c = header[i];
    if (c == '\\' && quoted && i + 1 < header.size()) {
      current += c;
      current += header[++i];
      continue;
    }
    if (c == '"') quoted = !quoted;
    if (c == ',' && !quoted)
      finish();
    else
      current += c;
  }
  finish();
  return found;
}

int64_t mail_date(std::string_view text) {
  static constexpr std::string_view months = "janfebmaraprmayjunjulaugsepoctnovdec";
  const size_t comma = text.find(',');
  const auto words = split(text.substr(comma == text.npos ? 0 : comma + 1), ' ');
  if (words.size() < 4 || words[1].size() != 3) return now_ms();
  const size_t month = months.find(lower(words[1])) / 3 + 1;
  const std::string zone =
      words.size() > 4 && words[4].size() == 5 ? words[4].substr(0, 3) + ":" + words[4].substr(3) : "+00:00";
  std::string clock = words[3].size() == 5 ? words[3] + ":00" : words[3];
  const std::string two_digits = std::to_string(100 + month).substr(1);
  const std::string day = words[0].size() == 1 ? "0" + words[0] : words[0];
  return read_time(words[2] + "-" + two_digits + "-" + day + "T" + clock + zone).value_or(now_ms());
}

std::expected<void, std::string> collect(const Part& part, Content& into, int depth) {
  if (depth > 20) return std::unexpected("nested too deeply");
  auto [type, type_parameters] = parameters(part.header("content-type"));
  if (type.empty()) type = "text/plain";
  const auto [disposition, disposition_parameters] = parameters(part.header("content-disposition"));

  if (type.starts_with("multipart/")) {
    const std::string boundary = "--" + type_parameters["boundary"];
    if (boundary.size() == 2) return std::unexpected("a multipart without a boundary");
    std::string_view rest = part.body;
    std::optional<size_t> start;
    bool closed = false;
    for (size_t at = 0; at < rest.size() && !closed;) {
      const size_t end = rest.find('\n', at);
      const std::string_view line = rest.substr(at, end == rest.npos ? end : end - at);
      if (line.starts_with(boundary)) {
        const std::string tail = trimmed(line.substr(boundary.size()));
        if (tail.empty() || tail == "--") {
          if (start) {
            std::string_view inner = rest.substr(*start, at - *start);
            if (inner.ends_with('\n')) inner.remove_suffix(1);
            if (inner.ends_with('\r')) inner.remove_suffix(1);
            const auto child = read_part(inner);
            if (!child) return std::unexpected(child.error());
            if (auto done = collect(*child, into, depth + 1); !done) return done;
          }
          start = end == rest.npos ? rest.size() : end + 1;
          closed = tail == "--";
        }
      }
      if (end == rest.npos) break;
      at = end + 1;
    }
    if (!closed) return std::unexpected("a multipart that is not closed");
    return {};
  }

  const std::string encoding = lower(part.header("content-transfer-encoding"));
  std::string data(part.body);
  if (encoding == "base64") {
    auto decoded = base64_decoded(data);
    if (!decoded) return std::unexpected("bad base64");
    data = std::move(*decoded);
  } else if (encoding == "quoted-printable") {
    data = quoted_printable(data, false);
  }
  std::string name;
  if (const auto found = disposition_parameters.find("filename"); found != disposition_parameters.end())
    name = found->second;
  if (name.empty()) name = type_parameters["name"];
  std::string content_id = part.header("content-id");
  if (content_id.starts_with('<') && content_id.ends_with('>'))
    content_id = content_id.substr(1, content_id.size() - 2);

  const bool body = disposition != "attachment" && name.empty();
  if (body && type == "text/html" && into.html.empty()) {
    into.html = to_utf8(std::move(data), type_parameters["charset"]);
  } else if (body && type == "text/plain" && into.text.empty()) {
    into.text = to_utf8(std::move(data), type_parameters["charset"]);
  } else {
    const bool is_message = type == "message/rfc822";
    if (is_message && name.empty()) {
      const auto inner = read_part(data);
      name = inner ? decoded_words(inner->header("subject")) : "Nachricht";
    }
    into.files.push_back(
        {.name = name.empty() ? "Anhang" : name,
         .type = type,
         .content_id = content_id,
         .data = std::make_shared<const std::string>(std::move(data)),
         .is_inline = disposition == "inline" || (disposition.empty() && !content_id.empty()),
         .is_message = is_message});
  }
  return {};
}

std::string encoded_word(std::string_view text) {
  const bool plain =
      std::ranges::all_of(text, [](char c) { return c >= ' ' && c < 127; }) && text.find("=?") == text.npos;
  return plain ? std::string(text) : "=?utf-8?B?" + base64(text) + "?=";
}

std::string address_list(const std::vector<Address>& list) {
  std::string out;
  for (const Address& address : list) {
    if (!out.empty()) out += ",\r\n ";
    const std::string name = encoded_word(address.name);
    if (name.empty())
      out += address.email;
    else
      out += (name.starts_with("=?") ? name : "\"" + name + "\"") + " <" + address.email + ">";
  }
  return out;
}

std::string base64_lines(std::string_view bytes) {
  std::string out;
  for (size_t at = 0; at < bytes.size(); at += 57) out += base64(bytes.substr(at, 57)) + "\r\n";
  return out;
}

// What a calendar program needs to know of a meeting.
std::string calendar_of(const Item& item, const Mail& mail) {
  const auto stamp = [](int64_t time) {
    std::string text = iso_time(time).substr(0, 19);
    std::erase_if(text, [](char c) { return c == '-' || c == ':'; });
    return text + "Z";
  };
  const Event& event = *mail.event;
  return "BEGIN:VCALENDAR\r\nMETHOD:REQUEST\r\nVERSION:2.0\r\nPRODID:-//Server//DE\r\nBEGIN:VEVENT\r\nUID:" +
         event.uid + "\r\nDTSTAMP:" + stamp(mail.sent) + "\r\nDTSTART:" + stamp(event.start) +
         "\r\nDTEND:" + stamp(event.end) + "\r\nSUMMARY:" + item.subject + "\r\nLOCATION:" + event.location +
         "\r\nORGANIZER:mailto:" + event.organizer.email + "\r\nEND:VEVENT\r\nEND:VCALENDAR\r\n";
}

}  // namespace

std::expected<Item, std::string> read_mime(std::string text) {
  auto content = std::make_shared<Content>();
  content->mime = std::move(text);
  const auto part = read_part(content->mime);
  if (!part) return std::unexpected(part.error());
  if (part->headers.empty()) return std::unexpected("no headers");
  if (auto done = collect(*part, *content, 0); !done) return std::unexpected(done.error());

  Item item;
  item.subject = decoded_words(part->header("subject"));
  Mail mail;
  auto from = addresses(part->header("from"));
  if (!from.empty()) mail.from = from.front();
  mail.to = addresses(part->header("to"));
  mail.cc = addresses(part->header("cc"));
  mail.bcc = addresses(part->header("bcc"));
  mail.sent = mail.received = mail_date(part->header("date"));
  mail.message_id = part->header("message-id");
  mail.receipt = !part->header("disposition-notification-to").empty();
  item.data = std::move(mail);
  item.content = std::move(content);
  return item;
}

std::string mime_of(const Item& item, const Content& content) {
  if (!content.mime.empty()) return content.mime;
  const Mail* mail = item.as<Mail>();
  const int64_t time = mail ? mail->sent : item.created_at;
  static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  const std::string iso = iso_time(time);
  std::string out = "Date: " + iso.substr(8, 2) + " " + months[std::stoi(iso.substr(5, 2)) - 1] + " " +
                    iso.substr(0, 4) + " " + iso.substr(11, 8) +
                    " +0000\r\nSubject: " + encoded_word(item.subject) + "\r\n";
  if (mail) {
    if (!mail->from.email.empty()) out += "From: " + address_list({mail->from}) + "\r\n";
    if (!mail->to.empty()) out += "To: " + address_list(mail->to) + "\r\n";
    if (!mail->cc.empty()) out += "Cc: " + address_list(mail->cc) + "\r\n";
    if (!mail->message_id.empty()) out += "Message-ID: " + mail->message_id + "\r\n";
  }
  out += "MIME-Version: 1.0\r\n";
  const std::string boundary = "=_part_" + std::to_string(item.id);
  if (!content.files.empty())
    out += "Content-Type: multipart/related; boundary=\"" + boundary + "\"\r\n\r\n--" + boundary + "\r\n";
  const std::string body = std::string("Content-Type: text/") + (content.html.empty() ? "plain" : "html") +
                           "; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
                           base64_lines(content.html.empty() ? content.text : content.html);
  if (mail && mail->event && (mail->meeting == Meeting::request || mail->meeting == Meeting::update)) {
    // The service folds its headers.
    const std::string inner = "_alt" + boundary;
    out += "Content-Type: multipart/alternative;\r\n\tboundary=\"" + inner + "\"\r\n\r\n--" + inner + "\r\n" +
           body + "\r\n--" + inner +
           "\r\nContent-Type: text/calendar; charset=\"utf-8\"; method=REQUEST"
           "\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           base64_lines(calendar_of(item, *mail)) + "\r\n--" + inner + "--\r\n";
  } else {
    out += body;
  }
  for (const File& file : content.files) {
    out += "--" + boundary + "\r\nContent-Type: " + file.type + "; name=\"" + encoded_word(file.name) +
           "\"\r\nContent-Disposition: " + (file.is_inline ? "inline" : "attachment") + "; filename=\"" +
           encoded_word(file.name) + "\"\r\n";
    if (!file.content_id.empty()) out += "Content-ID: <" + file.content_id + ">\r\n";
    // A mail inside a mail must not be encoded.
    out += file.is_message ? "\r\n" + *file.data + "\r\n"
                           : "Content-Transfer-Encoding: base64\r\n\r\n" + base64_lines(*file.data);
  }
  if (!content.files.empty()) out += "--" + boundary + "--\r\n";
  return out;
}

}  // namespace server

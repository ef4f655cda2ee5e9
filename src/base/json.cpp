#include "base/json.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <nlohmann/json.hpp>
#include <unordered_map>

#include "base/result.h"
#include "base/unicode.h"

namespace base {

// Builds our values from the parser's events. Nesting is bounded, so that neither this nor anything that
// walks the finished value by recursion can run out of stack.
class JsonBuilder : public nlohmann::json_sax<nlohmann::json> {
public:
  static constexpr size_t max_depth = 128;
  Json result;
  std::string error;

  bool null() override { return add(Json()); }
  bool boolean(bool value) override { return add(Json(value)); }
  bool number_integer(number_integer_t value) override { return add(Json(int64_t{value})); }
  bool number_unsigned(number_unsigned_t value) override { return add(Json(uint64_t{value})); }
  bool number_float(number_float_t value, const string_t&) override { return add(Json(double{value})); }
  bool string(string_t& value) override { return add(Json(std::move(value))); }
  bool binary(binary_t&) override { return false; }
  bool start_object(size_t) override { return open(Json::object()); }
  bool key(string_t& key) override {
    std::get<Json::Object>(open_.back().value_).emplace_back(std::move(key), Json());
    return true;
  }
  bool end_object() override { return close(); }
  bool start_array(size_t) override { return open(Json::list()); }
  bool end_array() override { return close(); }
  bool parse_error(size_t position, const std::string&, const nlohmann::detail::exception& cause) override {
    error = valid_utf8(cause.what());  // it quotes what it could not read
    if (auto end = error.find("] "); end != std::string::npos) error.erase(0, end + 2);
    // What was read last may be a secret, megabytes long or no UTF-8.
    error.erase(std::min(error.find("; last read: "), error.size()));
    if (error.empty()) error = "invalid JSON at " + std::to_string(position);
    return false;
  }

private:
  bool open(Json value) {
    if (open_.size() == max_depth) {
      error = "recursion limit exceeded";
      return false;
    }
    open_.push_back(std::move(value));
    return true;
  }
  bool close() {
    Json value = std::move(open_.back());
    open_.pop_back();
    return add(std::move(value));
  }
  bool add(Json value) {
    if (open_.empty()) {
      result = std::move(value);
    } else if (auto* object = std::get_if<Json::Object>(&open_.back().value_)) {
      object->back().second = std::move(value);
    } else {
      open_.back().push_back(std::move(value));
    }
    return true;
  }
  std::vector<Json> open_;
};

namespace {

const Json null_value;

// Elements of a list kept as bytes are handed out from here.
const std::vector<Json>& small_numbers() {
  static const std::vector<Json> numbers = [] {
    std::vector<Json> made;
    for (int i = 0; i < 256; ++i) made.emplace_back(i);
    return made;
  }();
  return numbers;
}

}  // namespace

Json::Json(uint64_t value) {
  if (std::in_range<int64_t>(value))
    value_ = static_cast<int64_t>(value);
  else
    value_ = value;
}

Json Json::object(std::initializer_list<Member> members) {
  Json json;
  json.value_ = Object(members);
  return json;
}

Json Json::object(std::vector<Member> members) {
  std::unordered_map<std::string_view, size_t> last;
  for (size_t i = 0; i < members.size(); ++i) last[members[i].first] = i;
  Json json;
  auto& object = json.value_.emplace<Object>();
  std::vector<bool> kept(members.size());
  for (const auto& [key, i] : last) kept[i] = true;
  last.clear();
  object.reserve(members.size());
  for (size_t i = 0; i < members.size(); ++i)
    if (kept[i]) object.push_back(std::move(members[i]));
  return json;
}

Json Json::list(std::initializer_list<Json> elements) {
  Json json;
  json.value_ = Bytes{};
  for (const Json& element : elements) json.push_back(element);
  return json;
}

base::Result<Json> Json::parse(std::string_view text) {
  JsonBuilder builder;
  if (nlohmann::json::sax_parse(text.begin(), text.end(), &builder)) return std::move(builder.result);
  return std::unexpected(builder.error.empty() ? "invalid JSON" : std::move(builder.error));
}

Json::Art Json::art() const {
  static constexpr Art arts[] = {Art::null, Art::boolean, Art::integer, Art::integer, Art::real,
                                 Art::text, Art::list,    Art::list,    Art::object};
  return arts[value_.index()];
}

const char* Json::art_text() const {
  static constexpr const char* texts[] = {"null",     "a boolean",  "an integer", "a floating point number",
                                          "a string", "a sequence", "a map"};
  return texts[static_cast<int>(art())];
}

std::optional<bool> Json::boolean() const {
  if (auto* value = std::get_if<bool>(&value_)) return *value;
  return std::nullopt;
}

std::optional<int64_t> Json::int64() const {
  if (auto* value = std::get_if<int64_t>(&value_)) return *value;
  return std::nullopt;
}

std::optional<uint64_t> Json::uint64() const {
  if (auto* value = std::get_if<uint64_t>(&value_)) return *value;
  if (auto value = int64(); value && *value >= 0) return static_cast<uint64_t>(*value);
  return std::nullopt;
}

std::optional<double> Json::real() const {
  if (auto* value = std::get_if<double>(&value_)) return *value;
  if (auto* value = std::get_if<uint64_t>(&value_)) return static_cast<double>(*value);
  if (auto* value = std::get_if<int64_t>(&value_)) return static_cast<double>(*value);
  return std::nullopt;
}

const std::string* Json::text() const {
  return std::get_if<std::string>(&value_);
}

std::string Json::text_or(std::string_view otherwise) const {
  const std::string* own = text();
  return own ? *own : std::string(otherwise);
}

size_t Json::size() const {
  if (auto* list = std::get_if<List>(&value_)) return list->size();
  if (auto* bytes = std::get_if<Bytes>(&value_)) return bytes->data.size();
  if (auto* object = std::get_if<Object>(&value_)) return object->size();
  return 0;
}

const Json& Json::at(size_t index) const {
  if (auto* bytes = std::get_if<Bytes>(&value_))
    return small_numbers()[static_cast<uint8_t>(bytes->data.at(index))];
  return std::get<List>(value_).at(index);
}

void Json::push_back(Json element) {
  if (is_null()) value_ = Bytes{};
  if (auto* bytes = std::get_if<Bytes>(&value_)) {
    if (auto number = element.int64(); number && *number >= 0 && *number <= 255) {
      bytes->data.push_back(static_cast<char>(*number));
      return;
    }
    List list;
    list.reserve(bytes->data.size() + 1);
    for (char byte : bytes->data) list.push_back(small_numbers()[static_cast<uint8_t>(byte)]);
    value_ = std::move(list);
  }
  std::get<List>(value_).push_back(std::move(element));
}

std::optional<std::string_view> Json::bytes() const {
  if (auto* bytes = std::get_if<Bytes>(&value_)) return bytes->data;
  if (auto* list = std::get_if<List>(&value_); list && list->empty()) return "";
  return std::nullopt;
}

const std::vector<Json::Member>& Json::members() const {
  static const Object none;
  auto* object = std::get_if<Object>(&value_);
  return object ? *object : none;
}

const Json* Json::find(std::string_view key) const {
  const Json* found = nullptr;
  for (const auto& [each, value] : members())
    if (each == key) found = &value;
  return found;
}

const Json& Json::operator[](std::string_view key) const {
  const Json* found = find(key);
  return found ? *found : null_value;
}

Json& Json::set(std::string_view key, Json value) {
  if (is_null()) value_ = Object{};
  auto& object = std::get<Object>(value_);
  auto found = std::ranges::find(object, key, &Member::first);
  if (found == object.end())
    object.emplace_back(std::string(key), std::move(value));
  else
    found->second = std::move(value);
  return *this;
}

std::string Json::write() const {
  std::string out;
  write_to(out);
  return out;
}

void Json::write_to(std::string& out) const {
  struct Writer {
    std::string& out;
    void operator()(std::monostate) const { out += "null"; }
    void operator()(bool value) const { out += value ? "true" : "false"; }
    void operator()(int64_t value) const { write_json_number(out, value); }
    void operator()(uint64_t value) const { write_json_number(out, value); }
    void operator()(double value) const { write_json_number(out, value); }
    void operator()(const std::string& value) const { write_json_text(out, value); }
    void operator()(const List& list) const {
      out += '[';
      for (const Json& element : list) {
        if (&element != &list.front()) out += ',';
        element.write_to(out);
      }
      out += ']';
    }
    void operator()(const Bytes& bytes) const {
      out += '[';
      for (size_t i = 0; i < bytes.data.size(); ++i) {
        if (i > 0) out += ',';
        write_json_number(out, uint64_t{static_cast<uint8_t>(bytes.data[i])});
      }
      out += ']';
    }
    void operator()(const Object& object) const {
      std::vector<const Member*> sorted;
      sorted.reserve(object.size());
      for (const Member& member : object) sorted.push_back(&member);
      std::ranges::stable_sort(sorted, {}, &Member::first);
      out += '{';
      for (const Member* member : sorted) {
        if (member != sorted.front()) out += ',';
        write_json_text(out, member->first);
        out += ':';
        member->second.write_to(out);
      }
      out += '}';
    }
  };
  std::visit(Writer{out}, value_);
}

bool Json::operator==(const Json& other) const {
  if (is_list() && other.is_list()) {
    if (size() != other.size()) return false;
    for (size_t i = 0; i < size(); ++i)
      if (!(at(i) == other.at(i))) return false;
    return true;
  }
  if (is_object() && other.is_object()) return write() == other.write();
  return value_ == other.value_;
}

namespace {
// Length of the part at the start that needs no escaping, in steps of eight bytes.
size_t plain_prefix(std::string_view text) {
  constexpr uint64_t ones = 0x0101010101010101u, tops = 0x8080808080808080u;
  const auto has_zero = [](uint64_t block) { return (block - ones) & ~block & tops; };
  size_t i = 0;
  for (; i + 8 <= text.size(); i += 8) {
    uint64_t block;
    std::memcpy(&block, text.data() + i, 8);
    const uint64_t controls = (block - ones * 0x20) & ~block & tops;
    if (controls | has_zero(block ^ ones * '"') | has_zero(block ^ ones * '\\')) break;
  }
  return i;
}
}  // namespace

void write_json_text(std::string& out, std::string_view text) {
  static constexpr char hex[] = "0123456789abcdef";
  out += '"';
  size_t written = 0;
  for (size_t i = plain_prefix(text); i < text.size(); ++i) {
    const auto c = static_cast<unsigned char>(text[i]);
    if (c >= 0x20 && c != '"' && c != '\\') continue;
    out.append(text, written, i - written);
    written = i + 1;
    out += '\\';
    switch (c) {
      case '"':
      case '\\':
        out += static_cast<char>(c);
        break;
      case '\b':
        out += 'b';
        break;
      case '\f':
        out += 'f';
        break;
      case '\n':
        out += 'n';
        break;
      case '\r':
        out += 'r';
        break;
      case '\t':
        out += 't';
        break;
      default:
        out += "u00";
        out += hex[c >> 4];
        out += hex[c & 15];
    }
  }
  out.append(text, written);
  out += '"';
}

namespace {
template <class T>
void write_integer(std::string& out, T value) {
  char text[24];
  out.append(text, std::to_chars(text, text + sizeof text, value).ptr);
}
}  // namespace

void write_json_number(std::string& out, int64_t value) {
  write_integer(out, value);
}
void write_json_number(std::string& out, uint64_t value) {
  write_integer(out, value);
}

void write_json_number(std::string& out, double value) {
  if (!std::isfinite(value)) {
    out += "null";
    return;
  }
  char text[40];
  const double size = std::fabs(value);
  const bool plain = size == 0 || (size >= 1e-5 && size < 1e16);
  const auto format = plain ? std::chars_format::fixed : std::chars_format::scientific;
  const std::string_view written(text, std::to_chars(text, text + sizeof text, value, format).ptr);
  out += written;
  if (plain && !written.contains('.')) out += ".0";
}

}  // namespace base

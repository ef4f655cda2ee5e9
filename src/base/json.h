#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/result.h"

namespace base {

// A JSON value of free form. Records with fixed fields use base/record.h instead.
//
// Reading keeps what a strict reader has to see: 1 and 1.0 are different, 64-bit integers are exact, repeated
// keys stay in the object. Writing sorts the keys of objects, so equal values give equal texts.
class Json {
public:
  enum class Art { null, boolean, integer, real, text, list, object };
  using Member = std::pair<std::string, Json>;

  Json() = default;
  Json(std::nullptr_t) {}
  Json(bool value) : value_(value) {}
  Json(int value) : value_(int64_t{value}) {}
  Json(unsigned value) : value_(int64_t{value}) {}
  Json(int64_t value) : value_(value) {}
  Json(uint64_t value);
  Json(double value) : value_(value) {}
  Json(const char* value) : value_(std::string(value)) {}
  Json(std::string_view value) : value_(std::string(value)) {}
  Json(std::string value) : value_(std::move(value)) {}
  template <class T>
  Json(const std::optional<T>& value) {
    if (value) *this = Json(*value);
  }
  template <class T>
  Json(const std::vector<T>& values) {
    for (const T& value : values) push_back(Json(value));
    if (values.empty()) value_.emplace<List>();
  }

  static Json object(std::initializer_list<Member> members = {});
  static Json object(std::vector<Member> members);  // of repeated keys, the last value counts
  static Json list(std::initializer_list<Json> elements = {});

  // Reads one complete JSON text. The error is one English sentence with the position.
  static base::Result<Json> parse(std::string_view text);

  Art art() const;
  const char* art_text() const;  // "a string", "an integer", … for error texts
  bool is_null() const { return art() == Art::null; }
  bool is_object() const { return art() == Art::object; }
  bool is_list() const { return art() == Art::list; }

  // None when the value has another type or is out of range; nothing is converted, but real() takes integers.
  std::optional<bool> boolean() const;
  std::optional<int64_t> int64() const;
  std::optional<uint64_t> uint64() const;
  std::optional<double> real() const;
  const std::string* text() const;  // null pointer when it is no text
  std::string text_or(std::string_view otherwise = "") const;

  // Lists. Any other value has no elements.
  size_t size() const;                 // elements of a list, members of an object
  const Json& at(size_t index) const;  // precondition: index < size() of a list
  void push_back(Json element);        // makes a list of null

  // Lists of small numbers are kept as bytes; none when an element is anything else.
  std::optional<std::string_view> bytes() const;

  // Objects. A missing key, and any key of another value, reads as null; the last of repeated keys counts.
  const std::vector<Member>& members() const;
  const Json* find(std::string_view key) const;
  const Json& operator[](std::string_view key) const;
  Json& set(std::string_view key, Json value);  // adds or replaces; makes an object of null

  std::string write() const;  // compact, keys sorted
  void write_to(std::string& out) const;

  bool operator==(const Json& other) const;  // objects: whatever the order of the keys

private:
  friend class JsonBuilder;
  using List = std::vector<Json>;
  using Object = std::vector<Member>;
  struct Bytes {
    std::string data;
    bool operator==(const Bytes&) const = default;
  };
  // Integers above the range of int64_t are uint64_t; a list read from text is Bytes as long as it can be.
  std::variant<std::monostate, bool, int64_t, uint64_t, double, std::string, List, Bytes, Object> value_;
};

// The writers that records and Json share.
void write_json_text(std::string& out, std::string_view text);  // quoted; only ", \ and controls escaped
void write_json_number(std::string& out, int64_t value);
void write_json_number(std::string& out, uint64_t value);
void write_json_number(std::string& out, double value);  // shortest exact form; 1.0 keeps its ".0"

}  // namespace base

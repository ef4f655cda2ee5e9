#pragma once

#include <array>
#include <concepts>
#include <map>
#include <type_traits>

#include "base/json.h"
#include "base/result.h"
#include "base/try.h"

// Records are declared once:
//
//   struct AnredeDto {
//     std::string adresse, anrede;
//     bool gesetzt = false;
//     FIELDS(adresse, anrede, gesetzt)
//   };
//
//   std::string json = base::to_json(dto);                       // {"adresse":…,"anrede":…,"gesetzt":…}
//   base::Result<AnredeDto, base::ReadError> dto = base::from_json<AnredeDto>(text);
//
// One with a base has FIELDS_AFTER(Base, …) and names only its own, which are written behind those of the
// base. With FIELDS_BEFORE(Base, …) they stand in front, among them any of the base's that have their place
// there.
//
// Writing keeps the declared order, writes every key, and null for an absent optional. Reading is strict:
// exact types, no repeated keys, no missing ones. std::optional fields may be missing or null. Fields named
// in DEFAULTED(…) may be missing and then keep their initial value. Unknown keys are ignored, unless the
// record has `static constexpr bool only_known_keys = true;`. The key is the field's name without trailing
// underscores. Enumerations get their words with ENUM_TEXTS(Type, a, b, …) beside the enumeration. A type
// with another form has the members `void write_json(std::string& out) const` and `static base::Result<T,
// base::ReadError> read_json(const base::Json&)`.

#define TAMREK_PARENS ()
#define TAMREK_EXPAND(...) TAMREK_EXPAND3(TAMREK_EXPAND3(TAMREK_EXPAND3(TAMREK_EXPAND3(__VA_ARGS__))))
#define TAMREK_EXPAND3(...) TAMREK_EXPAND2(TAMREK_EXPAND2(TAMREK_EXPAND2(TAMREK_EXPAND2(__VA_ARGS__))))
#define TAMREK_EXPAND2(...) TAMREK_EXPAND1(TAMREK_EXPAND1(TAMREK_EXPAND1(TAMREK_EXPAND1(__VA_ARGS__))))
#define TAMREK_EXPAND1(...) __VA_ARGS__
#define TAMREK_EACH(macro, x, ...) __VA_OPT__(TAMREK_EXPAND(TAMREK_EACH_(macro, x, __VA_ARGS__)))
#define TAMREK_EACH_(macro, x, a, ...) \
  macro(x, a) __VA_OPT__(TAMREK_EACH_AGAIN TAMREK_PARENS(macro, x, __VA_ARGS__))
#define TAMREK_EACH_AGAIN() TAMREK_EACH_

#define TAMREK_FIELD(x, name) visit(::base::key_of(#name), self.name);
#define FIELDS(...)                                               \
  template <class Self, class Visitor>                            \
  static constexpr void each_field(Self& self, Visitor&& visit) { \
    TAMREK_EACH(TAMREK_FIELD, , __VA_ARGS__)                      \
  }

// For a record with a base: its fields come after those of the base.
#define FIELDS_AFTER(Base, ...)                                   \
  template <class Self, class Visitor>                            \
  static constexpr void each_field(Self& self, Visitor&& visit) { \
    Base::each_field(self, visit);                                \
    TAMREK_EACH(TAMREK_FIELD, , __VA_ARGS__)                      \
  }

#define TAMREK_IS_KEY(x, name) || key == ::base::key_of(#name)

#define FIELDS_BEFORE(Base, ...)                                                 \
  template <class Self, class Visitor>                                           \
  static constexpr void each_field(Self& self, Visitor&& visit) {                \
    TAMREK_EACH(TAMREK_FIELD, , __VA_ARGS__)                                     \
    Base::each_field(self, [&](std::string_view key, auto& field) {              \
      if (!(false TAMREK_EACH(TAMREK_IS_KEY, , __VA_ARGS__))) visit(key, field); \
    });                                                                          \
  }

#define DEFAULTED(...)                                         \
  static constexpr bool may_be_missing(std::string_view key) { \
    return false TAMREK_EACH(TAMREK_IS_KEY, , __VA_ARGS__);    \
  }

#define TAMREK_ENUM_TEXT(type, name) std::pair{type::name, ::base::key_of(#name)},
#define ENUM_TEXTS(type, ...)                                            \
  constexpr auto enum_texts(type) {                                      \
    return std::array{TAMREK_EACH(TAMREK_ENUM_TEXT, type, __VA_ARGS__)}; \
  }

namespace base {

constexpr std::string_view key_of(std::string_view name) {
  while (name.ends_with('_')) name.remove_suffix(1);
  return name;
}

struct ReadError {
  enum class Kind { syntax, type, missing, unknown, repeated } kind;
  std::string where;  // path of keys and indices, "" for the value itself
  std::string what;   // English, as a JSON reader says it

  std::string text() const { return where.empty() ? what : what + " at " + where; }
  static ReadError type(std::string_view expected, const Json& found) {
    return {Kind::type, "",
            std::string("invalid type: ") + found.art_text() + ", expected " + std::string(expected)};
  }
  ReadError in(std::string_view part) && {
    where = where.empty() ? std::string(part) : std::string(part) + "." + where;
    return std::move(*this);
  }
};

template <class T>
concept Record = requires(T& t) {
  T::each_field(t, [](std::string_view, auto&) {});
};
template <class T>
concept OwnJson = requires(const T& t, std::string& out, const Json& in) {
  t.write_json(out);
};
template <class T>
concept NamedEnum = std::is_enum_v<T> && requires(T t) {
  enum_texts(t);
};

template <NamedEnum E>
constexpr std::string_view text_of(E value) {
  for (auto& [each, text] : enum_texts(value))
    if (each == value) return text;
  return "";
}
template <NamedEnum E>
constexpr std::optional<E> enum_from(std::string_view text) {
  for (auto& [each, own] : enum_texts(E{}))
    if (own == text) return each;
  return std::nullopt;
}

// ---- writing

template <class T>
void write_json(std::string& out, const T& value);

namespace detail {
template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
inline constexpr bool is_vector = false;
template <class T>
inline constexpr bool is_vector<std::vector<T>> = true;
template <class T>
inline constexpr bool is_pair = false;
template <class A, class B>
inline constexpr bool is_pair<std::pair<A, B>> = true;
template <class T>
inline constexpr bool is_map = false;
template <class T>
inline constexpr bool is_map<std::map<std::string, T>> = true;
template <class>
inline constexpr bool never = false;
}  // namespace detail

template <class T>
void write_json(std::string& out, const T& value) {
  if constexpr (OwnJson<T>) {
    value.write_json(out);
  } else if constexpr (std::same_as<T, Json>) {
    value.write_to(out);
  } else if constexpr (std::same_as<T, bool>) {
    out += value ? "true" : "false";
  } else if constexpr (NamedEnum<T>) {
    write_json_text(out, text_of(value));
  } else if constexpr (std::floating_point<T>) {
    write_json_number(out, double{value});
  } else if constexpr (std::signed_integral<T>) {
    write_json_number(out, int64_t{value});
  } else if constexpr (std::unsigned_integral<T>) {
    write_json_number(out, uint64_t{value});
  } else if constexpr (std::convertible_to<const T&, std::string_view>) {
    write_json_text(out, value);
  } else if constexpr (std::same_as<T, std::nullptr_t> || std::same_as<T, std::monostate>) {
    out += "null";
  } else if constexpr (detail::is_optional<T>) {
    if (value)
      write_json(out, *value);
    else
      out += "null";
  } else if constexpr (detail::is_vector<T>) {
    out += '[';
    bool first = true;
    for (const auto& element : value) {
      if (!std::exchange(first, false)) out += ',';
      write_json(out, static_cast<const typename T::value_type&>(element));
    }
    out += ']';
  } else if constexpr (detail::is_pair<T>) {
    out += '[';
    write_json(out, value.first);
    out += ',';
    write_json(out, value.second);
    out += ']';
  } else if constexpr (detail::is_map<T>) {
    out += '{';
    bool first = true;
    for (const auto& [key, element] : value) {
      if (!std::exchange(first, false)) out += ',';
      write_json_text(out, key);
      out += ':';
      write_json(out, element);
    }
    out += '}';
  } else if constexpr (Record<const T>) {
    out += '{';
    bool first = true;
    T::each_field(value, [&](std::string_view key, const auto& field) {
      if (!std::exchange(first, false)) out += ',';
      write_json_text(out, key);
      out += ':';
      write_json(out, field);
    });
    out += '}';
  } else {
    static_assert(detail::never<T>, "this type has no JSON form");
  }
}

template <class T>
std::string to_json(const T& value) {
  std::string out;
  write_json(out, value);
  return out;
}

// The same as a value of free form, to be a part of one.
template <class T>
Json as_json(const T& value) {
  return Json::parse(to_json(value)).value();
}

// ---- reading

template <class T>
base::Result<T, ReadError> read_json(const Json& json);

namespace detail {
template <class T>
base::Result<T, ReadError> read_record(const Json& json) {
  if (!json.is_object()) return std::unexpected(ReadError::type("an object", json));
  T record{};
  std::optional<ReadError> error;
  size_t known = 0;
  T::each_field(record, [&](std::string_view key, auto& field) {
    using Field = std::remove_reference_t<decltype(field)>;
    if (error) return;
    const Json* found = nullptr;
    for (const auto& [each, value] : json.members()) {
      if (each != key) continue;
      if (found) {
        error = ReadError{ReadError::Kind::repeated, "", "duplicate field `" + std::string(key) + "`"};
        return;
      }
      found = &value;
      ++known;
    }
    if (!found) {
      bool optional = is_optional<Field>;
      if constexpr (requires { T::may_be_missing(key); }) optional = optional || T::may_be_missing(key);
      if (!optional)
        error = ReadError{ReadError::Kind::missing, "", "missing field `" + std::string(key) + "`"};
      return;
    }
    auto value = read_json<Field>(*found);
    if (value)
      field = std::move(*value);
    else
      error = std::move(value).error().in(key);
  });
  if (error) return std::unexpected(std::move(*error));
  if constexpr (requires { T::only_known_keys; }) {
    if (T::only_known_keys && known != json.members().size()) {
      for (const auto& [each, value] : json.members()) {
        bool is_known = false;
        T::each_field(record, [&](std::string_view key, auto&) { is_known = is_known || key == each; });
        if (!is_known)
          return std::unexpected(ReadError{ReadError::Kind::unknown, "", "unknown field `" + each + "`"});
      }
    }
  }
  return record;
}
}  // namespace detail

template <class T>
base::Result<T, ReadError> read_json(const Json& json) {
  if constexpr (requires { T::read_json(json); }) {
    return T::read_json(json);
  } else if constexpr (std::same_as<T, Json>) {
    return json;
  } else if constexpr (std::same_as<T, bool>) {
    if (auto value = json.boolean()) return *value;
    return std::unexpected(ReadError::type("a boolean", json));
  } else if constexpr (NamedEnum<T>) {
    if (auto text = json.text()) {
      if (auto value = enum_from<T>(*text)) return *value;
      return std::unexpected(ReadError{ReadError::Kind::type, "", "unknown variant `" + *text + "`"});
    }
    return std::unexpected(ReadError::type("a string", json));
  } else if constexpr (std::floating_point<T>) {
    if (auto value = json.real()) return static_cast<T>(*value);
    return std::unexpected(ReadError::type("a number", json));
  } else if constexpr (std::integral<T>) {
    if (auto value = json.int64(); value && std::in_range<T>(*value)) return static_cast<T>(*value);
    if (auto value = json.uint64(); value && std::in_range<T>(*value)) return static_cast<T>(*value);
    if (json.art() == Json::Art::integer)
      return std::unexpected(ReadError{ReadError::Kind::type, "",
                                       "invalid value: integer `" + json.write() + "`, out of range"});
    return std::unexpected(ReadError::type("an integer", json));
  } else if constexpr (std::same_as<T, std::string>) {
    if (auto text = json.text()) return *text;
    return std::unexpected(ReadError::type("a string", json));
  } else if constexpr (detail::is_optional<T>) {
    if (json.is_null()) return T{};
    return TRY(read_json<typename T::value_type>(json));
  } else if constexpr (detail::is_vector<T>) {
    if (!json.is_list()) return std::unexpected(ReadError::type("a sequence", json));
    if constexpr (std::same_as<T, std::vector<uint8_t>>) {
      if (auto bytes = json.bytes()) return T(bytes->begin(), bytes->end());
    }
    T list;
    list.reserve(json.size());
    for (size_t i = 0; i < json.size(); ++i) {
      auto element = read_json<typename T::value_type>(json.at(i));
      if (!element) return std::unexpected(std::move(element).error().in(std::to_string(i)));
      list.push_back(std::move(*element));
    }
    return list;
  } else if constexpr (detail::is_pair<T>) {
    if (!json.is_list() || json.size() != 2) return std::unexpected(ReadError::type("a pair", json));
    auto first = TRY(read_json<typename T::first_type>(json.at(0)));
    return T(std::move(first), TRY(read_json<typename T::second_type>(json.at(1))));
  } else if constexpr (detail::is_map<T>) {
    if (!json.is_object()) return std::unexpected(ReadError::type("a map", json));
    T map;
    for (const auto& [key, value] : json.members()) {
      auto element = read_json<typename T::mapped_type>(value);
      if (!element) return std::unexpected(std::move(element).error().in(key));
      map.insert_or_assign(key, std::move(*element));
    }
    return map;
  } else if constexpr (Record<T>) {
    return detail::read_record<T>(json);
  } else {
    static_assert(detail::never<T>, "this type cannot be read from JSON");
  }
}

// One field of an object whose other fields depend on it. Without `otherwise` it must be there.
template <class T>
base::Result<T, ReadError> read_field(const Json& json, std::string_view key,
                                      std::optional<T> otherwise = std::nullopt) {
  if (!json.is_object()) return std::unexpected(ReadError::type("an object", json));
  const Json* found = json.find(key);
  if (!found && otherwise) return std::move(*otherwise);
  if (!found)
    return std::unexpected(
        ReadError{ReadError::Kind::missing, "", "missing field `" + std::string(key) + "`"});
  auto value = read_json<T>(*found);
  if (!value) return std::unexpected(std::move(value).error().in(key));
  return value;
}

template <class T>
base::Result<T, ReadError> from_json(std::string_view text) {
  auto json = Json::parse(text);
  if (!json) return std::unexpected(ReadError{ReadError::Kind::syntax, "", std::move(json).error()});
  return read_json<T>(*json);
}

}  // namespace base

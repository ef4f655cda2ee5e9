#pragma once

#include <map>
#include <string>
#include <string_view>
#include <type_traits>

#include "base/record.h"

namespace base {

// The JSON forms of records as types of TypeScript. Each record is written once, under its name.
class TypeScript {
public:
  // The type of a value as it is written, or with `read` as it may come in.
  template <class T>
  std::string type(bool read = false) {
    using Plain = std::remove_cvref_t<T>;
    if constexpr (std::same_as<Plain, Json>) {
      return "unknown";
    } else if constexpr (std::same_as<Plain, bool>) {
      return "boolean";
    } else if constexpr (NamedEnum<Plain>) {
      std::string all;
      for (const auto& [value, text] : enum_texts(Plain{}))
        all += (all.empty() ? "" : " | ") + to_json(std::string_view(text));
      return all;
    } else if constexpr (std::is_arithmetic_v<Plain>) {
      return "number";
    } else if constexpr (std::convertible_to<Plain, std::string_view>) {
      return "string";
    } else if constexpr (detail::is_optional<Plain>) {
      return type<typename Plain::value_type>(read) + " | null";
    } else if constexpr (detail::is_vector<Plain>) {
      const std::string one = type<typename Plain::value_type>(read);
      return (one.contains(' ') ? "(" + one + ")" : one) + "[]";
    } else if constexpr (detail::is_pair<Plain>) {
      return "[" + type<typename Plain::first_type>(read) + ", " + type<typename Plain::second_type>(read) +
             "]";
    } else if constexpr (detail::is_map<Plain>) {
      return "Record<string, " + type<typename Plain::mapped_type>(read) + ">";
    } else if constexpr (!OwnJson<Plain> && Record<Plain> && std::default_initializable<Plain>) {
      return record<Plain>(read);
    } else {
      return "unknown";
    }
  }

  // The fields of a record as the members of an object type.
  template <class T>
  std::string members(bool read, std::string_view line = "  ") {
    std::string all;
    T value{};
    T::each_field(value, [&](std::string_view key, auto& field) {
      using Field = std::remove_cvref_t<decltype(field)>;
      bool optional = read && detail::is_optional<Field>;
      if constexpr (requires { T::may_be_missing(key); })
        optional = optional || (read && T::may_be_missing(key));
      all += member(key, type<Field>(read), optional, line);
    });
    return all;
  }

  // One that is optional may also be null.
  static std::string member(std::string_view key, std::string type, bool optional,
                            std::string_view line = "  ") {
    if (optional && !type.ends_with(" | null")) type += " | null";
    return std::string(line) + std::string(key) + (optional ? "?: " : ": ") + type + ";\n";
  }

  std::string declarations() const {
    std::string all;
    for (const auto& [name, body] : records_) all += "export interface " + name + " {\n" + body + "}\n\n";
    return all;
  }

private:
  template <class T>
  static constexpr std::string_view name_of() {
    std::string_view text = __PRETTY_FUNCTION__;  // "… [with T = a::b::Name; std::string_view = …]"
    text.remove_prefix(text.find("T = ") + 4);
    text = text.substr(0, text.find_first_of(";]"));
    return text.substr(text.rfind(':') + 1);
  }

  template <class T>
  std::string record(bool read) {
    static const char own = 0;  // its address stands for the type
    std::string& name = names_[{&own, read}];
    if (!name.empty()) return name;
    name = std::string(name_of<T>()) + (read ? "Ein" : "");
    for (int number = 2; records_.contains(name); ++number)
      name = std::string(name_of<T>()) + (read ? "Ein" : "") + std::to_string(number);
    const std::string own_name = name;
    records_[own_name];  // a record may hold others of its kind
    records_[own_name] = members<T>(read);
    return own_name;
  }

  std::map<std::pair<const void*, bool>, std::string> names_;
  std::map<std::string, std::string> records_;
};

}  // namespace base

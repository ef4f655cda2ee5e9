#pragma once

#include <expected>
#include <type_traits>
#include <utility>

// TRY(expression) gives the value of a std::expected, or returns its error from the function around it.
// The error converts to the caller's error type when that has a constructor for it. A variable keeps its
// value: TRY(std::move(variable)) takes it out. Bare pointers are refused: what they point to mostly belongs
// to something that ends with the line.
#define TRY(...)                                                                        \
  __extension__({                                                                       \
    auto&& try_result_ = (__VA_ARGS__);                                                 \
    static_assert(!std::is_pointer_v<std::decay_t<decltype(*try_result_)>>);            \
    if (!try_result_.has_value()) [[unlikely]]                                          \
      return std::unexpected(std::forward<decltype(try_result_)>(try_result_).error()); \
    *std::forward<decltype(try_result_)>(try_result_);                                  \
  })

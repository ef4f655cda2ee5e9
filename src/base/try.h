#pragma once

#include <expected>
#include <utility>

// TRY(expression) gives the value of a std::expected, or returns its error from the function around it.
// The error converts to the caller's error type when that has a constructor for it. A variable keeps its
// value: TRY(std::move(variable)) takes it out.
#define TRY(...)                                                                        \
  __extension__({                                                                       \
    auto&& try_result_ = (__VA_ARGS__);                                                 \
    if (!try_result_.has_value()) [[unlikely]]                                          \
      return std::unexpected(std::forward<decltype(try_result_)>(try_result_).error()); \
    *std::forward<decltype(try_result_)>(try_result_);                                  \
  })

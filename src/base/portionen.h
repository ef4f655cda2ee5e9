#pragma once

#include <algorithm>
#include <ranges>
#include <span>
#include <vector>

namespace base {

// Parts of a long list, in order, none larger than `size`.
template <std::ranges::contiguous_range R>
auto portionen(const R& all, size_t size) {
  std::span rest(std::ranges::cdata(all), std::ranges::size(all));
  std::vector<decltype(rest)> parts;
  for (; !rest.empty(); rest = rest.subspan(parts.back().size()))
    parts.push_back(rest.first(std::min(size, rest.size())));
  return parts;
}

}  // namespace base

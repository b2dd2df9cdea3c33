// What the standard library says about lists in too many words.
#pragma once

#include <algorithm>
#include <ranges>

namespace runtime {

template <std::ranges::input_range List, class Value>
bool holds(const List& list, const Value& value) {
  return std::ranges::find(list, value) != std::ranges::end(list);
}

}  // namespace runtime

// Shortcuts for operations on lists for which the standard library needs several lines.
#pragma once

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

namespace runtime {

template <std::ranges::input_range List, class Value>
bool holds(const List& list, const Value& value) {
  return std::ranges::find(list, value) != std::ranges::end(list);
}

// Adds the value to the list unless it is already there.
template <class Value, class Same>
void addOnce(std::vector<Value>& list, const Same& value) {
  if (!holds(list, value)) list.push_back(value);
}

// Removes the first value from the list, and returns it.
template <std::ranges::range List>
auto takeFirst(List& list) {
  auto first = std::move(list.front());
  list.erase(list.begin());
  return first;
}

// Whether a table that is indexed by an enumeration has exactly one row for each value, up to `last`:
//   static_assert(runtime::goesUpTo(names, Table::wars));
template <class Row, std::size_t rows, class Enumerator>
constexpr bool goesUpTo(const Row (&)[rows], Enumerator last) {
  return rows == static_cast<std::size_t>(last) + 1;
}

}  // namespace runtime

// The names and values of a JSON object, in the order of insertion.
#pragma once

#include <algorithm>
#include <cstddef>
#include <functional>
#include <iterator>
#include <list>
#include <string_view>
#include <utility>

namespace runtime {

// Replaces std::map in nlohmann::basic_json, which requires these template parameters, types and functions of
// a map. It is a list, so references to a value stay valid while others are added or removed. Finding a name
// takes linear time. The third parameter is the order of a sorted map, which isn't used here.
template <class Name, class Value, class /*Order*/, class Allocator>
struct NamedValues : std::list<std::pair<const Name, Value>, Allocator> {
  using List = std::list<std::pair<const Name, Value>, Allocator>;
  using key_type = Name;
  using mapped_type = Value;
  using key_compare = std::equal_to<>;
  using List::erase, List::insert, List::List;

  auto find(std::string_view name) { return std::ranges::find(*this, name, &List::value_type::first); }
  auto find(std::string_view name) const { return std::ranges::find(*this, name, &List::value_type::first); }
  std::size_t count(std::string_view name) const { return find(name) != this->end(); }  // 0 or 1
  Value& operator[](std::string_view name) { return emplace(name, nullptr).first->second; }

  // As in std::map, both change nothing if the name exists. They return the place of its value, and whether
  // it is new.
  auto emplace(std::string_view name, Value value) {
    const auto found = find(name);
    if (found != this->end()) return std::pair(found, false);
    this->emplace_back(name, std::move(value));
    return std::pair(std::prev(this->end()), true);
  }
  auto insert(const typename List::value_type& item) { return emplace(item.first, item.second); }
  // Returns how many values were removed: 0 or 1.
  std::size_t erase(std::string_view name) {
    const auto found = find(name);
    if (found == this->end()) return 0;
    erase(found);
    return 1;
  }
};

}  // namespace runtime

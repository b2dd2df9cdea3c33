// Records are JSON values. Conversions always give a defined result.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>
#include <utility>

namespace runtime {

// A record's names and values, in the order of insertion. References to a value stay valid while others are
// added or removed.
template <class Name, class Value, class, class Allocator>
struct NamedValues : std::list<std::pair<const Name, Value>, Allocator> {
  using List = std::list<std::pair<const Name, Value>, Allocator>;
  using key_type = Name;
  using mapped_type = Value;
  using key_compare = std::equal_to<>;
  using List::erase, List::insert, List::List;

  auto find(std::string_view name) { return std::ranges::find(*this, name, &List::value_type::first); }
  auto find(std::string_view name) const { return std::ranges::find(*this, name, &List::value_type::first); }
  std::size_t count(std::string_view name) const { return find(name) != this->end(); }
  Value& operator[](std::string_view name) { return emplace(name, nullptr).first->second; }

  // Changes nothing if the name exists.
  auto emplace(std::string_view name, Value value) {
    const auto found = find(name);
    if (found != this->end()) return std::pair(found, false);
    this->emplace_back(name, std::move(value));
    return std::pair(std::prev(this->end()), true);
  }
  auto insert(const typename List::value_type& item) { return emplace(item.first, item.second); }
  std::size_t erase(std::string_view name) {
    const auto found = find(name);
    if (found == this->end()) return 0;
    erase(found);
    return 1;
  }
};

// Finding a value by its name takes linear time, so copy large tables into maps. References to values in an
// array become invalid when it grows. Headers only declare records; sources that create or read them include
// <nlohmann/json.hpp>.
using Record = nlohmann::basic_json<NamedValues>;
using RecordPtr = std::shared_ptr<const Record>;
RecordPtr share(Record record);

// Converts records from and to JSON. Sources that use these functions don't have to compile the JSON parser
// again.
Record parse(std::string_view json);        // throws if it isn't valid JSON
Record parseOrNull(std::string_view json);  // null if it isn't valid JSON
std::string toJson(const Record& record);   // same result as `record.dump()`, in a third of the time

const Record& member(const Record& record, std::string_view key);  // null if there is no such key

// Conversions to numbers. Strings are parsed, `true` gives 1, and everything else that isn't a number gives
// 0. `toInteger` and `toUnsigned` truncate real numbers toward zero.
double toNumber(const Record& value);
std::int32_t toInteger(const Record& value);
std::uint32_t toUnsigned(const Record& value);
bool toBoolean(const Record& value);      // false for null, false, 0 and ""
std::string toText(const Record& value);  // strings stay as they are; null gives "", other values JSON

double toNumber(std::string_view text);
std::int32_t toInteger(double value);
std::int32_t toInteger(std::string_view text);

}  // namespace runtime

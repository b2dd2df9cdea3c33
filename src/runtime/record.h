// Records are JSON values. Conversions always give a defined result.
#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

#include "runtime/named_values.h"
#include "runtime/numbers.h"

namespace runtime {

// Objects keep the order of their names. Finding a value by its name takes linear time, so copy large tables
// into maps. References to values in an object stay valid while others are added or removed; those to values
// in an array become invalid when it grows. Headers only declare records; sources that create or read them
// include <nlohmann/json.hpp>.
using Record = nlohmann::basic_json<NamedValues>;
using RecordPtr = std::shared_ptr<const Record>;
RecordPtr share(Record record);

// Converts records from and to JSON. Sources that use these functions don't have to compile the JSON parser
// again.
Record parse(std::string_view json);        // throws if it isn't valid JSON
Record parseOrNull(std::string_view json);  // null if it isn't valid JSON
std::string toJson(const Record& record);   // same result as `record.dump()`, in a third of the time

const Record& member(const Record& record, std::string_view key);  // null if there is no such key

// Conversions to numbers, as in numbers.h. Strings are parsed, `true` gives 1, and everything else that isn't
// a number gives 0.
double toNumber(const Record& value);
std::int32_t toInteger(const Record& value);
std::uint32_t toUnsigned(const Record& value);

bool toBoolean(const Record& value);      // false for null, false, 0 and ""
std::string toText(const Record& value);  // strings stay as they are; null gives "", other values JSON

}  // namespace runtime

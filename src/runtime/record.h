// Records and JSON: one value type, and conversions that are never undefined.
#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <string>
#include <string_view>

namespace runtime {

// Keeps the order of insertion. A key is found by walking the record: copy large tables into maps.
// Headers only name records; sources that make or read one include <nlohmann/json.hpp>.
using Record = nlohmann::ordered_json;
using RecordPtr = std::shared_ptr<const Record>;
RecordPtr share(Record record);

// Records of JSON texts. Here the parser is compiled once, not with every source that needs it.
Record parse(std::string_view json);        // throws if the text is broken
Record parseOrNull(std::string_view json);  // a broken text gives null
std::string write(const Record& record);    // as its `dump` does, in a third of the time

const Record& member(const Record& record, std::string_view key);  // an absent key gives null

// Reals are cut toward zero, texts are read as numbers, and whatever is no number gives 0.
double toNumber(const Record& value);
std::int32_t toInteger(const Record& value);
std::uint32_t toUnsigned(const Record& value);
bool toBoolean(const Record& value);
std::string toText(const Record& value);  // absent and null give ""

double toNumber(std::string_view text);
std::int32_t toInteger(double value);
std::int32_t toInteger(std::string_view text);

}  // namespace runtime

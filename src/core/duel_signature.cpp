#include "core/duel_signature.h"

#include <nlohmann/json.hpp>

#include "runtime/bytes.h"
#include "runtime/text.h"

namespace core {

std::string calcSignature(const std::vector<runtime::Record>& values) {
  std::string text;
  for (const runtime::Record& value : values) text += value.is_null() ? "null" : runtime::toText(value);
  return runtime::toUpper(runtime::md5(text));
}

}  // namespace core

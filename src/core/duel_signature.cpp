#include "core/duel_signature.h"

#include <nlohmann/json.hpp>

#include "runtime/crypto.h"
#include "runtime/text.h"

namespace core {

std::string calcSignature(const std::vector<runtime::Record>& values) {
  std::string text;
  for (const runtime::Record& value : values) {
    if (value.is_null()) {
      text += "null";
    } else {
      text += runtime::toText(value);
    }
  }
  const std::string digest = runtime::md5(text);
  return runtime::toUpper(digest);
}

}  // namespace core

/*
 * Unpacks text in reverse order, Base64 first, and parses the JSON.
 */
#include "core/packed_records.h"

#include <nlohmann/json.hpp>

#include "runtime/compression.h"
#include "runtime/encodings.h"

namespace core {

std::string DecompressString(std::string_view packed) {
  return runtime::inflate(runtime::fromBase64(packed));
}

runtime::Record DecompressJSON(std::string_view text) {
  // Base64 has no braces, so packed text never begins with one.
  const bool isPlainJson = text.starts_with('{');
  if (isPlainJson) return runtime::parse(text);
  return runtime::parse(DecompressString(text));
}

}  // namespace core

/*
 * Formats a vector as text, with `runtime::toText` writing each of its coordinates.
 */
#include "core/vector3.h"

#include <nlohmann/json.hpp>

#include "runtime/record.h"

namespace core {

std::string Vector3::toString() const {
  using runtime::toText;
  return "Vector3(" + toText(x) + ", " + toText(y) + ", " + toText(z) + ")";
}

}  // namespace core

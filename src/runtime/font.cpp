/*
 * Looks up a shared font by name, giving null for unknown names.
 */
#include "runtime/font.h"

namespace runtime {

FontPtr Fonts::get(const std::string& name) const {
  const auto found = fonts_.find(name);
  return found == fonts_.end() ? nullptr : found->second;
}

}  // namespace runtime

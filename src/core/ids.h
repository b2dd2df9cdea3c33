// Creates ids for objects, and globally unique ids.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>

#include "runtime/clock.h"
#include "runtime/random.h"

namespace core {

// Numbers objects 1, 2, 3 and so on, in the order in which their ids are first requested. It doesn't keep the
// objects alive, and never reuses a number.
class ObjectIds {
 public:
  std::uint32_t GetUniqueObjectId(const std::shared_ptr<const void>& object);

 private:
  std::map<std::weak_ptr<const void>, std::uint32_t, std::owner_less<>> ids_;
  std::uint32_t nextId_ = 1;
};

// Ids that are unique across all devices. They can be guessed; for secrets use runtime::randomHexDigits.
class Guids {
 public:
  Guids(runtime::Random& random, const runtime::Clock& clock);
  std::string generateGUID();  // "40419f03-01c7-8d2a-5be0c1f2a394"

 private:
  runtime::Random& random_;
  const runtime::Clock& clock_;
  std::uint32_t counter_;  // begins at a value that depends on the time
};

}  // namespace core

// The callback for the completion of an animation or another step.
#pragma once

#include <functional>
#include <memory>

#include "runtime/done.h"

namespace battle {

using runtime::Done;

// Returns a function that is called at the end of each of several animations. After the last of them, it
// calls `action`.
inline std::function<void()> afterAll(std::size_t animations, std::function<void()> action) {
  const auto stillRunning = std::make_shared<std::size_t>(animations);
  return [stillRunning, action = std::move(action)] {
    --*stillRunning;
    if (*stillRunning == 0) action();
  };
}

}  // namespace battle

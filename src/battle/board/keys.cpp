/*
 * Turns key events into a state that can be queried during a frame. `set` records which keys are
 * down and lists each change, while `endFrame` empties just these lists, so a held key stays down
 * across frames. Queries about changes therefore have to come before `endFrame`.
 */
#include "battle/board/keys.h"

#include "runtime/lists.h"

namespace battle {

void Keys::set(int code, bool isDown) {
  const bool isKnown = code >= 0 && code < static_cast<int>(isKeyDown_.size());
  if (!isKnown) return;
  // Without this check, a key held for many frames would count as newly pressed with each repeated
  // event.
  const bool isRepeated = isKeyDown_[code] == isDown;  // held keys send repeated events
  if (isRepeated) return;

  isKeyDown_[code] = isDown;
  if (isDown) {
    pressed_.push_back(code);
  } else {
    released_.push_back(code);
  }
}

void Keys::endFrame() {
  pressed_.clear();
  released_.clear();
}

bool Keys::check(int code) const {
  const bool isAnyKeyMeant = code < 0;
  if (isAnyKeyMeant) return runtime::holds(isKeyDown_, true);
  const bool isKnown = code < static_cast<int>(isKeyDown_.size());
  return isKnown && isKeyDown_[code];
}

static bool containsKey(const std::vector<int>& codes, int code) {
  const bool isAnyKeyMeant = code < 0;
  if (isAnyKeyMeant) return !codes.empty();
  return runtime::holds(codes, code);
}
bool Keys::pressed(int code) const { return containsKey(pressed_, code); }
bool Keys::released(int code) const { return containsKey(released_, code); }

bool Keys::any(const std::string& group, bool (Keys::*query)(int code) const) const {
  const auto found = groups_.find(group);
  if (found == groups_.end()) return false;
  const std::vector<int>& keysOfGroup = found->second;
  for (const int key : keysOfGroup) {
    const bool matches = (this->*query)(key);  // calls this member function, such as check(key)
    if (matches) return true;
  }
  return false;
}

// Held keys are forgotten without being listed as released; the groups remain.
void Keys::clear() {
  isKeyDown_ = {};
  endFrame();
}

}  // namespace battle

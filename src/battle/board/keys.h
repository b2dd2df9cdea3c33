// The state of the keys in the current frame, for developers. A negative code stands for any key.
#pragma once

#include <array>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace battle {

class Keys {
 public:
  bool check(int code) const;    // whether the key is held down
  bool pressed(int code) const;  // during the current frame
  bool released(int code) const;

  // Named groups of keys. These functions return true if any key of the group matches.
  void define(const std::string& group, std::vector<int> keys) { groups_[group] = std::move(keys); }
  const std::vector<int>& keys(const std::string& group) { return groups_[group]; }
  bool check(const std::string& group) const { return any(group, &Keys::check); }
  bool pressed(const std::string& group) const { return any(group, &Keys::pressed); }
  bool released(const std::string& group) const { return any(group, &Keys::released); }

  void set(int code, bool isDown);  // called for each key event
  void endFrame();                  // resets what was pressed and released during the frame
  void clear();                     // resets the state of all keys

 private:
  // Whether `check`, `pressed` or `released` is true for any key of the group
  bool any(const std::string& group, bool (Keys::*query)(int code) const) const;

  std::array<bool, 256> isKeyDown_{};    // by key code
  std::vector<int> pressed_, released_;  // codes of the keys that changed during the current frame
  std::map<std::string, std::vector<int>> groups_;
};

}  // namespace battle

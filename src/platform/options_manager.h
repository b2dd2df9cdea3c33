// What the device remembers: a few settings of its own, and a few of whoever is logged in.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/store.h"

namespace platform {

// One value of a store, used like a variable. A default is never written.
template <class Value>
class Setting {
 public:
  Setting(const std::unique_ptr<runtime::Store>& store, const char* key, Value fallback)
      : store_(store), key_(key), fallback_(std::move(fallback)) {}
  Setting(const Setting&) = delete;

  Value get() const;
  bool isSet() const;  // else it has its first value
  operator Value() const { return get(); }
  Setting& operator=(const Value& value);

 private:
  const std::unique_ptr<runtime::Store>& store_;
  const char* key_;
  Value fallback_;
};

class OptionsManager {
  std::unique_ptr<runtime::Store> device_, player_;  // before the settings, which look into them
  runtime::Application& application_;

 public:
  explicit OptionsManager(runtime::Application& application);

  void setAccountId(const std::string& uid);  // at each login
  void clear();                               // what is open: before the first login the device's alone

  // The device's
  Setting<bool> sound_on{device_, "sound_on", true};
  Setting<bool> music_on{device_, "music_on", false};
  Setting<bool> fullscreen_activated{device_, "fullscreen_activated", false};
  Setting<bool> agressive_lfg{device_, "agressive_lfg", false};  // also boards of the next league
  Setting<int> main_funnel_stage{device_, "main_funnel", -1};
  Setting<std::string> last_account_id{device_, "last_account_id", ""};  // a login platform's code

  // The player's: an error before a login. Times are the game clock's.
  Setting<std::optional<double>> rewads_regen_start_time{player_, "rewadsregenstart", {}};
  Setting<bool> rate_proposal_accepted{player_, "rate_proposal_accepted", false};
  Setting<std::optional<double>> last_rate_proposal_time{player_, "last_rate_proposal_time", {}};
  Setting<std::vector<std::uint32_t>> worldmap_encounter_generators{player_, "wmap_encgens", {}};
  Setting<int> dungeon_run{player_, "dungeon_run", 0};  // how the last one ended, see DungeonRuns
  // The word of a revived boss who has beaten him, until the server knows
  Setting<std::optional<double>> lost_to{player_, "lost_to", {}};
  Setting<std::string> lesson{player_, "lesson", ""};   // the one that he is in, so that it goes on; "": none
  Setting<int> lesson_step{player_, "lesson_step", 0};  // how many of its steps he has passed
  Setting<std::string> unanswered{player_, "unanswered", ""};  // what the server hasn't heard of yet, as JSON
};

}  // namespace platform

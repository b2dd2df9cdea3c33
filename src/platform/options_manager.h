// Settings that are stored on the device: a few of its own, and a few for each player.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/store.h"

namespace platform {

// A stored setting that is used like a variable. Defaults are never written.
template <class Value>
class Setting {
 public:
  Setting(const std::unique_ptr<runtime::Store>& store, const char* key, Value fallback)
      : store_(store), key_(key), fallback_(std::move(fallback)) {}
  Setting(const Setting&) = delete;

  Value get() const;
  bool isSet() const;  // otherwise it has its default
  operator Value() const { return get(); }
  Setting& operator=(const Value& value);

 private:
  const std::unique_ptr<runtime::Store>& store_;
  const char* key_;
  Value fallback_;
};

class OptionsManager {
  std::unique_ptr<runtime::Store> device_, player_;  // declared before the settings, which use them
  runtime::Application& application_;

 public:
  explicit OptionsManager(runtime::Application& application);

  void setAccountId(const std::string& uid);  // at each login
  void clear();                               // clears the device's settings, and after a login the player's

  // The device's settings
  Setting<bool> sound_on{device_, "sound_on", true};
  Setting<bool> music_on{device_, "music_on", false};
  Setting<bool> fullscreen_activated{device_, "fullscreen_activated", false};
  Setting<bool> agressive_lfg{device_, "agressive_lfg", false};  // also accept boards of the next league
  Setting<int> main_funnel_stage{device_, "main_funnel", -1};
  Setting<std::string> last_account_id{device_, "last_account_id", ""};  // a login platform's code

  // The player's settings, which need a login. Times are on the game clock.
  Setting<std::optional<double>> rewads_regen_start_time{player_, "rewadsregenstart", {}};
  Setting<bool> rate_proposal_accepted{player_, "rate_proposal_accepted", false};
  Setting<std::optional<double>> last_rate_proposal_time{player_, "last_rate_proposal_time", {}};
  Setting<std::vector<std::uint32_t>> worldmap_encounter_generators{player_, "wmap_encgens", {}};
  Setting<int> dungeon_run{player_, "dungeon_run", 0};  // how the last run ended, see DungeonRuns
  // The cell of a revived boss who has defeated the player; cleared once the server knows of it
  Setting<std::optional<double>> lost_to{player_, "lost_to", {}};
  Setting<std::string> lesson{player_, "lesson", ""};   // the lesson to continue at the next start; "": none
  Setting<int> lesson_step{player_, "lesson_step", 0};  // how many of its steps are completed
  Setting<std::string> unanswered{player_, "unanswered", ""};  // unanswered requests, as JSON
};

}  // namespace platform

// Settings that are stored on the device: some for the device itself, others for each player on each server.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "runtime/store.h"

namespace platform {

// A stored setting that is used like a variable. Until a value is assigned, it has its default, which isn't
// stored.
template <class Value>
class Setting {
 public:
  Setting(const std::unique_ptr<runtime::Store>& store, const char* key, Value fallback)
      : store_(store), key_(key), fallback_(std::move(fallback)) {}
  Setting(const Setting&) = delete;

  // These throw if the setting belongs to a player, and nobody has logged in.
  Value get() const;
  bool isSet() const;  // whether a value is stored; otherwise the setting has its default
  operator Value() const { return get(); }
  Setting& operator=(const Value& value);

 private:
  runtime::Store& store() const;

  const std::unique_ptr<runtime::Store>& store_;  // null before the first login, if it is the player's
  const char* key_;
  Value fallback_;
};

// Most settings have the names of their keys, which can't change any more, not even if they are misspelt.
class OptionsManager {
  std::unique_ptr<runtime::Store> device_, player_;  // declared before the settings, which use them
  runtime::Application& application_;

 public:
  explicit OptionsManager(runtime::Application& application);

  // Has to be called at each login. `serverId` is "" for older servers, which share their settings.
  void setAccountId(const std::string& uid, const std::string& serverId);
  void clear();  // clears the device's settings, and after a login the player's

  // The device's settings
  Setting<bool> sound_on{device_, "sound_on", true};
  Setting<bool> music_on{device_, "music_on", false};
  // Whether the sound switch of battles and lessons also turns music on
  Setting<bool> wants_music{device_, "wants_music", true};
  Setting<bool> fullscreen_activated{device_, "fullscreen_activated", false};
  // Whether the player also accepts boards of the next league
  Setting<bool> agressive_lfg{device_, "agressive_lfg", false};
  Setting<int> main_funnel_stage{device_, "main_funnel", -1};
  // The platform of the account that the player last chose in the settings, as one of
  // LoginPlatform::shortcodes; "" before the first choice
  Setting<std::string> last_account_id{device_, "last_account_id", ""};

  // The player's settings, which need a login. Times are on the game clock.
  Setting<std::optional<double>> rewads_regen_start_time{player_, "rewadsregenstart", {}};
  Setting<bool> rate_proposal_accepted{player_, "rate_proposal_accepted", false};
  Setting<std::optional<double>> last_rate_proposal_time{player_, "last_rate_proposal_time", {}};
  Setting<std::vector<std::uint32_t>> worldmap_encounter_generators{player_, "wmap_encgens", {}};
  Setting<int> dungeon_run{player_, "dungeon_run", 0};  // whether it can be repeated, see DungeonRuns
  // The cell of the revived boss that has defeated the player. Cleared after this was reported to the server.
  Setting<std::optional<double>> lost_to{player_, "lost_to", {}};
  Setting<std::string> lesson{player_, "lesson", ""};   // the lesson to continue at the next start, or ""
  Setting<int> lesson_step{player_, "lesson_step", 0};  // how many steps of the lesson are completed
  Setting<std::string> unanswered{player_, "unanswered", ""};  // requests without an answer yet, as JSON
};

}  // namespace platform

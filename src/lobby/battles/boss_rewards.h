// What players get for defeating a boss of the world map: coins, and either a bonus, such as a key, or a
// shard of the card that the boss guards. A dialog shows it, and offers a video for more coins.
#pragma once

#include <cstdint>
#include <string>

#include "core/cell.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class WorldMap;

class BossRewards {
 public:
  struct Bonus {
    const char* id;  // of a resource
    std::uint32_t metric;
  };
  struct Reward {                                // only one of these is set
    const InventoryUnitCardSKU* card = nullptr;  // the player gets a shard of this card
    const Bonus* bonus = nullptr;
  };

  explicit BossRewards(Client& client) : client_(client) {}

  // Returns the reward for this boss. Its kind is set when the boss is discovered; only the card of a shard
  // is chosen here.
  Reward choose(const core::Cell& boss, const WorldMap& map) const;
  // Adds the reward to the player's record, and shows it. `answer` contains the amounts.
  void take(const Reward& reward, const runtime::Record& answer);
  void showDefeat();

 private:
  using Result = Dialog_BossResults::Result;
  // `about_reward` is shown if the player asks what the reward is for. It is empty if nothing is left to say.
  void showVictory(const Result& result, const std::string& about_reward);
  void openVictory(Result result, const std::string& about_reward);
  void offerVideo(Dialog_BossResults& dialog);
  void showOfferWhileVideosAreReady(Dialog_BossResults& dialog);

  Client& client_;
};

}  // namespace lobby

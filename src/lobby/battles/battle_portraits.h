// The names and avatars of both players, as the battle module needs them: as pictures, drawn for its strips.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "bridge/session.h"
#include "lobby/battles/battle_data.h"
#include "runtime/display_object.h"
#include "runtime/signal.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

class BattlePortraits {
 public:
  // Adds the players' names to `input`, which must exist longer than this object.
  BattlePortraits(Client& client, const BattleData& data, bridge::Session& input);

  // Loads the avatars, and calls `on_ready` as soon as `input` contains them. If that takes too long, default
  // pictures take their place, until the avatars arrive.
  void loadAvatars(std::function<void()> on_ready);
  void cancel();  // `on_ready` is no longer called

 private:
  runtime::PicturePtr drawNamePlate(const std::string& name, bool mirrored) const;
  void loadPlayersAvatar(const BattleData::Player& player, runtime::PicturePtr& avatar, bool mirrored);
  void loadAvatar(const std::string& url, std::uint32_t login_platform, bool mirrored,
                  runtime::PicturePtr& avatar);
  void useDefaultAvatars();
  void finishIfLoaded();

  Client& client_;
  const BattleData& data_;
  bridge::Session& input_;
  std::vector<std::shared_ptr<runtime::DisplayObject>> avatars_;  // destroying them stops their loading
  std::function<void()> on_ready_;
  runtime::Listener wait_;                                  // until both avatars are there
  runtime::DelayedCall end_of_wait_;                        // for slow avatars
  std::shared_ptr<char> alive_ = std::make_shared<char>();  // expires with this object; callbacks check it
};

}  // namespace lobby

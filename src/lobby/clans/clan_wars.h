// The wars of the player's clan: the list where players register for the next one, and the state of each war.
// Opened by `Navigator::showClanWarsList` and `Navigator::fetchAndShowClanWarInfo`.
#pragma once

#include <memory>
#include <string>

#include "lobby/clans/clan_war_visit.h"
#include "lobby/navigator.h"
#include "lobby/screens/screen_clanwarlist.h"

namespace lobby {

class Client;
class News;

class ClanWars {
 public:
  ClanWars(Client& client, News& news);

 private:
  using Slot = Screen_ClanWarList::Slot;

  void showClanWarsList();
  void fillList();
  Slot slotOfNextWar() const;
  void onActionClick(const Slot& slot);
  void onInfoClick(const Slot& slot);
  void enterWar(const std::string& war_id);
  void explainNextWar(bool can_register);

  // Registering for the next war
  void updateRegisteredPlayers();
  void offerRegistration();
  void registerForWar(const runtime::Record& powers);
  void onRegistered(const runtime::Record& answer);

  // The state of a war
  void fetchAndShowClanWarInfo(const std::string& war_id, EnterButton enter_button);
  void showClanWarInfo(const std::shared_ptr<ClanWar>& clanwar, EnterButton enter_button);

  Client& client_;
  News& news_;
  ClanWarVisit visit_{client_};
  std::uint32_t registered_players_ = 0;  // of the clan, for the next war
  runtime::Listener war_changes_;
};

}  // namespace lobby

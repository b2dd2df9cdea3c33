// Finds players whom the player can raid. The player chooses one of them on a screen, which also sells new
// attempts. Opened by `Navigator::searchRaid`.
#pragma once

#include "lobby/battles/raid.h"
#include "lobby/requests/requests.h"
#include "lobby/screens/screen_raid.h"

namespace lobby {

class Client;

class RaidSearch {
 public:
  explicit RaidSearch(Client& client);

 private:
  void modalQueryAndShowRaid();
  void showRaid(const runtime::Record& found);
  Screen_Raid::Candidates readCandidates(const runtime::Record& found) const;
  void openScreen(const Screen_Raid::Candidates& candidates);
  void offerVideoForRaids();
  void speedUp();
  void buyAttempts(const Requests::Price& price);

  Client& client_;
  Raid raid_{client_};
};

}  // namespace lobby

// Finding, founding, viewing and leaving a clan. Opened by `Navigator::showClanSearch`, `showClanManagement`
// and others; a clan is founded from the search.
#pragma once

#include <functional>
#include <string>

#include "lobby/requests.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Clan;
class Client;
class Screen;

class ClanMembership {
 public:
  explicit ClanMembership(Client& client);

 private:
  // Finding a clan
  void showClanSearch();
  void handleSearchClicks();
  void closeIfMember(Screen& screen);
  void paySearch();
  void search(const Requests::Price& price);
  void showSearchResult(const runtime::Record& answer);
  void explainFailedSearch(const runtime::Record& answer);

  // Joining it
  void onClanChosen(const Clan& clan);
  void offerToApply(const std::string& tag);
  void requestToJoin(const std::string& tag, std::function<void(const runtime::Record& answer)> on_success);
  void confirmApplication();
  void enterJoinedClan(const runtime::Record& answer);
  void actuallyJoinClan(const std::string& tag);

  // Founding a clan
  void showClanCreate();
  void createClan();
  void onClanCreated(const std::string& typed_name, const runtime::Record& answer);

  // The player's own clan
  void showClanManagement();
  void fillupManagement();
  void showMember(const std::string& qvuid);
  void offerToLeave();
  void leaveClan();
  void onClanLeft();
  void offerLeadership();
  void takeLeadership();
  void onLeadershipTaken(const runtime::Record& answer);
  void showClanLog(const runtime::Record& entries, const runtime::Done& on_close);

  // Expelling members
  void kickClanMember(const std::string& qvuid, const runtime::Done& on_close);
  void onMemberKicked(const std::string& qvuid, const runtime::Record& answer, const runtime::Done& on_close);
  void showKickError(const std::string& error, const runtime::Done& on_close);
  void showMemberHasLeft(const runtime::Done& on_close);

  void showClanInfo(const Clan& clan);  // works for any clan, not only for the player's own

  Client& client_;
};

}  // namespace lobby

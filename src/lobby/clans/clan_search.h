// How players without a clan find one: the server proposes clans, which they join at once, or whose leaders
// decide about them. They can also found their own. Opened by `Navigator::showClanSearch`.
#pragma once

#include <functional>
#include <string>

#include "lobby/clans/clan_founding.h"
#include "lobby/requests/requests.h"
#include "runtime/record.h"

namespace lobby {

class Clan;
class Client;

class ClanSearch {
 public:
  explicit ClanSearch(Client& client);

 private:
  void showClanInfo(const Clan& clan);

  // The search
  void showClanSearch();
  void handleSearchClicks();
  void paySearch();
  void search(const Requests::Price& price);
  void showSearchResult(const runtime::Record& answer, bool searched_by_tag);
  void explainFailedSearch(const runtime::Record& answer, bool searched_by_tag);
  std::string describeApplication(double ms_until_next) const;

  // Joining a clan
  void onClanChosen(const Clan& clan);
  void offerToApply(const std::string& tag);
  void requestToJoin(const std::string& tag, std::function<void(const runtime::Record& answer)> on_success);
  void confirmApplication();
  void enterJoinedClan(const runtime::Record& answer);
  void actuallyJoinClan(const std::string& tag);  // the last step, once the server has accepted the player

  Client& client_;
  ClanFounding founding_{client_};
};

}  // namespace lobby

// Finding, founding, viewing and leaving a clan.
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
  // Finding and founding
  void showClanSearch();
  void closeIfMember(Screen& screen);
  void paySearch();
  void search(const Requests::Price& price);
  void showSearchResult(const runtime::Record& answer);
  void explainFailedSearch(const runtime::Record& answer);
  void onClanChosen(const Clan& clan);
  void requestToJoin(const std::string& tag, std::function<void(const runtime::Record& answer)> on_success);
  void confirmApplication();
  void enterJoinedClan(const runtime::Record& answer);
  void showClanCreate();
  void createClan();
  void onClanCreated(const std::string& typed_name, const runtime::Record& answer);
  void actuallyJoinClan(const std::string& tag);

  // The player's own clan
  void showClanManagement();
  void fillupManagement();
  void showMember(const std::string& qvuid);
  void leaveClan();
  void takeLeadership();
  void kickClanMember(const std::string& qvuid, const runtime::Done& on_close);
  void showKickError(const std::string& error, const runtime::Done& on_close);
  void showMemberHasLeft(const runtime::Done& on_close);
  void showClanLog(const runtime::Record& entries, const runtime::Done& on_close);

  void showClanInfo(const Clan& clan);  // works for any clan, not only for the player's own

  Client& client_;
};

}  // namespace lobby

// Finding, founding, viewing and leaving a clan.
#pragma once

#include <string>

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
  void search();
  void offer(const runtime::Record& answer);
  void choose(const Clan& clan);
  void join(const std::string& tag, bool invite_only);
  void showClanCreate();
  void create();
  void actuallyJoinClan(const std::string& tag);

  // The player's own clan
  void showClanManagement();
  void fillupManagement();
  void leaveClan();
  void takeLeadership();
  void kickClanMember(const std::string& qvuid, const runtime::Done& on_close);
  void showMemberHasLeft(const runtime::Done& on_close);  // used if the member left before being expelled
  void showClanLog(const runtime::Record& entries, const runtime::Done& on_close);

  void showClanInfo(const Clan& clan);  // works for any clan, not only for the player's own

  Client& client_;
};

}  // namespace lobby

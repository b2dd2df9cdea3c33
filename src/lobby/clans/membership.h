// The player's own clan: its members and its log, expelling members, taking the lead, and leaving. Opened by
// `Navigator::showClanManagement`.
#pragma once

#include <string>

#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;

class ClanMembership {
 public:
  explicit ClanMembership(Client& client);

 private:
  void showClanManagement();
  void fillupManagement();
  void showMember(const std::string& qvuid);
  void showClanLog(const runtime::Record& entries, const runtime::Done& on_close);

  // Leaving
  void offerToLeave();
  void leaveClan();
  void onClanLeft();

  // Taking the lead
  void offerLeadership();
  void takeLeadership();
  void onLeadershipTaken(const runtime::Record& answer);

  // Expelling members
  void kickClanMember(const std::string& qvuid, const runtime::Done& on_close);
  void onMemberKicked(const std::string& qvuid, const runtime::Record& answer, const runtime::Done& on_close);
  void showKickError(const std::string& error, const runtime::Done& on_close);
  void showMemberHasLeft(const runtime::Done& on_close);

  Client& client_;
};

}  // namespace lobby

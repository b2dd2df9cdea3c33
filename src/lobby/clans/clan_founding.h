// Founding a clan: VIPs choose its name, its insignia and its rules. Others are offered a VIP account.
#pragma once

#include <string>

#include "runtime/record.h"

namespace lobby {

class Client;

class ClanFounding {
 public:
  explicit ClanFounding(Client& client) : client_(client) {}
  void showClanCreate();

 private:
  void createClan();
  void onClanCreated(const std::string& typed_name, const runtime::Record& answer);

  Client& client_;
};

}  // namespace lobby

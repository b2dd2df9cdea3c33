// The dialog that shows a player. Opened by `Navigator::fetchAndShowPlayerLookup`.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "runtime/done.h"
#include "runtime/record.h"

namespace lobby {

class Client;
class User;

class PlayerLookup {
 public:
  explicit PlayerLookup(Client& client);

  // Fetches players unless they have just been fetched. `on_close` is called at once if there is no such
  // player.
  void fetchAndShowPlayerLookup(const std::string& qvuid, runtime::Done on_close);

 private:
  User* cachedPlayer(const std::string& qvuid) const;
  void show(User& player, const runtime::Done& on_close);
  User& readAndCache(const std::string& qvuid, const runtime::Record& answer);
  void kick(const std::string& qvuid, const runtime::Done& on_close);

  Client& client_;
  std::map<std::string, double> fetch_times_;  // by player id; when the cached record was fetched
};

}  // namespace lobby

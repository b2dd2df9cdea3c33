// A crystal chest that can be opened after a while. Shown by `Navigator::showSecretChest`.
#pragma once

#include "runtime/record.h"

namespace lobby {

class Client;

class SecretChest {
 public:
  explicit SecretChest(Client& client);
  void showSecretChest();

 private:
  void open();
  void takeCoins(const runtime::RecordPtr& answer);

  Client& client_;
};

}  // namespace lobby

// A crystal chest that can be opened after a while.
#pragma once

namespace lobby {

class Client;

class SecretChest {
 public:
  explicit SecretChest(Client& client);
  void showSecretChest();

 private:
  void open();
  Client& client_;
};

}  // namespace lobby

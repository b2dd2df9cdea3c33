// Lets players choose a name. Until then, they have the one from their social network.
#pragma once

#include <functional>
#include <string>

namespace lobby {

class Client;

class NameChange {
 public:
  // `on_changed` is called when the player has a new name.
  NameChange(Client& client, std::function<void()> on_changed)
      : client_(client), on_changed_(std::move(on_changed)) {}
  void showChangeName();

 private:
  void changeName();
  void explainFailedChange(const std::string& error);
  void applyNewName(const std::string& name);

  Client& client_;
  const std::function<void()> on_changed_;
};

}  // namespace lobby

// What the player does once he is in: starts with each login, and once in every frame.
#pragma once

#include <memory>

#include "platform/hard_currency_sku_tab.h"
#include "platform/social_network_user.h"
#include "runtime/record.h"
#include "runtime/text_field.h"

namespace lobby {

class Client;

class Controller {
 public:
  explicit Controller(Client& client);
  ~Controller();

  // Begins a session; after a change of the account it only takes over the new player. Throws if the record
  // can't be used, and then everything is as before.
  void init(const platform::SocialNetworkUser& me, const runtime::RecordPtr& data, bool relog);
  void tick();

 private:
  void offerUpdate();
  void updatePersonalData(const platform::SocialNetworkUser& me);
  void readPrices();
  void showPlayer();

  Client& client_;
  std::shared_ptr<runtime::TextField> player_;
};

}  // namespace lobby

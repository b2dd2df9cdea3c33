// Forge and arsenal: the player tries to raise a card by one level.
#pragma once

#include <string>

#include "runtime/done.h"

namespace lobby {

class Client;

void showCardUpgrade(Client& client, const std::string& card, runtime::Done on_close);

}  // namespace lobby

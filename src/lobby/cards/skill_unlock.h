// A unit learns its special skill.
#pragma once

#include <string>

#include "runtime/done.h"

namespace lobby {

class Client;

void showUnitSkillUpgrade(Client& client, const std::string& card, runtime::Done on_close);

}  // namespace lobby

// Sets `name` and `description` of all items in the player's language. Some contain amounts and prices, so
// each login sets them again.
#pragma once

#include <string>

namespace core {
class Language;
}

namespace lobby {

class AllItemsDatabase;
struct ServerVariables;

void describeItems(AllItemsDatabase& items, const core::Language& language, const ServerVariables& variables);
std::string vipDescription(const core::Language& language, const ServerVariables& variables);

}  // namespace lobby

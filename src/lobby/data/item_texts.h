// What players read of the items, in their language: `name` and `description` of the whole catalogue. Some tell
// amounts and prices, so each login writes them anew.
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

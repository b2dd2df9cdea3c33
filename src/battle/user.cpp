#include "battle/user.h"

namespace battle {

User::User(Game& game, int team) : game_(game), team_(team) {}
void User::FillHand() {}
const CardInfo* User::GetCardFromDeck() { return nullptr; }
void User::ReturnCardToDeck(const CardInfo& info) { DECK[info.id].push_back(&info); }
void User::RemoveCardFromDeck(int, const std::string&) {}
void User::Clear() {}

}  // namespace battle

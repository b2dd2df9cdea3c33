// What an answer has brought. It is the player's at once, whatever he has to close or to watch before a
// pop-up tells him so. `on_close` runs once that is gone.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/record.h"

namespace lobby {

class Client;
class InventoryCard;
class InventoryItem;
struct InventoryBoosterSKU;
struct InventoryCardSKU;
struct InventorySKU;

// One kind of what is earned. The balance is the caller's; no title: "INCOME"
//   showCollectedResources(client, text, ResourceType::COINS, toUnsigned(member(answer,
//   "softcurrency_gain")));
void showCollectedResources(Client& client, std::string_view text, std::string_view resource,
                            std::uint32_t gain, std::function<void()> on_close = {},
                            std::optional<std::string_view> title = {});

// An item that he has bought or won, with its picture
void showGainedItem(Client& client, const InventorySKU& sku, std::uint32_t amount, std::string_view title,
                    std::string_view description, std::function<void()> on_close = {});

void showPurchasedEmeralds(Client& client, std::uint32_t amount, std::string_view text,
                           std::function<void()> on_close = {});

// The "trophy_chest" of any answer goes into the warehouse, which `Requests` sees to before anybody else
// hears of the answer. False: there is none, or no place for it.
void storeNewTrophyChest(Client& client, const runtime::Record& answer);
bool checkAndShowNewTrophyChest(Client& client, const runtime::Record& answer,
                                std::function<void()> on_close = {});

// Shards of a conquest card go to the player's; the last ones make the card, which can be pressed.
void gainAndShowShards(Client& client, const std::string& card_id, std::uint32_t shards_gain,
                       std::function<void()> on_close = {});
void showShards(Client& client, const std::string& card_id, std::function<void()> on_close = {});
const InventoryItem* shardsOf(const Client& client, const std::string& card_id);  // none: he has the card

// Golden cards by their ids; others are skipped. They turn over one by one out of the booster that held them,
// or follow each other.
void addAndShowSpecialCards(Client& client, const InventoryBoosterSKU* booster,
                            const std::vector<std::string>& cards, std::function<void()> on_close = {});
void addSpecialCards(Client& client, const std::vector<std::string>& cards);
void showSpecialCards(Client& client, const InventoryBoosterSKU* booster,
                      const std::vector<std::string>& cards, std::function<void()> on_close = {});
// What has come in place of those that he has in black; nothing is said of no scrolls
void showScrollsForCopies(Client& client, std::uint32_t scrolls, std::function<void()> on_close = {});

// What an attempt to upgrade a card has made of it
void showUnitCardUpgradeResult(Client& client, const InventoryCardSKU& sku, const InventoryCard& card,
                               bool downgraded, std::function<void()> on_close = {});

// Sets the totals, rating and league that an answer carries, and shows what was gained.
void processAndShowQuestReward(Client& client, std::string_view title, std::string_view text,
                               const runtime::Record& answer, std::function<void()> on_close = {});

// What has happened before the game was closed, and was paid without his knowing. `report` told the server of
// it. The player's record has it all by now.
void showUnseenRewards(Client& client, const runtime::Record& report, const runtime::Record& answer);

}  // namespace lobby

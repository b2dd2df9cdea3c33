// Dialogs that show what the player has received. Functions that also change the player's record do that at
// once, even if other dialogs are shown first. `on_close` is called after the dialog has closed.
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
struct InventoryUnitCardSKU;

// Shows an amount of one resource. The caller updates the balance. Without `title` it is "INCOME".
//   showCollectedResources(client, text, ResourceType::COINS, coins);
void showCollectedResources(Client& client, std::string_view text, std::string_view resource,
                            std::uint32_t gain, std::function<void()> on_close = {},
                            std::optional<std::string_view> title = {});

// Shows an item that the player has bought or won, with its picture.
void showGainedItem(Client& client, const InventorySKU& sku, std::uint32_t amount, std::string_view title,
                    std::string_view description, std::function<void()> on_close = {});

void showPurchasedEmeralds(Client& client, std::uint32_t amount, std::string_view text,
                           std::function<void()> on_close = {});

// Puts the "trophy_chest" of an answer into the warehouse. `Requests` does this with every answer before it
// calls back.
void storeNewTrophyChest(Client& client, const runtime::Record& answer);
// Puts the "trophy_chest" of an answer into the warehouse and shows it. Returns false if the answer contains
// no chest, or if there is no room for it.
bool checkAndShowNewTrophyChest(Client& client, const runtime::Record& answer,
                                std::function<void()> on_close = {});

// Shows the player's shards of a conquest card. If they complete the card, it is shown instead, and a click
// on it opens its details.
void showShards(Client& client, const std::string& card_id, std::function<void()> on_close = {});
void gainAndShowShards(Client& client, const std::string& card_id, std::uint32_t shards_gain,
                       std::function<void()> on_close = {});  // adds new shards first
// Shows the card's details, without the buttons for upgrading it and turning it into scrolls.
void showCompleteCard(Client& client, const InventoryUnitCardSKU& card);
// Returns the player's shards of this card; null if the player owns the complete card.
const InventoryItem* shardsOf(const Client& client, const std::string& card_id);

// Golden cards that the player has received. `cards` are their ids; other ids are skipped. With a `booster`,
// the cards turn over on its screen, otherwise they are shown one after another.
void addSpecialCards(Client& client, const std::vector<std::string>& cards);
void showSpecialCards(Client& client, const InventoryBoosterSKU* booster,
                      const std::vector<std::string>& cards, std::function<void()> on_close = {});
void addAndShowSpecialCards(Client& client, const InventoryBoosterSKU* booster,
                            const std::vector<std::string>& cards, std::function<void()> on_close = {});
// Shows the scrolls that the player has received in place of superfluous copies of black cards. Does nothing
// if there are none.
void showScrollsForCopies(Client& client, std::uint32_t scrolls, std::function<void()> on_close = {});

// Shows a card whose level has changed
void showUnitCardUpgradeResult(Client& client, const InventoryCardSKU& sku, const InventoryCard& card,
                               bool downgraded, std::function<void()> on_close = {});

// Sets the totals, rating and league that an answer contains, and shows what was gained.
void processAndShowQuestReward(Client& client, std::string_view title, std::string_view text,
                               const runtime::Record& answer, std::function<void()> on_close = {});

}  // namespace lobby

// Buys what is worth most for its price, and saves for it if necessary.
#include "bot.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"
#include "runtime/text.h"

using lobby::ItemKey;
using runtime::member, runtime::Record, runtime::toText;
using server::Player;

namespace {

// Something that costs coins
struct Wish {
  double pricePerBenefit;  // the lowest is bought first
  std::uint32_t price;
  const char* operation;
  Record request;
  const char* purpose;
};

constexpr double benefitOfBuilding = 2, benefitOfFusion = 2;  // estimates, only for comparisons
constexpr double benefitOfCorner = 0.25;                      // that rises by 1, on one copy of a unit
constexpr double leastBenefit = 0.5;  // of an upgrade, such as of units without corners

class Shopping {
 public:
  explicit Shopping(Bot& bot) : bot_(bot), variables_(bot.rules.variables), items_(bot.rules.items) {}

  // Buys the best things first, and then boosters, while more than a reserve is left.
  void spendCoins() {
    bool isFulfilled = true;
    while (isFulfilled) isFulfilled = tryToFulfilBestWish();

    constexpr std::uint32_t reserve = 1200;
    constexpr std::uint32_t plenty = 50'000;
    const int mostBoosters = bot_.total("coins") > plenty ? 10 : 3;
    for (int i = 0; i < mostBoosters; ++i) {
      if (bot_.total("coins") <= reserve) return;
      tryToBuyBooster("booster_1");
    }
  }

  void spendEmeralds() {
    bool isUnlocked = true;
    while (isUnlocked) isUnlocked = bot_.perform("trophy.unlock_slot", {}, "places for chests");
    const bool areSkillsUnlocked = tryToUnlockSkills();
    if (!areSkillsUnlocked) return;  // saves for the next skill

    constexpr std::uint32_t reserve = 120;
    while (bot_.total("emeralds") > reserve) {
      const bool isBought = tryToBuyBooster("booster_3");
      if (!isBought) return;
    }
  }

  // Golden cards that no fusion needs become scrolls.
  void dissolveSpareGoldenCards() {
    for (const std::string& id : items_.special_cards) {
      const std::uint32_t numSpare =
          bot_.readPlayer([&](const Player& player) { return spareCopies(player, id); });
      for (std::uint32_t i = 0; i < numSpare; ++i) {
        bot_.perform("card.dissipate", {{"card_id", id}}, "golden cards");
      }
    }
  }

  // Scrolls make spells and weapons stronger, and buy black cards and runes in the library.
  void spendScrolls() {
    const std::uint32_t topTier =
        bot_.readPlayer([](const Player& player) { return lobby::highestTierIn(player.league()); });
    const lobby::CategorizedCardSet& bestCards = items_.cards_by_tier[topTier];  // that the league allows
    for (const std::string& id : bestCards.spells) upgradeAsOftenAsPossible(id);
    for (const std::string& id : bestCards.weapons) upgradeAsOftenAsPossible(id);

    constexpr std::uint32_t rune = 2;  // numbers of the library's items
    constexpr std::uint32_t blackCard = 3;
    bot_.perform("library.use", {{"sku_idx", blackCard}}, "library");
    bot_.perform("library.use", {{"sku_idx", rune}}, "library");
  }

  // Runes allow one more copy of a unit in decks.
  void spendRunes() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      bot_.perform("card.increase_limit", {{"card_id", id}}, "limits of cards");
    }
  }

  void spendHonor() {
    const bool mayJoinClans = bot_.level("bld_clanhall") > 0;
    if (!mayJoinClans) return;
    joinClan();
    bool isRankBought = true;
    while (isRankBought) isRankBought = tryToBuyNextRank();
    visitAltar();
  }

 private:
  // Returns false if nothing was bought, because the player can't afford the best wish yet.
  bool tryToFulfilBestWish() {
    std::vector<Wish> wishes = buildings();
    std::ranges::move(unitUpgrades(), std::back_inserter(wishes));
    std::ranges::move(fusions(), std::back_inserter(wishes));
    if (wishes.empty()) return false;

    const Wish& best = *std::ranges::min_element(wishes, {}, &Wish::pricePerBenefit);
    const bool isAffordable = best.price <= bot_.total("coins");
    if (!isAffordable) return false;
    return bot_.perform(best.operation, best.request, best.purpose);
  }

  // Returns the buildings that can be built or upgraded now.
  std::vector<Wish> buildings() {
    std::vector<Wish> wishes;
    for (const std::string& id : items_.buildings) {
      const bool isBuilt = bot_.level(id) > 0;
      const std::optional<std::uint32_t> price = isBuilt ? upgradePrice(id) : buildingPrice(id);
      if (!price) continue;
      const double pricePerBenefit = *price / benefitOfBuilding;  // to be compared with other wishes
      const char* const operation = isBuilt ? "building.upgrade" : "shop.purchase";
      wishes.push_back({pricePerBenefit, *price, operation, {{"sku_id", id}}, "buildings"});
    }
    return wishes;
  }

  // Returns the price of a new building. Not set if players can't buy it.
  std::optional<std::uint32_t> buildingPrice(const std::string& id) const {
    const auto offer = variables_.shop_pricelist.find(id);
    const bool isOffered = offer != variables_.shop_pricelist.end();
    const bool isForPlayers = runtime::holds(items_.allowed_buildings, id);  // others are for clans
    if (!isOffered || !isForPlayers) return {};
    return offer->second.price;
  }

  // Returns the price of the building's next level. Not set if it can't be upgraded now.
  std::optional<std::uint32_t> upgradePrice(const std::string& id) {
    const std::uint32_t level = bot_.level(id);
    const auto* upgrade = variables_.buildingUpgrade(id, /*level from 0=*/level - 1);
    if (!upgrade) return {};  // it has the highest level
    const bool isAllowed = id == "bld_castle" || level < bot_.level("bld_castle");
    if (!isAllowed || bot_.isBeingUpgraded(id)) return {};
    return upgrade->price;
  }

  // Returns the level of the forge or laboratory, from 0. Not set if the player can't use it now.
  std::optional<std::uint32_t> workshopLevel(const std::string& id) {
    if (bot_.isBeingUpgraded(id)) return {};
    const std::uint32_t level = bot_.level(id);  // from 1
    const bool isBuilt = level > 0;
    if (!isBuilt) return {};
    return level - 1;
  }

  // Returns the possible upgrades of the units that will be best in the end.
  std::vector<Wish> unitUpgrades() {
    const std::optional<std::uint32_t> forgeLevel = workshopLevel("bld_smith");
    std::vector<Wish> wishes;
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const auto upgrade = lobby::cardUpgrade(variables_, kind, bot_.unitLevelFromZero(id), forgeLevel);
      if (upgrade.price == 0) continue;  // no upgrade is possible
      const double expectedBenefit = benefitOfUpgrade(kind) * upgrade.chance / 100;
      const double pricePerBenefit = upgrade.price / expectedBenefit;

      constexpr std::uint32_t reserve = 3;
      const bool usesCatalysts = bot_.total("catalysts") >= upgrade.catalysts + reserve;
      const Record request = {{"id", id}, {"use_catalyst", usesCatalysts}};
      wishes.push_back({pricePerBenefit, upgrade.price, "unit_card.upgrade", request, "units"});
    }
    return wishes;
  }

  // Returns the benefit if an upgrade succeeds: all corners of all copies rise by 1.
  static double benefitOfUpgrade(const lobby::InventoryUnitCardSKU& unit) {
    const auto isUsed = [](std::uint32_t corner) { return corner > 0; };
    const auto numCorners = static_cast<double>(std::ranges::count_if(unit.default_corners, isUsed));
    return std::max(benefitOfCorner * numCorners * unit.limit, leastBenefit);
  }

  // Returns the fused cards that the player lacks and can make now.
  std::vector<Wish> fusions() {
    const std::optional<std::uint32_t> laboratoryLevel = workshopLevel("bld_alchemylab");
    if (!laboratoryLevel) return {};
    const int highestTier = variables_.buildingValue("bld_alchemylab", *laboratoryLevel);
    return bot_.readPlayer([&](const Player& player) {
      std::vector<Wish> wishes;
      for (const auto& [id, recipe] : variables_.fusing_recipes) {
        const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
        if (player.ownsCard(id)) continue;
        const bool isTierAllowed = static_cast<int>(kind.tier) <= highestTier;
        if (!isTierAllowed || !knowsRecipe(player, kind)) continue;
        if (!hasIngredients(player, kind, recipe)) continue;

        const std::uint32_t price = lobby::fusingPrice(variables_, kind);
        const double pricePerBenefit = price / benefitOfFusion;
        const auto& [baseUnit, goldenCard] = recipe;
        const Record request = {{"desired_sku", id}, {"recipe", baseUnit + "+" + goldenCard}};
        wishes.push_back({pricePerBenefit, price, "fuse.card", request, "fusing"});
      }
      return wishes;
    });
  }

  static bool knowsRecipe(const Player& player, const lobby::InventoryUnitCardSKU& fused) {
    const bool isAllowedInLeague = fused.tier <= lobby::highestTierIn(player.league());
    if (!isAllowedInLeague) return false;
    const bool isKnownToAll = fused.subtier <= lobby::CardSubtierType::SUBTIER_FUSE1;
    if (isKnownToAll) return true;

    // Other recipes have to be found in the dungeon.
    const std::string foundRecipes = toText(member(player.user(), "fuse2_recipes"));  // "c_red_a;c_blue_b"
    return runtime::holds(runtime::split(foundRecipes, ";"), fused.id);
  }

  bool hasIngredients(const Player& player, const lobby::InventoryUnitCardSKU& fused,
                      const std::array<std::string, 2>& recipe) const {
    const auto& [baseUnit, goldenCard] = recipe;
    const std::uint32_t baseLevel = player.itemValue(baseUnit, ItemKey::LEVEL) + 1;  // counted from 1
    if (baseLevel < fused.tier) return false;
    const bool isBlack = player.hasBlack(goldenCard);  // isn't used up
    return isBlack || player.amountOf(goldenCard) >= goldenCardsFor(fused);
  }

  // Returns how many copies of the golden card the fusion uses up.
  std::uint32_t goldenCardsFor(const lobby::InventoryUnitCardSKU& fused) const {
    const bool isSecondFusion = fused.subtier > lobby::CardSubtierType::SUBTIER_FUSE1;
    if (isSecondFusion) return fused.tier * variables_.FUSE2_RESOURCES_MOD;
    return fused.tier;
  }

  bool tryToBuyBooster(const char* id) { return bot_.perform("shop.purchase", {{"sku_id", id}}, "boosters"); }

  // A skill costs as many tomes as the card's tier. Emeralds replace those that the player lacks. Returns
  // false if there aren't enough emeralds for the next skill.
  bool tryToUnlockSkills() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const bool isUnlocked =
          bot_.readPlayer([&](const Player& player) { return player.itemValue(id, ItemKey::SKILL) > 0; });
      const bool hasLockedSkill = !kind.tierless() && !isUnlocked;
      if (!hasLockedSkill) continue;

      const std::uint32_t tomes = std::min(bot_.total("tomes"), kind.tier);
      const bool isPaid = bot_.perform("unit_card.unlock_skill", {{"id", id}, {"tomes", tomes}}, "skills");
      if (!isPaid) return false;
    }
    return true;
  }

  void upgradeAsOftenAsPossible(const std::string& spellOrWeapon) {
    const std::string purpose = "spells and weapons";  // under which the bot adds up the costs
    bool isUpgraded = true;
    while (isUpgraded) {  // until the server rejects the request
      isUpgraded = bot_.perform("support_card.upgrade", {{"id", spellOrWeapon}}, purpose);
    }
  }

  // Returns how many copies of a golden card aren't needed.
  std::uint32_t spareCopies(const Player& player, const std::string& goldenCard) const {
    if (player.hasBlack(goldenCard)) return 0;  // black cards can't be dissolved
    const std::uint32_t numOwned = player.amountOf(goldenCard);
    const std::uint32_t numNeeded = neededForFusions(player, goldenCard);
    return numOwned > numNeeded ? numOwned - numNeeded : 0;
  }

  // Returns how many copies of a golden card are needed to fuse all units that the player lacks.
  std::uint32_t neededForFusions(const Player& player, const std::string& goldenCard) const {
    std::uint32_t sum = 0;
    for (const auto& [id, recipe] : variables_.fusing_recipes) {
      const auto& [baseUnit, neededGoldenCard] = recipe;
      const bool isNeeded = neededGoldenCard == goldenCard && !player.ownsCard(id);
      if (!isNeeded) continue;
      const auto& fused = *items_.find<lobby::InventoryUnitCardSKU>(id);
      sum += goldenCardsFor(fused);
    }
    return sum;
  }

  // Joins the first clan that accepts the player.
  void joinClan() {
    const bool hasClan = bot_.readPlayer([](const Player& player) { return player.clan() != nullptr; });
    if (hasClan) return;
    for (const auto& [tag, clan] : bot_.rules.value("clans").items()) {
      const bool hasJoined = bot_.perform("clan: join", {{"tag", tag}}, "clan");
      if (hasJoined) return;
    }
  }

  // Ranks from the clan's shop increase all coins that are earned.
  bool tryToBuyNextRank() {
    const std::uint32_t rank = bot_.readPlayer([](const Player& player) { return player.amountOf("mrank"); });
    const std::string nextRank = "mrank_" + std::to_string(rank + 1);
    const std::string purpose = "ranks";  // under which the bot adds up the costs
    return bot_.perform("clan: shop_purchase", {{"sku_id", nextRank}}, purpose);
  }

  // The altar raises a card beyond the forge's highest level, once a visit.
  void visitAltar() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      const bool isRaised = tryToRaiseAtAltar(id);
      if (isRaised) return;
    }
  }

  // Raises a unit by one level. Another one of the same tier and level is sacrificed, and returns to the
  // lowest level. Returns false if there is none, or if the clan's altar rejects the element.
  bool tryToRaiseAtAltar(const std::string& id) {
    const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
    if (kind.tierless()) return false;
    const std::uint32_t highestInForge = lobby::cardMaxLevel(variables_, kind) + 1;  // from 1, as level()
    const bool canForgeRaiseIt = bot_.level(id) < highestInForge;
    if (canForgeRaiseIt) return false;

    for (const std::string& other : items_.cards_by_tier[kind.tier].units) {
      const bool hasSameLevel = bot_.level(other) == bot_.level(id);
      if (other == id || !hasSameLevel) continue;
      const bool isRaised = bot_.perform("card: sacrifice", {{"id", id}, {"victim_id", other}}, "altar");
      if (isRaised) return true;
    }
    return false;
  }

  Bot& bot_;
  const lobby::ServerVariables& variables_;
  const lobby::AllItemsDatabase& items_;
};

}  // namespace

void spend(Bot& bot) {
  Shopping shopping(bot);
  shopping.spendCoins();
  shopping.spendEmeralds();
  shopping.dissolveSpareGoldenCards();
  shopping.spendScrolls();
  shopping.spendRunes();
  shopping.spendHonor();
}

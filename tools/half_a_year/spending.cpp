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

  void spendCoins() {
    while (fulfilBestWish()) continue;
    constexpr std::uint32_t reserve = 1200, plenty = 50'000;
    const int mostBoosters = bot_.total("coins") > plenty ? 10 : 3;
    for (int i = 0; i < mostBoosters && bot_.total("coins") > reserve; ++i) buyBooster("booster_1");
  }

  void spendEmeralds() {
    while (bot_.perform("trophy.unlock_slot", {}, "places for chests")) continue;
    if (!unlockSkills()) return;  // saves for the next skill
    constexpr std::uint32_t reserve = 120;
    while (bot_.total("emeralds") > reserve && buyBooster("booster_3")) continue;
  }

  // Golden cards that no fusion needs become scrolls.
  void dissolveSpareGoldenCards() {
    for (const std::string& id : items_.special_cards) {
      const std::uint32_t spare = bot_.readPlayer([&](const Player& player) {
        if (player.hasBlack(id)) return 0u;  // black cards can't be dissolved
        const std::uint32_t owned = player.amountOf(id);
        return owned - std::min(owned, neededForFusions(player, id));
      });
      for (std::uint32_t i = 0; i < spare; ++i)
        bot_.perform("card.dissipate", {{"card_id", id}}, "golden cards");
    }
  }

  // Scrolls make spells and weapons stronger, and buy black cards and runes in the library.
  void spendScrolls() {
    const std::uint32_t topTier = bot_.readPlayer([](const Player& player) { return player.league() + 1; });
    const lobby::CategorizedCardSet& bestCards = items_.cards_by_tier[topTier];  // that the league allows
    for (const auto* cards : {&bestCards.spells, &bestCards.weapons})
      for (const std::string& id : *cards)
        while (bot_.perform("support_card.upgrade", {{"id", id}}, "spells and weapons")) continue;
    constexpr std::uint32_t rune = 2, blackCard = 3;  // numbers of the library's items
    for (const std::uint32_t item : {blackCard, rune})
      bot_.perform("library.use", {{"sku_idx", item}}, "library");
  }

  // Runes allow one more copy of a unit in decks.
  void spendRunes() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest))
      bot_.perform("card.increase_limit", {{"card_id", id}}, "limits of cards");
  }

  void spendHonor() {
    const bool mayJoinClans = bot_.level("bld_clanhall") > 0;
    if (!mayJoinClans) return;
    joinClan();
    while (buyNextRank()) continue;
    visitAltar();
  }

 private:
  // Returns false if nothing was bought, because the player can't afford the best wish yet.
  bool fulfilBestWish() {
    std::vector<Wish> wishes = buildings();
    std::ranges::move(unitUpgrades(), std::back_inserter(wishes));
    std::ranges::move(fusions(), std::back_inserter(wishes));
    const auto best = std::ranges::min_element(wishes, {}, &Wish::pricePerBenefit);
    if (best == wishes.end() || best->price > bot_.total("coins")) return false;
    return bot_.perform(best->operation, best->request, best->purpose);
  }

  std::vector<Wish> buildings() {
    std::vector<Wish> wishes;
    const auto wish = [&](const char* operation, const std::string& building, std::uint32_t price) {
      const double pricePerBenefit = price / benefitOfBuilding;  // to be compared with other wishes
      wishes.push_back({pricePerBenefit, price, operation, {{"sku_id", building}}, "buildings"});
    };
    for (const std::string& id : items_.buildings) {
      const std::uint32_t level = bot_.level(id);  // from 1; 0 if it isn't built yet
      if (level == 0) {
        const auto offer = variables_.shop_pricelist.find(id);
        const bool isOffered =
            offer != variables_.shop_pricelist.end() && runtime::holds(items_.allowed_buildings, id);
        if (isOffered) wish("shop.purchase", id, offer->second.price);
        continue;
      }
      const auto* upgrade = variables_.buildingUpgrade(id, /*level from 0=*/level - 1);
      const bool isAllowed = id == "bld_castle" || bot_.level("bld_castle") > level;
      if (upgrade && isAllowed && !bot_.isBeingUpgraded(id)) wish("building.upgrade", id, upgrade->price);
    }
    return wishes;
  }

  // Returns the level of the forge or laboratory, from 0. Not set if the player can't use it now.
  std::optional<std::uint32_t> workshopLevel(const std::string& id) {
    const std::uint32_t level = bot_.isBeingUpgraded(id) ? 0 : bot_.level(id);
    return level > 0 ? std::optional(level - 1) : std::nullopt;
  }

  std::vector<Wish> unitUpgrades() {
    const std::optional<std::uint32_t> forgeLevel = workshopLevel("bld_smith");
    std::vector<Wish> wishes;
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const auto upgrade = lobby::cardUpgrade(variables_, kind, bot_.unitLevelFromZero(id), forgeLevel);
      if (upgrade.price == 0) continue;  // no upgrade is possible
      const auto corners = std::ranges::count_if(kind.default_corners, [](auto value) { return value > 0; });
      // All corners of all copies rise by 1, if the upgrade succeeds. Catalysts aren't considered.
      const double benefitOfSuccess = std::max(benefitOfCorner * double(corners) * kind.limit, leastBenefit);
      const double pricePerBenefit = upgrade.price / (benefitOfSuccess * upgrade.chance / 100);
      constexpr std::uint32_t reserve = 3;
      const bool usesCatalysts = bot_.total("catalysts") >= upgrade.catalysts + reserve;
      const Record request = {{"id", id}, {"use_catalyst", usesCatalysts}};
      wishes.push_back({pricePerBenefit, upgrade.price, "unit_card.upgrade", request, "units"});
    }
    return wishes;
  }

  std::vector<Wish> fusions() {
    const std::optional<std::uint32_t> laboratoryLevel = workshopLevel("bld_alchemylab");
    if (!laboratoryLevel) return {};
    const int highestTier = variables_.buildingValue("bld_alchemylab", *laboratoryLevel);
    return bot_.readPlayer([&](const Player& player) {
      std::vector<Wish> wishes;
      for (const auto& [id, recipe] : variables_.fusing_recipes) {
        const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
        if (player.ownsCard(id) || highestTier < static_cast<int>(kind.tier)) continue;
        if (!knowsRecipe(player, kind) || !hasIngredients(player, kind, recipe)) continue;
        const std::uint32_t price = lobby::fusingPrice(variables_, kind);
        const auto& [baseUnit, goldenCard] = recipe;
        const double pricePerBenefit = price / benefitOfFusion;
        const Record request = {{"desired_sku", id}, {"recipe", baseUnit + "+" + goldenCard}};
        wishes.push_back({pricePerBenefit, price, "fuse.card", request, "fusing"});
      }
      return wishes;
    });
  }

  static bool knowsRecipe(const Player& player, const lobby::InventoryUnitCardSKU& fused) {
    if (fused.tier > player.league() + 1) return false;
    const bool isKnownToAll = fused.subtier <= lobby::CardSubtierType::SUBTIER_FUSE1;
    if (isKnownToAll) return true;  // others have to be found in the dungeon
    return runtime::holds(runtime::split(toText(member(player.user(), "fuse2_recipes")), ";"), fused.id);
  }

  bool hasIngredients(const Player& player, const lobby::InventoryUnitCardSKU& fused,
                      const std::array<std::string, 2>& recipe) const {
    const auto& [baseUnit, goldenCard] = recipe;
    const std::uint32_t baseLevel = player.itemValue(baseUnit, ItemKey::LEVEL) + 1;  // counted from 1
    const bool isBlack = player.hasBlack(goldenCard);                                // isn't used up
    return baseLevel >= fused.tier && (isBlack || player.amountOf(goldenCard) >= goldenCardsFor(fused));
  }

  std::uint32_t goldenCardsFor(const lobby::InventoryUnitCardSKU& fused) const {
    const bool isSecondFusion = fused.subtier > lobby::CardSubtierType::SUBTIER_FUSE1;
    return fused.tier * (isSecondFusion ? variables_.FUSE2_RESOURCES_MOD : 1);
  }

  bool buyBooster(const char* id) { return bot_.perform("shop.purchase", {{"sku_id", id}}, "boosters"); }

  // A skill costs as many tomes as the card's tier. Emeralds replace those that the player lacks. Returns
  // false if there aren't enough emeralds for the next skill.
  bool unlockSkills() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const bool isUnlocked =
          bot_.readPlayer([&](const Player& player) { return player.itemValue(id, ItemKey::SKILL) > 0; });
      if (kind.tierless() || isUnlocked) continue;
      const std::uint32_t tomes = std::min(bot_.total("tomes"), kind.tier);
      if (!bot_.perform("unit_card.unlock_skill", {{"id", id}, {"tomes", tomes}}, /*purpose=*/"skills"))
        return false;
    }
    return true;
  }

  std::uint32_t neededForFusions(const Player& player, const std::string& goldenCard) const {
    std::uint32_t sum = 0;
    for (const auto& [id, recipe] : variables_.fusing_recipes) {
      const auto& [baseUnit, neededGoldenCard] = recipe;
      if (neededGoldenCard == goldenCard && !player.ownsCard(id))
        sum += goldenCardsFor(*items_.find<lobby::InventoryUnitCardSKU>(id));
    }
    return sum;
  }

  void joinClan() {
    const bool hasClan = bot_.readPlayer([](const Player& player) { return player.clan() != nullptr; });
    if (hasClan) return;
    for (const auto& [tag, clan] : bot_.rules.value("clans").items())
      if (bot_.perform("clan: join", {{"tag", tag}}, "clan")) return;
  }

  // Ranks from the clan's shop increase all coins that are earned.
  bool buyNextRank() {
    const auto rank = bot_.readPlayer([](const Player& player) { return player.amountOf("mrank"); });
    return bot_.perform("clan: shop_purchase", {{"sku_id", "mrank_" + std::to_string(rank + 1)}}, "ranks");
  }

  // The altar raises a card beyond the forge's highest level, once a visit.
  void visitAltar() {
    for (const std::string& id : bot_.bestUnits(Bot::UnitLevel::highest))
      if (raiseAtAltar(id)) return;
  }

  // Raises a unit by one level. Another one of the same tier and level is sacrificed, and returns to the
  // lowest level. Returns false if there is none, or if the clan's altar rejects the element.
  bool raiseAtAltar(const std::string& id) {
    const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
    if (kind.tierless()) return false;
    const std::uint32_t highestInForge = lobby::cardMaxLevel(variables_, kind) + 1;  // from 1, as level()
    if (bot_.level(id) < highestInForge) return false;  // the forge can still raise it
    for (const std::string& other : items_.cards_by_tier[kind.tier].units) {
      if (other == id || bot_.level(other) != bot_.level(id)) continue;
      if (bot_.perform("card: sacrifice", {{"id", id}, {"victim_id", other}}, "altar")) return true;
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

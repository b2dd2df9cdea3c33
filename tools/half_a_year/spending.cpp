// Buys what is worth most for its price, and saves for it if necessary.
#include <algorithm>

#include "life.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"
#include "runtime/text.h"

using runtime::member, runtime::Record, runtime::toText;
using server::Player;

namespace {

struct Wish {
  double priceByBenefit;  // the lowest is bought first
  std::uint32_t price;
  const char* operation;
  Record request;
  const char* purpose;
};

class Shopping {
 public:
  explicit Shopping(Life& life) : life_(life), variables_(life.rules.variables), items_(life.rules.items) {}

  void spendCoins() {
    for (;;) {
      std::vector<Wish> wishes = buildings();
      for (const auto others : {&Shopping::units, &Shopping::fusions}) {
        std::ranges::move((this->*others)(), std::back_inserter(wishes));
      }
      const auto first = std::ranges::min_element(wishes, {}, &Wish::priceByBenefit);
      if (first == wishes.end() || first->price > life_.total("coins")) break;
      if (life_.ask(first->operation, first->request, first->purpose).is_null()) break;
    }
    constexpr std::uint32_t reserve = 1200, plenty = 50'000;
    const int most = life_.total("coins") > plenty ? 10 : 3;
    for (int i = 0; i < most && life_.total("coins") > reserve; ++i) buyBooster("booster_1");
  }

  void spendEmeralds() {
    while (!life_.ask("trophy.unlock_slot", {}, "places for chests").is_null()) {
    }
    for (const std::string& id : life_.bestUnits(Life::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const bool isSkilled = life_.look([&](const Player& player) { return player.itemNumber(id, "S") > 0; });
      if (kind.tierless() || isSkilled) continue;
      const std::uint32_t tomes = std::min(life_.total("tomes"), kind.tier);
      if (life_.ask("unit_card.unlock_skill", {{"id", id}, {"tomes", tomes}}, "skills").is_null()) return;
    }
    constexpr std::uint32_t reserve = 120;
    while (life_.total("emeralds") > reserve && buyBooster("booster_3")) {
    }
  }

  // Turns golden cards that no fusion needs into scrolls, which make spells and weapons stronger.
  void spendScrolls() {
    for (const std::string& id : items_.special_cards) {
      const auto spare = life_.look([&](const Player& player) {
        const std::uint32_t owned = player.itemNumber(id, "L") > 0 ? 0 : player.itemNumber(id);
        return owned - std::min(owned, needed(player, id));
      });
      for (std::uint32_t i = 0; i < spare; ++i)
        life_.ask("card.dissipate", {{"card_id", id}}, "golden cards");
    }
    const std::uint32_t tier = life_.look([](const Player& player) { return player.league() + 1; });
    for (const auto* cards : {&items_.cards_by_tier[tier].spells, &items_.cards_by_tier[tier].weapons}) {
      for (const std::string& id : *cards) {
        while (!life_.ask("support_card.upgrade", {{"id", id}}, "spells and weapons").is_null()) {
        }
      }
    }
    constexpr std::uint32_t rune = 2, blackCard = 3;  // numbers of the library's items
    for (const std::uint32_t good : {blackCard, rune})
      life_.ask("library.use", {{"sku_idx", good}}, "library");
    for (const std::string& id : life_.bestUnits(Life::UnitLevel::highest)) {
      life_.ask("card.increase_limit", {{"card_id", id}}, "limits of cards");
    }
  }

  // Joining a clan needs the clan hall. Ranks from the clan's shop increase all coins that are earned.
  void spendHonor() {
    if (life_.level("bld_clanhall") == 0) return;
    const bool isAlone = life_.look([](const Player& player) { return !player.clan(); });
    for (const auto& [tag, clan] : life_.rules.value("clans").items()) {
      if (!isAlone || !life_.ask("clan: join", {{"tag", tag}}, "clan").is_null()) break;
    }
    const auto buyRank = [&] {
      const auto rank = life_.look([](const Player& player) { return player.itemNumber("mrank"); });
      return !life_.ask("clan: shop_purchase", {{"sku_id", "mrank_" + std::to_string(rank + 1)}}, "ranks")
                  .is_null();
    };
    while (buyRank()) {
    }
    visitAltar();
  }

 private:
  // Raises cards beyond the forge's highest level: of two cards of the same tier and level one rises, and the
  // other is reset. Each clan's altar rejects one element.
  void visitAltar() {
    const std::vector<std::string> best = life_.bestUnits(Life::UnitLevel::highest);
    const auto offer = [&](const std::string& id) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      if (kind.tierless() || life_.level(id) <= lobby::cardMaxLevel(variables_, kind)) return false;
      return std::ranges::any_of(items_.cards_by_tier[kind.tier].units, [&](const std::string& other) {
        return other != id && life_.level(other) == life_.level(id) &&
               !life_.ask("card: sacrifice", {{"id", id}, {"victim_id", other}}, "altar").is_null();
      });
    };
    for (const std::string& id : best) {
      if (offer(id)) return;
    }
  }

  std::vector<Wish> buildings() {
    constexpr double inverseBenefit = 0.5;
    std::vector<Wish> wishes;
    for (const std::string& id : items_.buildings) {
      const std::uint32_t level = life_.level(id);
      const auto price = variables_.shop_pricelist.find(id);
      if (level == 0 && price != variables_.shop_pricelist.end() &&
          runtime::holds(items_.allowed_buildings, id)) {
        const std::uint32_t coins = price->second.price;
        wishes.push_back({coins * inverseBenefit, coins, "shop.purchase", {{"sku_id", id}}, "buildings"});
      }
      const auto* upgrade = level > 0 ? variables_.buildingUpgrade(id, level - 1) : nullptr;
      const bool isAllowed = id == "bld_castle" || life_.level("bld_castle") > level;
      if (!upgrade || !isAllowed || life_.isBusy(id)) continue;
      wishes.push_back({upgrade->price * inverseBenefit,
                        upgrade->price,
                        "building.upgrade",
                        {{"sku_id", id}},
                        "buildings"});
    }
    return wishes;
  }

  std::optional<std::uint32_t> workshop(const std::string& id) {
    const std::uint32_t level = life_.isBusy(id) ? 0 : life_.level(id);
    return level > 0 ? std::optional(level - 1) : std::nullopt;
  }

  std::vector<Wish> units() {
    const auto forge = workshop("bld_smith");
    std::vector<Wish> wishes;
    for (const std::string& id : life_.bestUnits(Life::UnitLevel::highest)) {
      const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
      const std::uint32_t level = std::max(life_.level(id), 1u) - 1;
      const lobby::CardUpgrade upgrade = lobby::cardUpgrade(variables_, kind, level, forge);
      if (upgrade.price == 0) continue;
      const auto corners =
          std::ranges::count_if(kind.default_corners, [](auto corner) { return corner > 0; });
      const double gain = std::max(0.25 * double(corners) * kind.limit, 0.5) * upgrade.chance / 100;
      const bool isCatalysed = life_.total("catalysts") >= upgrade.catalysts + 3;
      wishes.push_back({upgrade.price / gain,
                        upgrade.price,
                        "unit_card.upgrade",
                        {{"id", id}, {"use_catalyst", isCatalysed}},
                        "units"});
    }
    return wishes;
  }

  // How many golden cards a fusion takes
  std::uint32_t ingredients(const lobby::InventoryUnitCardSKU& kind) const {
    return kind.tier *
           (kind.subtier > lobby::CardSubtierType::SUBTIER_FUSE1 ? variables_.FUSE2_RESOURCES_MOD : 1);
  }
  std::uint32_t needed(const Player& player, const std::string& special) const {
    std::uint32_t sum = 0;
    for (const auto& [id, recipe] : variables_.fusing_recipes) {
      if (recipe[1] == special && !player.ownsCard(id))
        sum += ingredients(*items_.find<lobby::InventoryUnitCardSKU>(id));
    }
    return sum;
  }

  std::vector<Wish> fusions() {
    constexpr double inverseBenefit = 0.5;
    const auto laboratory = workshop("bld_alchemylab");
    if (!laboratory) return {};
    return life_.look([&](const Player& player) {
      std::vector<Wish> wishes;
      for (const auto& [id, recipe] : variables_.fusing_recipes) {
        const auto& kind = *items_.find<lobby::InventoryUnitCardSKU>(id);
        const std::string &base = recipe[0], &special = recipe[1];
        const bool isKnown = kind.subtier <= lobby::CardSubtierType::SUBTIER_FUSE1 ||
                             toText(member(player.user(), "fuse2_recipes")).find(id) != std::string::npos;
        const bool isPossible =
            isKnown && !player.ownsCard(id) && kind.tier <= player.league() + 1 &&
            variables_.buildingValue("bld_alchemylab", *laboratory) >= static_cast<int>(kind.tier) &&
            player.itemNumber(base, "L") + 1 >= kind.tier &&
            (player.itemNumber(special, "L") > 0 || player.itemNumber(special) >= ingredients(kind));
        if (!isPossible) continue;
        const std::uint32_t price = lobby::fusingPrice(variables_, kind);
        wishes.push_back({price * inverseBenefit,
                          price,
                          "fuse.card",
                          {{"desired_sku", id}, {"recipe", base + "+" + special}},
                          "fusing"});
      }
      return wishes;
    });
  }

  bool buyBooster(const char* id) {
    return !life_.ask("shop.purchase", {{"sku_id", id}}, "boosters").is_null();
  }

  Life& life_;
  const lobby::ServerVariables& variables_;
  const lobby::AllItemsDatabase& items_;
};

}  // namespace

void spend(Life& life) {
  Shopping shopping(life);
  shopping.spendCoins();
  shopping.spendEmeralds();
  shopping.spendScrolls();
  shopping.spendHonor();
}

#include "lobby/dialogs/dialog_building.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"

namespace lobby {

namespace {

// Shows the building on the pad, larger than on the board. Clan buildings are scaled less, since their
// pictures are twice as large.
void showPicture(Symbol& dialog, ItemIcons& icons, const InventoryBuildingSKU& kind, const Clan* clan) {
  const ItemIcons::Icon picture = icons.createIcon(kind, 0, 0);  // icons of buildings ignore the size
  picture->setScale(clan ? 0.65 : 1.3);
  dialog.removeChild("wg_picture");
  const int above_frame = dialog.childIndex(dialog.displayObject("wg_pad_frame")) + 1;
  dialog.addChild(picture, "wg_picture", /*x=*/0, /*y=*/0, above_frame);
  const runtime::Point pad_center = dialog.displayObject("wg_pad").getBounds(&dialog).center();
  const runtime::Rectangle bounds = picture->getBounds(&dialog);
  picture->x = pad_center.x - bounds.center().x;
  // A building's origin is at its foot, which is a third of its height below the pad's center.
  picture->y = pad_center.y + 0.35 * bounds.height;
}

std::string priceText(std::uint32_t price) {
  static constexpr std::size_t longest = 9;
  const std::string text = core::FormatPrice(price);
  return text.size() <= longest ? text : core::FormatAndFitValue(price, longest);
}

// Whether the player can build and upgrade. `clan` is null for the player's own buildings.
bool mayDecide(const GameSession& session, const Clan* clan) {
  return !clan || clan->leader_qvuid == session.user.qvuid();
}

struct UpgradeCheck {
  bool isAllowed;
  std::string reason = {};  // why it isn't; empty if no text would help
};

UpgradeCheck checkCitadelUpgrade(const GameSession& session, const Clan& clan, std::uint32_t citadel_level) {
  const core::Language& language = session.language;
  const ItemIds& required = session.items.required_clan_buildings_for_citadel_upgrade;
  const auto isBuilt = [&](std::string_view id) { return clan.inventoryBuilding(id); };
  if (!std::ranges::all_of(required, isBuilt))
    return {false,
            std::string(language.tr("Необходимо построить все здания", "All buildings are required."))};

  const auto isTooLow = [&](std::string_view id) {
    return clan.inventoryBuilding(id)->level() < citadel_level;
  };
  if (std::ranges::any_of(required, isTooLow)) {
    const std::uint32_t level = citadel_level + 1;  // as in texts, which count levels from 1
    return {false,
            language.tr("Необходим ур. %1 всех зданий", "All buildings must reach level %1.", {level})};
  }
  return {.isAllowed = true};
}

UpgradeCheck checkUpgrade(const GameSession& session, const InventoryBuilding& building, const Clan* clan) {
  const core::Language& language = session.language;
  const std::string& kind = building.sku().id;
  const std::uint32_t level = building.level();
  const std::uint32_t next_level = level + 2;  // as in texts, which count levels from 1
  if (clan && kind == ClanBuildingType::CITADEL) return checkCitadelUpgrade(session, *clan, level);

  if (clan) {
    const InventoryBuilding* citadel = clan->inventoryBuilding(ClanBuildingType::CITADEL);
    if (citadel && citadel->level() > level) return {.isAllowed = true};
    return {false, language.tr("Необходима Цитадель ур. %1", "Citadel level %1 required.", {next_level})};
  }

  if (kind == BuildingType::CASTLE) return {.isAllowed = true};
  const std::uint32_t castle_level = session.user.inventoryBuilding(BuildingType::CASTLE)->level();
  if (castle_level > level) return {.isAllowed = true};
  const bool canCastleBeUpgraded = session.server_vars.buildingUpgrade(BuildingType::CASTLE, castle_level);
  if (!canCastleBeUpgraded) return {.isAllowed = false};  // there is no higher castle to ask for
  return {false, language.tr("Необходим Замок ур. %1", "Castle level %1 required.", {next_level})};
}

std::string describeMine(const GameSession& session, const InventoryBuildingMine& mine) {
  const std::string& kind = mine.sku().id;
  const core::Language& language = session.language;
  const ServerVariables& variables = session.server_vars;
  const Clan* clan = session.user_clan();
  const InventoryBuilding* masonry = clan ? clan->inventoryBuilding(ClanBuildingType::MASONRY) : nullptr;
  const auto masonry_level = masonry ? std::optional(masonry->level()) : std::nullopt;
  const auto minutes =
      static_cast<std::int32_t>(std::ceil(variables.mineMinutes(kind, mine.level(), masonry_level)));
  const std::int32_t num_slots = variables.buildingValue(kind, mine.level(), ServerVariables::MINE_SLOTS);
  return language.tr(
      "Добыча %1:\n%2 за %3 (%4 для шахтеров)", "Mines %1:\n%2 in %3 (%4 for miners)",
      {language.tr(BuildingKind::of(kind).effect),
       language.trCount(static_cast<std::int32_t>(session.mineReward(mine)), {"штука", "штуки", "штук"},
                        {"piece", "pieces", "pieces"}),
       language.trCount(minutes, {"минута", "минуты", "минут"}, {"minute", "minutes", "minutes"}),
       language.trCount(num_slots, {"слот", "слота", "слотов"}, {"slot", "slots", "slots"})});
}

// What the building's level yields, such as "3 points"
std::string effectValue(const GameSession& session, const InventoryBuilding& building) {
  const std::string& id = building.sku().id;
  const std::int32_t number = session.server_vars.buildingValue(id, building.level());
  const BuildingKind::Value type = BuildingKind::of(id).value;
  if (type == BuildingKind::LEVEL) return std::to_string(building.level() + 1);
  if (type == BuildingKind::POINTS)
    return session.language.trCount(number, {"очко", "очка", "очков"}, {"point", "points", "points"});
  if (type == BuildingKind::TIER) {
    const auto tier = std::clamp<std::int32_t>(number, 0, CardTierType::NUM_TIERS - 1);
    return std::string(session.language.tr(CardTierType::tier_names[static_cast<std::size_t>(tier)]));
  }
  return std::to_string(number);
}

std::string describe(const GameSession& session, const InventoryBuilding& building) {
  if (const auto* mine = dynamic_cast<const InventoryBuildingMine*>(&building))
    return describeMine(session, *mine);
  const core::Language& language = session.language;
  const std::string& id = building.sku().id;
  std::string text = language.tr(BuildingKind::of(id).effect, {effectValue(session, building)});

  if (id != BuildingType::WAREHOUSE) return text;
  const std::int32_t time_saved =
      session.server_vars.buildingValue(id, building.level(), ServerVariables::CHEST_TIME_SAVED);
  if (time_saved != 0)
    text += " " + language.tr("Ларцы открываются быстрее: -%1% времени.", "Chests open in %1% less time.",
                              {time_saved});
  return text;
}

}  // namespace

void Dialog_MissingBuildingInfo::fillup(ItemIcons& icons, const GameSession& session,
                                        const InventoryBuildingSKU& kind, std::uint32_t price,
                                        const Clan* clan) {
  showPicture(*this, icons, kind, clan);
  lbl_name_.setText(kind.name);
  lbl_desc_.setText(kind.description);
  lbl_price_coins_.setText(priceText(price));
  btn_buy.setEnabled(mayDecide(session, clan));
}

void Dialog_BuildingInfo::fillup(ItemIcons& icons, const GameSession& session,
                                 const InventoryBuilding& building, const Clan* clan) {
  const core::Language& language = session.language;
  const InventoryBuildingSKU& kind = building.sku();
  showPicture(*this, icons, kind, clan);
  lbl_name_.setText(kind.name);
  lbl_level_.setText(language.tr("ур. %1", "Lvl. %1", {building.level() + 1}));
  lbl_desc_.setText(describe(session, building));
  btn_enter.visible = kind.can_enter_into_it;

  const UpgradeCheck check = checkUpgrade(session, building, clan);
  lbl_error_.visible = !check.reason.empty();
  if (lbl_error_.visible) lbl_error_.setText(check.reason);
  // A member, which btn_upgrade's click handler reads
  upgrade = check.isAllowed ? session.server_vars.buildingUpgrade(kind.id, building.level()) : nullptr;
  lbl_upgrade_coins_.setText(upgrade ? priceText(upgrade->price) : "---");
  btn_upgrade.setEnabled(upgrade && mayDecide(session, clan));
}

std::string builtText(const GameSession& session, const InventoryBuildingSKU& kind) {
  const core::Language& language = session.language;
  std::string text = language.tr("Вы построили здание «%1»!", "You've built the '%1'!", {kind.name});
  const bool hasUpgrades = session.server_vars.buildingUpgrade(kind.id, /*level=*/0);
  if (hasUpgrades)
    text += language.tr(" Улучшайте его, и пользы будет больше.", " Upgrades will make it do more.");
  return text;
}

}  // namespace lobby

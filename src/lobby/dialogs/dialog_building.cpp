#include "lobby/dialogs/dialog_building.h"

#include <algorithm>
#include <cmath>

#include "core/formats.h"
#include "gui/tools.h"
#include "lobby/rules/building_kinds.h"
#include "lobby/rules/enums.h"

namespace lobby {

namespace {

// Shows the building on the pad, larger than on the board. Clan buildings are scaled less, since their
// pictures are twice as large.
void showPicture(Symbol& dialog, ItemIcons& icons, const InventoryBuildingSKU& kind, const Clan* clan) {
  const ItemIcons::Icon picture = icons.createIcon(kind, 0, 0);  // icons of buildings ignore the size
  picture->setScale(clan ? 0.65 : 1.3);
  const runtime::Point pad_center = dialog.displayObject("wg_pad").getBounds(&dialog).center();
  // Measured after scaling. getBounds can't be used, since the picture isn't in the dialog yet.
  const runtime::Rectangle scaled_bounds = *picture->contentBounds(picture->matrix());
  const double x = pad_center.x - scaled_bounds.center().x;
  const double foot_below_center = 0.35 * scaled_bounds.height;
  const double y = pad_center.y + foot_below_center;  // a building's origin is at its foot
  dialog.removeChild("wg_picture");
  const int above_frame = dialog.childIndex(dialog.displayObject("wg_pad_frame")) + 1;
  dialog.addChild(picture, "wg_picture", x, y, above_frame);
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

// The reason why the clan's citadel can't be upgraded; not set if it can be.
std::optional<std::string> obstacleForCitadel(const GameSession& session, const Clan& clan,
                                              std::uint32_t citadel_level) {
  const core::Language& language = session.language;
  const ItemIds& required = session.items.required_clan_buildings_for_citadel_upgrade;
  const auto isBuilt = [&](std::string_view id) { return clan.inventoryBuilding(id); };
  if (!std::ranges::all_of(required, isBuilt))
    return std::string(language.tr("Необходимо построить все здания", "All buildings are required."));

  const auto isTooLow = [&](std::string_view id) {
    return clan.inventoryBuilding(id)->level() < citadel_level;
  };
  if (std::ranges::any_of(required, isTooLow)) {
    const std::uint32_t level_in_text = citadel_level + 1;  // texts count levels from 1
    return language.tr("Необходим ур. %1 всех зданий", "All buildings must reach level %1.", {level_in_text});
  }
  return {};
}

// The reason why a building can't be upgraded; not set if it can be. The text can be empty.
std::optional<std::string> obstacle(const GameSession& session, const InventoryBuilding& building,
                                    const Clan* clan) {
  const core::Language& language = session.language;
  const std::string& kind = building.sku().id;
  const std::uint32_t level = building.level();
  const std::uint32_t next_level_in_text = level + 2;  // texts count levels from 1
  if (clan && kind == ClanBuildingType::CITADEL) return obstacleForCitadel(session, *clan, level);

  if (clan) {
    const InventoryBuilding* citadel = clan->inventoryBuilding(ClanBuildingType::CITADEL);
    if (citadel && citadel->level() > level) return {};
    return language.tr("Необходима Цитадель ур. %1", "Citadel level %1 required.", {next_level_in_text});
  }

  if (kind == BuildingType::CASTLE) return {};
  const std::uint32_t castle_level = session.user.inventoryBuilding(BuildingType::CASTLE)->level();
  if (castle_level > level) return {};
  const bool canCastleBeUpgraded = session.server_vars.buildingUpgrade(BuildingType::CASTLE, castle_level);
  if (!canCastleBeUpgraded) return "";  // there is no higher castle to ask for
  return language.tr("Необходим Замок ур. %1", "Castle level %1 required.", {next_level_in_text});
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

std::string describe(const GameSession& session, const InventoryBuilding& building) {
  if (const auto* mine = dynamic_cast<const InventoryBuildingMine*>(&building))
    return describeMine(session, *mine);
  const core::Language& language = session.language;
  const std::string& kind = building.sku().id;
  const BuildingKind& building_kind = BuildingKind::of(kind);
  const BuildingKind::Value meaning = building_kind.value;  // of the number that the text shows
  const std::int32_t number = session.server_vars.buildingValue(kind, building.level());
  std::string number_text = std::to_string(number);
  if (meaning == BuildingKind::LEVEL) number_text = std::to_string(building.level() + 1);
  if (meaning == BuildingKind::POINTS)
    number_text = language.trCount(number, {"очко", "очка", "очков"}, {"point", "points", "points"});
  if (meaning == BuildingKind::TIER) {
    const auto tier = std::clamp<std::int32_t>(number, 0, CardTierType::NUM_TIERS - 1);
    number_text = language.tr(CardTierType::tier_names[static_cast<std::size_t>(tier)]);
  }
  std::string text = language.tr(building_kind.effect, {number_text});

  if (kind != BuildingType::WAREHOUSE) return text;
  const std::int32_t time_saved =
      session.server_vars.buildingValue(kind, building.level(), ServerVariables::CHEST_TIME_SAVED);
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

  const std::optional<std::string> obstacle_text = obstacle(session, building, clan);
  lbl_error_.visible = obstacle_text && !obstacle_text->empty();  // "" if no text explains it
  if (lbl_error_.visible) lbl_error_.setText(*obstacle_text);
  // A member, which btn_upgrade's click handler reads
  upgrade = obstacle_text ? nullptr : session.server_vars.buildingUpgrade(kind.id, building.level());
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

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
  const runtime::DisplayObject& frame = dialog.displayObject("wg_pad_frame");
  const ItemIcons::Icon picture = icons.createIcon(kind, 0, 0);
  picture->setScale(clan ? 0.65 : 1.3);
  const runtime::Point pad = dialog.displayObject("wg_pad").getBounds(&dialog).center();
  // The picture isn't in the dialog yet, so getBounds can't measure it there.
  const runtime::Rectangle bounds = *picture->contentBounds(picture->matrix());
  dialog.removeChild("wg_picture");
  dialog.addChild(picture, "wg_picture", pad.x - bounds.center().x, pad.y + 0.35 * bounds.height,
                  dialog.childIndex(frame) + 1);
}

std::string priceText(std::uint32_t price) {
  static constexpr std::size_t longest = 9;
  const std::string text = core::FormatPrice(price);
  return text.size() <= longest ? text : core::FormatAndFitValue(price, longest);
}

bool mayDecide(const GameSession& session, const Clan* clan) {
  return !clan || clan->leader_qvuid == session.user.qvuid();
}

// The reason why a building can't be upgraded; not set if it can be. The text can be empty.
std::optional<std::string> obstacle(const GameSession& session, const InventoryBuilding& building,
                                    const Clan* clan) {
  const core::Language& language = session.language;
  const std::string& kind = building.sku().id;
  const std::uint32_t level = building.level();
  if (clan && kind == ClanBuildingType::CITADEL) {
    const ItemIds& required = session.items.required_clan_buildings_for_citadel_upgrade;
    if (!std::ranges::all_of(required, [&](std::string_view id) { return clan->inventoryBuilding(id); }))
      return std::string(language.tr("Необходимо построить все здания", "All buildings are required."));
    if (std::ranges::any_of(
            required, [&](std::string_view id) { return clan->inventoryBuilding(id)->level() < level; }))
      return language.tr("Необходим ур. %1 всех зданий", "All buildings must reach level %1.", {level + 1});
  } else if (clan) {
    const InventoryBuilding* citadel = clan->inventoryBuilding(ClanBuildingType::CITADEL);
    if (!citadel || citadel->level() <= level)
      return language.tr("Необходима Цитадель ур. %1", "Citadel level %1 required.", {level + 2});
  } else if (kind != BuildingType::CASTLE) {
    const InventoryBuilding* castle = session.user.inventoryBuilding(BuildingType::CASTLE);
    if (castle->level() > level) return {};
    return session.server_vars.buildingUpgrade(BuildingType::CASTLE, castle->level())
               ? language.tr("Необходим Замок ур. %1", "Castle level %1 required.", {level + 2})
               : std::string();
  }
  return {};
}

std::string describeMine(const GameSession& session, const InventoryBuildingMine& mine) {
  const std::string& kind = mine.sku().id;
  const core::Language& language = session.language;
  const auto value = [&](unsigned column) {
    return session.server_vars.buildingValue(kind, mine.level(), column);
  };
  const Clan* clan = session.user_clan();
  const InventoryBuilding* masonry = clan ? clan->inventoryBuilding(ClanBuildingType::MASONRY) : nullptr;
  const auto minutes = static_cast<std::int32_t>(std::ceil(session.server_vars.mineMinutes(
      kind, mine.level(), masonry ? std::optional(masonry->level()) : std::nullopt)));
  return language.tr(
      "Добыча %1:\n%2 за %3 (%4 для шахтеров)", "Mines %1:\n%2 in %3 (%4 for miners)",
      {language.tr(BuildingKind::of(kind).effect),
       language.trCount(static_cast<std::int32_t>(session.mineReward(mine)), {"штука", "штуки", "штук"},
                        {"piece", "pieces", "pieces"}),
       language.trCount(minutes, {"минута", "минуты", "минут"}, {"minute", "minutes", "minutes"}),
       language.trCount(value(2), {"слот", "слота", "слотов"}, {"slot", "slots", "slots"})});
}

std::string describe(const GameSession& session, const InventoryBuilding& building) {
  if (const auto* mine = dynamic_cast<const InventoryBuildingMine*>(&building))
    return describeMine(session, *mine);
  const core::Language& language = session.language;
  const std::string& kind = building.sku().id;
  const BuildingKind& row = BuildingKind::of(kind);
  const std::int32_t value = session.server_vars.buildingValue(kind, building.level());
  std::string number = std::to_string(value);
  if (row.value == BuildingKind::LEVEL) number = std::to_string(building.level() + 1);
  if (row.value == BuildingKind::POINTS)
    number = language.trCount(value, {"очко", "очка", "очков"}, {"point", "points", "points"});
  if (row.value == BuildingKind::TIER) {
    const auto tier = std::clamp<std::int32_t>(value, 0, CardTierType::NUM_TIERS - 1);
    number = language.tr(CardTierType::tier_names[static_cast<std::size_t>(tier)]);
  }
  std::string text = language.tr(row.effect, {number});
  const std::int32_t shorter = session.server_vars.buildingValue(kind, building.level(), 1);
  if (kind == BuildingType::WAREHOUSE && shorter != 0)
    text += " " + language.tr("Ларцы открываются быстрее: -%1% времени.", "Chests open in %1% less time.",
                              {shorter});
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

  const std::optional<std::string> error = obstacle(session, building, clan);
  lbl_error_.visible = error && !error->empty();
  if (lbl_error_.visible) lbl_error_.setText(*error);
  upgrade = error ? nullptr : session.server_vars.buildingUpgrade(kind.id, building.level());
  lbl_upgrade_coins_.setText(upgrade ? priceText(upgrade->price) : "---");
  btn_upgrade.setEnabled(upgrade && mayDecide(session, clan));
}

std::string builtText(const GameSession& session, const InventoryBuildingSKU& kind) {
  const core::Language& language = session.language;
  std::string text = language.tr("Вы построили здание «%1»!", "You've built the '%1'!", {kind.name});
  if (session.server_vars.buildingUpgrade(kind.id, 0))
    text += language.tr(" Улучшайте его, и пользы будет больше.", " Upgrades will make it do more.");
  return text;
}

}  // namespace lobby

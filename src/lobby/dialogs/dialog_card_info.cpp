#include "lobby/dialogs/dialog_card_info.h"

#include "core/colors.h"
#include "gui/tools.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/text.h"

namespace lobby {

using core::HexColor;

Dialog_CardInfo::Dialog_CardInfo(Gui& gui)
    : Symbol(gui, "asset_dlg_msgbox_cardinfo"),
      filter_locked_(
          std::make_shared<runtime::ColorFilter>(core::ColorMatrix().adjustSaturation(0.2).values())) {
  for (int i = 1; i <= 4; ++i)
    for (const char* color : {"green", "red"})
      displayObject("wg_arrow" + std::to_string(i) + "_" + color).visible = false;
}

void Dialog_CardInfo::fillup(ItemIcons& icons, GameSession& session, const Shown& shown) {
  lbl_title_.setText(gui.language.tr(shown.title.value_or(core::Text("КАРТА", "CARD"))));
  lbl_cardname_.setText(runtime::capitalized(shown.sku.name));
  lbl_carddescription_.setText(shown.sku.description);
  fillupLimit(shown);
  hideOptionalParts();  // the kind of card decides which of them are shown again
  if (const auto* elemental = dynamic_cast<const InventoryElementalAffectedCardSKU*>(&shown.sku)) {
    fillupElemental(session, *elemental, shown);
  } else {
    fillupSpecial(dynamic_cast<const InventorySpecialCard*>(shown.item), shown);
  }
  if (shown.disable_upgrade) {
    btn_upgrade.visible = false;
    lbl_upgrade_caution_.visible = false;
  }
  fitDescription();

  // The caller has shown or hidden btn_obtain_info before this call.
  const bool isCloseTheOnlyButton = !btn_upgrade.visible && !btn_altar.visible && !btn_obtain_info.visible;
  btn_close.x = isCloseTheOnlyButton ? (bounds().width - btn_close.bounds().width) / 2 : close_x_in_layout_;

  const runtime::Rectangle place = wg_card.getBounds(this);  // a card's icon is placed by its centre
  replaceChildUnder(icons.createIcon(shown.sku, place.width, place.height, shown.item), "wg_icon",
                    wg_level_pad_, place.center().x, place.center().y);
}

// Hides all parts that only some cards have.
void Dialog_CardInfo::hideOptionalParts() {
  for (DisplayObject* object : wg_elements_) object->visible = false;
  for (DisplayObject* object : std::initializer_list<DisplayObject*>{
           &lbl_cardlevel_, &wg_level_pad_, &wg_special_card_icon_, &wg_skill_, &btn_unlock_skill,
           &lbl_upgrade_caution_, &btn_upgrade, &btn_altar, &wg_dissipation_}) {
    object->visible = false;
  }
}

// Resizes the description to the space that the other parts leave.
void Dialog_CardInfo::fitDescription() {
  const bool isAlone = !upgraded_card_mode && !wg_skill_.visible && !wg_dissipation_.visible;
  constexpr double full_height = 304, height_above_skill = 110, height_above_others = 138, margins = 12;
  const double height = isAlone ? full_height : wg_skill_.visible ? height_above_skill : height_above_others;
  wg_description_.resize({wg_description_.size().x, height});
  lbl_carddescription_.resize(lbl_carddescription_.style().boxWidth, height - margins);
}

void Dialog_CardInfo::fillupLimit(const Shown& shown) {
  const std::uint32_t bonus = shown.item ? shown.item->limit_bonus : 0;
  lbl_limit_.setText(gui.language.tr("ЛИМИТ: %1", "LIMIT: %1", {shown.sku.limit + bonus}));
  const bool wasRaised = bonus > 0;  // possible once for each card
  lbl_limit_.setColor(wasRaised ? HexColor::YELLOW : HexColor::WHITE);

  const bool isTierlessUnit = dynamic_cast<const InventoryUnitCardSKU*>(&shown.sku) && shown.sku.tierless();
  const bool isSpecial = dynamic_cast<const InventorySpecialCardSKU*>(&shown.sku);
  const bool hasFixedLimit = isTierlessUnit || isSpecial;
  // The price is 0 for prizes that the player doesn't own yet: their limit can't be raised.
  const bool canBeRaised = !hasFixedLimit && shown.item && shown.raise_limit_price > 0 && !wasRaised;
  btn_increase_limit.visible = canBeRaised && !upgraded_card_mode;
  // The text moves into the place of a hidden button.
  lbl_limit_.x = limit_x_in_layout_ + (btn_increase_limit.visible ? 0 : btn_increase_limit.width());
  if (shown.raise_limit_price > 0) lbl_limit_price_.setText("x" + std::to_string(shown.raise_limit_price));
}

void Dialog_CardInfo::fillupSpecial(const InventorySpecialCard* item, const Shown& shown) {
  const core::Language& language = gui.language;
  const bool isBlack = item && item->black;  // without an item, the kind is shown, which is golden
  lbl_carddetail_.setText(isBlack ? language.tr("ЧЕРНАЯ КАРТА", "BLACK CARD")
                                  : language.tr("ЗОЛОТАЯ КАРТА", "GOLDEN CARD"));
  wg_special_card_icon_.visible = true;
  const bool canBeTurnedIntoScrolls = item && !isBlack;
  wg_dissipation_.visible = canBeTurnedIntoScrolls && !shown.disable_dissipation;
  if (isBlack) {
    const std::string_view hint = language.tr("Не расходуется в дуэли.", "Not used up in duels.");
    lbl_carddescription_.setText(shown.sku.description + " " + std::string(hint));
  }
}

void Dialog_CardInfo::fillupElemental(GameSession& session, const InventoryElementalAffectedCardSKU& sku,
                                      const Shown& shown) {
  const core::Language& language = gui.language;
  wg_elements_.at(sku.element_type)->visible = true;
  lbl_cardlevel_.visible = wg_level_pad_.visible = shown.item;
  if (shown.item) lbl_cardlevel_.setText(CardLevelCaption(language, static_cast<int>(shown.item->level)));

  const auto* unit = dynamic_cast<const InventoryUnitCardSKU*>(&sku);
  const bool isSpell = dynamic_cast<const InventorySpellCardSKU*>(&sku);
  const core::Text kind = unit      ? core::Text("БОЕЦ, %1", "UNIT, %1")
                          : isSpell ? core::Text("ЗАКЛЯТИЕ, %1", "SPELL, %1")
                                    : core::Text("ОРУЖИЕ, %1", "WEAPON, %1");
  const std::string_view element = language.tr(CardElementType::names.at(sku.element_type));
  lbl_carddetail_.setText(language.tr(kind, {runtime::toUpper(element)}));
  if (upgraded_card_mode) return;  // the result of an upgrade is shown without skill and further upgrades

  const auto* unit_item = dynamic_cast<const InventoryUnitCard*>(shown.item);
  if (unit) fillupSkill(*unit, unit_item);
  if (shown.item) fillupUpgrade(session, *shown.item);
  btn_altar.visible = unit_item && canBeRaisedAtAltar(session, *unit_item);
}

void Dialog_CardInfo::fillupSkill(const InventoryUnitCardSKU& sku, const InventoryUnitCard* item) {
  wg_skill_.visible = true;
  lbl_skill_desc_.setText(sku.fused_skill_desc);
  const runtime::Rectangle place = wg_skill_place_.getBounds(&wg_skill_);
  const auto picture = std::make_shared<runtime::Image>(gui.picture(sku.fused_skill_icon()));
  picture->setWidth(place.width);
  picture->setHeight(place.height);
  wg_skill_.replaceChildUnder(picture, "skill_icon", btn_unlock_skill, place.x, place.y);

  const bool isUnlocked = item && item->fused_skill_level > 0;
  const bool canBeUnlocked = item && !isUnlocked;
  if (!isUnlocked) picture->filters.push_back(filter_locked_);
  btn_unlock_skill.visible = canBeUnlocked;
  lbl_skill_header_.setText(
      canBeUnlocked ? gui.language.tr("%1: можно получить!", "%1: can be unlocked!", {sku.fused_skill_name})
                    : gui.language.tr("Спецумение «%1»:", "Special skill '%1':", {sku.fused_skill_name}));
  FitTextIntoWidth(lbl_skill_header_, {22, 20, 19});
  constexpr runtime::Rgb light_green = 0x7ED957;  // plain green would be unreadable on the dark background
  lbl_skill_header_.setColor(isUnlocked ? HexColor::YELLOW : canBeUnlocked ? light_green : HexColor::WHITE);
}

void Dialog_CardInfo::fillupUpgrade(GameSession& session, const InventoryCard& item) {
  const bool hasHighestLevel = item.level >= cardMaxLevel(session.server_vars, item.sku());
  if (hasHighestLevel) return;

  const bool isAvailable = upgradeAvailable(session, item);
  btn_upgrade.visible = true;
  btn_upgrade.setEnabled(isAvailable);
  lbl_upgrade_caution_.visible = !isAvailable;
  if (isAvailable) return;

  const char* workshop = workshopOf(item.sku());
  const std::string& name = session.items.find(workshop)->name;
  lbl_upgrade_caution_.setText(
      session.user.inventoryBuilding(workshop)
          ? gui.language.tr("* Для апгрейда нужно здание «%1» ур. %2",
                            "* '%1' level %2 is required for upgrades", {name, item.sku().tier})
          : gui.language.tr("* Необходимо здание «%1» для апгрейдов!",
                            "* The building '%1' is required for upgrades!", {name}));
}

bool Dialog_CardInfo::canBeRaisedAtAltar(const GameSession& session, const InventoryUnitCard& item) const {
  const Clan* clan = session.user_clan();
  if (!clan || !clan->inventoryBuilding(ClanBuildingType::ALTAR)) return false;
  const bool isOpposedToFaction = item.sku().element_type == CardElementType::CounterElement(clan->faction);
  return item.level > 0 && !item.sku().tierless() && !isOpposedToFaction;
}

Dialog_UpgradedUnitCardInfo::Dialog_UpgradedUnitCardInfo(Gui& gui) : Dialog_CardInfo(gui) {
  upgraded_card_mode = true;
  btn_obtain_info.visible = false;
  displayObject("wg_result").visible = true;
}

void Dialog_UpgradedUnitCardInfo::fillup2(ItemIcons& icons, GameSession& session, const InventoryCardSKU& sku,
                                          const InventoryCard& item, bool downgraded) {
  std::array<bool, 4> changed{};  // the values at the card's top, right, bottom and left
  if (const auto* unit = dynamic_cast<const InventoryUnitCard*>(&item)) {
    // `corners_grind` is what the level adds to each value: 0 for those that levels don't change.
    for (std::size_t i = 0; i < changed.size(); ++i) changed[i] = unit->corners_grind[i] != 0;
  } else {
    // Weapons only have a value at the bottom, spells only one at the top.
    constexpr std::size_t top = 0, bottom = 2;
    const bool isWeapon = dynamic_cast<const InventoryWeaponCard*>(&item);
    ASSERT(isWeapon || dynamic_cast<const InventorySpellCard*>(&item), sku.id.c_str());
    changed[isWeapon ? bottom : top] = true;
  }
  for (std::size_t i = 0; i < changed.size(); ++i) {
    const std::string arrow = "wg_arrow" + std::to_string(i + 1);
    displayObject(arrow + "_green").visible = changed[i] && !downgraded;
    displayObject(arrow + "_red").visible = changed[i] && downgraded;
  }

  displayObject("wg_title_bar").visible = downgraded;
  for (const char* name : {"wg_gain_title", "btn_close.wg_gain_plate", "wg_rays", "wg_result.wg_better"})
    displayObject(name).visible = !downgraded;
  displayObject("wg_result.wg_worse").visible = downgraded;

  fillup(icons, session,
         {.title = downgraded ? core::Text("ОТКАТ", "DOWNGRADE") : core::Text("НОВЫЙ УРОВЕНЬ!", "NEW LEVEL!"),
          .sku = sku,
          .item = &item});
}

}  // namespace lobby

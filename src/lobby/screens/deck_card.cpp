#include "lobby/screens/deck_card.h"

#include "core/color_matrix.h"
#include "core/colors.h"
#include "gui/card_icon.h"
#include "gui/gui.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"

namespace lobby {

using core::ColorMatrix, core::HexColor;

static std::shared_ptr<runtime::Filter> colorFilter(const ColorMatrix& matrix) {
  return std::make_shared<runtime::ColorFilter>(matrix.values());
}

void DeckCard::update(ItemIcons& icons, GameSession& session, const InventoryCardSKU& card,
                      bool is_portrait_loaded) {
  Look look = lookOf(card, session);
  look.portrait_loaded = is_portrait_loaded;
  const bool is_up_to_date = card_ == &card && look_ == look;
  if (is_up_to_date) return;

  card_ = &card;
  look_ = look;
  replaceIcon(icons, session);
  fillupCardHolder(session);
}

DeckCard::Look DeckCard::lookOf(const InventoryCardSKU& card, GameSession& session) {
  User& user = session.user;
  const InventoryCard* item = user.inventoryCard(card.id);  // null if the player lacks the card
  const std::uint32_t highest_tier = user.league() + 1;     // leagues count from 0, tiers from 1

  Look look;
  look.owned = item != nullptr;
  look.out_of_league = card.tier > highest_tier;
  if (item) {
    const auto* unit = dynamic_cast<const InventoryUnitCard*>(item);
    const auto* special = dynamic_cast<const InventorySpecialCard*>(item);
    if (!look.out_of_league) look.copies_in_deck = user.currentDeck().getCardsNumber(card.id);
    look.limit_bonus = item->limit_bonus;
    look.level = item->level;
    look.copies_owned = item->amount;
    look.skill = unit ? unit->fused_skill_level : 0;
    look.black = special && special->black;  // a card that duels don't use up
    look.improvable = !look.out_of_league && upgradeAvailable(session, *item);
  } else if (card.fused) {
    addRecipe(look, dynamic_cast<const InventoryUnitCardSKU&>(card), session);
  }
  return look;
}

// For a fused card that the player lacks: adds whether it can be made now, and from how many shards.
void DeckCard::addRecipe(Look& look, const InventoryUnitCardSKU& card, const GameSession& session) {
  const User& user = session.user;
  // Cards of the second fusion can only be made after their recipe has been found.
  const bool needs_recipe = card.subtier == CardSubtierType::SUBTIER_FUSE2;
  look.recipe_known = needs_recipe && runtime::holds(user.knownFuse2Recipes(), card.id);
  const bool is_allowed = !look.out_of_league && (!needs_recipe || look.recipe_known);
  look.fusible = is_allowed && user.fuseRecipeApplicable(card);

  if (card.tierless()) {  // other cards have no shards
    const InventoryItem* shards = user.inventoryGenericItem(card.card_shard_id);
    look.shards = shards ? shards->amount : 0;
  }
}

// Shows the card's picture. It is grey if the player's league is too low for the card.
void DeckCard::replaceIcon(ItemIcons& icons, const GameSession& session) {
  const runtime::Rectangle place = wg_card_place_.getBounds(this);
  ItemIcons::Icon icon;
  if (look_.portrait_loaded) {
    const InventoryCard* item = look_.owned ? session.user.inventoryCard(card_->id) : nullptr;
    icon = icons.createIcon(*card_, place.width, place.height, item);
  } else {
    icon = std::make_shared<runtime::Container>();  // empty until the portrait has been loaded
  }
  if (look_.out_of_league) icon->filters.push_back(colorFilter(ColorMatrix().adjustSaturation(0.1)));
  replaceChildUnder(icon, "wg_icon", wg_level_pad_, place.center().x, place.center().y);
}

void DeckCard::fillupCardHolder(const GameSession& session) {
  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(card_);
  const bool is_usable = look_.owned && !look_.out_of_league;
  const std::uint32_t limit = card_->limit + look_.limit_bonus;  // how many copies the deck may contain

  // Of the cards that the player lacks, only fused and special ones can be tapped.
  const bool is_disabled = !look_.owned && !card_->fused && !is_special;
  filters.clear();
  if (is_disabled) filters.push_back(colorFilter(ColorMatrix().adjustSaturation(0.1)));
  setUnaffectedByInteractions(is_disabled);

  const bool is_in_deck = look_.copies_in_deck > 0;
  wg_selection_frame_.visible = is_in_deck;
  btn_decrease.visible = is_usable && is_in_deck;
  const bool can_add = is_usable && look_.copies_in_deck < limit;
  const bool opens_notice = is_special && !look_.owned;  // about the missing card
  btn_increase.visible = can_add || opens_notice;

  constexpr runtime::Rgb grey = 0xBDBDBD;
  lbl_name_.setText(card_->name);
  lbl_name_.setColor(look_.out_of_league ? grey : HexColor::WHITE);
  lbl_limit_.visible = wg_limit_pad_.visible = true;
  lbl_limit_.setText(std::to_string(look_.copies_in_deck) + "/" + std::to_string(limit));
  lbl_limit_.setColor(look_.limit_bonus > 0 ? HexColor::YELLOW : HexColor::WHITE);
  lbl_level_.visible = wg_level_pad_.visible = is_usable && !is_special;
  lbl_level_.setText(CardLevelCaption(gui.language, static_cast<int>(look_.level)));

  wg_upgrade_icon_.visible = look_.improvable;
  wg_exclamation_.visible = look_.fusible;
  if (card_->fused && !look_.owned) fillupMissingFused(session);
}

// For a fused card that the player lacks: shows its shards instead of a limit, and whether its recipe is
// known.
void DeckCard::fillupMissingFused(const GameSession& session) {
  const ColorMatrix pale = ColorMatrix().adjustSaturation(0.1).adjustBrightness(1.45);
  const ColorMatrix bright = ColorMatrix().adjustSaturation(0.5).adjustBrightness(5);
  if (!look_.out_of_league) {
    displayObject("wg_icon").filters = {colorFilter(look_.recipe_known ? bright : pale)};
  }
  wg_upgrade_icon_.visible = look_.recipe_known;

  const bool is_made_of_shards = card_->tierless();  // other cards are fused from two cards
  lbl_limit_.visible = wg_limit_pad_.visible = is_made_of_shards;
  const std::string shards = std::to_string(look_.shards);
  const std::string required = std::to_string(session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
  lbl_limit_.setText(shards + "/" + required);
  lbl_limit_.setColor(HexColor::RED);  // too few shards, otherwise the player would have the card
}

}  // namespace lobby

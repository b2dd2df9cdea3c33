#include "lobby/screens/deck_card.h"

#include "core/color_matrix.h"
#include "core/colors.h"
#include "gui/card_icon.h"
#include "gui/gui.h"
#include "lobby/data/fuse_recipe.h"
#include "lobby/data/game_session.h"
#include "lobby/rules/card_rules.h"
#include "lobby/rules/enums.h"
#include "runtime/lists.h"

namespace lobby {

using core::ColorMatrix, core::HexColor;

static std::shared_ptr<runtime::Filter> colorFilter(const ColorMatrix& matrix) {
  return std::make_shared<runtime::ColorFilter>(matrix.values());
}

static std::shared_ptr<runtime::Filter> greyFilter() {
  return colorFilter(ColorMatrix().adjustSaturation(0.1));
}

void DeckCard::update(ItemIcons& icons, GameSession& session, const InventoryCardSKU& card,
                      bool is_portrait_loaded) {
  Look look = lookOf(card, session);
  look.portrait_loaded = is_portrait_loaded;
  const bool is_up_to_date = card_ == &card && look_ == look;
  if (is_up_to_date) return;

  card_ = &card;
  look_ = look;
  showIcon(icons, session.user);
  fillupCardHolder(session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
}

DeckCard::Look DeckCard::lookOf(const InventoryCardSKU& card, GameSession& session) {
  User& user = session.user;
  const InventoryCard* item = user.inventoryCard(card.id);  // null if the player lacks the card
  const std::uint32_t highest_tier = highestTierIn(user.league());

  Look look;
  look.owned = item != nullptr;
  look.out_of_league = card.tier > highest_tier;
  if (item) {
    const auto* unit = dynamic_cast<const InventoryUnitCard*>(item);
    const auto* special = dynamic_cast<const InventorySpecialCard*>(item);
    if (!look.out_of_league) look.copies_in_deck = user.currentDeck().getCardsNumber(card.id);
    look.limit_bonus = item->limit_bonus;
    look.level = item->level();
    look.copies_owned = item->amount;
    look.skill = unit ? unit->fused_skill_level : 0;
    look.black = special && special->black;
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
  look.fusible = is_allowed && fuseRecipeApplicable(user, session.server_vars, card);

  if (card.tierless()) {  // other cards have no shards
    const InventoryItem* shards = user.inventoryGenericItem(card.card_shard_id);
    look.shards = shards ? shards->amount : 0;
  }
}

// Shows the card's picture. It is grey if the player's league is too low for the card. A fused card that the
// player lacks is pale, or bright once its recipe is known.
void DeckCard::showIcon(ItemIcons& icons, const User& user) {
  const runtime::Rectangle place = wg_card_place_.getBounds(this);
  ItemIcons::Icon icon;
  if (look_.portrait_loaded) {
    const InventoryCard* item = look_.owned ? user.inventoryCard(card_->id) : nullptr;
    icon = icons.createIcon(*card_, place.width, place.height, item);
  } else {
    icon = std::make_shared<runtime::Container>();  // empty until the portrait has been loaded
  }

  if (look_.out_of_league) {
    icon->filters.push_back(greyFilter());
  } else if (look_.recipe_known) {
    icon->filters.push_back(colorFilter(ColorMatrix().adjustSaturation(0.5).adjustBrightness(5)));
  } else if (isMissingFused()) {
    icon->filters.push_back(colorFilter(ColorMatrix().adjustSaturation(0.1).adjustBrightness(1.45)));
  }
  replaceChildUnder(icon, "wg_icon", wg_level_pad_, place.center().x, place.center().y);
}

// Fills all that surrounds the picture. `required_shards` is how many shards make up a card.
void DeckCard::fillupCardHolder(std::uint32_t required_shards) {
  constexpr runtime::Rgb grey = 0xBDBDBD;
  lbl_name_.setText(card_->name);
  lbl_name_.setColor(look_.out_of_league ? grey : HexColor::WHITE);

  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(card_);
  const bool has_level = look_.owned && !look_.out_of_league && !is_special;
  lbl_level_.visible = has_level;
  wg_level_pad_.visible = has_level;
  lbl_level_.setText(CardLevelCaption(gui.language, static_cast<int>(look_.level)));

  // A fused card that the player lacks only has a number if it is made of shards, not of two cards.
  const bool has_number = !isMissingFused() || card_->tierless();
  lbl_limit_.visible = has_number;
  wg_limit_pad_.visible = has_number;
  if (isMissingFused()) {
    showShards(required_shards);
  } else {
    showCopies();
  }

  // Marks cards that can be upgraded, and missing ones whose recipe is known.
  wg_upgrade_icon_.visible = look_.improvable || look_.recipe_known;
  wg_exclamation_.visible = look_.fusible;
  updateButtons();
}

// Returns how many copies of the card the deck may contain.
std::uint32_t DeckCard::limit() const { return card_->limit + look_.limit_bonus; }

// Shows how many copies the deck contains, and how many it may contain, such as "1/3".
void DeckCard::showCopies() {
  lbl_limit_.setText(std::to_string(look_.copies_in_deck) + "/" + std::to_string(limit()));
  lbl_limit_.setColor(look_.limit_bonus > 0 ? HexColor::YELLOW : HexColor::WHITE);
}

// Shows how many of the required shards the player has. They are too few, otherwise the player would have the
// card.
void DeckCard::showShards(std::uint32_t required_shards) {
  lbl_limit_.setText(std::to_string(look_.shards) + "/" + std::to_string(required_shards));
  lbl_limit_.setColor(HexColor::RED);
}

void DeckCard::updateButtons() {
  const bool is_special = dynamic_cast<const InventorySpecialCardSKU*>(card_);
  const bool is_usable = look_.owned && !look_.out_of_league;

  // Of the cards that the player lacks, only fused and special ones can be tapped.
  const bool is_disabled = !look_.owned && !card_->fused && !is_special;
  filters.clear();
  if (is_disabled) filters.push_back(greyFilter());
  setUnaffectedByInteractions(is_disabled);

  const bool is_in_deck = look_.copies_in_deck > 0;
  wg_selection_frame_.visible = is_in_deck;
  btn_decrease.visible = is_usable && is_in_deck;
  const bool can_add = is_usable && look_.copies_in_deck < limit();
  const bool opens_notice = is_special && !look_.owned;  // about the missing card
  btn_increase.visible = can_add || opens_notice;
}

}  // namespace lobby

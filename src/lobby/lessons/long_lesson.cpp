/*
 * Keeps the long lesson as a constant table of steps and answers questions about a player's way
 * through it. A row can carry a tip, a control to point to, a moment to wait for and a test of
 * whether its result is there. The rows hold functions instead of objects, and these look up
 * screens, dialogs and player data through the client when they are called. Compile-time checks
 * tie the table to numbers kept elsewhere, so rows can't be added or removed here alone. The
 * functions at the end turn a step number into missions, and compare the player's coins and
 * belongings with what the lesson costs and gives.
 */
#include "lobby/lessons/long_lesson.h"

#include <algorithm>
#include <concepts>

#include "lobby/client.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_deck.h"
#include "lobby/screens/screen_fusing.h"
#include "lobby/screens/screen_lobby.h"

namespace lobby {

using Step = Lesson::Step;
using runtime::DisplayObject;
using Forge = Screen_CardUpgrade;
using UpgradedCard = Dialog_UpgradedUnitCardInfo;

// Controls to which several steps point
static DisplayObject* battlesButton(Client& client) {
  // The button is looked up at each call, because the table is built at compile time, when there
  // is no client yet. The pointer leads into the screen, which keeps owning the button.
  return &client.screens.get<Screen_Lobby>().btn_quick_match;
}
static DisplayObject* deckButton(Client& client) {
  return &client.screens.get<Screen_Lobby>().btn_deck_builder;
}
static DisplayObject* leaveDeck(Client& client) {  // the deck's back button
  return &client.screens.get<Screen_Deck>().btn_back;
}

// Asks the inventory, not the deck; `longLessonIsAvailable` checks the deck separately. The two
// booster steps use this as their test, and `canAffordRestOfLongLesson` uses it to decide whether
// a booster still has to be paid for.
static bool hasGoldenCard(Client& client) {
  return client.session->user.inventoryCard(AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL) != nullptr;
}

// `View` is a screen or a dialog.
template <class View>
static bool isClosed(Client& client) {
  // Decided at compile time, so that only the matching lookup is compiled for each view:
  // `isClosed<Forge>` asks `screens`, `isClosed<UpgradedCard>` asks `dialogs`. With a plain `if`,
  // both lookups would have to compile for every view.
  if constexpr (std::derived_from<View, Screen>) {
    return !client.frame.isOpen(client.screens.get<View>());
  } else {
    return !client.frame.isOpen(client.dialogs.get<View>());
  }
}

// Some moments occur in several parts of the lesson: `counts_alone` keeps analytics from counting all their
// steps at once. `steps_back` leads to the step whose click has to be repeated if its result is missing.
static constexpr Step steps[] = {
    // The first mission
    {.arrow = -45,
     .tip = {"Приключения начинаются! Все битвы ждут вас здесь.",
             "Your adventures begin! All battles are waiting for you here."},
     .control = battlesButton},
    {.moment = "the battles are open",
     .tip = {"Здесь вас ждет первая битва с боссом.", "Here your first fight with a boss is waiting."},
     .counts_alone = true},
    {.moment = "a mission is over", .arrow = 45, .leads_home = true, .counts_alone = true},

    // Deck and booster
    {.arrow = -45, .tip = {"Откройте редактор колоды.", "Open the deck editor."}, .control = deckButton},
    {.moment = "the deck is open",
     .kind = Step::highlight,
     .tip = {"В колоде 20 бойцов, 12 заклятий и оружия, и еще до 3 золотых карт.",
             "A deck has 20 units, 12 spells and weapons, and up to 3 golden cards."}},
    {.kind = Step::highlight,
     .tip = {"Чем выше ваш рейтинг, тем больше карт вам доступно.",
             "The higher your rating, the more cards you can use."},
     .control = [](Client& client) { return client.screens.get<Screen_Deck>().first_row_header; }},
    {.tip = {"Заклятия ослабляют соседних бойцов других стихий.",
             "Spells weaken units nearby that are of another element."},
     .control = [](Client& client) -> DisplayObject* {
       // The return type is written out because the lambda would otherwise return a pointer to the
       // button's own class. With it, the lambda has the same signature as `battlesButton` and the
       // other named functions.
       return &client.screens.get<Screen_Deck>().btn_spells;
     }},
    {.tip = {"Оружие усиливает бойцов своей стихии.", "Weapons strengthen units of their own element."},
     .control = [](Client& client) -> DisplayObject* {
       return &client.screens.get<Screen_Deck>().btn_weapons;
     }},
    {.tip = {"А здесь лежат золотые карты.", "And here are the golden cards."},
     .control = [](Client& client) -> DisplayObject* {
       return &client.screens.get<Screen_Deck>().btn_special;
     }},
    {.tip = {"Золотая карта сгорает, когда сыграна в дуэли. Возьмите новую!",
             "A golden card burns when it is played in a duel. Get a new one!"},
     .control =
         [](Client& client) { return client.screens.get<Screen_Deck>().first_special_card_append_button; }},
    {.moment = "the shop is open",
     .arrow = 200,
     .tip = {"В каждом бустере есть золотые карты.", "Every booster holds golden cards."}},
    {.moment = "a booster is opened",
     .kind = Step::highlight,
     .tip = {"Чем дороже бустер, тем более редкие карты в нем.",
             "The more expensive the booster, the rarer its cards."},
     .at_top = true,
     .done = hasGoldenCard,
     .steps_back = 1},
    {.moment = "the booster's cards lie open", .arrow = 90, .done = hasGoldenCard},
    {.arrow = -45,
     .tip = {"Нажмите на плюс, чтобы взять карту в колоду.",
             "Press the plus to put the card into your deck."},
     .control =
         [](Client& client) { return client.screens.get<Screen_Deck>().final_special_card_increase_button; }},
    {.arrow = 90, .tip = {"Ваша колода стала сильнее!", "Your deck is stronger now!"}, .control = leaveDeck},

    // The second mission
    {.arrow = -45, .tip = {"Снова в бой!", "Into battle again!"}, .control = battlesButton, .steps_back = 1},
    {.moment = "the battles are open",
     .arrow = -45,
     .tip = {"Следующий босс вооружен.", "The next boss is armed with weapons."},
     .counts_alone = true},
    {.moment = "a mission is over", .arrow = 45, .leads_home = true, .counts_alone = true},

    // The smith
    {.arrow = -45,
     .tip = {"Постройте кузницу: в ней бойцы становятся сильнее.",
             "Build the forge: it makes your units stronger."},
     .control = buildButtonOf<BuildingType::SMITH>},
    {.moment = "a building is offered", .arrow = 45},
    close_notice_of_new<BuildingType::SMITH>,
    {.arrow = 45, .tip = {"Теперь откройте колоду.", "Now open your deck."}, .control = deckButton},
    {.moment = "the deck is open",
     .arrow = -45,
     .tip = {"Выберите этого бойца.", "Choose this unit."},
     .control = [](Client& client) { return client.screens.get<Screen_Deck>().first_unit_card_slot; }},
    {.moment = "a card is shown",
     .arrow = 135,
     .tip = {"Апгрейд увеличит силу его углов.", "An upgrade adds power to its corners."}},
    {.moment = "the forge is open",
     .kind = Step::highlight,
     .tip = {"Апгрейд удается не всегда.", "An upgrade doesn't always succeed."},
     .at_top = true},
    {.arrow = 45,
     .tip = {"Катализатор повысит шанс. Положите его сюда.", "A catalyst raises the chance. Put one here."},
     .at_top = true,
     .control = [](Client& client) -> DisplayObject* {
       // The lesson doesn't hand out a catalyst, and `canAffordRestOfLongLesson` doesn't count one
       // among the costs. That is why `longLessonIsAvailable` turns away players who have none.
       return &client.screens.get<Forge>().btn_catalyst_slot;
     }},
    {.arrow = 45,
     .control = [](Client& client) -> DisplayObject* { return &client.screens.get<Forge>().btn_upgrade; }},
    {.moment = "a card has changed its level",
     .kind = Step::highlight,
     .tip = {"Удалось! Боец поднялся на уровень.", "Done! Your unit has gained a level."},
     .done = [](Client& client) { return client.session->user.hasAnyUpgradedUnits(); },
     .steps_back = 1},
    {.arrow = -45,
     .control = [](Client& client) -> DisplayObject* {
       // The test below names the same dialog as this button. Keep the two together when changing
       // one: the test looks at whether the dialog is open, not at the click, so it also holds if
       // the dialog was closed in some other way.
       return &client.dialogs.get<UpgradedCard>().btn_close;
     },
     .done = isClosed<UpgradedCard>},
    {.arrow = 90,
     .control = [](Client& client) -> DisplayObject* { return &client.screens.get<Forge>().btn_back; },
     .done = isClosed<Forge>},
    {.arrow = 90, .control = leaveDeck, .done = isClosed<Screen_Deck>},

    // The third mission
    {.arrow = -45,
     .tip = {"Теперь противник точно не устоит!", "Now your opponent won't stand a chance!"},
     .control = battlesButton},
    {.moment = "the battles are open", .arrow = -45, .counts_alone = true},
    {.moment = "a mission is over", .arrow = 45, .leads_home = true, .counts_alone = true},

    // The alchemist
    {.arrow = -45,
     .tip = {"Постройте здание Алхимика: в нем карты сливаются в новые.",
             "Build the Alchemist: it fuses cards into new ones."},
     .control = buildButtonOf<BuildingType::ALCHEMYLAB>},
    {.moment = "a building is offered", .arrow = 45},
    close_notice_of_new<BuildingType::ALCHEMYLAB>,
    {.arrow = 45, .control = deckButton},
    {.moment = "the deck is open",
     .arrow = 30,
     .tip = {"Этот боец создается слиянием. Его сила — в двух углах, а не в одном.",
             "This unit is made by fusion. Its power is spread over two corners instead of one."},
     .control = [](Client& client) { return client.screens.get<Screen_Deck>().first_fused_card; }},
    {.moment = "a recipe is shown", .arrow = -45},
    {.moment = "the laboratory is open", .arrow = -45},
    {.moment = "a card is shown",
     .kind = Step::highlight,
     .tip = {"Новый боец готов!", "A new unit has been made!"},
     .control = [](Client& client) -> DisplayObject* {
       // The forge part waits for a moment of the same name, so the name alone doesn't prove that
       // a fusion took place. The test below therefore asks the player's data, and one step back
       // from here is the row of the open laboratory.
       return &client.dialogs.get<Dialog_CardInfo>().wg_card;
     },
     .done = [](Client& client) { return client.session->user.hasAnyFusedUnits(); },
     .steps_back = 1},
    {.arrow = -30,
     .control = [](Client& client) -> DisplayObject* {
       // From here, three rows close the views from the top down: this dialog, then the
       // laboratory, then the deck. Each tests its own view, so their order has to match the order
       // in which the views lie above each other.
       return &client.dialogs.get<Dialog_CardInfo>().btn_close;
     },
     .done = isClosed<Dialog_CardInfo>},
    {.arrow = 90,
     .control = [](Client& client) -> DisplayObject* {
       return &client.screens.get<Screen_Fusing>().btn_back;
     },
     .done = isClosed<Screen_Fusing>},
    {.arrow = 90,
     .tip = {"Возьмите его в колоду после урока: уберите минусом другую карту и нажмите его плюс.",
             "Take him into your deck after the lesson: remove another card by its minus, then press his "
             "plus."},
     .control = leaveDeck,
     .done = isClosed<Screen_Deck>},
    {.kind = Step::read,
     .tip = {"Исследуйте мир, вступите в клан, побеждайте в войнах. Удачи!",
             "Explore the world, join a clan and win its wars. Good luck!"}},
};
static_assert(std::ssize(steps) == Tutorial::find(Tutorial::STAGE_COMPLEX)->steps,
              "say the new length in lobby/rules/tutorial_stages.h, too");
static_assert(Lesson::stepsForAnalytics(steps, steps) == platform::MainFunnelStages::COMPLEX_STAGES,
              "analytics counts this lesson's steps in platform/main_funnel.h");
// `countPlayedMissions` counts the same text, so this also guarantees that its result never
// exceeds NUM_MISSIONS. Whoever rewords the moment has to change it in the rows, here and in that
// function.
static_assert(std::ranges::count(steps, "a mission is over", &Step::moment) == NUM_MISSIONS,
              "each mission has its row in lobby/battles/missions.cpp");
// A view of the table, not a copy; the table is static and outlives it. The `extern` declaration
// in the header makes this constant visible to other files, since a namespace-level constant would
// otherwise stay private to this one.
const std::span<const Step> long_lesson = steps;

// Looks only at the rows already passed. The first mission ends with step 3 and the second with
// step 18, so 2 steps give 0 missions, 3 to 17 give 1, and 18 gives 2.
unsigned countPlayedMissions(unsigned steps) {
  // `first` must not be asked for more rows than there are, so a larger number counts as the whole
  // lesson.
  const std::size_t passed_count = std::min<std::size_t>(steps, long_lesson.size());
  const std::span<const Step> passed_steps = long_lesson.first(passed_count);
  return static_cast<unsigned>(std::ranges::count(passed_steps, "a mission is over", &Step::moment));
}

// Returns the item's price in the shop; not set if it isn't sold for coins.
static std::optional<std::uint32_t> priceInCoins(const ServerVariables& variables, const char* item) {
  // An unlisted item and one sold for another currency both give an empty result. A price of 0 is
  // a set result, so callers have to test the optional and not the number.
  const auto found = variables.shop_pricelist.find(item);
  if (found == variables.shop_pricelist.end()) return std::nullopt;
  const ShopPricelistEntry& price = found->second;
  if (price.currency != CurrencyType::CURRENCY_COINS) return std::nullopt;
  return price.price;
}

// Adds up only what the player still lacks, so it can also be asked in the middle of the lesson:
// whatever has been achieved drops out of the sum.
bool canAffordRestOfLongLesson(Client& client) {
  const GameSession& session = *client.session;
  const ServerVariables& variables = session.server_vars;
  std::vector<const char*> missing_items;
  if (!hasGoldenCard(client)) missing_items.push_back(AllItemsDatabase::BOOSTER_ID_FOR_TUTORIAL);
  if (!owns<BuildingType::SMITH>(client)) missing_items.push_back(BuildingType::SMITH);
  if (!owns<BuildingType::ALCHEMYLAB>(client)) missing_items.push_back(BuildingType::ALCHEMYLAB);

  // Wider than a single price, because a sum of 32-bit prices can overflow: three items at
  // 2,000,000,000 make 6,000,000,000, while 32 bits end at 4,294,967,295.
  std::uint64_t remaining_costs = 0;
  for (const char* item : missing_items) {
    const std::optional<std::uint32_t> price = priceInCoins(variables, item);
    // Without a price in coins the item can't be paid for from the balance compared below, so the
    // answer is no. Skipping it would make the lesson look cheaper than it is.
    if (!price) return false;
    remaining_costs += *price;
  }
  // The same question as in the step that waits for the new level. One upgrade from level 0 is
  // counted.
  if (!session.user.hasAnyUpgradedUnits()) {
    remaining_costs += variables.UnitCardUpgradePrice(/*tier=*/1, /*subtier=*/0, /*level=*/0);
  }
  if (!session.user.hasAnyFusedUnits()) {
    remaining_costs += static_cast<std::uint32_t>(
        variables.buildingValue(BuildingType::ALCHEMYLAB, /*row=*/0, ServerVariables::FUSING_PRICE));
  }
  // The exact sum is enough. With a booster at 100, buildings at 200 and 300, an upgrade at 50 and
  // a fusion at 25, the player needs 675 coins; once the booster's card and the smith are there,
  // 375.
  return session.user.softCurrency() >= remaining_costs;
}

bool longLessonIsAvailable(Client& client) {
  User& user = client.session->user;
  if (!canAffordRestOfLongLesson(client)) return false;
  // A skipped lesson is marked as passed, too, so it isn't offered again.
  if (user.tutorialStagePassed(Tutorial::STAGE_COMPLEX)) return false;
  const bool has_catalyst = user.catalysts() > 0;  // a step needs one
  if (!has_catalyst) return false;

  // What the player gets in the lesson
  const char* lesson_card = AllItemsDatabase::SPECIAL_CARD_ID_FOR_TUTORIAL;
  const bool is_card_in_deck = user.currentDeck().getCardsNumber(lesson_card) > 0;
  const bool has_building = owns<BuildingType::SMITH>(client) || owns<BuildingType::ALCHEMYLAB>(client);
  const bool has_improved_units = user.hasAnyUpgradedUnits() || user.hasAnyFusedUnits();
  // One result is enough to refuse. If there is none, nothing was left out of the sum above, so
  // the player can pay for the booster, both buildings, the upgrade and the fusion. It also means
  // that this function answers no once the lesson has had its first result; for a player halfway
  // through, `canAffordRestOfLongLesson` is the one to ask.
  const bool has_any_result = hasGoldenCard(client) || is_card_in_deck || has_building || has_improved_units;
  return !has_any_result;
}

}  // namespace lobby

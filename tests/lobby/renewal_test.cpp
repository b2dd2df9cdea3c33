// An answer gets lost, the player goes on: what he sees is what the server holds, and what he pays is what he
// saw.
#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/local_battles.h"
#include "lobby/cards/card_upgrade.h"
#include "lobby/cards/skill_unlock.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/rules/resources.h"
#include "lobby/screens/screen_card_upgrade.h"
#include "lobby/screens/screen_clanshop.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_trophies.h"
#include "server/operations.h"
#include "tests/lobby/bad_line_fixture.h"

namespace lobby {
namespace {

using runtime::toUnsigned;

struct RenewalTest : BadLineFixture {
  // All that a view says, but how long something still takes
  static std::string textOf(const runtime::Container& view) {
    std::string text;
    for (const auto& child : view.children()) {
      if (!child->visible || child->alpha == 0) continue;
      const auto* field = dynamic_cast<const runtime::TextField*>(child.get());
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      const auto* inner = dynamic_cast<const runtime::Container*>(child.get());
      if (field && !field->text().empty()) text += child->name + ": " + field->text() + "\n";
      if (button) text += child->name + (button->enabled() ? "\n" : " (off)\n");
      if (inner) text += textOf(*inner);
    }
    static const std::regex times("[0-9]+:[0-9:]+");
    return std::regex_replace(text, times, "(time)");
  }
  const runtime::Container& top() const {
    const gui::Symbol* dialog = client->frame.modalDialog();
    return dialog ? *dialog : static_cast<const runtime::Container&>(*client->frame.screen());
  }
  bool isHome() const { return &top() == &client->screens.get<Screen_Lobby>(); }
  // The first control of this name that a press would reach
  runtime::DisplayObject* find(const runtime::Container& in, const std::string& name) const {
    for (const auto& child : in.children()) {
      const auto* inner = dynamic_cast<const runtime::Container*>(child.get());
      if (!child->visible) continue;
      const auto* button = dynamic_cast<const gui::Button*>(child.get());
      if (child->name == name && (!button || button->enabled())) {
        const runtime::DisplayObject* met =
            device->application->stage.hit(child->getBounds(nullptr).center());
        if (met == child.get() || (met && inner && inner->contains(*met))) return child.get();
      }
      if (inner) {
        if (runtime::DisplayObject* found = find(*inner, name)) return found;
      }
    }
    return nullptr;
  }
  void press(const std::string& name) {
    runtime::DisplayObject* control = find(top(), name);
    ASSERT_TRUE(control) << name << " in\n" << textOf(top());
    LobbyFixture::press(*device, control->getBounds(nullptr).center());
  }
  void renew() {
    answers.clear();
    ask("time.sync", Record::object());
    ASSERT_TRUE(until([&] { return !answers.empty(); }));
    wait(100);
  }
  // A player who can pay for everything that is offered
  void enterWithPlenty(const std::string& name) {
    leave();
    enter(name);
    const std::string player = user().qvuid();
    leave();
    server->game().change([&] {
      server::Player& rich = server->game().player(player);
      for (const char* resource : {"free_hard_currency", "honor", "runes", "scrolls", "catalysts"}) {
        rich.user()[resource] = 20000;
      }
      rich.user()["portal_shard_regen_start_ms"] = rich.now;
      rich.user()["bonus_hp"] = 0;
    });
    enter(name);
  }
  std::map<std::string, std::uint32_t> balances() {
    std::map<std::string, std::uint32_t> all;
    server->game().change([&] {
      const server::Player& player = server->game().player(user().qvuid());
      for (const Resource& resource : resources)
        all[std::string(resource.name)] = player.total(resource.name);
    });
    return all;
  }
};

struct Offer {
  const char* name;
  void (*open)(Client&);
  const char* button;
};
const Offer offers[] = {
    {"a place for chests", [](Client& client) { client.navigator.showTrophies({}); }, "btn_purchase"},
    {"a chest", [](Client& client) { client.navigator.showTrophies({}); }, "btn_collect"},
    {"a mine", [](Client& client) { client.navigator.showMine(BuildingType::GOLDMINE); }, "btn_collect"},
    {"a building", [](Client& client) { client.navigator.showBuilding(BuildingType::WAREHOUSE, {}); },
     "btn_upgrade"},
    {"the forge", [](Client& client) { showCardUpgrade(client, "c_red_musketer", {}); }, "btn_upgrade"},
    {"the library", [](Client& client) { client.navigator.showLibrary(); }, "btn_buy"},
    {"packages", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_PACKS, {}); },
     "btn_buy"},
    {"boosters", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); },
     "btn_buy"},
    {"ranks",
     [](Client& client) { client.navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {}); },
     "btn_buy"},
    {"the treasury", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_collect"},
    {"a donation", [](Client& client) { client.navigator.showClanTreasury({}); }, "btn_purchase"},
    {"the portal", [](Client& client) { client.navigator.showPortal(); }, "btn_speedup"},
    {"the lottery", [](Client& client) { client.navigator.showLottery(); }, "btn_spin"},
    {"achievements", [](Client& client) { client.navigator.showAchievements(client.session->user); },
     "btn_collect"},
    {"the egg", [](Client& client) { client.navigator.showBank({}, {}); }, "wg_dragonegg"},
    {"a skill", [](Client& client) { showUnitSkillUpgrade(client, "c_red_musketer", {}); }, "btn_unlock"},
    {"a card",
     [](Client& client) {
       const InventoryCard* card = client.session->user.inventoryCard("c_red_musketer");
       client.navigator.showCardInfo({.sku = &card->sku(), .item = card});
     },
     "btn_increase_limit"},
};

struct OffersTest : RenewalTest, testing::WithParamInterface<Offer> {};

TEST_P(OffersTest, ShowWhatAFreshLoginShowsAndTakeWhatTheySay) {
  const Offer& offer = GetParam();
  enterWithPlenty("ruth");
  offer.open(*client);
  wait(200);
  stalled([&] { press(offer.button); });
  renew();
  const std::string shown = textOf(top());
  const bool wasHome = isHome();

  // He takes the offer that he sees now.
  if (find(top(), offer.button)) {
    const auto before = balances();
    press(offer.button);
    wait(300);
    for (const auto& [resource, amount] : balances()) {
      if (amount >= before.at(resource)) continue;
      const std::string taken = core::FormatPrice(before.at(resource) - amount);
      EXPECT_THAT(shown, testing::HasSubstr(taken)) << "so many " << resource;
    }
  }

  // The same once more, for another player, until the answer is lost
  enterWithPlenty("vera");
  offer.open(*client);
  wait(200);
  stalled([&] { press(offer.button); });
  renew();
  const std::string seen = textOf(top());
  EXPECT_EQ(isHome(), wasHome);
  leave();
  enter("vera");
  if (!wasHome) offer.open(*client);
  wait(200);
  EXPECT_EQ(seen, textOf(top()));
}

INSTANTIATE_TEST_SUITE_P(Renewal, OffersTest, testing::ValuesIn(offers), [](const auto& offer) {
  std::string name = offer.param.name;
  std::ranges::replace(name, ' ', '_');
  return name;
});

// The forge says a price, the server knows of a level more.
TEST_F(RenewalTest, ThePressThatWaitsForItIsntDoneAtAnotherPrice) {
  const std::string card = "c_red_musketer";
  const auto level = [&] { return saved()["user"]["inv_items"]["items"][card]["L"]; };
  showCardUpgrade(*client, card, {});
  wait(100);
  Screen_CardUpgrade& forge = client->screens.get<Screen_CardUpgrade>();
  const Record before = level();
  std::string said;
  for (int i = 0; i < 30 && level() == before; ++i) {
    said = forge.textField("btn_upgrade.lbl_price_value").text();
    stalled([&] { press("btn_upgrade"); });
    wait(50);
    if (level() == before) renew();
  }
  ASSERT_NE(level(), before);
  press("btn_catalyst_slot");
  const std::uint32_t coins = balances()[ResourceType::COINS];
  press("btn_upgrade");
  wait(300);
  EXPECT_EQ(balances()[ResourceType::COINS], coins) << "he hasn't agreed to that";
  EXPECT_NE(forge.textField("btn_upgrade.lbl_price_value").text(), said);
  EXPECT_TRUE(forge.btn_upgrade.visible);
  EXPECT_TRUE(forge.displayObject("btn_catalyst_slot.wg_catalyst_icon").visible)
      << "what he has put down stays";
  press("btn_upgrade");
  ASSERT_TRUE(until([&] { return balances()[ResourceType::COINS] < coins; }));
  EXPECT_EQ(core::FormatPrice(coins - balances()[ResourceType::COINS]),
            forge.textField("btn_upgrade.lbl_price_value").text());
}

TEST_F(RenewalTest, WhoeverIsExpelledMeanwhileFindsNoClanShop) {
  client->navigator.showClanShop(ClanShopItemType::CATEGORY_MILITARYRANK, {});
  wait(100);
  ASSERT_EQ(&top(), &client->screens.get<Screen_Clanshop>());
  const std::string player = user().qvuid();
  stalled([&] { press("btn_buy"); });
  server->game().change([&] {
    server::Player& expelled = server->game().player(player);
    expelled.clan()->remove(player);
    expelled.user().erase("clan_tag");
  });
  renew();
  EXPECT_TRUE(isHome());
  EXPECT_THAT(device->log, testing::IsEmpty());
}

// Three victories while the server is away are three, and he is told of each.
TEST_F(RenewalTest, WhatHasHappenedIsToldAsOftenAsItHappened) {
  const std::uint32_t coins = user().softCurrency(),
                      reward = user().reward(ResourceType::COINS, rules->number("rules.practice.coins"));
  server.reset();
  for (int i = 0; i < 3; ++i) {
    wait(2000);  // a battle takes its time
    client->local_battles.launchPractice();
    wait(10);
    client->battles.end({.victory = true, .was_seen = true});
    ASSERT_TRUE(until([&] { return isTold(); }));
    LobbyFixture::press(*device, "GOT IT");
    wait(100);
  }
  startServer();
  const Dialog_PracticeVictory& dialog = client->dialogs.get<Dialog_PracticeVictory>();
  for (int i = 0; i < 3; ++i) {
    ASSERT_TRUE(until([&] { return dialog.stage() && dialog.touchableChildren; })) << i;
    press("btn_close");
    wait(100);
  }
  EXPECT_EQ(user().softCurrency(), coins + 3 * reward);
  EXPECT_FALSE(client->frame.modalDialog());
}

TEST_F(RenewalTest, ALessonGoesOnByWhatTheLostAnswerHasBrought) {
  leave();
  server.reset();
  newPlayersAre = "new";
  startServer();
  enter("nina");
  client->navigator.tryToLaunchTutorial("tut_goldmine");
  const auto follow = [&] {
    const auto spot = client->tutorial.spot();
    if (client->tutorial.stepRuns())
      LobbyFixture::press(*device, spot ? spot->center() : runtime::Point{640, 650});
    wait(100);
  };
  follow();
  stalled(follow);  // he has bought the mine, and doesn't know it
  for (int i = 0; i < 60 && client->frame.tutorialRuns(); ++i) follow();
  EXPECT_FALSE(client->frame.tutorialRuns()) << "stopped at step " << client->tutorial.steps_done();
  EXPECT_TRUE(user().inventoryBuilding(BuildingType::GOLDMINE));
}

TEST_F(RenewalTest, TheRankingFollowsTheSeason) {
  leave();
  constexpr double december = 1701388800e3;
  clock->advance(december - 60e3 - clock->unixTime());
  enter("ruth");
  client->navigator.showRanking();
  wait(200);
  EXPECT_TRUE(findText(top(), "Season #1"));
  for (int i = 0; i < 80; ++i) turn(1000);
  EXPECT_TRUE(until([&] { return findText(top(), "Season #2") != nullptr; }));
}

TEST_F(RenewalTest, AListStaysOnThePageAtWhichHeLooks) {
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(100);
  Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const runtime::Rectangle line = mine.displayObject("wg_navigation_bar").getBounds(nullptr);
  LobbyFixture::press(*device, runtime::Point{line.center().x, line.y + 0.9 * line.height});
  const double first = mine.first_miner_row_for_tutorial->getBounds(nullptr).y;
  client->frame.refill();
  wait(10);
  EXPECT_EQ(mine.first_miner_row_for_tutorial->getBounds(nullptr).y, first);
  press("btn_back");
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(100);
  EXPECT_GT(mine.first_miner_row_for_tutorial->getBounds(nullptr).y, first) << "a visit begins at the top";
}

}  // namespace
}  // namespace lobby

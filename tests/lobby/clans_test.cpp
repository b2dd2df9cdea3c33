// Players of the same clan, each on a separate device.
#include "lobby/data/clan.h"
#include "lobby/screens/screen_clancreate.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clansearch.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct ClansTest : LobbyFixture {
  Device *anna, *otto;

  ClansTest() {
    newPlayersAre = "founder";
    hasDailyBonus = false;
    restartServerWith();
    anna = &startGame("anna");
    otto = &startGame("otto");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && otto->isLoggedIn(); }));
    wait(2s);
  }
  static Clan* clanOf(const Device* device) { return device->client->session->user_clan(); }
  static bool shows(const Device* device, std::string_view screen) {
    const Screen* top = device->client->frame.screen();
    return top && top->name == screen && !device->client->frame.modalDialog();
  }
  void go(Device* device, const std::string& button) {
    tap(*device, button);
    wait(1500ms);
  }
  void createClan() {
    anna->client->navigator.showClanHall();  // without a clan, this offers to create one
    wait(2s);
    go(anna, "CREATE...");
    anna->client->screens.get<Screen_ClanCreate>().lbl_tag.setText("  Night   Owls ");
    go(anna, "CREATE!");
    ASSERT_TRUE(clanOf(anna));
    EXPECT_EQ(clanOf(anna)->tag, "Night Owls");
    go(anna, "OK");
  }
  void join() {
    otto->client->navigator.showClanSearch();
    wait(2s);
    Screen_ClanSearch& search = otto->client->screens.get<Screen_ClanSearch>();
    search.searchOptionByTag();
    search.lbl_tag.setText("night owls");
    go(otto, "SEARCH...");
    go(otto, "JOIN");
    ASSERT_TRUE(clanOf(otto));
    go(otto, "OK");
    EXPECT_TRUE(shows(otto, "asset_dlg_clanhall"));
  }
};

TEST_F(ClansTest, ADoubleClickOnClanSearchPaysOnce) {
  otto->client->navigator.showClanSearch();
  wait(2s);
  const GameSession& session = *otto->client->session;
  const std::uint32_t coins = session.user.softCurrency();
  runtime::Stage& stage = otto->application->stage;
  const runtime::Point search = findButton(stage, "SEARCH...")->globalBounds().center();
  for (int i = 0; i < 2; ++i) {
    stage.press(search);
    runFrame();
    stage.release(search);
    wait(200ms);
  }
  wait(2s);
  EXPECT_EQ(session.user.softCurrency() + static_cast<std::uint32_t>(session.server_vars.CLAN_SEARCH_PRICE),
            coins);
}

TEST_F(ClansTest, DonationsPayForBuildingsThatAllMembersSee) {
  createClan();
  join();
  go(otto, "TREASURY");
  const std::uint32_t honor = otto->user().honor();
  tap(*otto, otto->client->frame.screen()->displayObject("wg_slot3.btn_purchase"));
  wait(1500ms);
  EXPECT_EQ(otto->user().honor(), honor + 200);
  const ClanMember* self = clanOf(otto)->findMember(otto->user().qvuid());
  ASSERT_TRUE(self);
  EXPECT_EQ(self->deposit, 20000u);
  go(otto, "OK");

  anna->client->navigator.showClanHall();
  wait(1500ms);
  EXPECT_EQ(clanOf(anna)->members_count, 2);
  EXPECT_EQ(clanOf(anna)->softcurrency, 20000u);
  Screen_Clanhall& hall = anna->client->screens.get<Screen_Clanhall>();
  const auto altar = std::ranges::find(hall.sites, ClanBuildingType::ALTAR, &Screen_Clanhall::Site::id);
  EXPECT_FALSE(altar->cell.visible);
  ASSERT_TRUE(altar->selector->visible);
  tap(*anna, *altar->selector);
  wait(1500ms);
  go(anna, "BUILD");
  EXPECT_EQ(clanOf(anna)->softcurrency, 0u);
  go(anna, "OK");
  EXPECT_TRUE(altar->cell.visible);

  go(otto, "BACK");
  go(otto, "BACK");
  otto->client->server.Request("time.sync", Record::object(), [](const auto&) {});
  wait(500ms);
  EXPECT_TRUE(clanOf(otto)->inventoryBuilding(ClanBuildingType::ALTAR))
      << "the clan is updated on any screen";
  otto->client->navigator.showClanHall();
  wait(1500ms);
  EXPECT_FALSE(buttonIsShown(*otto, "BUILD")) << "only the leader can build";

  const User& user = otto->user();
  const auto& card = dynamic_cast<const InventoryUnitCard&>(*user.inventoryCard("c_red_musketer"));
  otto->client->navigator.showClanAltar(card, {});
  wait(2s);
  Screen& screen = *otto->client->frame.screen();
  ASSERT_EQ(screen.name, "asset_dlg_clan_altar");
  for (const char* button : {"wg_slot1.btn_sacrifice", "wg_slot2.btn_sacrifice", "wg_slot3.btn_sacrifice"}) {
    if (screen.button(button).enabled()) tap(*otto, screen.button(button));
  }
  wait(2s);
  go(otto, "YES");
  EXPECT_EQ(card.level, 2u);
  EXPECT_EQ(user.inventoryCard("c_blue_sprite")->level, 0u);
}

TEST_F(ClansTest, ClanMembersLeaveOrAreExpelled) {
  createClan();
  join();
  go(otto, "CLAN");
  EXPECT_TRUE(shows(otto, "asset_dlg_clan_info"));
  otto->user().activeClanWarRegistration = "Night Owls";
  go(otto, "LEAVE...");
  go(otto, "YES");
  go(otto, "OK");
  EXPECT_FALSE(otto->user().activeClanWarRegistration) << "the next clan has other wars";
  EXPECT_FALSE(otto->user().clanTag);
  EXPECT_TRUE(shows(otto, "asset_dlg_lobby"));

  join();
  const std::string id = otto->user().qvuid();
  otto->client.reset();
  devices.pop_back();
  wait(40s, /*frame=*/100ms);  // by then, the server has ended the session
  anna->client->navigator.showClanHall();
  wait(1500ms);
  go(anna, "CLAN");
  EXPECT_EQ(clanOf(anna)->members->size(), 2u);
  const Screen& members = *anna->client->frame.screen();
  tap(*anna, members.displayObject("wg_members.wg_slot2"));
  wait(1500ms);
  tap(*anna, anna->client->frame.modalDialog()->displayObject("btn_clan_kick"));
  wait(2s);
  go(anna, "YES");
  go(anna, "OK");
  EXPECT_EQ(clanOf(anna)->members->size(), 1u);
  EXPECT_FALSE(members.displayObject("wg_members.wg_slot2").visible);
  EXPECT_FALSE(anna->client->session->cached_users.contains(id));
}

}  // namespace
}  // namespace lobby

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
    restartServerForPlayersLike("founder");
    anna = &startGame("anna");
    otto = &startGame("otto");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && otto->isLoggedIn(); }));
    wait(2s);
  }
  static Clan* clanOf(const Device* device) { return device->client->session->user_clan(); }
  // Returns whether the device shows this screen, without a dialog above it.
  static bool showsScreen(const Device* device, std::string_view screen) {
    const Screen* top = device->client->frame.screen();
    return top && top->name == screen && !device->client->frame.modalDialog();
  }
  void tapAndWait(Device* device, const std::string& button) {
    tap(*device, button);
    wait(1500ms);
  }
  // Anna creates a clan, and leads it.
  void annaCreatesClan() {
    anna->client->navigator.showClanHall();  // without a clan, this offers to create one
    wait(2s);
    tapAndWait(anna, "CREATE...");
    anna->client->screens.get<Screen_ClanCreate>().lbl_tag.setText("  Night   Owls ");
    tapAndWait(anna, "CREATE!");
    ASSERT_TRUE(clanOf(anna));
    EXPECT_EQ(clanOf(anna)->tag, "Night Owls");
    tapAndWait(anna, "OK");
  }
  // Otto finds Anna's clan, and joins it.
  void ottoJoinsClan() {
    otto->client->navigator.showClanSearch();
    wait(2s);
    Screen_ClanSearch& search = otto->client->screens.get<Screen_ClanSearch>();
    search.searchOptionByTag();
    search.lbl_tag.setText("night owls");
    tapAndWait(otto, "SEARCH...");
    tapAndWait(otto, "JOIN");
    ASSERT_TRUE(clanOf(otto));
    tapAndWait(otto, "OK");
    EXPECT_TRUE(showsScreen(otto, "asset_dlg_clanhall"));
  }
};

TEST_F(ClansTest, ADoubleClickOnClanSearchPaysOnce) {
  otto->client->navigator.showClanSearch();
  wait(2s);
  const GameSession& session = *otto->client->session;
  const std::uint32_t coinsBefore = session.user.softCurrency();
  runtime::Stage& stage = otto->application->stage;
  const runtime::Point searchButton = findButton(stage, "SEARCH...")->globalBounds().center();
  for (int click = 0; click < 2; ++click) {
    stage.press(searchButton);
    runFrame();
    stage.release(searchButton);
    wait(200ms);
  }
  wait(2s);
  constexpr std::uint32_t priceOfSearch = 100;
  EXPECT_EQ(session.user.softCurrency() + priceOfSearch, coinsBefore);
}

// Otto donates coins to the clan's treasury, and Anna, who leads the clan, builds an altar with them. There,
// members can raise a card by one level if they reset another card of the same level.
TEST_F(ClansTest, DonationsPayForAnAltarThatMembersCanUse) {
  constexpr std::uint32_t donation = 20000, priceOfAltar = 20000, coinsPerHonor = 100;
  annaCreatesClan();
  ottoJoinsClan();
  tapAndWait(otto, "TREASURY");
  const std::uint32_t honorBefore = otto->user().honor();
  const runtime::DisplayObject& largestDonation =
      otto->client->frame.screen()->displayObject("wg_slot3.btn_purchase");
  tap(*otto, largestDonation);
  wait(1500ms);
  EXPECT_EQ(otto->user().honor(), honorBefore + donation / coinsPerHonor);
  const ClanMember* ottoAsMember = clanOf(otto)->findMember(otto->user().qvuid());
  ASSERT_TRUE(ottoAsMember);
  EXPECT_EQ(ottoAsMember->deposit, donation);
  tapAndWait(otto, "OK");

  anna->client->navigator.showClanHall();
  wait(1500ms);
  EXPECT_EQ(clanOf(anna)->members_count, 2);
  EXPECT_EQ(clanOf(anna)->softcurrency, donation);
  Screen_Clanhall& hall = anna->client->screens.get<Screen_Clanhall>();
  const auto altar = std::ranges::find(hall.sites, ClanBuildingType::ALTAR, &Screen_Clanhall::Site::id);
  EXPECT_FALSE(altar->cell.visible) << "the altar isn't built yet";
  ASSERT_TRUE(altar->selector->visible);
  tap(*anna, *altar->selector);
  wait(1500ms);
  tapAndWait(anna, "BUILD");
  EXPECT_EQ(clanOf(anna)->softcurrency, donation - priceOfAltar);
  tapAndWait(anna, "OK");
  EXPECT_TRUE(altar->cell.visible);

  // Otto leaves the clan's screens. Any request to the server then also updates the clan.
  tapAndWait(otto, "BACK");
  tapAndWait(otto, "BACK");
  otto->client->server.Request("time.sync", Record::object(), [](const auto&) {});
  wait(500ms);
  EXPECT_TRUE(clanOf(otto)->inventoryBuilding(ClanBuildingType::ALTAR))
      << "the clan should be updated on any screen";
  otto->client->navigator.showClanHall();
  wait(1500ms);
  EXPECT_FALSE(buttonIsShown(*otto, "BUILD")) << "only the leader can build";

  // Of the cards that Otto could sacrifice for his musketeer, only the sprite has the same level, 1.
  const User& user = otto->user();
  const auto& musketeer = dynamic_cast<const InventoryUnitCard&>(*user.inventoryCard("c_red_musketer"));
  otto->client->navigator.showClanAltar(musketeer, {});
  wait(2s);
  Screen& screen = *otto->client->frame.screen();
  ASSERT_EQ(screen.name, "asset_dlg_clan_altar");
  for (const char* button : {"wg_slot1.btn_sacrifice", "wg_slot2.btn_sacrifice", "wg_slot3.btn_sacrifice"}) {
    if (screen.button(button).enabled()) tap(*otto, screen.button(button));
  }
  wait(2s);
  tapAndWait(otto, "YES");
  EXPECT_EQ(musketeer.level, 2u) << "raised by one level";
  EXPECT_EQ(user.inventoryCard("c_blue_sprite")->level, 0u) << "reset to the lowest level";
}

TEST_F(ClansTest, ClanMembersLeaveOrAreExpelled) {
  annaCreatesClan();
  ottoJoinsClan();
  tapAndWait(otto, "CLAN");
  EXPECT_TRUE(showsScreen(otto, "asset_dlg_clan_info"));
  otto->user().activeClanWarRegistration = "Night Owls";  // as if the clan had requested a war
  tapAndWait(otto, "LEAVE...");
  tapAndWait(otto, "YES");
  tapAndWait(otto, "OK");
  EXPECT_FALSE(otto->user().activeClanWarRegistration) << "the request belongs to the clan that he has left";
  EXPECT_FALSE(otto->user().clanTag);
  EXPECT_TRUE(showsScreen(otto, "asset_dlg_lobby"));

  // Otto joins again and closes the game. Anna then expels him.
  ottoJoinsClan();
  const std::string ottosId = otto->user().qvuid();
  otto->client.reset();
  devices.pop_back();
  wait(40s, /*frame=*/100ms);  // players can't be expelled before the server has ended their session
  anna->client->navigator.showClanHall();
  wait(1500ms);
  tapAndWait(anna, "CLAN");
  EXPECT_EQ(clanOf(anna)->members->size(), 2u);
  const Screen& clanScreen = *anna->client->frame.screen();
  constexpr char secondMember[] = "wg_members.wg_slot2";
  tap(*anna, clanScreen.displayObject(secondMember));
  wait(1500ms);
  tap(*anna, anna->client->frame.modalDialog()->displayObject("btn_clan_kick"));
  wait(2s);
  tapAndWait(anna, "YES");
  tapAndWait(anna, "OK");
  EXPECT_EQ(clanOf(anna)->members->size(), 1u);
  EXPECT_FALSE(clanScreen.displayObject(secondMember).visible);
  EXPECT_FALSE(anna->client->session->cached_users.contains(ottosId))
      << "the saved record still says that he is in the clan";
}

}  // namespace
}  // namespace lobby

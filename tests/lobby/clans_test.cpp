// Players of the same clan, each on a separate device.
#include "lobby/data/clan.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_clanaltar.h"
#include "lobby/screens/screen_clancreate.h"
#include "lobby/screens/screen_clanhall.h"
#include "lobby/screens/screen_claninfo.h"
#include "lobby/screens/screen_clansearch.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_shop.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct ClansTest : LobbyFixture {
  static constexpr std::uint32_t donation = 20000;  // coins; the largest one that the treasury offers
  Device *anna, *otto;

  ClansTest() {
    restartServerForPlayersLike("founder");
    anna = &startGame("anna");
    otto = &startGame("otto");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && otto->isLoggedIn(); }));
    wait(2s);
  }
  // Returns the player's clan as the client knows it; null if there is none.
  static Clan* clanOf(const Device* device) { return device->client->session->user_clan(); }
  // Whether the device shows this screen, without a dialog above it
  template <class ScreenClass>
  static bool showsOnly(const Device* device) {
    return screenIsShown<ScreenClass>(*device) && !device->client->frame.modalDialog();
  }
  void tapAndWait(Device* device, const std::string& button) {
    tap(*device, button);
    wait(1500ms);
  }
  void tapAndWait(Device* device, const runtime::DisplayObject& control) {
    tap(*device, control);
    wait(1500ms);
  }
  void openClanHall(Device* device) {
    device->client->navigator.showClanHall();
    wait(1500ms);
  }
  void openClanSearch(Device* device) {
    device->client->navigator.showClanSearch();
    wait(2s);
  }

  // Anna creates a clan, and leads it.
  void annaCreatesClan(bool isInviteOnly = false) {
    openClanHall(anna);  // without a clan, this offers to create one
    tapAndWait(anna, "CREATE...");
    Screen_ClanCreate& creation = anna->client->screens.get<Screen_ClanCreate>();
    creation.lbl_tag.setText("  Night   Owls ");
    if (isInviteOnly) tapAndWait(anna, creation.btn_inviteonly_no);  // ticks the check box
    tapAndWait(anna, "CREATE!");
    ASSERT_TRUE(clanOf(anna));
    EXPECT_EQ(clanOf(anna)->tag, "Night Owls") << "superfluous spaces should be removed";
    tapAndWait(anna, "OK");
  }
  void ottoFindsClan() { ottoSearchesClan("night owls"); }
  void ottoSearchesClan(const char* tag) {
    openClanSearch(otto);
    Screen_ClanSearch& search = otto->client->screens.get<Screen_ClanSearch>();
    search.searchOptionByTag();
    search.lbl_tag.setText(tag);
    tapAndWait(otto, "SEARCH...");
  }
  // Otto finds Anna's clan, and joins it. His device then shows the clan's hall.
  void ottoJoinsClan() {
    ottoFindsClan();
    tapAndWait(otto, "JOIN");
    ASSERT_TRUE(clanOf(otto));
    tapAndWait(otto, "OK");
    EXPECT_TRUE(showsOnly<Screen_Clanhall>(otto));
  }
  void ottoLeavesClan() {
    tapAndWait(otto, "CLAN");
    EXPECT_TRUE(showsOnly<Screen_ClanInfo>(otto));
    tapAndWait(otto, "LEAVE...");
    tapAndWait(otto, "YES");
    tapAndWait(otto, "OK");
  }
  void ottoOpensClanChat() {
    otto->client->navigator.showChat();
    wait(1s);
    tapAndWait(otto, *otto->client->dialogs.get<Dialog_Chat>().btn_tabs[Dialog_Chat::CHAT_CLAN]);
  }
  // Otto donates coins to the clan's treasury, and stays in its view.
  void ottoDonates() {
    tapAndWait(otto, "TREASURY");
    tapAndWait(otto, otto->client->frame.screen()->displayObject("wg_slot3.btn_purchase"));
    tapAndWait(otto, "OK");
  }
  // Returns the altar's place in the device's clan hall.
  static const Screen_Clanhall::Site& siteOfAltar(const Device* device) {
    const Screen_Clanhall& hall = device->client->screens.get<Screen_Clanhall>();
    return *std::ranges::find(hall.sites, ClanBuildingType::ALTAR, &Screen_Clanhall::Site::id);
  }
  // Whether the device's clan hall shows the altar, or instead of it a button that lets the player build it
  static bool altarIsShown(const Device* device) { return siteOfAltar(device).cell.visible; }
  static bool canBuildAltar(const Device* device) { return siteOfAltar(device).selector->visible; }
  // Anna, who leads the clan, pays for an altar from its treasury. Her clan hall is open.
  void annaBuildsAltar() {
    annaTriesToBuildAltar();
    tapAndWait(anna, "OK");
  }
  void annaTriesToBuildAltar() {
    tapAndWait(anna, *siteOfAltar(anna).selector);
    tapAndWait(anna, "BUILD");
  }
  void annasVipEnds() {
    editPlayerOnServer(anna->user().qvuid(),
                       [](server::Player& player) { player.session().erase("vip_ends_ms"); });
    anna->client->requests.renewSession();
  }
  // Buys the first item of the page that Anna's shop shows.
  void annaBuysFirstItem() {
    tapAndWait(anna, anna->client->screens.get<Screen_Shop>().button("wg_slot1.btn_buy"));
  }
  // Anna, who leads the clan, opens the profile of the second member.
  void annaOpensOttosProfile() {
    tapAndWait(anna, anna->client->frame.screen()->displayObject("wg_members.wg_slot2"));
  }
  // Anna has opened Otto's profile. She taps the button that expels him, and confirms.
  void annaExpelsOtto() {
    tapAndWait(anna, anna->client->frame.modalDialog()->displayObject("btn_clan_kick"));
    tapAndWait(anna, "YES");
  }
  // Accepts what the newest mail offers.
  void acceptNewestMail(Device* device) {
    device->client->navigator.showMailbox();
    wait(1500ms);
    tapAndWait(device, "OPEN");
    tapAndWait(device, "ACCEPT");
  }
};

TEST_F(ClansTest, ADoubleClickOnClanSearchPaysOnce) {
  constexpr std::uint32_t priceOfSearch = 100;
  openClanSearch(otto);
  const std::uint32_t coinsBefore = otto->coins();
  runtime::Stage& stage = otto->application->stage;
  const runtime::Point searchButton = findButton(stage, "SEARCH...")->globalBounds().center();
  for (int click = 0; click < 2; ++click) {
    stage.press(searchButton);
    runFrame();
    stage.release(searchButton);
    wait(200ms);
  }
  wait(2s);
  EXPECT_EQ(otto->coins(), coinsBefore - priceOfSearch);
}

TEST_F(ClansTest, ClanSearchReportsAnUnknownName) {
  ottoSearchesClan("Wolfes");
  EXPECT_TRUE(textIsShown(*otto, "There is no clan of this name. Please check the spelling."));
}

TEST_F(ClansTest, PlayersHaveToApplyToAnInviteOnlyClan) {
  annaCreatesClan(/*isInviteOnly=*/true);
  ottoFindsClan();
  tapAndWait(otto, "JOIN");
  EXPECT_FALSE(clanOf(otto));
  EXPECT_TRUE(textIsShown(*otto, "REQUEST")) << "he should be asked whether to send the leader a request";
  tapAndWait(otto, "YES");
  tapAndWait(otto, "OK");  // closes the notice that the request was sent
  EXPECT_TRUE(buttonIsShown(*otto, "JOIN")) << "he has paid for the search, which can also find other clans";

  tapAndWait(otto, "SEARCH...");
  EXPECT_TRUE(textIsShown(*otto,
                          "You've already applied to this clan. The answer comes by mail. You can "
                          "apply again in 3 days."));
  tapAndWait(otto, "OK");

  acceptNewestMail(anna);  // Otto's request
  EXPECT_FALSE(clanOf(otto)) << "he should decide whether he still wants to join";
  acceptNewestMail(otto);  // Anna's answer
  ASSERT_TRUE(clanOf(otto));
  EXPECT_EQ(clanOf(otto)->tag, "Night Owls");
}

TEST_F(ClansTest, DonationsPayForAnAltar) {
  constexpr std::uint32_t priceOfAltar = 20000, coinsPerHonor = 100;
  annaCreatesClan();
  ottoJoinsClan();
  const std::uint32_t honorBefore = otto->user().honor();
  ottoDonates();
  EXPECT_TRUE(otto->client->screens.get<Panel_LobbyTop>().wg_clan.visible)
      << "above the treasury, the panel should show the clan instead of the player";
  EXPECT_EQ(otto->user().honor(), honorBefore + donation / coinsPerHonor);
  const ClanMember* ottoAsMember = clanOf(otto)->findMember(otto->user().qvuid());
  ASSERT_TRUE(ottoAsMember);
  EXPECT_EQ(ottoAsMember->deposit, donation);

  openClanHall(anna);
  EXPECT_EQ(clanOf(anna)->members_count, 2);
  EXPECT_EQ(clanOf(anna)->softcurrency, donation);
  EXPECT_FALSE(altarIsShown(anna)) << "the altar isn't built yet";
  EXPECT_FALSE(canBuildAltar(otto)) << "only the leader can build";
  ASSERT_TRUE(canBuildAltar(anna));
  annaBuildsAltar();
  EXPECT_EQ(clanOf(anna)->softcurrency, donation - priceOfAltar);
  EXPECT_TRUE(altarIsShown(anna));

  // Otto leaves the clan's screens. His next request to the server, whatever it is, also updates the clan.
  tapAndWait(otto, "BACK");
  tapAndWait(otto, "BACK");
  otto->client->server.Request("time.sync", Record::object(), [](const auto&) {});
  wait(500ms);
  EXPECT_TRUE(clanOf(otto)->inventoryBuilding(ClanBuildingType::ALTAR))
      << "the clan should be updated on any screen";
  openClanHall(otto);
  EXPECT_TRUE(altarIsShown(otto));
  tapAndWait(otto, siteOfAltar(otto).cell);
  EXPECT_TRUE(textIsShown(*otto, "Citadel level 2 required."))
      << "the altar can't exceed the citadel's level";
}

// Anna's VIP account has ended.
TEST_F(ClansTest, LeaderWithoutVipIsOfferedVipAndCantBuild) {
  annaCreatesClan();
  ottoJoinsClan();
  annasVipEnds();
  openClanHall(anna);
  annaTriesToBuildAltar();
  EXPECT_FALSE(textIsShown(*anna, "VIP ACCOUNT")) << "VIP wouldn't help, since the treasury is empty";
  tapAndWait(anna, "OK");

  ottoDonates();  // enough for an altar
  annaTriesToBuildAltar();
  ASSERT_TRUE(textIsShown(*anna, "VIP ACCOUNT"));
  tapAndWait(anna, "YES");  // opens the shop
  ASSERT_TRUE(screenIsShown<Screen_Shop>(*anna));
  tapAndWait(anna, "BACK");
  EXPECT_TRUE(showsOnly<Screen_Clanhall>(anna)) << "the game shouldn't try to build without VIP";
}

// In the shop, Anna also buys a booster. Since she lacks coins for it, it has to wait until she leaves the
// shop, like the altar.
TEST_F(ClansTest, LeaderBuysVipAndABoosterBeforeTheAltarIsBuilt) {
  annaCreatesClan();
  editPlayerOnServer(anna->user().qvuid(), [](server::Player& player) {
    player.clan()->gain(20000);  // enough for an altar
    player.user().update({{"free_soft_currency", 100}, {"paid_soft_currency", 0}});
  });
  annasVipEnds();
  openClanHall(anna);
  annaTriesToBuildAltar();
  tapAndWait(anna, "YES");  // opens the shop

  annaBuysFirstItem();  // VIP
  closeDialogs(*anna);
  tapAndWait(anna, "BOOSTERS");
  annaBuysFirstItem();
  tapAndWait(anna, "YES");  // shows the chests of coins
  annaBuysFirstItem();
  closeDialogs(*anna);
  tapAndWait(anna, "BACK");
  wait(5s);
  EXPECT_TRUE(screenIsShown<Screen_Booster>(*anna));
  EXPECT_TRUE(clanOf(anna)->inventoryBuilding(ClanBuildingType::ALTAR));
}

// The clan of fire sells shards of three cards. The fourth one, the octopus, is a water card.
TEST_F(ClansTest, ClanShopOffersNoCardOfTheOpposedElement) {
  annaCreatesClan();
  anna->client->navigator.showClanShop(ClanShopItemType::CATEGORY_FACTIONCARD, {});
  wait(1s);
  const std::string honor = std::to_string(anna->user().honor());
  EXPECT_EQ(anna->client->frame.screen()->textField("lbl_honor").text(), honor)
      << "the shop should show what she can spend";
  for (const char* offer : {"wg_slot1", "wg_slot2", "wg_slot3"}) {
    tapAndWait(anna, anna->client->frame.screen()->displayObject(std::string(offer) + ".btn_buy"));
    EXPECT_TRUE(dialogIsOpen<Dialog_ShardsReceived>(*anna)) << "the server should sell what is offered";
    closeDialogs(*anna);
  }
}

// At the altar, members of the clan can raise a card by one level if they reset another card of the same
// level.
TEST_F(ClansTest, AltarRaisesACardAndResetsAnother) {
  annaCreatesClan();
  ottoJoinsClan();
  ottoDonates();
  openClanHall(anna);
  annaBuildsAltar();

  const User& user = otto->user();
  const auto& musketeer = dynamic_cast<const InventoryUnitCard&>(*user.inventoryCard("c_red_musketer"));
  otto->client->navigator.showClanAltar(musketeer, {});
  wait(2s);
  ASSERT_TRUE(screenIsShown<Screen_ClanAltar>(*otto));

  // Of the cards that Otto could sacrifice for his musketeer, only the sprite has the same level, 1. So only
  // its button is enabled.
  const auto chooseSprite = [&] {
    for (const auto& card : otto->client->screens.get<Screen_ClanAltar>().wg_slots) {
      if (card.btn_sacrifice.enabled()) tap(*otto, card.btn_sacrifice);
    }
    wait(2s);
  };
  chooseSprite();
  tapAndWait(otto, "NO");
  EXPECT_EQ(musketeer.level(), 1u) << "he has changed his mind";

  chooseSprite();
  tapAndWait(otto, "YES");
  EXPECT_EQ(musketeer.level(), 2u) << "raised by one level";
  EXPECT_EQ(user.inventoryCard("c_blue_sprite")->level(), 0u) << "reset to the lowest level";
}

TEST_F(ClansTest, MembersCanLeaveTheirClan) {
  annaCreatesClan();
  ottoJoinsClan();
  const std::string clan = clanOf(otto)->tag;
  otto->user().activeClanWarRegistration = clan;  // as if he had requested to fight in its next war
  ottoLeavesClan();
  EXPECT_FALSE(otto->user().activeClanWarRegistration) << "he can't fight for the clan that he has left";
  EXPECT_FALSE(otto->user().clanTag);
  EXPECT_TRUE(showsOnly<Screen_Lobby>(otto));

  ottoFindsClan();
  EXPECT_TRUE(textIsShown(*otto, "01/10")) << "only Anna should be left in the clan";
  ottoJoinsClan();  // which is possible again
  EXPECT_EQ(clanOf(otto)->members->size(), 2u) << "he should be a member only once";
}

// When Otto leaves the clan, the server stops sending him its chat.
TEST_F(ClansTest, MembersWhoReturnToTheirClanReceiveItsChat) {
  annaCreatesClan();
  ottoJoinsClan();
  ottoOpensClanChat();
  closeDialogs(*otto);
  ottoLeavesClan();
  ottoJoinsClan();

  ottoOpensClanChat();
  anna->client->server.transport->serverPublish("/chat/Night Owls/say", {{"text", "Welcome back!"}});
  EXPECT_TRUE(waitForText(*otto, "Welcome back!"));
}

TEST_F(ClansTest, TheChatForgetsTheFormerClan) {
  annaCreatesClan();
  ottoJoinsClan();
  anna->client->server.transport->serverPublish("/chat/Night Owls/say", {{"text", "Welcome!"}});
  wait(1s);
  ottoOpensClanChat();
  Dialog_Chat& chat = otto->client->dialogs.get<Dialog_Chat>();
  ASSERT_TRUE(findText(chat, "Welcome!"));
  const runtime::TextField* author = findText(chat, anna->user().personalData().name);
  const auto& header = dynamic_cast<const gui::Symbol&>(*author->parent());
  tapAndWait(otto, header.button("btn_reply"));
  EXPECT_TRUE(chat.replyingTo());
  chat.lbl_text.setText("Anna is always late");
  closeDialogs(*otto);
  ottoLeavesClan();

  ottoSearchesClan("Green Oath");
  tapAndWait(otto, "JOIN");
  tapAndWait(otto, "OK");
  ottoOpensClanChat();
  EXPECT_FALSE(findText(chat, "Welcome!"));
  EXPECT_FALSE(chat.replyingTo());
  EXPECT_EQ(chat.lbl_text.text(), "");
}

// Anna, who leads the clan, hasn't played for two weeks.
TEST_F(ClansTest, MembersCanReplaceAnAbsentLeader) {
  annaCreatesClan();
  ottoJoinsClan();
  editPlayerOnServer(anna->user().qvuid(), [](server::Player& player) {
    constexpr double twoWeeks = 14 * 24 * 3600 * 1000.;  // in milliseconds, as the time of the last login
    player.user()["last_login_ms"] = player.now - twoWeeks;
  });

  tapAndWait(otto, "CLAN");
  tapAndWait(otto, "LEAD CLAN!");
  tapAndWait(otto, "YES");
  EXPECT_TRUE(textIsShown(*otto, "SUCCESS!"));
  tapAndWait(otto, "OK");
  EXPECT_EQ(clanOf(otto)->leader_qvuid, otto->user().qvuid());
  const Screen_ClanInfo& screen = otto->client->screens.get<Screen_ClanInfo>();
  EXPECT_FALSE(screen.btn_take_leadership.visible);
  EXPECT_FALSE(screen.btn_leave_clan.enabled()) << "leaders can't leave their clan";
}

// Anna's VIP account has ended. She is only offered another one when Otto can be expelled.
TEST_F(ClansTest, LeaderCanOnlyExpelAMemberWhoIsOffline) {
  annaCreatesClan();
  ottoJoinsClan();
  annasVipEnds();
  openClanHall(anna);
  tapAndWait(anna, "CLAN");
  annaOpensOttosProfile();
  annaExpelsOtto();
  EXPECT_TRUE(textIsShown(*anna, "This player is online. Try again when he has left the game."));
  tapAndWait(anna, "OK");
  EXPECT_EQ(clanOf(anna)->members->size(), 2u);

  const std::string ottosId = otto->user().qvuid();
  closeGame(*otto);
  wait(40s, /*frame=*/100ms);  // he counts as online until the server ends his session
  annaOpensOttosProfile();
  annaExpelsOtto();
  ASSERT_TRUE(textIsShown(*anna, "VIP ACCOUNT"));
  tapAndWait(anna, "YES");  // opens the shop
  annaBuysFirstItem();
  closeDialogs(*anna);
  tapAndWait(anna, "BACK");
  EXPECT_TRUE(textIsShown(*anna, "Player Marta has been banished from the clan."));
  tapAndWait(anna, "OK");
  EXPECT_EQ(clanOf(anna)->members->size(), 1u);
  EXPECT_FALSE(anna->client->frame.screen()->displayObject("wg_members.wg_slot2").visible);
  EXPECT_FALSE(anna->client->session->cached_users.contains(ottosId))
      << "the saved record still says that he is in the clan";
}

// Otto leaves the clan while Anna looks at his profile.
TEST_F(ClansTest, LeaderIsToldThatAMemberHasAlreadyLeft) {
  annaCreatesClan();
  ottoJoinsClan();
  openClanHall(anna);
  tapAndWait(anna, "CLAN");
  annaOpensOttosProfile();

  tapAndWait(otto, "CLAN");
  tapAndWait(otto, "LEAVE...");
  tapAndWait(otto, "YES");

  annaExpelsOtto();
  EXPECT_TRUE(textIsShown(*anna, "This player has already left the clan."));
  tapAndWait(anna, "OK");
  EXPECT_FALSE(anna->client->frame.screen()->displayObject("wg_members.wg_slot2").visible);
}

}  // namespace
}  // namespace lobby

// How one capability of the lobby opens another, without knowing it.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "lobby/rules/enums.h"
#include "platform/metric.h"
#include "runtime/done.h"

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class InventoryItem;
struct InventorySKU;
class InventoryUnitCard;
class User;

// What analytics hears when a player who was short of emeralds leaves the bank
struct BankEvents {
  std::optional<platform::Metric::Id> purchased = {}, skipped = {};
};

// A call of any operation that isn't there yet. The call-back among its arguments runs in the end.
class NotOpenYet {
 public:
  explicit NotOpenYet(std::function<void(runtime::Done on_close)> notice) : notice_(std::move(notice)) {}

  template <class... Arguments>
  void operator()(const Arguments&... arguments) const {
    runtime::Done on_close;
    (take(on_close, arguments), ...);
    notice_(on_close);
  }

 private:
  static void take(runtime::Done& on_close, const runtime::Done& given) { on_close = given; }
  template <class Other>
  static void take(runtime::Done&, const Other&) {}
  std::function<void(runtime::Done)> notice_;
};

// No operation is ever empty: whoever builds one puts it in the place of the notice.
//   client.navigator.showSettings = [this] { showSettings(); };
struct Navigator {
  explicit Navigator(const NotOpenYet& soon) : soon(soon) {}
  using Done = runtime::Done;
  template <class... Arguments>
  using Operation = std::function<void(Arguments...)>;

  const NotOpenYet soon;

  // Cards
  Operation<DeckCategory, Done /*on_close*/> showDeck = soon;
  struct CardInfo {
    const InventorySKU* sku;
    const InventoryItem* item = nullptr;  // none: he doesn't own it
    Done on_close = {};
    bool close_instantly = false, disable_dissipation = false, disable_upgrade = false;
  };
  Operation<const CardInfo&> showCardInfo = soon;
  Operation<const InventorySKU& /*sku*/, Operation<> /*on_card_fused, may never come*/> showRecipe = soon;

  // The kingdom: buildings by their kind ("bld_smith")
  Operation<const std::string& /*type*/, Operation<> /*on_enter, may be none*/> showBuilding = soon;
  Operation<const std::string& /*type*/, Done /*on_close*/> showMissingBuilding = soon;
  Operation<const std::string& /*type*/> speedUpBuilding = soon;
  Operation<const std::string& /*type*/> showMine = soon;
  Operation<> showTrophies = soon, showLibrary = soon;

  // Shop and offers
  Operation<ShopItemType, Done /*on_close*/> showShop = soon;
  Operation<Done /*on_close*/, BankEvents> showBank = soon;
  Operation<> showStarterPack = soon, showLottery = soon;

  // Clans
  Operation<> showClanHall = soon, showClanSearch = soon, showClanManagement = soon, showClanLog = soon;
  Operation<Done /*on_close*/> showClanTreasury = soon;
  Operation<ClanShopItemType, Done /*on_close*/> showClanShop = soon;
  Operation<const InventoryUnitCard&, Done /*on_close*/> showClanAltar = soon;
  Operation<const std::string& /*tag*/> fetchAndShowClanInfo = soon;
  Operation<const std::string& /*tag*/> actuallyJoinClan = soon;  // the server has taken him in
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> kickClanMember = soon;
  Operation<> showClanWarsList = soon;
  Operation<const std::string& /*war_id*/> showClanWar = soon;
  Operation<const std::string& /*war_id*/, bool /*enable_enter*/> fetchAndShowClanWarInfo = soon;

  // The player and others
  Operation<User&> showPlayerInfoScreen = soon, showAchievements = soon;
  Operation<> showSettings = soon, showMailbox = soon, showChat = soon, showRanking = soon;
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> fetchAndShowPlayerLookup = soon;
  Operation<> showReferralProgram = soon, onInviteFriendsClick = soon;
  using Chosen = Operation<const platform::SocialNetworkUser* /*none: nobody*/>;
  Operation<bool /*appfriends*/, bool /*appfoes*/, Chosen> showUserSelector = soon;

  // Events of a day or a week
  Operation<const std::string& /*quest*/> showQuestTracker = soon;
  Operation<> showSecretChest = soon, showWarlock = soon, showGoblins = soon;

  // Lessons
  Operation<const std::string& /*stage*/> tryToLaunchTutorial = soon;
  Operation<> endTutorials = soon;  // all are passed

  // Battles
  Operation<> launchTutorialDuel = soon, showGameModeSelection = soon, showPortal = soon;
  Operation<bool /*reenter*/> showWorldMap = soon;
  Operation<> showArena = soon, searchRaid = soon, enterDungeon = soon;
};

}  // namespace lobby

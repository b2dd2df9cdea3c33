// How one capability of the lobby opens another, without knowing it.
#pragma once

#include <functional>
#include <string>

#include "runtime/done.h"

namespace lobby {

class InventoryItem;
class InventorySKU;
class User;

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

  // Buildings, by kind ("bld_smith")
  Operation<const std::string& /*type*/, Operation<> /*on_enter, may be none*/> showBuilding = soon;
  Operation<const std::string& /*type*/, Done /*on_close*/> showMissingBuilding = soon;
  Operation<const std::string& /*type*/> speedUpBuilding = soon;
  Operation<const std::string& /*type*/> showMine = soon;
  Operation<> showTrophies = soon, showLibrary = soon;

  // Cards
  Operation<unsigned /*category*/, Done /*on_close*/> showDeck = soon;
  struct CardInfo {
    const InventorySKU* sku;
    const InventoryItem* item = nullptr;  // none: he doesn't own it
    Done on_close = {};
    bool close_instantly = false, disable_dissipation = false, disable_upgrade = false;
  };
  Operation<const CardInfo&> showCardInfo = soon;
  Operation<const InventorySKU& /*sku*/, Done /*on_card_fused*/> showRecipe = soon;

  // Shop and offers
  Operation<unsigned /*category*/, Done /*on_close*/> showShop = soon, showClanShop = soon;
  Operation<Done /*on_close*/> showBank = soon;
  Operation<> showStarterPack = soon, showLottery = soon, showSecretChest = soon, showWarlock = soon,
              showGoblins = soon;

  // Battles
  Operation<> launchTutorialDuel = soon, showGameModeSelection = soon, showPortal = soon;
  Operation<bool /*reenter*/> showWorldMap = soon;
  Operation<> showArena = soon, searchRaid = soon, enterDungeon = soon;

  // The player and his day
  Operation<User&> showPlayerInfoScreen = soon, showAchievements = soon;
  Operation<> showSettings = soon, showMailbox = soon, showChat = soon, showRanking = soon;
  Operation<const std::string& /*quest*/> showQuestTracker = soon;
  Operation<const std::string& /*stage*/> tryToLaunchTutorial = soon;

  // Others
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> fetchAndShowPlayerLookup = soon;
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> kickClanMember = soon;
  Operation<> showReferralProgram = soon, onInviteFriendsClick = soon;
  Operation<> showClanHall = soon, showClanSearch = soon, showClanLog = soon;
  Operation<const std::string& /*war_id*/> showClanWar = soon;
};

}  // namespace lobby

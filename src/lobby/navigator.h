// Lets the parts of the lobby open each other without depending on each other.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "lobby/rules/enums.h"
#include "platform/metric.h"
#include "runtime/done.h"
#include "runtime/record.h"

namespace platform {
struct SocialNetworkUser;
}

namespace lobby {

class InventoryItem;
struct InventorySKU;
class InventoryUnitCard;
class User;

// Events that are reported to analytics when a player who was short of emeralds leaves the bank
struct BankEvents {
  std::optional<platform::Metric::Id> purchased = {}, skipped = {};
};

// The friends among whom the player can choose
enum class FriendFilter { players, nonPlayers, all };

// Whether the view that describes a clan war has a button for entering it
enum class EnterButton : bool { hidden, shown };

// Each operation is set by the class that implements it:
//   client.navigator.showSettings = [this] { showSettings(); };
struct Navigator {
  using Done = runtime::Done;
  template <class... Arguments>
  using Operation = std::function<void(Arguments...)>;
  // The members are called like functions, so they are named like functions:
  // NOLINTBEGIN(readability-identifier-naming)

  // Cards
  Operation<DeckCategory, Done /*on_close*/> showDeck;
  struct CardInfo {
    const InventorySKU* sku;
    const InventoryItem* item = nullptr;  // null if the player doesn't own it
    Done on_close = {};
    bool close_instantly = false, disable_dissipation = false, disable_upgrade = false;
  };
  Operation<const CardInfo&> showCardInfo;
  Operation<const InventorySKU& /*sku*/, Operation<> /*on_card_fused, may never be called*/> showRecipe;

  // The kingdom: buildings by their kind ("bld_smith")
  Operation<const std::string& /*type*/, Operation<> /*on_enter, may be empty*/> showBuilding;
  Operation<const std::string& /*type*/, Done /*on_close*/> showMissingBuilding;
  Operation<const std::string& /*type*/> speedUpBuilding;
  Operation<const std::string& /*type*/> showMine;
  Operation<Done /*on_close*/> showTrophies;
  Operation<> showLibrary;

  // Shop and offers
  Operation<ShopItemType, Done /*on_close*/> showShop;
  Operation<Done /*on_close*/, BankEvents> showBank;
  Operation<> showStarterPack, showLottery;

  // Clans
  Operation<> showClanHall, showClanSearch, showClanManagement;
  Operation<const runtime::Record& /*entries*/, Done /*on_close*/> showClanLog;
  Operation<Done /*on_close*/> showClanTreasury;
  Operation<ClanShopItemType, Done /*on_close*/> showClanShop;
  Operation<const InventoryUnitCard&, Done /*on_close*/> showClanAltar;
  Operation<const std::string& /*tag*/> fetchAndShowClanInfo;
  Operation<const std::string& /*tag*/> actuallyJoinClan;  // called after the server has accepted the player
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> kickClanMember;
  Operation<> showClanWarsList;
  Operation<const std::string& /*war_id*/> showClanWar;
  Operation<const std::string& /*war_id*/, EnterButton> fetchAndShowClanWarInfo;

  // The player and others
  Operation<User&> showPlayerInfoScreen, showAchievements;
  Operation<> showSettings, showMailbox, showChat, showRanking;
  Operation<const std::string& /*qvuid*/, Done /*on_close*/> fetchAndShowPlayerLookup;
  Operation<> showReferralProgram, onInviteFriendsClick;
  using ChoiceCallback = Operation<const platform::SocialNetworkUser* /*null: nobody*/>;
  Operation<FriendFilter, ChoiceCallback> showUserSelector;

  // Daily and weekly events
  Operation<const std::string& /*quest*/> showQuestTracker;
  Operation<> showSecretChest, showWarlock, showGoblins;

  // Lessons
  Operation<const std::string& /*stage*/> tryToLaunchTutorial;
  Operation<> endTutorials;  // ends the current lesson and skips the others

  // Battles
  Operation<> launchTutorialDuel, showGameModeSelection, showPortal;
  Operation<> showWorldMap, reenterWorldMap;
  Operation<> showArena, searchRaid, enterDungeon;
  // NOLINTEND(readability-identifier-naming)
};

}  // namespace lobby

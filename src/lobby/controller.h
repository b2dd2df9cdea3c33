// Owns the parts of the lobby, sets them up at each login and updates them in every frame.
#pragma once

#include "lobby/battles/arena.h"
#include "lobby/battles/arena_announcements.h"
#include "lobby/battles/dungeon_run.h"
#include "lobby/battles/game_modes.h"
#include "lobby/battles/portal.h"
#include "lobby/battles/raid_search.h"
#include "lobby/battles/world_map_visit.h"
#include "lobby/cards/card_details.h"
#include "lobby/cards/deck_editor.h"
#include "lobby/clans/clan_altar.h"
#include "lobby/clans/clan_hall.h"
#include "lobby/clans/clan_search.h"
#include "lobby/clans/clan_shop.h"
#include "lobby/clans/clan_treasury.h"
#include "lobby/clans/clan_wars.h"
#include "lobby/clans/membership.h"
#include "lobby/events/daily_quests.h"
#include "lobby/events/goblins.h"
#include "lobby/events/secret_chest.h"
#include "lobby/events/warlock.h"
#include "lobby/frame/top_panel.h"
#include "lobby/kingdom/buildings.h"
#include "lobby/kingdom/home.h"
#include "lobby/kingdom/library.h"
#include "lobby/kingdom/mine.h"
#include "lobby/kingdom/trophies.h"
#include "lobby/lessons/lessons.h"
#include "lobby/news.h"
#include "lobby/people/achievements.h"
#include "lobby/people/chat.h"
#include "lobby/people/developer_commands.h"
#include "lobby/people/friends.h"
#include "lobby/people/key_gifts.h"
#include "lobby/people/mail.h"
#include "lobby/people/new_achievements.h"
#include "lobby/people/personal_data.h"
#include "lobby/people/player_lookup.h"
#include "lobby/people/ranking.h"
#include "lobby/people/referral_quest.h"
#include "lobby/people/settings.h"
#include "lobby/people/support.h"
#include "lobby/shop/bank.h"
#include "lobby/shop/lottery.h"
#include "lobby/shop/shop.h"
#include "lobby/shop/starter_pack.h"
#include "lobby/shop/store_purchases.h"
#include "lobby/start/startup_checklist.h"
#include "platform/social_network_user.h"
#include "runtime/record.h"

namespace lobby {

// A declaration is enough here, because this header only stores a reference to the client and
// passes it on.
class Client;

// The parts are direct members, so they are built with the controller and live as long as it does.
// C++ builds them in the order of their declarations and destroys them in reverse, whatever the
// order of an initializer list. A part that is handed to another one must therefore stay above it.
// The controller must also stay at its address, because `settings_` keeps a callback that holds
// `this`.
class Controller {
 public:
  explicit Controller(Client& client);

  // Begins a session. If the player has switched to another account (`is_account_switch`), the startup checks
  // are begun later, by `settings_`. Throws if the record can't be used; then nothing has changed.
  void init(const platform::SocialNetworkUser& me, const runtime::RecordPtr& data, bool is_account_switch);
  void renew(const runtime::Record& data);  // updates the current session from the server's data
  void tick();
  void quit();  // when the player closes the game: saves everything that isn't saved yet

 private:
  void subscribeToChannels();
  void initGUI();
  void applySoundSettings();
  void initAdverts();

  // Must stay the first member: the initializers of all the parts below pass it on. It isn't
  // owned, so the client has to outlive the controller.
  Client& client_;
  bool has_gui_ = false;
  TopPanel top_panel_{client_};
  // Stands this far up because `clan_wars_` gets a reference to it as well.
  News news_{client_};
  // One object is shared by the startup checklist, the bank, the lottery and the starter pack, so
  // it has to be built before these four.
  StorePurchases store_purchases_{client_};
  Friends friends_{client_};
  KeyGifts key_gifts_{client_, friends_};
  // Takes two of the parts above, and `key_gifts_` in turn takes `friends_`. That fixes the order:
  // friends, key gifts, checklist.
  StartupChecklist checklist_{client_, key_gifts_, store_purchases_};

  // Cards
  CardDetails card_details_{client_};
  DeckEditor deck_editor_{client_};

  // The kingdom
  Home home_{client_};
  // Gets `home_`, so the two can't swap places.
  Buildings buildings_{client_, home_};
  Mine mine_{client_};
  Trophies trophies_{client_};
  Library library_{client_};
  Lessons lessons_{client_};

  // Shop
  Shop shop_{client_};
  Bank bank_{client_, store_purchases_};
  Lottery lottery_{client_, store_purchases_};
  StarterPack starter_pack_{client_, store_purchases_};

  // Clans
  ClanSearch clan_search_{client_};
  ClanMembership clan_membership_{client_};
  ClanHall clan_hall_{client_};
  ClanTreasury clan_treasury_{client_};
  ClanWars clan_wars_{client_, news_};
  ClanShop clan_shop_{client_};
  ClanAltar clan_altar_{client_};

  // People
  Support support_{client_};
  // The callback captures `this` and uses `checklist_` only when it runs. As `checklist_` is
  // declared further up, it already exists when `settings_` is built and still exists while
  // `settings_` is destroyed.
  Settings settings_{client_, support_,
                     /*on_account_switched=*/[this] { checklist_.dealWithStartupParams(); }};
  Achievements achievements_{client_};
  NewAchievements new_achievements_{client_};
  PlayerLookup player_lookup_{client_};
  PersonalData personal_data_{client_};
  // Depends on `personal_data_`, which therefore comes right before it.
  Chat chat_{client_, personal_data_};
  Mail mail_{client_};
  Ranking ranking_{client_};
  ReferralQuest referral_quest_{client_};
  DeveloperCommands developer_commands_{client_};

  // Events
  DailyQuests daily_quests_{client_};
  Goblins goblins_{client_};
  Warlock warlock_{client_};
  SecretChest secret_chest_{client_};

  // Battles
  GameModes game_modes_{client_};
  Portal portal_{client_};
  DungeonRuns dungeon_runs_{client_};
  WorldMapVisit world_map_visit_{client_};
  RaidSearch raid_search_{client_};
  Arena arena_{client_};
  ArenaAnnouncements arena_announcements_{client_};
};

}  // namespace lobby

#include "lobby/dialogs/modal_dialogs.h"

#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_building.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_chestkeys.h"
#include "lobby/dialogs/dialog_clan_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_dungeon_result.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/dialogs/dialog_friends.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_lootbox_result.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/dialogs/dialog_portal_results.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_purchases.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/dialogs/dialog_rate.h"
#include "lobby/dialogs/dialog_recipe.h"
#include "lobby/dialogs/dialog_rewads.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/dialogs/dialog_starterpack.h"

#include "gui/registry.inl"

namespace lobby {

ModalDialogs::ModalDialogs(Gui& gui) : Registry(gui) {}
ModalDialogs::~ModalDialogs() = default;

}  // namespace lobby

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
#include "lobby/dialogs/dialog_referral_program.h"
#include "lobby/dialogs/dialog_rewads.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_riddle.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/dialogs/dialog_specials_recycle.h"
#include "lobby/dialogs/dialog_starterpack.h"
#include "lobby/dialogs/dialog_user_selector.h"

namespace lobby {

// The game finds each dialog by its class. The names are only for tools and tests that show every dialog.
// These also have names for samples of a dialog, such as "dlg_cardinfo.locked_skill", so the names must stay.
ModalDialogs::ModalDialogs(gui::Gui& gui) : Registry(gui) {
  // Used everywhere
  add<Dialog_NoticeMsgBox>("dlg_msgbox_notice");
  add<Dialog_FatalMsgBox>("dlg_msgbox_fatal");
  add<Dialog_DefaultMsgBox>("dlg_msgbox_default");
  add<Dialog_ConfirmationMsgBox>("dlg_msgbox_confirmation");
  add<Dialog_Processing>("dlg_processing");
  add<Dialog_Process>("dlg_waiting_process");
  add<Dialog_CollectedResources>("dlg_collected_resources");
  add<Dialog_NewTrophy>("dlg_new_trophy");
  add<Dialog_ShardsReceived>("dlg_shards_received");

  // Cards
  add<Dialog_Recipe>("dlg_recipe");
  add<Dialog_FuseRecipeLocked>("dlg_fuserecipe_locked");
  add<Dialog_CardInfo>("dlg_cardinfo");
  add<Dialog_ProductInfo>("dlg_productinfo");
  add<Dialog_UpgradedUnitCardInfo>("dlg_upgradedunitinfo");

  // The kingdom
  add<Dialog_MissingBuildingInfo>("dlg_missing_building");
  add<Dialog_BuildingInfo>("dlg_building");
  add<Dialog_AssignMiner>("dlg_assign_miner");
  add<Dialog_Chestkeys>("dlg_chestkeys");

  // Shop
  add<Dialog_ChestCoins>("dlg_chest_coins");
  add<Dialog_PurchasedItems>("dlg_purchased_items");
  add<Dialog_PurchasedVIP>("dlg_purchased_vip");
  add<Dialog_PurchasedEmeralds>("dlg_purchased_emeralds");
  add<Dialog_StarterPack>("dlg_starterpack");
  add<Dialog_LootboxResult>("dlg_lootbox_result");
  add<Dialog_Rewads>("dlg_rewads");  // rewarded ads: videos for which the player gets something

  // Clans
  add<Dialog_ClanInfo>("dlg_msgbox_claninfo");
  add<Dialog_PurchasedRank>("dlg_msgbox_purchased_rank");

  // People
  add<Dialog_Settings>("dlg_settings");
  add<Dialog_Support>("dlg_support");
  add<Dialog_SwitchAccount>("dlg_switch_account");
  add<Dialog_ChangeName>("dlg_change_name");
  add<Dialog_Achievements>("dlg_achievements");
  add<Dialog_PlayerLookup>("dlg_player_lookup");
  add<Dialog_Chat>("dlg_chat");
  add<Dialog_Mailbox>("dlg_msgbox_mailbox");
  add<Dialog_EMail>("dlg_msgbox_email");
  add<Dialog_UserSelector>("dlg_user_selector");
  add<Dialog_ReferralProgram>("dlg_referral_program");

  // Events
  add<Dialog_DailyBonus>("dlg_dailybonus");
  add<Dialog_QuestTracker>("dlg_quest_tracker");
  add<Dialog_QuestRewards>("dlg_quest_rewards");
  add<Dialog_SecretChest>("dlg_secret_chest");
  add<Dialog_WeeklyEventGoblin>("dlg_msgbox_event_goblin");
  add<Dialog_Riddle>("dlg_goblin_riddle");

  // Battles
  add<Dialog_MapLoading>("dlg_map_loading");
  add<Dialog_LFGProgress>("dlg_lfg_progress");
  add<Dialog_ArenaLFGProgress>("dlg_arena_lfg_progress");
  add<Dialog_SpecialsRecycle>("dlg_specials_recycle");
  add<Dialog_DuelResults>("dlg_duelresults");
  add<Dialog_PracticeVictory>("dlg_practice_victory");
  add<Dialog_BossResults>("dlg_boss_results");
  add<Dialog_PortalResults>("dlg_portal_results");
  add<Dialog_RaidResults>("dlg_raid_results");
  add<Dialog_DungeonResult>("dlg_dungeon_result");
  add<Dialog_RateProposal>("dlg_rate");
  add<Dialog_RateProposalDesc>("dlg_rate_proposal_desc");
}

}  // namespace lobby

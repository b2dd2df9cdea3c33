// All dialogs of the lobby.
#pragma once

#include "gui/registry.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class ModalDialogs : public Registry {
 public:
  explicit ModalDialogs(Gui& gui);
  ~ModalDialogs();

  // What every area shows
  View<class Dialog_DefaultMsgBox> dlg_msgbox_notice{*this, "dlg_msgbox_notice"};
  View<class Dialog_DefaultMsgBox> dlg_msgbox_fatal{*this, "dlg_msgbox_fatal"};
  View<class Dialog_DefaultMsgBox> dlg_msgbox_default{*this, "dlg_msgbox_default"};
  View<class Dialog_ConfirmationMsgBox> dlg_msgbox_confirmation{*this, "dlg_msgbox_confirmation"};
  View<class Dialog_Processing> dlg_processing{*this, "dlg_processing"};
  View<class Dialog_Process> dlg_waiting_process{*this, "dlg_waiting_process"};
  View<class Dialog_CollectedResources> dlg_collected_resources{*this, "dlg_collected_resources"};
  View<class Dialog_NewTrophy> dlg_new_trophy{*this, "dlg_new_trophy"};
  View<class Dialog_ShardsReceived> dlg_shards_received{*this, "dlg_shards_received"};

  // Cards
  View<class Dialog_Recipe> dlg_recipe{*this, "dlg_recipe"};
  View<class Dialog_FuseRecipeLocked> dlg_fuserecipe_locked{*this, "dlg_fuserecipe_locked"};
  View<class Dialog_CardInfo> dlg_cardinfo{*this, "dlg_cardinfo"};
  View<class Dialog_ProductInfo> dlg_productinfo{*this, "dlg_productinfo"};
  View<class Dialog_UpgradedUnitCardInfo> dlg_upgradedunitinfo{*this, "dlg_upgradedunitinfo"};

  // The kingdom
  View<class Dialog_MissingBuildingInfo> dlg_missing_building{*this, "dlg_missing_building"};
  View<class Dialog_BuildingInfo> dlg_building{*this, "dlg_building"};
  View<class Dialog_AssignMiner> dlg_assign_miner{*this, "dlg_assign_miner"};
  View<class Dialog_Chestkeys> dlg_chestkeys{*this, "dlg_chestkeys"};

  // Shop
  View<class Dialog_ChestCoins> dlg_chest_coins{*this, "dlg_chest_coins"};
  View<class Dialog_PurchasedItems> dlg_purchased_items{*this, "dlg_purchased_items"};
  View<class Dialog_PurchasedVIP> dlg_purchased_vip{*this, "dlg_purchased_vip"};
  View<class Dialog_PurchasedEmeralds> dlg_purchased_emeralds{*this, "dlg_purchased_emeralds"};
  View<class Dialog_StarterPack> dlg_starterpack{*this, "dlg_starterpack"};
  View<class Dialog_LootboxResult> dlg_lootbox_result{*this, "dlg_lootbox_result"};
  View<class Dialog_Rewads> dlg_rewads{*this, "dlg_rewads"};

  // Clans
  View<class Dialog_ClanInfo> dlg_msgbox_claninfo{*this, "dlg_msgbox_claninfo"};
  View<class Dialog_PurchasedRank> dlg_msgbox_purchased_rank{*this, "dlg_msgbox_purchased_rank"};

  // People
  View<class Dialog_Settings> dlg_settings{*this, "dlg_settings"};
  View<class Dialog_Support> dlg_support{*this, "dlg_support"};
  View<class Dialog_SwitchAccount> dlg_switch_account{*this, "dlg_switch_account"};
  View<class Dialog_ChangeName> dlg_change_name{*this, "dlg_change_name"};
  View<class Dialog_Achievements> dlg_achievements{*this, "dlg_achievements"};
  View<class Dialog_PlayerLookup> dlg_player_lookup{*this, "dlg_player_lookup"};
  View<class Dialog_Chat> dlg_chat{*this, "dlg_chat"};
  View<class Dialog_Mailbox> dlg_msgbox_mailbox{*this, "dlg_msgbox_mailbox"};
  View<class Dialog_EMail> dlg_msgbox_email{*this, "dlg_msgbox_email"};
  View<class Dialog_UserSelector> dlg_user_selector{*this, "dlg_user_selector"};
  View<class Dialog_ReferralProgram> dlg_referral_program{*this, "dlg_referral_program"};

  // Events
  View<class Dialog_DailyBonus> dlg_dailybonus{*this, "dlg_dailybonus"};
  View<class Dialog_QuestTracker> dlg_quest_tracker{*this, "dlg_quest_tracker"};
  View<class Dialog_QuestRewards> dlg_quest_rewards{*this, "dlg_quest_rewards"};
  View<class Dialog_SecretChest> dlg_secret_chest{*this, "dlg_secret_chest"};
  View<class Dialog_WeeklyEventGoblin> dlg_msgbox_event_goblin{*this, "dlg_msgbox_event_goblin"};
  View<class Dialog_Riddle> dlg_goblin_riddle{*this, "dlg_goblin_riddle"};

  // Battles
  View<class Dialog_MapLoading> dlg_map_loading{*this, "dlg_map_loading"};
  View<class Dialog_LFGProgress> dlg_lfg_progress{*this, "dlg_lfg_progress"};
  View<class Dialog_ArenaLFGProgress> dlg_arena_lfg_progress{*this, "dlg_arena_lfg_progress"};
  View<class Dialog_SpecialsRecycle> dlg_specials_recycle{*this, "dlg_specials_recycle"};
  View<class Dialog_DuelResults> dlg_duelresults{*this, "dlg_duelresults"};
  View<class Dialog_PracticeVictory> dlg_practice_victory{*this, "dlg_practice_victory"};
  View<class Dialog_BossResults> dlg_boss_results{*this, "dlg_boss_results"};
  View<class Dialog_PortalResults> dlg_portal_results{*this, "dlg_portal_results"};
  View<class Dialog_RaidResults> dlg_raid_results{*this, "dlg_raid_results"};
  View<class Dialog_DungeonResult> dlg_dungeon_result{*this, "dlg_dungeon_result"};
  View<class Dialog_RateProposal> dlg_rate{*this, "dlg_rate"};
  View<class Dialog_RateProposalDesc> dlg_rate_proposal_desc{*this, "dlg_rate_proposal_desc"};
};

}  // namespace lobby

#include <nlohmann/json.hpp>

#include "lobby/data/duel_results.h"
#include "lobby/data/game_session.h"
#include "lobby/dialogs/dialog_change_name.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "sample_lobby.h"

const Samples dialogSamples = {
    {"dlg_msgbox_notice",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_msgbox_notice().fillup(lobby.language.tr("ВНИМАНИЕ", "ATTENTION"),
                                                "Иван 李雷 Élodie محمد");
     }},
    {"dlg_msgbox_default",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_msgbox_default().fillup(
           lobby.language.tr("НЕДОСТАТОЧНО РУН", "NOT ENOUGH RUNES"),
           lobby.language.tr(
               "Вам не хватает 12 рун. Их можно получить, открывая сундуки с трофеями, и за "
               "победы на арене.\n\nХотите узнать больше?",
               "You lack 12 runes. They come from trophy chests and from victories in the arena.\n\n"
               "Would you like to know more?"));
     }},
    {"dlg_msgbox_confirmation",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_msgbox_confirmation().fillup(
           {}, lobby.language.tr("Выйти из клана?", "Do you want to leave your clan?"));
     }},
    {"dlg_processing",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_processing().fillup(
           lobby.language.tr("Происходит переключение на новый аккаунт...", "Account switch in process..."));
     }},
    {"dlg_change_name", [](SampleLobby& lobby) { lobby.dialogs.dlg_change_name().fillup(); }},
    {"dlg_lfg_progress",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_lfg_progress().startTimer();
       lobby.dialogs.dlg_lfg_progress().update();
     }},
    {"dlg_duelresults",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_duelresults().fillup(lobby::DuelResults({{"rating_gain", 12},
                                                                  {"softcurrency_gain", 120},
                                                                  {"new_rating_elo", 1034},
                                                                  {"rating_elo_gain", 18},
                                                                  {"duration", 254},
                                                                  {"total_turns", 17},
                                                                  {"my_index", 0},
                                                                  {"result", "P1_VICTORY"}}),
                                              lobby.session.server_vars.vip_params);
     }},
    {"dlg_arena_lfg_progress",
     [](SampleLobby& lobby) {
       lobby.dialogs.dlg_arena_lfg_progress().startTimer();
       lobby.dialogs.dlg_arena_lfg_progress().update();
     }},
};

// All dialogs of the lobby.
#pragma once

#include "gui/registry.h"
#include "lobby/dialogs/view.h"

namespace lobby {

class ModalDialogs : public Registry {
 public:
  explicit ModalDialogs(Gui& gui);
  ~ModalDialogs();

  View<class Dialog_DefaultMsgBox> dlg_msgbox_notice{*this, "dlg_msgbox_notice"};
  View<class Dialog_DefaultMsgBox> dlg_msgbox_default{*this, "dlg_msgbox_default"};
  View<class Dialog_ConfirmationMsgBox> dlg_msgbox_confirmation{*this, "dlg_msgbox_confirmation"};
  View<class Dialog_Processing> dlg_processing{*this, "dlg_processing"};
  View<class Dialog_Process> dlg_waiting_process{*this, "dlg_waiting_process"};
  View<class Dialog_DuelResults> dlg_duelresults{*this, "dlg_duelresults"};
  View<class Dialog_MapLoading> dlg_map_loading{*this, "dlg_map_loading"};
  View<class Dialog_ChangeName> dlg_change_name{*this, "dlg_change_name"};
  View<class Dialog_LFGProgress> dlg_lfg_progress{*this, "dlg_lfg_progress"};
  View<class Dialog_ArenaLFGProgress> dlg_arena_lfg_progress{*this, "dlg_arena_lfg_progress"};
};

}  // namespace lobby

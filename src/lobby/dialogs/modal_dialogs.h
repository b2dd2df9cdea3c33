// All dialogs of the lobby.
#pragma once

#include "gui/registry.h"

namespace lobby {

using namespace gui;

// A dialog is filled before each showing, by its owner: it sends no requests, never shows or closes itself
// and leaves its own buttons to whoever shows it. Rows and pictures that it makes while it is filled it
// handles itself, and reports by the functions given to its fill. It lives as long as the lobby, so a fill
// sets everything that it decides, and replaces what the last one added.
class ModalDialogs : public Registry {
 public:
  explicit ModalDialogs(Gui& gui);
  ~ModalDialogs();

  View<class Dialog_DefaultMsgBox> dlg_msgbox_notice{*this, "dlg_msgbox_notice"};
  View<class Dialog_DefaultMsgBox> dlg_msgbox_default{*this, "dlg_msgbox_default"};
  View<class Dialog_ConfirmationMsgBox> dlg_msgbox_confirmation{*this, "dlg_msgbox_confirmation"};
  View<class Dialog_LFGProgress> dlg_lfg_progress{*this, "dlg_lfg_progress"};
  View<class Dialog_ArenaLFGProgress> dlg_arena_lfg_progress{*this, "dlg_arena_lfg_progress"};
};

}  // namespace lobby

// The player's mail: the list, and one message.
#pragma once

#include <functional>
#include <memory>

#include "lobby/dialogs/view.h"
#include "lobby/rules/mailbox.h"

namespace gui {
class PageNavigationWidget;
}

namespace lobby {

class Dialog_Mailbox : public Symbol {
 public:
  explicit Dialog_Mailbox(Gui& gui);

  using ClickCallback = std::function<void(const ReceivedMail& mail)>;
  // Lists `entries` in their order, with their ages at the Unix time `now_ms`. The entries must exist as long
  // as the dialog is open.
  void fillup(std::vector<ReceivedMail>& entries, double now_ms, ClickCallback on_email_click,
              ClickCallback on_delete_click);
  void setTime(double now_ms);           // updates the ages of the entries
  void deleteEmail(ReceivedMail& mail);  // marks the mail as deleted, even if it is on another page

  Button& btn_close = child("btn_close");

 private:
  struct Row {
    Symbol& symbol;
    DisplayObject &wg_star_icon = symbol.child("wg_star_icon"), &wg_gift = symbol.child("wg_gift");
    TextField &lbl_date = symbol.child("lbl_date"), &lbl_subject = symbol.child("lbl_subject");
    Button &btn_read = symbol.child("btn_read"), &btn_delete = symbol.child("btn_delete");
  };
  void showRowsFrom(std::size_t first);
  void fillRow(Row& row, const ReceivedMail& mail);

  std::array<Row, 8> rows_ = children("wg_entry");
  std::shared_ptr<PageNavigationWidget> pages_;
  std::vector<ReceivedMail>* entries_ = nullptr;
  double now_ms_ = 0;
  std::size_t first_shown_ = 0;  // index of the mail in the first row
  ClickCallback on_email_click_, on_delete_click_;
};

class Dialog_EMail : public Symbol {
 public:
  explicit Dialog_EMail(Gui& gui) : Symbol(gui, "asset_dlg_msgbox_mail") {}
  void fillup(const ReceivedMail& mail);

  Button &btn_close = child("btn_close"), &btn_accept = child("btn_accept"),
         &btn_decline = child("btn_decline"), &btn_lookup_sender = child("btn_lookup_sender"),
         &btn_delete = child("btn_delete");

 private:
  void showText(const std::string& text);
  std::shared_ptr<DisplayObject> createIcon(const ReceivedMail& mail, double width, double height);

  TextField &lbl_from_ = child("lbl_from"), &lbl_subject_ = child("lbl_subject"),
            &lbl_date_ = child("lbl_date"), &lbl_text_ = child("lbl_text");
  // The text style from the layout. It is restored for each mail, since long texts are shown in a smaller
  // font.
  const TextField::Style text_style_ = lbl_text_.style();
  DisplayObject& wg_frame_ = child("wg_frame");
};

}  // namespace lobby

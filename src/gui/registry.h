// The views of a lobby, by name.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "gui/symbol.h"

namespace gui {

class AnyView;

// A table of views: each row gives the name of its getter and the class. Only the source of the table needs
// the headers of all views.
//   View<class Dialog_ChestCoins> dlg_chest_coins{*this, "dlg_chest_coins"};
// A view is made when it is first asked for, and kept: dialogs.dlg_chest_coins().fillup(...)
class Registry {
 public:
  explicit Registry(Gui& gui) : gui(gui) {}
  Registry(const Registry&) = delete;

  Gui& gui;
  const std::vector<AnyView*>& views() const { return views_; }  // in the order of the table

 private:
  friend class AnyView;
  std::vector<AnyView*> views_;
};

class AnyView {
 public:
  const std::string name;
  virtual Symbol& get() = 0;

 protected:
  AnyView(Registry& registry, const char* name) : name(name), gui_(registry.gui) {
    registry.views_.push_back(this);
  }
  ~AnyView() = default;
  Gui& gui_;
};

template <class Kind>
class View final : public AnyView {
 public:
  View(Registry& registry, const char* name);  // see registry.inl

  Kind& operator()() {
    if (!view_) view_ = std::make_shared<Kind>(gui_);
    return *view_;
  }
  Symbol& get() override { return (*this)(); }

 private:
  std::shared_ptr<Kind> view_;
};

}  // namespace gui

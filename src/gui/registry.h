// The views of a lobby, by class. Each is created when it is first needed, and then kept:
//   dialogs.get<Dialog_ChestCoins>().fillup(...)
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <typeindex>
#include <vector>

#include "gui/symbol.h"

namespace gui {

class Registry {
 public:
  template <class View>
  View& get() {
    return static_cast<View&>(get(typeid(View)));
  }

  // The names of all views, for tools that show each of them
  std::vector<std::string> names() const;
  Symbol* find(std::string_view name);  // creates the view if needed; null if there is no view of this name

 protected:
  explicit Registry(Gui& gui) : gui_(gui) {}

  // Registers a view. Only the source file that adds it has to know its class.
  //   add<Dialog_ChestCoins>("dlg_chest_coins");
  template <class View>
  void add(const char* name) {
    entries_.push_back({name, typeid(View), [this] { return std::make_shared<View>(gui_); }, nullptr});
  }

 private:
  struct Entry {
    std::string name;
    std::type_index kind;
    std::function<std::shared_ptr<Symbol>()> make;
    std::shared_ptr<Symbol> view;  // null until the view is first needed
  };
  Symbol& get(std::type_index kind);
  static Symbol& viewOf(Entry& entry);

  Gui& gui_;
  std::vector<Entry> entries_;
};

}  // namespace gui

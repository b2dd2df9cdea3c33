// A view or a part of one, made from its layout in assets/layouts/.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <typeinfo>

#include "gui/click_handler.h"
#include "runtime/container.h"

namespace gui {

class Button;
class Child;
class Children;
class Gui;
class TextField;

// A symbol's size and origin are those in its layout, even if children are hidden or added.
class Symbol : public runtime::Container {
 public:
  // An error in the layout throws std::runtime_error with file and line.
  Symbol(Gui& gui, const std::string& layout);
  explicit Symbol(Gui& gui) : gui(gui) {}  // an empty symbol without a layout

  // Named children. "wg_title_bar.lbl_title" is a child of a child. A view binds them once, as members:
  //   Button& btn_close = child("btn_close");
  //   std::array<Row, 7> rows = children("wg_row");  // wg_row1 to wg_row7, see Children
  Child child(std::string_view path) const;
  Children children(std::string_view prefix) const;
  TextField& textField(std::string_view path) const;
  Button& button(std::string_view path) const;
  Symbol& symbol(std::string_view path) const;
  runtime::DisplayObject& displayObject(std::string_view path) const;
  template <class Kind = runtime::DisplayObject>
  Kind* find(std::string_view path) const {  // null if there is no such child
    return dynamic_cast<Kind*>(lookUp(path));
  }

  // These functions add, replace and remove children by name. Use them only for children that are added by
  // code; children of the layout should only be hidden. Coordinates that are left out stay unchanged. Without
  // an index the child is on top.
  using Coordinate = std::optional<double>;
  using Container::addChild;
  using Container::children;
  using Container::removeChild;
  using Container::replaceChild;
  void addChild(std::shared_ptr<DisplayObject> child, const std::string& name, Coordinate x = {},
                Coordinate y = {}, std::optional<int> index = {});
  void addChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                     const DisplayObject& sibling, Coordinate x = {}, Coordinate y = {});
  void replaceChild(std::shared_ptr<DisplayObject> child, const std::string& name, Coordinate x = {},
                    Coordinate y = {}, std::optional<int> index = {});
  void replaceChildUnder(std::shared_ptr<DisplayObject> child, const std::string& name,
                         const DisplayObject& sibling, Coordinate x = {}, Coordinate y = {});
  void removeChild(std::string_view name);  // does nothing if there is no such child

  // Plays a sound and calls the handler for each click. A new handler replaces the previous one; an empty one
  // removes it.
  void onClick(std::function<void()> handler);
  // Whether the symbol can be clicked. By default, only buttons can; clicks on other symbols are rejected
  // with a sound. On a phone, the symbol lights up while the finger on it may still click.
  bool isClickable() const { return handCursor; }
  void setClickable(bool isClickable);
  std::string clickSound;  // "" for the default sound of buttons or of other symbols
  void setUnaffectedByInteractions(bool unaffected) { touchable = touchableChildren = !unaffected; }

  // The symbol's box from its layout, in the symbol's own coordinates
  const runtime::Rectangle& bounds() const { return bounds_; }
  // Increases the height of the box, for texts that need more lines.
  void growTo(double height) { bounds_.height = height; }
  std::optional<runtime::Rectangle> contentBounds(const runtime::Matrix& toSpace) const override;

  Gui& gui;

 protected:
  static constexpr runtime::Color livelyShine{0x181814};
  // Called with true when the pointer may click the symbol, and with false when it no longer may.
  virtual void setLit(bool isLit);

 private:
  friend class LayoutBuilder;
  DisplayObject* lookUp(std::string_view path) const;
  void updateLight(const runtime::PointerEvent& event);

  runtime::Rectangle bounds_;
  std::optional<ClickHandler> click_;
  runtime::Listener pointer_;
};

// Converts to a reference of the type that it is assigned to; throws if the symbol has no such child.
class Child {
 public:
  template <class Kind>
  operator Kind&() const {
    if (auto* child = dynamic_cast<Kind*>(object_)) return *child;
    throwMissing(typeid(Kind));
  }

 private:
  friend class Symbol;
  Child(const Symbol& symbol, std::string_view path, runtime::DisplayObject* object)
      : symbol_(symbol), path_(path), object_(object) {}
  [[noreturn]] void throwMissing(const std::type_info& kind) const;

  const Symbol& symbol_;
  std::string_view path_;
  runtime::DisplayObject* object_;
};

// Converts numbered children to an array. Each item is a pointer to a child, or a struct whose first member
// is the child and whose other members are children of that child:
//   struct Row {
//     Symbol& row;
//     TextField& lbl_name = row.child("lbl_name");
//   };
class Children {
 public:
  template <class Item, std::size_t count>
  operator std::array<Item, count>() const {
    return items<Item>(std::make_index_sequence<count>());  // the indexes 0, 1, 2 and so on
  }

 private:
  friend class Symbol;
  Children(const Symbol& symbol, std::string_view prefix) : symbol_(symbol), prefix_(prefix) {}

  // All items are created in one expression, because structs with references can't be assigned later.
  template <class Item, std::size_t... indexes>
  std::array<Item, sizeof...(indexes)> items(std::index_sequence<indexes...>) const {
    return {item<Item>(static_cast<int>(indexes) + 1)...};  // children are numbered from 1
  }

  template <class Item>
  Item item(int number) const {
    const std::string name = std::string(prefix_) + std::to_string(number);
    if constexpr (std::is_pointer_v<Item>) {
      std::remove_pointer_t<Item>& child = symbol_.child(name);
      return &child;
    } else {
      return Item{symbol_.symbol(name)};
    }
  }

  const Symbol& symbol_;
  std::string_view prefix_;
};

}  // namespace gui

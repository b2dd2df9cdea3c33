// Symbols made from layouts.
#include "gui/button.h"
#include "gui/text_field.h"
#include "gui_fixture.h"
#include "runtime/input_field.h"

namespace {

using namespace gui;
using testing::HasSubstr;

class Layout : public LayoutFolder, public GuiFixture {
 protected:
  Layout() : GuiFixture("Linux", path) {}
  std::shared_ptr<Symbol> make(const std::string& text) {
    const std::string name = "test" + std::to_string(++made_);
    writeLayout(name, text);
    return std::make_shared<Symbol>(gui, name);
  }
  std::string faultOf(const std::string& text) {
    try {
      make(text);
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "none";
  }

  int made_ = 0;
};

TEST_F(Layout, ChildrenInALayoutAreBoundByNameAndNumber) {
  writeLayout("row",
              R"(<symbol size="200 30"><text name="lbl_name" ru="$ru" en="$en" height="$height"/></symbol>)");
  const auto symbol = make(R"(<symbol size="400 300">
      <use name="wg_row1..4" symbol="row" at="10 20" step="210 40" columns="2" ru="ряд $n" en="row $n"/>
      <group name="wg_block" at="5 5"><button name="btn_ok" style="green" size="240 70" text="OK"/></group>
    </symbol>)");
  struct Row {
    Symbol& row;
    TextField& lbl_name = row.child("lbl_name");
  };
  const std::array<Row, 4> rows = symbol->children("wg_row");
  EXPECT_EQ(rows[3].lbl_name.text(), "row 4");
  EXPECT_EQ(rows[3].row.position(), (runtime::Point{220, 60}));
  Button& button = symbol->child("wg_block.btn_ok");
  EXPECT_EQ(button.text(), "OK");
  EXPECT_EQ(button.width(), 240);
  EXPECT_EQ(symbol->find("btn_none"), nullptr);
  EXPECT_THROW(static_cast<void>(static_cast<TextField&>(symbol->child("wg_block.btn_ok"))),
               std::runtime_error);
}

TEST_F(Layout, InputFieldsAcceptOnlyAllowedCharacters) {
  const auto symbol = make(R"(<symbol size="400 60">
      <text name="lbl_caption" at="0 0" size="400 60" text="NAME"/>
      <input name="lbl_name" style="input" at="10 10" size="300 40" limit="4" allowed="A-Za-z"/>
    </symbol>)");
  application.stage.addChild(symbol);
  runtime::InputField& name = symbol->child("lbl_name");
  tap({20, 30});
  application.stage.type("An7na!Lee");
  runFrame();
  EXPECT_EQ(name.text(), "Anna");
  EXPECT_EQ(symbol->hit({380, 30}), nullptr);  // labels let the pointer through
}

TEST_F(Layout, SymbolSizeDoesNotDependOnHiddenOrAddedChildren) {
  const auto symbol =
      make(R"(<symbol size="100 50" origin="50 25"><box name="wg_pad" size="500 9"/></symbol>)");
  symbol->addChild(std::make_shared<Symbol>(gui, "test1"), "wg_icon", 300, 300);
  symbol->displayObject("wg_pad").visible = false;
  EXPECT_EQ(symbol->getBounds(symbol.get()), (runtime::Rectangle{-50, -25, 100, 50}));
}

TEST_F(Layout, SymbolWithOnlyAPictureNeedsNoLayoutFile) {
  const Symbol coin(gui, "icon_coin");
  EXPECT_EQ(coin.numChildren(), 1);
  EXPECT_EQ(coin.width(), 64);
}

TEST_F(Layout, ChildrenAreReplacedByNameBelowASibling) {
  const auto symbol =
      make(R"(<symbol size="9 9"><box name="a"/><box name="b"/><box name="c"/><box name="d"/></symbol>)");
  const auto order = [&] {
    std::string names;
    for (const auto& child : symbol->children()) names += child->name;
    return names;
  };
  const auto box = [&] { return std::make_shared<Symbol>(gui); };
  symbol->replaceChildUnder(box(), "b", symbol->child("d"));
  EXPECT_EQ(order(), "acbd");
  symbol->replaceChildUnder(box(), "d", symbol->child("a"));
  EXPECT_EQ(order(), "dacb");
  symbol->replaceChild(box(), "new", 1, 2, 1);
  EXPECT_EQ(order(), "dnewacb");
  symbol->removeChild("new");
  symbol->removeChild("none");
  EXPECT_EQ(order(), "dacb");
}

TEST_F(Layout, LayoutErrorsNameTheFileAndLine) {
  const struct {
    const char *text, *fault;
  } cases[] = {
      {"<symbol size='9 9'>\n<text name='a' colour='FFFFFF'/></symbol>", ":2: a text has no 'colour'"},
      {"<symbol size='9 9'>\n\n<panel style='none'/></symbol>", ":3: there is no style 'none' for a panel"},
      {"<symbol size='9 9'><picture picture='none'/></symbol>", ":1: there is no picture 'none'"},
      {"<symbol size='9 9'><box at='1,2'/></symbol>", "at '1,2' isn't one or two numbers"},
      {"<symbol size='9 9'><text ru='да'/></symbol>", "a caption is 'text', or 'ru' and 'en'"},
      {"<symbol size='9 9'><box name='a'/><box name='a'/></symbol>", "there is a second child 'a'"},
      {"<symbol size='9 9'><use symbol='title_bar'/></symbol>", "title_bar.xml"},
      {"<symbol size='9 9'><use symbol='test1' foo='1'/></symbol>", "symbol 'test1' has no $foo"},
      {"<symbol size='9 9'>\n<box></symbol>", ":2: "},
      {"<symbol/>", "a symbol needs a size"},
  };
  make("<symbol size='9 9'/>");
  for (const auto& [text, fault] : cases) EXPECT_THAT(faultOf(text), HasSubstr(fault));
}

}  // namespace

// Symbols made from layouts.
#include "gui/button.h"
#include "gui/text_field.h"
#include "gui_fixture.h"
#include "runtime/input_field.h"

namespace {

using namespace gui;
using testing::HasSubstr;
using testing::StartsWith;

// Writes layouts to files, and makes symbols from them.
class Layout : public LayoutFolder, public GuiFixture {
 protected:
  // `LayoutFolder` has to stay the first base: bases are constructed in the order of the class
  // head, so its `path` exists by the time it is passed to `GuiFixture`.
  Layout() : GuiFixture("Linux", path) {}
  // Makes a symbol from this layout. The file is named "test1" in the first call, then "test2" and so on.
  std::shared_ptr<Symbol> makeSymbol(const std::string& layout) {
    // The number also grows when the layout turns out to be invalid, so every call gets a new
    // file. Tests that expect a file name in an error message depend on the order of their calls.
    const std::string name = "test" + std::to_string(++numLayouts_);
    writeLayout(name, layout);
    return std::make_shared<Symbol>(gui, name);
  }
  // Returns the message of the error that this layout causes, or "none" if a symbol can be made
  // from it. Only `std::runtime_error` is caught; an exception of another kind leaves the function
  // and fails the test.
  std::string errorOf(const std::string& layout) {
    try {
      makeSymbol(layout);
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "none";
  }

  // GoogleTest creates a new fixture for each test, so the numbers start again at 1 in each.
  int numLayouts_ = 0;
};

// The name "wg_row1..4" creates four rows. Here they are arranged in two columns, and $n is a row's number.
TEST_F(Layout, NumberedChildrenAreArrangedInColumnsAndBoundAsAnArray) {
  writeLayout("row", R"(<symbol size="200 30"><text name="lbl_name" ru="$ru" en="$en"/></symbol>)");
  const auto symbol = makeSymbol(R"(<symbol size="400 300">
      <use name="wg_row1..4" symbol="row" at="10 20" step="210 40" columns="2" ru="ряд $n" en="row $n"/>
    </symbol>)");

  // `children` creates a `Row` from each of the four symbols.
  struct Row {
    explicit Row(Symbol& symbol) : symbol(symbol), lbl_name(symbol.child("lbl_name")) {}
    Symbol& symbol;
    TextField& lbl_name;
  };
  // The name is given without its number, and wg_row1 has index 0. The rows only hold references
  // to the children, so `symbol` must outlive them.
  const std::array<Row, 4> rows = symbol->children("wg_row");
  const Row& lastRow = rows[3];
  EXPECT_EQ(lastRow.lbl_name.text(), "row 4");
  EXPECT_EQ(lastRow.symbol.position(), (runtime::Point{10 + 210, 20 + 40}))
      << "it should be one step to the right and one step down";
}

TEST_F(Layout, AttributeKeepsItsDefaultIfItsParameterIsNotPassed) {
  writeLayout("label", R"(<symbol size="200 30"><text name="lbl_name" height="$height"/></symbol>)");
  const auto symbol = makeSymbol(R"(<symbol size="400 300"><use name="wg_label" symbol="label"/></symbol>)");
  // The path leads through the name of the used symbol to a child in that symbol's own layout.
  const TextField& label = symbol->child("wg_label.lbl_name");
  EXPECT_EQ(label.style().size, 24) << "texts should be 24 high by default";
}

TEST_F(Layout, ChildrenInALayoutAreBoundByPathAndType) {
  const auto symbol = makeSymbol(R"(<symbol size="400 300">
      <group name="wg_block" at="5 5"><button name="btn_ok" style="green" size="240 70" text="OK"/></group>
    </symbol>)");
  Button& button = symbol->child("wg_block.btn_ok");
  EXPECT_EQ(button.text(), "OK");
  EXPECT_EQ(button.width(), 240);
  EXPECT_EQ(symbol->find("btn_none"), nullptr) << "there is no such child";

  // The type is checked when the result of `child` is converted to the declared reference, so the
  // declaration itself has to be inside the lambda.
  const auto bindButtonAsText = [&] { [[maybe_unused]] TextField& text = symbol->child("wg_block.btn_ok"); };
  EXPECT_THROW(bindButtonAsText(), std::runtime_error);
}

TEST_F(Layout, InputFieldsAcceptOnlyAllowedCharacters) {
  const auto symbol = makeSymbol(R"(<symbol size="400 60">
      <input name="lbl_name" style="input" at="10 10" size="300 40" limit="4" allowed="A-Za-z"/>
    </symbol>)");
  application.stage.addChild(symbol);
  runtime::InputField& name = symbol->child("lbl_name");

  // The field covers x from 10 to 310 and y from 10 to 50, so this point is inside it.
  tap({20, 30});  // gives the field the focus
  // The 7 and the exclamation mark are dropped without counting towards the limit of 4. "Anna"
  // then fills the field, and "Lee" no longer fits.
  application.stage.type("An7na!Lee");
  runFrame();
  EXPECT_EQ(name.text(), "Anna") << "the first four letters, without the digit";
}

TEST_F(Layout, TextsLetThePointerThrough) {
  const auto symbol = makeSymbol(R"(<symbol size="400 60">
      <text name="lbl_caption" at="0 0" size="400 60" text="NAME"/>
    </symbol>)");
  const TextField& caption = symbol->child("lbl_caption");
  // Both points are inside the text's area of 400 by 60. The text is at (0, 0), so its coordinates
  // are also those of the symbol.
  const runtime::Point onLetters = caption.drawnBounds().center(), besideLetters{380, 30};
  EXPECT_EQ(symbol->hit(onLetters), nullptr);
  EXPECT_EQ(symbol->hit(besideLetters), nullptr);
}

TEST_F(Layout, SymbolSizeDoesNotDependOnHiddenOrAddedChildren) {
  const auto symbol =
      makeSymbol(R"(<symbol size="100 50" origin="50 25"><box name="wg_pad" size="500 9"/></symbol>)");
  const auto icon = makeSymbol("<symbol size='100 50'/>");

  symbol->addChild(icon, "wg_icon", /*x=*/300, /*y=*/300);
  symbol->displayObject("wg_pad").visible = false;

  // The origin is the point (0, 0) of the symbol's own coordinates, so its top left corner is at
  // (-50, -25). The wide box and the icon at (300, 300) would both enlarge the bounds if children
  // counted.
  EXPECT_EQ(symbol->getBounds(symbol.get()), (runtime::Rectangle{-50, -25, 100, 50}))
      << "the size and origin should be those in the layout";
}

TEST_F(Layout, SymbolWithOnlyAPictureNeedsNoLayoutFile) {
  const Symbol coin(gui, "icon_coin");
  EXPECT_EQ(coin.numChildren(), 1);
  EXPECT_EQ(coin.width(), 128 / 2) << "the picture has 128 pixels, two for each unit";
}

TEST_F(Layout, ChildrenAreReplacedByNameBelowASibling) {
  const auto symbol = makeSymbol(
      R"(<symbol size="9 9"><box name="a"/><box name="b"/><box name="c"/><box name="d"/></symbol>)");
  const auto namesFromBottomToTop = [&] {
    std::string names;
    for (const auto& child : symbol->children()) names += child->name + " ";
    return names;
  };
  const auto newBox = [&] { return std::make_shared<Symbol>(gui); };

  // The old b is removed and the new one takes the place just below d: "a b c d" becomes "a c b
  // d".
  symbol->replaceChildUnder(newBox(), "b", symbol->child("d"));
  EXPECT_EQ(namesFromBottomToTop(), "a c b d ") << "the new b should be directly below d";
  symbol->replaceChildUnder(newBox(), "d", symbol->child("a"));
  EXPECT_EQ(namesFromBottomToTop(), "d a c b ") << "the new d should be directly below a";

  const int indexOfC = 2;  // among the children, from the bottom
  // The old c has index 2 itself, and the new one ends up at index 1. A name that isn't there yet,
  // as in the next case, gets exactly the index that is passed.
  symbol->replaceChild(newBox(), "c", /*x=*/1, /*y=*/2, indexOfC);
  EXPECT_EQ(namesFromBottomToTop(), "d c a b ") << "the new c should be one place below the old one";

  const int index = 1;
  symbol->replaceChild(newBox(), "new", /*x=*/1, /*y=*/2, index);
  EXPECT_EQ(namesFromBottomToTop(), "d new c a b ") << "a name that isn't there yet should be added";

  symbol->removeChild("new");
  symbol->removeChild("none");  // has no effect, since there is no such child
  EXPECT_EQ(namesFromBottomToTop(), "d c a b ");
}

TEST_F(Layout, LayoutErrorsNameTheFileAndLine) {
  EXPECT_EQ(errorOf("<symbol size='9 9'>\n<text colour='FFFFFF'/></symbol>"),
            "assets/layouts/test1.xml:2: a text has no 'colour'");
  EXPECT_EQ(errorOf("<symbol size='9 9'>\n\n<panel style='none'/></symbol>"),
            "assets/layouts/test2.xml:3: there is no style 'none' for a panel");
  EXPECT_EQ(errorOf("<symbol size='9 9'><picture picture='none'/></symbol>"),
            "assets/layouts/test3.xml:1: there is no picture 'none'");
  EXPECT_THAT(errorOf("<symbol size='9 9'>\n<box></symbol>"), StartsWith("assets/layouts/test4.xml:2: "))
      << "the box isn't closed, which the XML parser describes in its own words";
}

TEST_F(Layout, InvalidLayoutsAreRejectedWithAReason) {
  // This symbol has no parameters, so passing it `foo` below is an error. It is written under its
  // own name and doesn't use up a number.
  writeLayout("empty", "<symbol size='9 9'/>");
  const struct {
    const char *layout, *error;
  } cases[] = {
      {"<symbol size='9 9'><box at='1,2'/></symbol>", "at '1,2' isn't one or two numbers"},
      {"<symbol size='9 9'><text ru='да'/></symbol>", "a caption is 'text', or 'ru' and 'en'"},
      {"<symbol size='9 9'><box name='a'/><box name='a'/></symbol>", "there is a second child 'a'"},
      {"<symbol size='9 9'><use symbol='missing'/></symbol>", "missing.xml"},  // there is no such file
      {"<symbol size='9 9'><use symbol='empty' foo='1'/></symbol>", "symbol 'empty' has no $foo"},
      {"<symbol/>", "a symbol needs a size"},
  };
  for (const auto& [layout, error] : cases) EXPECT_THAT(errorOf(layout), HasSubstr(error)) << layout;
}

}  // namespace

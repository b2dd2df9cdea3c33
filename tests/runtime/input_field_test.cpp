#include "runtime/input_field.h"

#include <gmock/gmock.h>

#include "runtime/keys.h"
#include "runtime/stage.h"
#include "runtime/typeface.h"
#include "tests/folders.h"

namespace runtime {

using testing::ElementsAre;

struct InputFieldTest : testing::Test {
  InputField& make(const std::string& text, bool lines = false) {
    auto& field = stage.make<InputField>(
        font, text,
        TextField::Style{.size = 20, .boxWidth = 300, .boxHeight = lines ? 100. : 24., .wrap = lines});
    field.y = 110 * stage.numChildren();
    return field;
  }
  enum Modifier { none, shift, control };
  void pressKey(int code, Modifier modifier = none) {
    stage.pressKey(code, modifier == shift, modifier == control);
    stage.deliverInput();
  }
  void type(const std::string& text) {
    stage.type(text);
    stage.deliverInput();
  }
  void tap(Point position) {
    stage.press(position);
    stage.deliverInput();
    stage.release(position);
    stage.deliverInput();
  }

  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
  FontPtr font = std::make_shared<Typeface>(applicationFolder() / "assets/gui/typeface.ttf");
};

TEST_F(InputFieldTest, KeysEditTheTextAtTheCaret) {
  InputField& field = make("Иван");
  type("lost: nobody has the focus");
  tap({250, field.y + 10});
  type("!");
  EXPECT_EQ(field.text(), "Иван!");

  struct Step {
    int code;
    Modifier modifier;
    const char* text;
    const char* selected;
  };
  for (const auto& [code, modifier, text, selected] : std::initializer_list<Step>{
           {keyBackspace, none, "Иван", ""},
           {arrowLeft, none, "Иван", ""},
           {arrowLeft, shift, "Иван", "а"},
           {arrowLeft, shift, "Иван", "ва"},
           {'C', control, "Иван", "ва"},
           {arrowRight, none, "Иван", ""},
           {keyDelete, none, "Ива", ""},
           {'V', control, "Ивава", ""},
           {keyHome, shift, "Ивава", "Ивава"},
           {'X', control, "", ""},
           {'V', control, "Ивава", ""},
           {keyBackspace, control, "", ""},
       }) {
    pressKey(code, modifier);
    EXPECT_EQ(field.text(), text) << code;
    EXPECT_EQ(field.selectedText(), selected) << code;
  }
  EXPECT_EQ(stage.clipboard, "Ивава");
}

TEST_F(InputFieldTest, InputRespectsMaximumLengthAllowedCharactersAndReadOnly) {
  InputField& field = make("ab");
  int refusals = 0;
  field.allowedCharacters = "A-Za-z0-9 ";
  field.maxLength = 6;
  field.accepts = [&](const std::string& text) { return text != "x" || ++refusals == 0; };
  field.takeFocus();
  field.select(2, 2);
  for (const char* text : {"x", "-é\n", "C D", "EFG"}) type(text);
  EXPECT_EQ(field.text(), "abC DE");
  EXPECT_EQ(refusals, 1);
  field.select(0, 2);
  type("xyz");
  EXPECT_EQ(field.text(), "xyC DE") << "the new text replaces the selection";
  field.readOnly = true;
  type("F");
  pressKey(keyBackspace);
  pressKey('A', control);
  pressKey('X', control);
  EXPECT_EQ(field.text(), "xyC DE");
  EXPECT_EQ(stage.clipboard, "xyC DE");
}

TEST_F(InputFieldTest, PointerAndTabKeyMoveTheFocus) {
  InputField &first = make("1"), &hidden = make("2"), &second = make("3");
  hidden.visible = false;
  std::vector<int> keys, others;
  const Listener listener = stage.keyDown.add([&](KeyEvent& event) { others.push_back(event.code); });
  first.keyPressed = [&](int code) { keys.push_back(code); };
  tap({5, first.y + 5});
  pressKey(keyEnter);
  EXPECT_EQ(first.text(), "1");
  pressKey(keyTab);
  EXPECT_TRUE(second.hasFocus());
  type("new");
  EXPECT_EQ(second.text(), "new") << "the tab key has selected the old text";
  pressKey(keyTab, shift);
  EXPECT_TRUE(first.hasFocus());
  tap({900, 700});
  EXPECT_FALSE(first.hasFocus());
  pressKey('7');
  EXPECT_THAT(keys, ElementsAre(keyEnter, keyTab));
  EXPECT_THAT(others, ElementsAre('7')) << "typed text isn't sent to other listeners";

  second.takeFocus();
  const auto kept = second.shared_from_this();
  second.removeFromParent();
  stage.addChild(kept);
  type("lost");
  EXPECT_EQ(second.text(), "new");
}

TEST_F(InputFieldTest, CaretMovesBetweenLines) {
  InputField& field = make("one\ntwo three", true);
  field.takeFocus();
  field.select(2, 2);
  pressKey(arrowDown);
  pressKey(keyEnter);
  EXPECT_EQ(field.text(), "one\ntw\no three");
  pressKey(keyEnd);
  pressKey(arrowUp, shift);
  EXPECT_EQ(field.selectedText(), "\no three");
  EXPECT_EQ(field.numLines(), 3);
}

TEST_F(InputFieldTest, PastedLineBreaksBecomeBlanksInASingleLineField) {
  stage.clipboard = "one\r\ntwo\n";
  for (const bool lines : {false, true}) {
    InputField& field = make("", lines);
    field.takeFocus();
    pressKey('V', control);
    EXPECT_EQ(field.text(), lines ? "one\ntwo\n" : "one two");
  }
}

TEST_F(InputFieldTest, LongLineScrollsWithTheCaret) {
  InputField& field = make(std::string(100, 'm'));
  field.takeFocus();
  field.select(100, 100);
  EXPECT_LE(field.caretBefore(100).x, 300);
  EXPECT_LT(field.caretBefore(0).x, -100);
  pressKey(keyHome);
  EXPECT_EQ(field.caretBefore(0).x, 0);
}

TEST_F(InputFieldTest, SettingAShorterTextMovesTheCaretToItsEnd) {
  InputField& field = make(std::string(100, 'm'));
  field.takeFocus();
  field.select(100, 100);
  field.setText("one two");
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the text isn't scrolled out of its box";
  pressKey(keyBackspace);
  EXPECT_EQ(field.text(), "one tw");
  pressKey(keyBackspace, control);
  EXPECT_EQ(field.text(), "one ");
}

}  // namespace runtime

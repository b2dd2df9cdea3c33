#include "runtime/input_field.h"

#include <gmock/gmock.h>

#include "runtime/keys.h"
#include "runtime/stage.h"
#include "runtime/typeface.h"
#include "tests/folders.h"

namespace runtime {

using testing::ElementsAre;

struct InputFieldTest : testing::Test {
  enum Lines { singleLine, multiline };
  // Adds a field to the stage. It is 300 units wide.
  InputField& make(const std::string& text, Lines lines = singleLine) {
    const double height = lines == multiline ? 100 : 24;
    auto& field = stage.make<InputField>(
        font, text,
        TextField::Style{.size = 20, .boxWidth = 300, .boxHeight = height, .wrap = lines == multiline});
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
  tap({250, field.y + 10});  // behind the text, so the caret is now at its end
  type("!");
  EXPECT_EQ(field.text(), "Иван!");

  // Each step presses one key. `text` is the field's text after that, and `selected` the selected part.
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
           {'C', control, "Иван", "ва"},  // copies
           {arrowRight, none, "Иван", ""},
           {keyDelete, none, "Ива", ""},
           {'V', control, "Ивава", ""},  // pastes
           {keyHome, shift, "Ивава", "Ивава"},
           {'X', control, "", ""},  // cuts
           {'V', control, "Ивава", ""},
           {keyBackspace, control, "", ""},  // deletes a word
       }) {
    pressKey(code, modifier);
    EXPECT_EQ(field.text(), text) << code;
    EXPECT_EQ(field.selectedText(), selected) << code;
  }
  EXPECT_EQ(stage.clipboard, "Ивава");
}

TEST_F(InputFieldTest, InputRespectsMaximumLengthAndAllowedCharacters) {
  InputField& field = make("ab");
  int rejections = 0;
  field.allowedCharacters = "A-Za-z0-9 ";
  field.maxLength = 6;
  field.accepts = [&](const std::string& text) {
    const bool isAccepted = text != "x";
    if (!isAccepted) ++rejections;
    return isAccepted;
  };
  field.takeFocus();
  field.select(2, 2);  // moves the caret to the end
  type("x");           // rejected by `accepts`
  type("-é\n");        // characters that aren't allowed
  type("C D");
  type("EFG");  // only the first letter fits
  EXPECT_EQ(field.text(), "abC DE");
  EXPECT_EQ(rejections, 1);

  field.select(0, 2);
  type("xyz");
  EXPECT_EQ(field.text(), "xyC DE") << "as much of the new text as fits replaces the selection";
}

TEST_F(InputFieldTest, ReadOnlyTextCanOnlyBeCopied) {
  InputField& field = make("xyC DE");
  field.takeFocus();
  field.select(2, 2);
  field.readOnly = true;
  type("F");
  pressKey(keyBackspace);
  EXPECT_EQ(field.selectedText(), "") << "Backspace should do nothing";
  pressKey('A', control);  // selects everything
  pressKey('X', control);  // would cut it, but only copies it here
  EXPECT_EQ(field.text(), "xyC DE");
  EXPECT_EQ(stage.clipboard, "xyC DE");
}

TEST_F(InputFieldTest, PointerAndTabKeyMoveTheFocus) {
  InputField &first = make("1"), &hidden = make("2"), &second = make("3");
  hidden.visible = false;
  std::vector<int> keysInFirst, keysOutsideFields;
  const Listener listener =
      stage.keyDown.add([&](KeyEvent& event) { keysOutsideFields.push_back(event.code); });
  first.keyPressed = [&](int code) { keysInFirst.push_back(code); };

  tap({5, first.y + 5});
  pressKey(keyEnter);
  EXPECT_EQ(first.text(), "1") << "the enter key shouldn't change a single line";
  pressKey(keyTab);
  EXPECT_TRUE(second.hasFocus()) << "the tab key should skip the hidden field";
  type("new");
  EXPECT_EQ(second.text(), "new") << "the tab key has selected the old text";
  pressKey(keyTab, shift);
  EXPECT_TRUE(first.hasFocus());
  tap({900, 700});  // beside all fields
  EXPECT_FALSE(first.hasFocus());
  pressKey('7');
  EXPECT_THAT(keysInFirst, ElementsAre(keyEnter, keyTab));
  EXPECT_THAT(keysOutsideFields, ElementsAre('7')) << "typed text isn't sent to other listeners";
}

TEST_F(InputFieldTest, FieldLosesTheFocusWhenItIsRemovedFromTheStage) {
  InputField& field = make("new");
  field.takeFocus();
  const auto removed = field.shared_from_this();
  field.removeFromParent();
  stage.addChild(removed);
  type("lost");
  EXPECT_EQ(field.text(), "new");
}

TEST_F(InputFieldTest, CaretMovesBetweenLines) {
  InputField& field = make("one\ntwo three", multiline);
  field.takeFocus();
  field.select(2, 2);  // moves the caret behind "on"
  pressKey(arrowDown);
  pressKey(keyEnter);
  EXPECT_EQ(field.text(), "one\ntw\no three") << "the caret should have moved down, behind \"tw\"";

  pressKey(keyEnd);
  pressKey(arrowUp, shift);  // to the end of the line above, since that is shorter
  EXPECT_EQ(field.selectedText(), "\no three");
  EXPECT_EQ(field.numLines(), 3);
}

TEST_F(InputFieldTest, PastedLineBreaksBecomeBlanksInASingleLineField) {
  stage.clipboard = "one\r\ntwo\n";
  for (const auto& [lines, pastedText] :
       {std::pair(singleLine, "one two"), std::pair(multiline, "one\ntwo\n")}) {
    InputField& field = make("", lines);
    field.takeFocus();
    pressKey('V', control);
    EXPECT_EQ(field.text(), pastedText);
  }
}

TEST_F(InputFieldTest, LongLineScrollsWithTheCaret) {
  InputField& field = make(std::string(100, 'm'));  // far longer than the field, which is 300 units wide
  field.takeFocus();
  field.select(100, 100);  // moves the caret to the end
  EXPECT_LE(field.caretBefore(100).x, 300) << "the end of the text should be in the field";
  EXPECT_LT(field.caretBefore(0).x, -100) << "the start should be far to the left of the field";
  pressKey(keyHome);
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the start should be at the field's left edge";
}

TEST_F(InputFieldTest, SettingAShorterTextMovesTheCaretToItsEnd) {
  InputField& field = make(std::string(100, 'm'));  // longer than the field, so it scrolls
  field.takeFocus();
  field.select(100, 100);  // moves the caret to the end
  field.setText("one two");
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the text isn't scrolled out of its box";
  pressKey(keyBackspace);
  EXPECT_EQ(field.text(), "one tw");
  pressKey(keyBackspace, control);  // deletes a word
  EXPECT_EQ(field.text(), "one ");
}

}  // namespace runtime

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
  void press(int code, bool shift = false, bool control = false) {
    stage.pressKey(code, shift, control);
    stage.deliverInput();
  }
  void type(const std::string& text) {
    stage.type(text);
    stage.deliverInput();
  }
  void touch(Point position) {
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
  touch({250, field.y + 10});
  type("!");
  EXPECT_EQ(field.text(), "Иван!");

  struct Step {
    int code;
    bool shift, control;
    const char* text;
    const char* selected;
  };
  for (const auto& [code, shift, control, text, selected] : std::initializer_list<Step>{
           {keyBackspace, false, false, "Иван", ""},
           {arrowLeft, false, false, "Иван", ""},
           {arrowLeft, true, false, "Иван", "а"},
           {arrowLeft, true, false, "Иван", "ва"},
           {'C', false, true, "Иван", "ва"},
           {arrowRight, false, false, "Иван", ""},
           {keyDelete, false, false, "Ива", ""},
           {'V', false, true, "Ивава", ""},
           {keyHome, true, false, "Ивава", "Ивава"},
           {'X', false, true, "", ""},
           {'V', false, true, "Ивава", ""},
           {keyBackspace, false, true, "", ""},
       }) {
    press(code, shift, control);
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
  press(keyBackspace);
  press('A', false, true);
  press('X', false, true);
  EXPECT_EQ(field.text(), "xyC DE");
  EXPECT_EQ(stage.clipboard, "xyC DE");
}

TEST_F(InputFieldTest, PointerAndTabKeyMoveTheFocus) {
  InputField &first = make("1"), &hidden = make("2"), &second = make("3");
  hidden.visible = false;
  std::vector<int> keys, others;
  const Listener listener = stage.keyDown.add([&](KeyEvent& event) { others.push_back(event.code); });
  first.keyPressed = [&](int code) { keys.push_back(code); };
  touch({5, first.y + 5});
  press(keyEnter);
  EXPECT_EQ(first.text(), "1");
  press(keyTab);
  EXPECT_TRUE(second.hasFocus());
  type("new");
  EXPECT_EQ(second.text(), "new") << "the tab key has selected the old text";
  press(keyTab, true);
  EXPECT_TRUE(first.hasFocus());
  touch({900, 700});
  EXPECT_FALSE(first.hasFocus());
  press('7');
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
  press(arrowDown);
  press(keyEnter);
  EXPECT_EQ(field.text(), "one\ntw\no three");
  press(keyEnd);
  press(arrowUp, true);
  EXPECT_EQ(field.selectedText(), "\no three");
  EXPECT_EQ(field.numLines(), 3);
}

TEST_F(InputFieldTest, PastedLineBreaksBecomeBlanksInASingleLineField) {
  stage.clipboard = "one\r\ntwo\n";
  for (const bool lines : {false, true}) {
    InputField& field = make("", lines);
    field.takeFocus();
    press('V', false, true);
    EXPECT_EQ(field.text(), lines ? "one\ntwo\n" : "one two");
  }
}

TEST_F(InputFieldTest, LongLineScrollsWithTheCaret) {
  InputField& field = make(std::string(100, 'm'));
  field.takeFocus();
  field.select(100, 100);
  EXPECT_LE(field.caretBefore(100).x, 300);
  EXPECT_LT(field.caretBefore(0).x, -100);
  press(keyHome);
  EXPECT_EQ(field.caretBefore(0).x, 0);
}

TEST_F(InputFieldTest, SettingAShorterTextMovesTheCaretToItsEnd) {
  InputField& field = make(std::string(100, 'm'));
  field.takeFocus();
  field.select(100, 100);
  field.setText("one two");
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the text isn't scrolled out of its box";
  press(keyBackspace);
  EXPECT_EQ(field.text(), "one tw");
  press(keyBackspace, false, true);
  EXPECT_EQ(field.text(), "one ");
}

}  // namespace runtime

/*
 * Operates text fields as a player would, with keys, typed text and a pointer. Input is handed to
 * the stage and takes effect when deliverInput() passes it on to the field concerned; the
 * fixture's helpers do both, while tests that call the stage directly must deliver it themselves.
 * The stage also holds the clipboard, which the fields of a test share. Each test gets its own
 * stage, so neither focus nor clipboard carries over to the next one.
 */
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
  InputField& addField(const std::string& text, Lines lines = singleLine) {
    const double height = lines == multiline ? 100 : 24;
    auto& field = stage.make<InputField>(
        font, text,
        TextField::Style{.size = 20, .boxWidth = 300, .boxHeight = height, .wrap = lines == multiline});
    // The new field is already counted, so on an empty stage the first one is at 110 and the
    // second at 220. Even fields of 100 units' height don't overlap, so a tap meets one field at
    // most.
    field.y = 110 * stage.numChildren();
    return field;
  }
  // Moves the focus to the field, and the caret before this character.
  static void placeCaret(InputField& field, std::size_t character) {
    field.takeFocus();
    // An empty selection is a caret. It is set after taking the focus, so that it replaces
    // whatever was selected by that.
    field.select(character, character);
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
    // Press and release are delivered separately, as if they came in different frames.
    stage.press(position);
    stage.deliverInput();
    stage.release(position);
    stage.deliverInput();
  }

  // The errors use the log and the stage uses the errors, so they must be declared in this order.
  Log log;
  Errors errors{log};
  Stage stage{errors, 1280, 720};
  FontPtr font = std::make_shared<Typeface>(applicationFolder() / "assets/gui/typeface.ttf");
};

TEST_F(InputFieldTest, KeysEditTheTextAtTheCaret) {
  InputField& field = addField("Иван");
  // This text must be dropped and not kept for the field that gets the focus next.
  type("lost: nobody has the focus");
  // The position is to the right of the short text, but still inside the box, which is 300 wide
  // and 24 high.
  const Point behindTheText{250, field.y + 10};
  tap(behindTheText);  // places the caret at the end of the text
  type("!");
  EXPECT_EQ(field.text(), "Иван!");

  // Each step presses one key.
  struct Step {
    int key;
    Modifier modifier;
    const char *textAfterwards, *selectedPart, *effect;
  };
  // Each step continues from the state that the one before has left, so their order matters. For
  // example, after the first arrow the caret is at 3, and two arrows with shift take it to 1 and
  // select "ва". The right arrow returns it to 3, so Delete erases "н" and "ва" is pasted after
  // "Ива".
  const Step steps[] = {
      {keyBackspace, none, "Иван", "", "erases the \"!\""},
      {arrowLeft, none, "Иван", "", "moves the caret before \"н\""},
      {arrowLeft, shift, "Иван", "а", "selects the letter before the caret"},
      {arrowLeft, shift, "Иван", "ва", "selects one more letter"},
      {'C', control, "Иван", "ва", "copies the selected letters"},
      {arrowRight, none, "Иван", "", "moves the caret to the selection's end, before \"н\""},
      {keyDelete, none, "Ива", "", "erases the letter behind the caret"},
      {'V', control, "Ивава", "", "pastes the copied letters"},
      {keyHome, shift, "Ивава", "Ивава", "selects everything up to the start"},
      {'X', control, "", "", "cuts the selected text"},
      {'V', control, "Ивава", "", "pastes the cut text"},
      {keyBackspace, control, "", "", "erases the word before the caret"},
  };
  for (const auto& [key, modifier, textAfterwards, selectedPart, effect] : steps) {
    pressKey(key, modifier);
    EXPECT_EQ(field.text(), textAfterwards) << "This key " << effect;
    EXPECT_EQ(field.selectedText(), selectedPart) << "This key " << effect;
  }
  // Pasting and erasing leave the clipboard as it is, so it still holds the text that was cut.
  EXPECT_EQ(stage.clipboard, "Ивава");
}

TEST_F(InputFieldTest, InputRespectsMaximumLengthAndAllowedCharacters) {
  InputField& field = addField("ab");
  field.allowedCharacters = "A-Za-z0-9 ";
  field.maxLength = 6;
  placeCaret(field, 2);  // at the end
  // The minus sign is in the list of allowed characters, but just as the sign for a range, so it
  // isn't allowed itself.
  type("-é\n");          // characters that aren't allowed
  type("C D");
  // "abC D" already has 5 of the 6 characters.
  type("EFG");  // only the first letter fits
  EXPECT_EQ(field.text(), "abC DE");

  // Without the two selected characters, "C DE" remains, which leaves room for 2 of the 3 new
  // ones.
  field.select(0, 2);
  type("xyz");
  EXPECT_EQ(field.text(), "xyC DE") << "as much of the new text as fits replaces the selection";
}

TEST_F(InputFieldTest, CallbackMayRejectTypedText) {
  InputField& field = addField("ab");
  int rejections = 0;
  // The callback gets just the typed text, "x", and not the text that the field would have
  // afterwards, "abx".
  field.accepts = [&](const std::string& text) {
    const bool isAccepted = text != "x";
    if (!isAccepted) ++rejections;
    return isAccepted;
  };
  placeCaret(field, 2);  // at the end
  type("x");
  type("C");
  EXPECT_EQ(field.text(), "abC");
  EXPECT_EQ(rejections, 1);
}

TEST_F(InputFieldTest, ReadOnlyTextCanOnlyBeCopied) {
  InputField& field = addField("one two");
  placeCaret(field, 3);  // behind "one"
  field.readOnly = true;

  type("F");
  pressKey(keyBackspace);
  EXPECT_EQ(field.text(), "one two");
  EXPECT_EQ(field.selectedText(), "") << "Backspace shouldn't select the letter that it can't erase";

  pressKey('A', control);  // selects everything
  // The clipboard is empty until now, so the text found in it below must come from this key.
  pressKey('X', control);  // would cut it, but only copies it here
  EXPECT_EQ(field.text(), "one two");
  EXPECT_EQ(stage.clipboard, "one two");
}

TEST_F(InputFieldTest, PointerAndTabKeyMoveTheFocus) {
  // The tab key follows the order in which the fields are added here.
  InputField &first = addField("1"), &hidden = addField("2"), &last = addField("3");
  hidden.visible = false;

  tap({5, first.y + 5});
  EXPECT_TRUE(first.hasFocus());
  pressKey(keyTab);
  EXPECT_TRUE(last.hasFocus()) << "the tab key should skip the hidden field";
  type("new");
  EXPECT_EQ(last.text(), "new") << "the tab key has selected the old text";
  pressKey(keyTab, shift);
  EXPECT_TRUE(first.hasFocus());

  // It is to the right of the fields, which end at 300, and also below the last one.
  constexpr Point besideAllFields{900, 700};
  tap(besideAllFields);
  EXPECT_FALSE(first.hasFocus());
}

TEST_F(InputFieldTest, DraggingSelectsTextUntilTheRelease) {
  InputField& field = addField("one two");
  const Point start{0, field.y + 10}, behindTheText{250, field.y + 10};
  stage.press(start);
  stage.move(behindTheText);
  // One delivery handles both events in their order, so a fast drag within a single frame selects
  // text too.
  stage.deliverInput();
  EXPECT_EQ(field.selectedText(), "one two");

  stage.release(behindTheText);
  // The pointer returns to the start without being pressed. If the drag were still going on, this
  // would empty the selection.
  stage.move(start);
  stage.deliverInput();
  EXPECT_EQ(field.selectedText(), "one two") << "the selection should stay after the release";
}

TEST_F(InputFieldTest, TwoQuickClicksSelectAWord) {
  InputField& field = addField("one two");
  // The time between clicks comes from the frame events, so the test doesn't really have to wait.
  const auto wait = [this](double seconds) { stage.frame.dispatch(errors, seconds); };  // simulated
  const Point firstWord{15, field.y + 10}, behindTheText{250, field.y + 10};

  tap(firstWord);
  wait(0.5);
  tap(firstWord);
  EXPECT_EQ(field.selectedText(), "") << "these clicks are too slow";
  wait(0.3);
  tap(firstWord);
  EXPECT_EQ(field.selectedText(), "one");
  wait(0.3);
  // This comes as quickly after the second click as that came after the first, so a completed pair
  // mustn't count as the beginning of another one.
  tap(firstWord);
  EXPECT_EQ(field.selectedText(), "") << "a third click places the caret";

  tap(behindTheText);
  // Time passes and a letter is typed between the two taps behind the text, so the second one must
  // just place the caret.
  wait(0.5);
  type("!");
  tap(behindTheText);
  EXPECT_EQ(field.selectedText(), "") << "the next letter would replace the word";
}

TEST_F(InputFieldTest, OtherListenersOnlyGetKeysWhileNoFieldHasTheFocus) {
  InputField &field = addField("1"), &next = addField("2");
  std::vector<int> keysInField, keysOutside;
  field.keyPressed = [&](int code) { keysInField.push_back(code); };
  const Listener listener = stage.keyDown.add([&](KeyEvent& event) { keysOutside.push_back(event.code); });

  field.takeFocus();
  pressKey(keyEnter);
  EXPECT_EQ(field.text(), "1") << "the enter key shouldn't change a single line";
  // The first field's callback still gets this key, although the focus moves away from it.
  pressKey(keyTab);  // moves the focus to the next field
  // This key and the text go to the second field. It has no callback, and the stage's listener
  // mustn't see them either, so they appear in neither list.
  pressKey(keyHome);
  type("typed");
  next.dropFocus();
  pressKey('7');
  EXPECT_THAT(keysInField, ElementsAre(keyEnter, keyTab));
  EXPECT_THAT(keysOutside, ElementsAre('7'));
}

// The chat is hidden while its field has the focus, for example because a battle begins.
TEST_F(InputFieldTest, FieldInAHiddenContainerGetsNoKeys) {
  auto& chat = stage.make<Container>();
  InputField& field = addField("hello");
  chat.addChild(field.shared_from_this());
  // The field takes the focus after it was moved into the chat, so the move can't cost it the
  // focus.
  placeCaret(field, 5);  // at the end
  std::vector<int> keysOutside;
  const Listener listener = stage.keyDown.add([&](KeyEvent& event) { keysOutside.push_back(event.code); });

  chat.visible = false;
  // A real key causes two events, the key itself and its text. The hidden field must ignore both,
  // although it had the focus.
  pressKey('7');
  type("7");  // the text that this key types
  EXPECT_EQ(field.text(), "hello");
  EXPECT_THAT(keysOutside, ElementsAre('7')) << "the battle should get the key";
}

TEST_F(InputFieldTest, FieldLosesTheFocusWhenItIsRemovedFromTheStage) {
  InputField& field = addField("new");
  field.takeFocus();
  const auto removed = field.shared_from_this();  // otherwise it would be destroyed
  field.removeFromParent();
  // The field is back on the stage, so the typed text can only be lost because the focus is gone.
  stage.addChild(removed);

  type("lost");
  EXPECT_EQ(field.text(), "new");
}

TEST_F(InputFieldTest, CaretMovesBetweenLines) {
  InputField& field = addField("one\ntwo three", multiline);
  placeCaret(field, 2);  // behind "on"
  pressKey(arrowDown);
  pressKey(keyEnter);
  EXPECT_EQ(field.text(), "one\ntw\no three") << "the caret should have moved down, behind \"tw\"";

  pressKey(keyEnd);
  // The caret comes from behind "o three", at column 7, but "tw" has just 2 letters. So it stops
  // behind them, and the selection includes the line break.
  pressKey(arrowUp, shift);  // to the end of the line above, since that is shorter
  EXPECT_EQ(field.selectedText(), "\no three");
  EXPECT_EQ(field.numLines(), 3);
}

TEST_F(InputFieldTest, PastedLineBreaksBecomeBlanksInASingleLineField) {
  // The first break consists of two characters, but must become a single blank or, in a multiline
  // field, a single "\n".
  stage.clipboard = "one\r\ntwo\n";

  InputField& line = addField("", singleLine);
  line.takeFocus();
  pressKey('V', control);
  EXPECT_EQ(line.text(), "one two")
      << "a line break at the end is left out, as it would be an invisible blank";

  InputField& area = addField("", multiline);
  area.takeFocus();
  pressKey('V', control);
  EXPECT_EQ(area.text(), "one\ntwo\n");
}

TEST_F(InputFieldTest, LongLineScrollsWithTheCaret) {
  InputField& field = addField(std::string(100, 'm'));  // far longer than the field, which is 300 units wide
  placeCaret(field, 100);                               // at the end
  // Caret positions are relative to the field's left edge and include the scrolling, so the
  // visible range is 0 to 300.
  EXPECT_LE(field.caretBefore(100).x, 300) << "the end of the text should be in the field";
  EXPECT_LT(field.caretBefore(0).x, -100) << "the start should be far to the left of the field";

  pressKey(keyHome);
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the start should be at the field's left edge";
}

TEST_F(InputFieldTest, SettingAShorterTextMovesTheCaretToItsEnd) {
  InputField& field = addField(std::string(100, 'm'));  // longer than the field, so it scrolls
  placeCaret(field, 100);                               // at the end
  // The caret was at 100, but the new text has just 7 characters. The caret must move to 7 and the
  // scrolling must be undone.
  field.setText("one two");
  EXPECT_EQ(field.caretBefore(0).x, 0) << "the text isn't scrolled out of its box";

  pressKey(keyBackspace);
  EXPECT_EQ(field.text(), "one tw");
  // This erases "tw" up to the blank, which stays.
  pressKey(keyBackspace, control);  // deletes a word
  EXPECT_EQ(field.text(), "one ");
}

}  // namespace runtime

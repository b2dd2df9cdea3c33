#include "runtime/typeface.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "runtime/text.h"
#include "runtime/text_field.h"
#include "tests/folders.h"

namespace runtime {

struct TypefaceTest : testing::Test {
  ~TypefaceTest() override {
    unsetenv("FONTCONFIG_FILE");
    std::filesystem::remove(fontSettings);
  }

  // Hides all other fonts of the system from this program.
  void useOnlyDejaVuSans() const {
    std::ofstream(fontSettings) << R"(<fontconfig>
      <include>/etc/fonts/fonts.conf</include>
      <selectfont>
        <rejectfont><pattern/></rejectfont>
        <acceptfont><pattern><patelt name="family"><string>DejaVu Sans</string></patelt></pattern></acceptfont>
      </selectfont>
    </fontconfig>)";
    setenv("FONTCONFIG_FILE", fontSettings.c_str(), /*overwrite=*/true);
  }

  const std::string fontSettings = testing::TempDir() + "fonts_" + std::to_string(getpid()) + ".conf";
  const std::shared_ptr<const Typeface> font =
      std::make_shared<Typeface>(applicationFolder() / "assets/gui/typeface.ttf");
};

// A text is laid out as clusters, each of which is a character with its accents. Their shapes are called
// glyphs. A character that no font has is shown as a question mark.
TEST_F(TypefaceTest, FontHasTheCharactersOfAllScripts) {
  const Font::Shape* const questionMark = font->layOut(U"?").glyphs.front().shape;
  const std::u32string names = U"Иван 李雷 Élodie محمد דוד Νίκος";
  const Font::Line line = font->layOut(names);
  EXPECT_EQ(line.clusters.size(), names.size()) << "each character is laid out by itself";
  for (const Font::Cluster& cluster : line.clusters) {
    const std::string character = encode(names.substr(/*start=*/cluster.character, /*count=*/1));
    const Font::Glyph& glyph = line.glyphs[cluster.firstGlyph];
    EXPECT_NE(glyph.shape, questionMark) << "no font has \"" << character << "\"";
    const bool isBlank = character == " ";
    EXPECT_EQ(glyph.shape->bounds().empty(), isBlank)
        << "only blanks are invisible, not \"" << character << "\"";
  }

  const Font::Line unknownCharacter = font->layOut(U"\U0010FFFD");
  EXPECT_EQ(unknownCharacter.glyphs.front().shape, questionMark);
}

TEST_F(TypefaceTest, AccentStaysWithItsLetter) {
  const Font::Line letterWithAccent = font->layOut(U"e\u0301");
  EXPECT_EQ(letterWithAccent.clusters.size(), 1u);
}

// A smiley replaces emojis that no font has.
TEST_F(TypefaceTest, CombinedEmojiIsShownAsOneSymbol) {
  useOnlyDejaVuSans();  // it has none of these emojis, unlike fonts of many desktops
  const auto widthOf = [&](std::u32string_view text) {
    double width = 0;
    for (const Font::Cluster& cluster : font->layOut(text).clusters) width += cluster.advance;
    return width;
  };
  const double widthOfOne = widthOf(U"\U0001F468");  // a man
  EXPECT_GT(widthOfOne, 0);
  EXPECT_EQ(widthOf(U"\U0001F468\u200D\U0001F469\u200D\U0001F467"), widthOfOne) << "a family";
  EXPECT_EQ(widthOf(U"\U0001F44D\U0001F3FD"), widthOfOne) << "a thumb with a skin colour";
  EXPECT_EQ(widthOf(U"\U0001F937\U0001F3FD\u200D\u2642\uFE0F"), widthOfOne) << "a man who shrugs";
  EXPECT_EQ(widthOf(U"\U0001F1E9\U0001F1EA\U0001F1EB\U0001F1F7"), 2 * widthOfOne) << "two flags";
}

TEST_F(TypefaceTest, DigitsAreEquallyWide) {
  const Font::Line digits = font->layOut(U"0123456789");
  const double widthOfZero = digits.clusters[0].advance;
  for (const Font::Cluster& digit : digits.clusters) EXPECT_EQ(digit.advance, widthOfZero);
}

// Letters are drawn in a few sizes: 23, 32, 45, 64, 91 and 128 pixels, and larger ones that aren't needed
// here. Each text size shows the next larger picture, scaled down.
TEST_F(TypefaceTest, SimilarTextSizesShareTheSameGlyphPictures) {
  const Font::Glyph letter = font->layOut(U"Ж").glyphs[0];
  std::set<TexturePtr> pictures;
  for (double textSize = 1; textSize < 100; ++textSize) {
    const double pixelsPerUnit = textSize / font->size();
    pictures.insert(letter.shape->image(pixelsPerUnit).texture);
  }
  EXPECT_EQ(pictures.size(), 6u);

  const double heightOfLetter = letter.shape->bounds().height;
  for (const TexturePtr& picture : pictures) {
    const double pixelSize = 1 / picture->scale();  // in units of the font, like both heights
    EXPECT_NEAR(picture->height(), heightOfLetter, 4 * pixelSize)
        << "a transparent pixel and a partly covered one may be added above and below the letter";
    EXPECT_NEAR(picture->height(), heightOfLetter, 0.15 * font->size())
        << "the letter should look equally large in all pictures";
  }
}

// Arabic is read from right to left, so the number after the Arabic word is on its left. But the digits of a
// number run from left to right.
TEST_F(TypefaceTest, ArabicTextRunsFromRightToLeftExceptForItsNumbers) {
  const TextField field(font, "ab محمد 25 cd", {.size = 20});
  constexpr int numCharacters = 13;
  std::map<double, int> charactersByPlace;  // from left to right
  for (int i = 0; i < numCharacters; ++i) charactersByPlace[field.characterBox(i).x] = i;
  std::vector<int> charactersFromLeft;  // their indexes in the text
  for (const auto& [place, character] : charactersByPlace) charactersFromLeft.push_back(character);

  EXPECT_THAT(charactersFromLeft,
              testing::ElementsAre(0, 1, 2,        // "ab "
                                   8, 9,           // "25"
                                   7, 6, 5, 4, 3,  // a blank and the Arabic word, backwards
                                   10, 11, 12));   // " cd"
}

// The Arabic word and the blank behind it run from right to left, so each of these characters begins on its
// right.
TEST_F(TypefaceTest, CaretIsWhereTheNextCharacterBegins) {
  const TextField field(font, "ab محمد 25 cd", {.size = 20});
  constexpr int numCharacters = 13, firstArabic = 3, blankAfterArabic = 7;
  for (int i = 0; i < numCharacters; ++i) {
    const Rectangle character = field.characterBox(i);
    const bool beginsOnItsRight = i >= firstArabic && i <= blankAfterArabic;
    EXPECT_NEAR(field.caretBefore(i).x, beginsOnItsRight ? character.right() : character.x, 1e-9)
        << "before character " << i;
  }
}

// The caret before an Arabic letter is on the letter's right. Where the direction changes, the carets before
// two different characters may be in the same place. So this test compares places, not characters.
TEST_F(TypefaceTest, ClickOnTheCaretLeavesItThereInBothDirections) {
  const TextField field(font, "ab محمد 25 cd", {.size = 20});
  constexpr std::size_t numCharacters = 13;
  EXPECT_DOUBLE_EQ(field.caretBefore(numCharacters).x, field.width()) << "it should be behind the text";
  for (std::size_t i = 0; i <= numCharacters; ++i) {
    const Rectangle caret = field.caretBefore(i);
    const Point middleOfCaret{caret.x, caret.y + caret.height / 2};
    const std::size_t clickedCharacter = field.caretNear(middleOfCaret);
    EXPECT_NEAR(field.caretBefore(clickedCharacter).x, caret.x, 1e-9) << "before character " << i;
  }
}

// For example, a Russian sentence may begin with a Hebrew name.
TEST_F(TypefaceTest, TextOnlyRunsFromRightToLeftIfAllItsLettersDo) {
  const TextField russianSentence(font, "דוד победил", {.size = 20});
  constexpr std::size_t hebrewName = 0, russianWord = 4;
  EXPECT_LT(russianSentence.caretBefore(hebrewName).x, russianSentence.caretBefore(russianWord).x);

  const TextField hebrewNames(font, "דוד, מחמד", {.size = 20});
  constexpr std::size_t firstName = 0, secondName = 5;
  EXPECT_GT(hebrewNames.caretBefore(firstName).x, hebrewNames.caretBefore(secondName).x);
}

// The box is as wide as the four characters before the full stop.
TEST_F(TypefaceTest, ChineseTextBreaksAnywhereButBeforePunctuation) {
  const TextField withoutFullStop(font, "李雷好友", {.size = 20});
  const TextField field(font, "李雷好友。", {.size = 20, .boxWidth = withoutFullStop.width()});
  EXPECT_EQ(field.numLines(), 2);
  const double topOfThird = field.caretBefore(2).y, topOfFourth = field.caretBefore(3).y;
  EXPECT_EQ(topOfThird, 0) << "the third character is in the first line";
  EXPECT_GT(topOfFourth, 0) << "the fourth character is in the second line, with the full stop";
}

}  // namespace runtime

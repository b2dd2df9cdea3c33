#include "runtime/typeface.h"

#include <gmock/gmock.h>

#include <set>

#include "runtime/text_field.h"
#include "tests/folders.h"

namespace runtime {

struct TypefaceTest : testing::Test {
  const std::shared_ptr<const Typeface> font =
      std::make_shared<Typeface>(applicationFolder() / "assets/gui/typeface.ttf");
};

// A character that no font has is shown as a question mark.
TEST_F(TypefaceTest, FontHasTheCharactersOfAllScripts) {
  const void* const questionMark = font->layOut(U"?").glyphs.front().shape;
  const std::u32string names = U"Иван 李雷 Élodie محمد דוד Νίκος";
  const Font::Line line = font->layOut(names);
  EXPECT_EQ(line.clusters.size(), names.size()) << "each character is laid out by itself";
  for (const Font::Cluster& cluster : line.clusters) {
    const Font::Glyph& glyph = line.glyphs[cluster.firstGlyph];
    EXPECT_NE(glyph.shape, questionMark) << "no font has character " << cluster.character;
    const bool isBlank = names[cluster.character] == ' ';
    EXPECT_EQ(font->bounds(glyph).empty(), isBlank) << "character " << cluster.character;
  }

  const Font::Line unknownCharacter = font->layOut(U"\U0010FFFD");
  EXPECT_EQ(unknownCharacter.glyphs.front().shape, questionMark);
  const Font::Line letterWithAccent = font->layOut(U"e\u0301");
  EXPECT_EQ(letterWithAccent.clusters.size(), 1u) << "an accent stays with its letter";
}

TEST_F(TypefaceTest, CombinedEmojiIsShownAsOneSymbol) {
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

TEST_F(TypefaceTest, SimilarTextSizesShareTheSameGlyphPictures) {
  const Font::Glyph letter = font->layOut(U"Ж").glyphs[0];
  std::set<TexturePtr> pictures;
  for (double textSize = 1; textSize < 100; ++textSize) {
    const double pixelsPerUnit = textSize / font->size();
    pictures.insert(font->image(letter, pixelsPerUnit).texture);
  }

  EXPECT_EQ(pictures.size(), 6u) << "of 23, 32, 45, 64, 91 and 128 pixels, each for several text sizes";
  const double heightOfLetter = font->bounds(letter).height;
  for (const TexturePtr& picture : pictures) {
    EXPECT_NEAR(picture->height(), heightOfLetter, 0.15 * font->size())
        << "all pictures should be shown in the letter's size";
  }
}

TEST_F(TypefaceTest, TextInBothDirectionsIsLaidOutInReadingOrder) {
  const TextField field(font, "ab محمد 25 cd", {.size = 20});
  // Places in the text, counted in characters
  constexpr std::size_t a = 0, b = 1, firstArabic = 3, secondArabic = 4, blankBefore25 = 7, digit2 = 8,
                        digit5 = 9, c = 11, end = 13;
  const auto x = [&](std::size_t character) { return field.caretBefore(character).x; };
  EXPECT_LT(x(a), x(b));
  EXPECT_GT(x(firstArabic), x(secondArabic)) << "Arabic letters run from right to left";
  EXPECT_LT(x(digit2), x(digit5)) << "numbers run from left to right";
  EXPECT_GT(x(blankBefore25), x(digit2)) << "the blank is between the Arabic word and the number";
  EXPECT_LT(x(digit2), x(firstArabic)) << "the number is to the left of the Arabic word before it";
  EXPECT_LT(x(firstArabic), x(c));
  EXPECT_DOUBLE_EQ(x(end), field.width());

  for (std::size_t i = 0; i <= end; ++i) {
    const Rectangle caret = field.caretBefore(i);
    const Point onCaret{caret.x, caret.y + 5};
    const std::size_t clickedCharacter = field.caretNear(onCaret);
    EXPECT_NEAR(x(clickedCharacter), caret.x, 1e-9)
        << "a click on the caret before character " << i << " should leave it there";
  }
}

TEST_F(TypefaceTest, SentenceBeginningWithAHebrewNameStaysLeftToRight) {
  const TextField russianSentence(font, "דוד победил", {.size = 20});
  constexpr std::size_t inTheName = 1, afterTheName = 4;
  EXPECT_LT(russianSentence.caretBefore(inTheName).x, russianSentence.caretBefore(afterTheName).x);

  const TextField hebrewNames(font, "דוד, מחמד", {.size = 20});
  constexpr std::size_t firstName = 0, secondName = 5;
  EXPECT_GT(hebrewNames.caretBefore(firstName).x, hebrewNames.caretBefore(secondName).x)
      << "a text without left-to-right letters runs from right to left";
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

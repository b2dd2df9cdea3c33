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

TEST_F(TypefaceTest, FontHasTheCharactersOfAllScripts) {
  const std::u32string names = U"Иван 李雷 Élodie محمد דוד Νίκος";
  const void* const questionMark = font->layOut(U"?").glyphs.front().shape;
  const Font::Line line = font->layOut(names);
  EXPECT_EQ(line.clusters.size(), names.size());
  for (const Font::Cluster& cluster : line.clusters) {
    const Font::Glyph& glyph = line.glyphs[cluster.firstGlyph];
    EXPECT_NE(glyph.shape, questionMark) << cluster.character;
    EXPECT_EQ(font->bounds(glyph).empty(), names[cluster.character] == ' ') << cluster.character;
  }
  EXPECT_EQ(font->layOut(U"\U0010FFFD").glyphs.front().shape, questionMark);
  EXPECT_EQ(font->layOut(U"e\u0301").clusters.size(), 1u) << "an accent stays with its letter";
}

TEST_F(TypefaceTest, CombinedEmojiIsShownAsOneSymbol) {
  const auto width = [&](std::u32string_view text) {
    double width = 0;
    for (const Font::Cluster& cluster : font->layOut(text).clusters) width += cluster.advance;
    return width;
  };
  const double one = width(U"\U0001F468");
  EXPECT_GT(one, 0);
  EXPECT_EQ(width(U"\U0001F468\u200D\U0001F469\u200D\U0001F467"), one) << "a family";
  EXPECT_EQ(width(U"\U0001F44D\U0001F3FD"), one) << "a thumb with a skin colour";
  EXPECT_EQ(width(U"\U0001F937\U0001F3FD\u200D\u2642\uFE0F"), one) << "a man who shrugs";
  EXPECT_EQ(width(U"\U0001F1E9\U0001F1EA\U0001F1EB\U0001F1F7"), 2 * one) << "two flags";
}

TEST_F(TypefaceTest, DigitsAreEquallyWide) {
  const Font::Line digits = font->layOut(U"0123456789");
  for (const Font::Cluster& digit : digits.clusters) EXPECT_EQ(digit.advance, digits.clusters[0].advance);
}

TEST_F(TypefaceTest, SimilarTextSizesShareTheSameGlyphPictures) {
  const Font::Line line = font->layOut(U"Ж");
  std::set<TexturePtr> drawn;
  for (double size = 1; size < 100; ++size)
    drawn.insert(font->image(line.glyphs[0], size / font->size()).texture);
  EXPECT_EQ(drawn.size(), 6u);
  for (const TexturePtr& texture : drawn) {
    EXPECT_NEAR(texture->height(), font->bounds(line.glyphs[0]).height, 0.15 * font->size());
  }
}

TEST_F(TypefaceTest, TextInBothDirectionsIsLaidOutInReadingOrder) {
  const TextField field(font, "ab محمد 25 cd", {.size = 20});
  const auto x = [&](std::size_t character) { return field.caretBefore(character).x; };
  EXPECT_LT(x(0), x(1));
  EXPECT_GT(x(3), x(4)) << "Arabic letters run from right to left";
  EXPECT_GT(x(7), x(8));
  EXPECT_LT(x(8), x(9)) << "numbers run from left to right";
  EXPECT_LT(x(8), x(3)) << "the number is to the left of the Arabic word before it";
  EXPECT_LT(x(3), x(11));
  EXPECT_DOUBLE_EQ(x(13), field.width());
  for (std::size_t i = 0; i <= 13; ++i) {
    const Rectangle caret = field.caretBefore(i);
    EXPECT_NEAR(x(field.caretNear({caret.x, caret.y + 5})), caret.x, 1e-9) << i;
  }
}

TEST_F(TypefaceTest, SentenceBeginningWithAHebrewNameStaysLeftToRight) {
  const auto place = [&](std::string text, std::size_t character) {
    return TextField(font, std::move(text), {.size = 20}).caretBefore(character).x;
  };
  EXPECT_LT(place("דוד победил", 1), place("דוד победил", 4));
  EXPECT_GT(place("דוד, מחמד", 0), place("דוד, מחמד", 5))
      << "a text without left-to-right letters runs from right to left";
}

TEST_F(TypefaceTest, ChineseTextBreaksAnywhereButBeforePunctuation) {
  const double width = TextField(font, "李雷好友", {.size = 20}).width();
  const TextField field(font, "李雷好友。", {.size = 20, .boxWidth = width});
  EXPECT_EQ(field.numLines(), 2);
  EXPECT_EQ(field.caretBefore(2).y, 0);
  EXPECT_GT(field.caretBefore(3).y, 0);
}

}  // namespace runtime

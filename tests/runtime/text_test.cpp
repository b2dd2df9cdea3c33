#include "runtime/text.h"

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "runtime/bitmap_font.h"
#include "runtime/record.h"
#include "runtime/text_field.h"

namespace runtime {

using testing::ElementsAre;

// In UTF-8, each Cyrillic letter has two bytes.
TEST(TextTest, TextFunctionsWorkByCharacterNotByByte) {
  EXPECT_EQ(length("Ёж ёл 5"), 7u);
  EXPECT_EQ(substring("Ёж ёл", /*start=*/1, /*count=*/3), "ж ё");
  EXPECT_EQ(substring("Ёж", /*start=*/5), "") << "the text is shorter";

  EXPECT_EQ(truncated("Дуэлян", /*count=*/5, "..."), "Ду...");
  EXPECT_EQ(truncated("Дуэль", /*count=*/5, "..."), "Дуэль") << "it isn't too long";
  EXPECT_EQ(truncated("ab", /*count=*/1, "..."), "a") << "there is no room for the dots";
  EXPECT_EQ(truncated("abcdef", /*count=*/2, "..."), "ab");
  EXPECT_EQ(truncated("abcdef", /*count=*/4, "…"), "abc…");
}

TEST(TextTest, LettersOfAllAlphabetsChangeTheirCase) {
  EXPECT_EQ(toUpper("your turn;ваш ход ёйя é"), "YOUR TURN;ВАШ ХОД ЁЙЯ É");
  EXPECT_EQ(toLower("DRAW;НИЧЬЯ Ё"), "draw;ничья ё");
  EXPECT_EQ(capitalized("ґава"), "Ґава");

  const char *small = "ґ ў ђ ω ώ ğ ž", *capital = "Ґ Ў Ђ Ω Ώ Ğ Ž";
  EXPECT_EQ(toUpper(small), capital);
  EXPECT_EQ(toLower(capital), small);

  const char* others = "ı ß 李 ÷";
  EXPECT_EQ(toUpper(others), others) << "characters without a capital of their own should stay as they are";
  EXPECT_EQ(toLower(others), others);
}

TEST(TextTest, TextIsTrimmedSplitAndJoined) {
  // U+00A0, U+2003 and U+3000 are blanks, too.
  EXPECT_EQ(trimmed(" \t\u00A0\u3000a\u00A0b \u2003\r\n"), "a\u00A0b");
  EXPECT_EQ(trimmed("\u3000 \u00A0"), "");

  EXPECT_THAT(split(",a,,б,", ","), ElementsAre("", "a", "", "б", ""));
  EXPECT_THAT(split("", ";"), ElementsAre(""));
  EXPECT_EQ(join({"a", "", "b"}, ", "), "a, , b");
}

// The replacement character is U+FFFD.
TEST(TextTest, InvalidBytesBecomeReplacementCharacters) {
  const std::string valid = "aЯ€😀";  // characters of one to four bytes
  EXPECT_EQ(encode(decode(valid)), valid);

  const std::pair<std::string, std::u32string> cases[] = {
      {"a\xFFz", U"a\uFFFDz"},
      {"\xD0", U"\uFFFD"},  // truncated
      {"\xD0z", U"\uFFFDz"},
      {"\xC0\x80", U"\uFFFD\uFFFD"},                      // overlong encoding
      {"\xED\xA0\x80", U"\uFFFD\uFFFD\uFFFD"},            // surrogate
      {"\xF4\x90\x80\x80", U"\uFFFD\uFFFD\uFFFD\uFFFD"},  // beyond U+10FFFF
  };
  for (const auto& [bytes, characters] : cases) EXPECT_TRUE(decode(bytes) == characters) << bytes;
}

// Numbers lose their fraction. Of large ones, only the lowest 32 bits are kept, which are all 0 in 1e300.
// Texts are parsed, true is 1, and everything else is 0.
TEST(RecordTest, ConversionsToIntegersAlwaysGiveADefinedResult) {
  const std::pair<const char*, int> cases[] = {
      {"2.9", 2},   {"-2.9", -2},        {"\"17\"", 17},    {"\" -3.5 \"", -3},
      {"\"\"", 0},  {"\"12 cards\"", 0}, {"\"0xFF\"", 255},  // texts may be hexadecimal
      {"true", 1},  {"null", 0},         {"[5]", 0},        {"3000000000", -1294967296},  // 3000000000 - 2^32
      {"1e300", 0}, {"\"nan\"", 0}};
  for (const auto& [json, expected] : cases) EXPECT_EQ(toInteger(runtime::parse(json)), expected) << json;
  EXPECT_EQ(toInteger(std::nan("")), 0);
  EXPECT_EQ(toUnsigned(-1), 4294967295u) << "2^32 - 1";
}

TEST(RecordTest, FieldsAreConvertedAndMissingOnesAreNull) {
  const Record record = runtime::parse(R"({"null": null, "whole": 1.0, "half": 0.5, "list": [1]})");
  EXPECT_EQ(toText(member(record, "whole")), "1");
  EXPECT_EQ(toText(member(record, "half")), "0.5");
  EXPECT_EQ(toText(member(record, "null")), "");
  EXPECT_TRUE(toBoolean(member(record, "list"))) << "lists count as true";
  EXPECT_FALSE(toBoolean(member(record, "null")));

  EXPECT_TRUE(member(record, "absent").is_null());
  const Record& list = member(record, "list");
  EXPECT_TRUE(member(list, "absent").is_null()) << "a list has no named fields";
}

TEST(RecordTest, ReferencesStayValidWhenOtherValuesAreAddedOrRemoved) {
  Record record = runtime::parse(R"({"first": 1, "second": 2, "player": {"coins": 3}, "last": 4})");
  Record& player = record["player"];
  record.erase("second");
  record.erase(record.begin());  // "first"
  for (int i = 0; i < 100; ++i) record["new " + std::to_string(i)] = i;
  player["coins"] = 5;

  const Record moved = std::move(record);
  EXPECT_EQ(&moved["player"], &player);
  EXPECT_EQ(moved["player"]["coins"], 5);
  EXPECT_EQ(moved.begin().key(), "player") << "fields should keep their order";
  const auto third = std::next(moved.begin(), 2);
  EXPECT_EQ(third.key(), "new 0") << "it follows \"player\" and \"last\"";
}

// `toJson` replaces the JSON library's own function `dump`, because it is faster.
TEST(RecordTest, RecordIsConvertedToValidJson) {
  const Record record = runtime::parse(R"({
    "text": "a b",
    "special characters: Ü\"\\": "\n\t\u0001\u007f/",
    "numbers up to 2^64 - 1": [0, 18446744073709551615, -7, 0.5, 1e+300],
    "others": [null, true, false],
    "empty": [{}, [], ""]
  })");
  const std::string converted = runtime::toJson(record);
  EXPECT_EQ(converted, record.dump());
  EXPECT_EQ(runtime::parse(converted), record);

  const Record invalidUtf8{{"broken", "\xC3("}};
  EXPECT_THROW(runtime::toJson(invalidUtf8), std::exception);
}

// At size 20, every letter is 10 wide and a blank 5. Kerning moves "AV" together by 2. Lines are 24 high.
struct TextFieldTest : testing::Test {
  static FontPtr font() {
    pugi::xml_document description;
    std::string characters = "<char id='32' xadvance='5'/>";
    for (char32_t code : U"ABCV?") {
      if (code) characters += "<char id='" + std::to_string(code) + "' width='8' height='9' xadvance='10'/>";
    }
    description.load_string(
        ("<font><info size='20'/><common lineHeight='24'/><chars>" + characters +
         "</chars><kernings><kerning first='65' second='86' amount='-2'/></kernings></font>")
            .c_str());
    return std::make_shared<BitmapFont>(std::make_shared<Texture>(std::make_shared<Picture>(64, 64)),
                                        description);
  }
};

// The font only has the letters A, B, C and V, and a question mark. At size 20, each is 10 wide. Kerning
// moves "AV" together by 2. Lines are 24 high.
TEST_F(TextFieldTest, TextSizeIsCorrectBeforeTheFirstDrawing) {
  struct Case {
    const char* text;
    double fontSize, expectedWidth, expectedHeight;
    int expectedLines;
    const char* reason;
  };
  const Case cases[] = {
      {"", 20, 0, 24, 1, "an empty text still has a line"},
      {"AV", 20, 2 * 10 - 2, 24, 1, "the letters are moved together"},
      {"AV", 30, 27, 36, 1, "everything is 1.5 times as large as at size 20"},
      {"A\nBCA\r\n", 20, 3 * 10, 3 * 24, 3, "the third line is empty"},
      {"жЖ", 20, 2 * 10, 24, 1, "missing characters become question marks"},
      {"av", 20, 2 * 10 - 2, 24, 1, "missing lowercase letters become uppercase"},
  };
  for (const Case& one : cases) {
    const TextField field(font(), one.text, {.size = one.fontSize});
    EXPECT_DOUBLE_EQ(field.textSize().x, one.expectedWidth) << one.text << ": " << one.reason;
    EXPECT_DOUBLE_EQ(field.textSize().y, one.expectedHeight) << one.text << ": " << one.reason;
    EXPECT_EQ(field.numLines(), one.expectedLines) << one.text << ": " << one.reason;
  }
}

// Letters and digits are 10 wide and a blank 5. Lines are 24 high.
TEST_F(TextFieldTest, LongLinesAreBrokenBetweenWordsIfPossible) {
  struct Case {
    const char* text;
    double boxWidth, expectedWidth;  // the width is that of the longest line
    int expectedLines;
    const char* reason;
  };
  const Case cases[] = {
      {"AB CA B", 45, 45, 2, "\"AB CA\" just fits into the first line"},
      {"AB CA B", 44.9, 35, 2, "\"AB CA\" doesn't fit, so the second line is \"CA B\""},
      {"A ABCAB", 35, 30, 3, "a word longer than the line is broken anywhere: \"ABC\" and \"AB\""},
      {"AB  CA", 25, 20, 2, "blanks at the end of a line don't count"},
      {"A 12 345", 60, 55, 2, "\"12 345\" is a single number, which isn't broken"},
  };
  for (const Case& one : cases) {
    const TextField field(font(), one.text, {.size = 20, .boxWidth = one.boxWidth});
    EXPECT_DOUBLE_EQ(field.textSize().x, one.expectedWidth) << one.text << ": " << one.reason;
    EXPECT_DOUBLE_EQ(field.textSize().y, one.expectedLines * 24) << one.text << ": " << one.reason;
    EXPECT_EQ(field.numLines(), one.expectedLines) << one.text << ": " << one.reason;
  }
}

// Letters are 10 wide and a blank 5. Lines are 24 high.
TEST_F(TextFieldTest, EvenLinesAreAboutEquallyLong) {
  const TextField field(font(), "AB CA B", {.size = 20, .boxWidth = 45, .even = true});
  const Point sizeOfTwoLines{/*x=*/35, /*y=*/48};
  EXPECT_EQ(field.textSize(), sizeOfTwoLines) << "it should be broken into \"AB\" and \"CA B\"";
}

// At size 20, each letter is 10 wide.
TEST_F(TextFieldTest, FieldIsAsLargeAsItsBoxOrItsText) {
  TextField field(font(), "AB", {.size = 20, .boxWidth = 200, .boxHeight = 50});
  EXPECT_EQ(field.width(), 200);
  EXPECT_EQ(field.height(), 50);

  field.setStyle({.size = 10});
  EXPECT_EQ(field.width(), 2 * 5) << "without a box, as wide as the text";
  field.setText("ABBA");
  EXPECT_EQ(field.width(), 4 * 5);

  const TextField withoutFont(nullptr, "A B", {.size = 16});
  EXPECT_EQ(withoutFont.width(), 3 * 8) << "without a font, each character is a box of half the text size";
}

// At size 20, each letter is 10 wide.
TEST_F(TextFieldTest, TextShrinksUntilNoWordIsBroken) {
  TextField field(font(), "ABBA", {.size = 40, .boxWidth = 30});
  field.shrinkToFit(/*width=*/30, /*height=*/200);  // high enough for four lines of one letter
  EXPECT_EQ(field.style().size, 15) << "at size 15, four letters are 4 * 7.5 = 30 wide";
  EXPECT_EQ(field.numLines(), 1);
}

}  // namespace runtime

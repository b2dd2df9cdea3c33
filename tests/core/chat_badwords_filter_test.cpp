#include "core/chat_badwords_filter.h"

#include <gtest/gtest.h>

#include <fstream>
#include <nlohmann/json.hpp>

#include "runtime/text.h"
#include "tests/folders.h"

namespace core {
namespace {

using runtime::Record;

// These tests use the names of weeds as swear words. Some Latin letters look like Cyrillic ones.
class ChatFilterTest : public testing::Test {
 protected:
  runtime::Random random{1};
  ChatBadwordsFilter filter{Record{{"bad", {"сорняк", "^осот$", "^лоп(а|у)х", "weed"}},
                                   {"good", {"^сорняковед"}},
                                   {"good_words", {"seaweed"}},
                                   {"letters", {{"c", "с"}, {"o", "о"}, {"p", "р"}, {"t", "т"}}}},
                            random};
};

// All words that contain "weed" or "сорняк" are swear words here, except "seaweed" and "сорняковед". So are
// those that begin with "лопух". Of "осот", only the word itself is one. The filter also joins words of up to
// three letters, since players spell swear words out.
TEST_F(ChatFilterTest, spelledOutSwearWordsAreFound) {
  const struct {
    const char* text;
    bool found;
  } cases[] = {{"", false},
               {"A WEED!", true},
               {"w.e-e_d", true},
               {"seaweed and сорняковед", false},
               {"осот", true},
               {"осоты", false},
               {"лопухи", true},
               {"кислопух", false},       // contains "лопух", but doesn't begin with it
               {"o c o t", true},         // "осот", spelled out with Latin letters
               {"oc красивый ot", true},  // "осот" again: a long word after one or two letters is skipped
               {"oc красивый o", false},  // the short words only form "осо"
               {"о  с  о  т", true}};     // with two blanks between the letters
  for (const auto& [text, found] : cases) EXPECT_EQ(filter.containsSwearings(text), found) << text;
}

// Each part between two blanks is a word here, so "," and "!" belong to their words. "Сорняк," is a swear
// word, since it contains "сорняк". "осот!" isn't, because it has to be exactly "осот".
TEST_F(ChatFilterTest, swearWordsAreMaskedAndOtherWordsKept) {
  const std::string masked = filter.replaceSwearings("Мой  Сорняк, осот! и ОСОТ");
  const std::vector<std::string> words = runtime::split(masked, " ");
  ASSERT_EQ(words.size(), 6u) << masked;
  EXPECT_EQ(words[0], "Мой");
  EXPECT_EQ(words[1], "") << "there are two blanks before the next word";
  EXPECT_EQ(words[3], "осот!");
  EXPECT_EQ(words[4], "и");

  constexpr std::size_t maskLength = 5;  // such as "%!<@$"
  EXPECT_EQ(words[2].size(), maskLength) << "\"Сорняк,\" should be masked";
  EXPECT_EQ(words[5].size(), maskLength) << "\"ОСОТ\" should be masked";

  EXPECT_EQ(filter.replaceSwearings(""), "");
}

TEST_F(ChatFilterTest, addedSwearWordPatternsAndExceptionsApply) {
  filter.addBadPattern("^moss");  // any word that begins with "moss"
  EXPECT_TRUE(filter.containsSwearings("Mossy stones"));

  filter.addGoodPattern("^mossy");
  filter.addGoodWord("weed");  // was a swear word before
  EXPECT_FALSE(filter.containsSwearings("Mossy weed"));
  EXPECT_TRUE(filter.containsSwearings("moss")) << "only words that begin with \"mossy\" are allowed";
}

TEST_F(ChatFilterTest, swearWordInsideAVeryLongWordIsFound) {
  const std::string filler(50000, 'x');
  EXPECT_FALSE(filter.containsSwearings(filler));
  EXPECT_TRUE(filter.containsSwearings(filler + "weed" + filler));
  EXPECT_FALSE(filter.containsSwearings(filler + "лопух" + filler))
      << "this pattern only matches the start of a word";
}

TEST(ChatFilter, shippedSwearWordListAcceptsOrdinaryWords) {
  std::ifstream file(applicationFolder() / "assets/data/chat_filter.json");
  runtime::Random random(1);
  const ChatBadwordsFilter filter(Record::parse(file), random);
  EXPECT_TRUE(filter.containsSwearings("this shit"));

  // Some of these words contain swear words.
  for (const char* text : {"Я застрахую мандарин, хлебану и пойду употреблять",
                           "Небанальный погребальный обряд плохую погоду не исправит",
                           "what a nice battle, well played", "пишите на почта@игра.рф"}) {
    EXPECT_EQ(filter.replaceSwearings(text), text);
  }
}

}  // namespace
}  // namespace core

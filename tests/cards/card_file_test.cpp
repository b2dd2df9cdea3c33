// Checks the numbers and texts of the shipped cards.
#include <gmock/gmock.h>

#include <map>
#include <regex>
#include <set>

#include "bridge/card_database.h"
#include "runtime/text.h"
#include "tests/folders.h"

namespace {

using bridge::CardDatabase;
using bridge::CardEntry;
using bridge::TextPair;

// The pattern that a text must match in Russian and in English. Each alphabet is exact, since some Cyrillic
// and Latin letters look alike.
using Form = std::array<std::wregex, 2>;
const Form name{std::wregex(L"[а-я ]{1,10}"), std::wregex(L"[a-z ]{1,10}")};
const Form skillName{std::wregex(L"[А-Я ]{1,13}"), std::wregex(L"[A-Z ]{1,13}")};
const Form sentences{std::wregex(L"(?=.{1,136}$)[А-Я][а-яА-Я0-9 ,:-]+\\.( [А-Я][а-яА-Я0-9 ,:-]+\\.)?"),
                     std::wregex(L"(?=.{1,136}$)[A-Z][a-zA-Z0-9 ,:'-]+\\.( [A-Z][a-zA-Z0-9 ,:'-]+\\.)?")};

// Lists every text of wrong length, case, alphabet or punctuation.
class Wording {
 public:
  explicit Wording(const CardDatabase& cards) {
    checkSection(cards.units);
    checkSection(cards.spells);
    checkSection(cards.weapons);
    checkSection(cards.specials);
    for (const auto& card : cards.units) {
      check(card, "skill name", card.skillName, skillName);
      check(card, "skill text", card.skillText, sentences);
    }
  }

  std::vector<std::string> faults;

 private:
  template <class Entry>
  void checkSection(const std::vector<Entry>& cards) {
    for (const auto& card : cards) {
      check(card, "name", card.name, name);
      check(card, "description", card.description, sentences);
    }
  }

  void check(const CardEntry& card, const std::string& field, const TextPair& texts, const Form& form) {
    for (int i = 0; i < 2; ++i) {
      const std::u32string letters = runtime::decode(texts[i]);
      if (letters.empty() || std::regex_match(std::wstring(letters.begin(), letters.end()), form[i]))
        continue;
      faults.push_back(card.id + ", " + field + ": " + texts[i]);
    }
  }
};

class CardFile : public testing::Test {
 protected:
  const std::shared_ptr<const CardDatabase> cards =
      bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json");
};

// Cards that players can own need a picture, and texts in both languages.
TEST_F(CardFile, EveryCardHasAPictureAndTexts) {
  const auto check = [](const CardEntry& card, std::initializer_list<const TextPair*> texts) {
    EXPECT_TRUE(exists(applicationFolder() / "assets/cards" / (card.id + ".png"))) << card.id;
    for (const TextPair* text : texts) EXPECT_THAT(*text, testing::Each(testing::Ne(""))) << card.id;
  };
  for (const auto& card : cards->units) {
    if (card.id == "empty" || card.id.ends_with("_hero")) continue;
    check(card, {&card.name, &card.description, &card.skillName, &card.skillText});
    EXPECT_TRUE(exists(applicationFolder() / "assets/ui" / (card.id + "_skill.png"))) << card.id;
  }
  for (const auto& card : cards->spells) check(card, {&card.name, &card.description});
  for (const auto& card : cards->weapons) check(card, {&card.name, &card.description});
  for (const auto& card : cards->specials) check(card, {&card.name, &card.description});
}

TEST_F(CardFile, StrongSpellsAndWeaponsAreRare) {
  const std::array copiesAllowed{4, 2, 2, 1, 1, 1};  // in a deck, for a power of 1 to 6
  for (const auto* section : {&cards->spells, &cards->weapons}) {
    for (const auto& card : *section) EXPECT_EQ(card.limit, copiesAllowed.at(card.power - 1)) << card.id;
  }
}

TEST_F(CardFile, TextsHaveTheRightLengthAndAlphabet) {
  EXPECT_THAT(Wording(*cards).faults, testing::IsEmpty());

  // Checks the check: a Russian name with a Latin letter that looks like a Cyrillic one is a fault.
  CardDatabase lookAlike;
  lookAlike.weapons.emplace_back();
  lookAlike.weapons[0].id = "w_red_cleaver";
  lookAlike.weapons[0].name = {"теcак", "cleaver"};  // with a Latin c
  EXPECT_THAT(Wording(lookAlike).faults, testing::ElementsAre("w_red_cleaver, name: теcак"));
}

TEST_F(CardFile, OnlyCardsWithTheSameSkillShareTexts) {
  for (const int language : {0, 1}) {  // Russian and English
    const auto checkNames = [&](const auto& section) {
      std::set<std::string> names;
      for (const auto& card : section) {
        if (card.description[language].empty()) continue;
        EXPECT_TRUE(names.insert(card.name[language]).second) << card.id << " has another card's name";
      }
    };
    checkNames(cards->units);
    checkNames(cards->spells);
    checkNames(cards->weapons);
    checkNames(cards->specials);

    std::set<std::string> descriptions;
    std::map<std::string, std::string> skillNamesByText;
    for (const auto& card : cards->units) {
      const std::string &skillName = card.skillName[language], &skillText = card.skillText[language];
      if (skillName.empty()) continue;
      EXPECT_TRUE(descriptions.insert(card.description[language]).second)
          << card.id << " has another card's description";
      const auto firstWithThisText = skillNamesByText.emplace(skillText, skillName).first;
      EXPECT_EQ(firstWithThisText->second, skillName) << card.id << " has another name for the same skill";
    }
  }
}

}  // namespace

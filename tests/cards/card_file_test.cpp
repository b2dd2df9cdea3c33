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

  // Adds a fault for each text that doesn't match its pattern. Cards without a text are no fault here.
  void check(const CardEntry& card, const std::string& field, const TextPair& texts, const Form& form) {
    for (const int language : {0, 1}) {  // Russian and English
      const std::string& text = texts[language];
      const std::u32string letters = runtime::decode(text);
      const std::wstring wideText(letters.begin(), letters.end());  // regular expressions need this type
      const bool isValid = text.empty() || std::regex_match(wideText, form[language]);
      if (!isValid) faults.push_back(card.id + ", " + field + ": " + text);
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
  const std::filesystem::path assets = applicationFolder() / "assets";
  const auto expectInBothLanguages = [](const TextPair& text) {
    EXPECT_THAT(text, testing::Each(testing::Ne("")));
  };
  const auto expectPictureAndTexts = [&](const CardEntry& card) {
    EXPECT_TRUE(exists(assets / "cards" / (card.id + ".png")));
    expectInBothLanguages(card.name);
    expectInBothLanguages(card.description);
  };

  for (const auto& card : cards->units) {
    const bool canBeOwned = card.id != "empty" && !card.id.ends_with("_hero");
    if (!canBeOwned) continue;
    SCOPED_TRACE(card.id);
    expectPictureAndTexts(card);
    expectInBothLanguages(card.skillName);
    expectInBothLanguages(card.skillText);
    EXPECT_TRUE(exists(assets / "ui" / (card.id + "_skill.png"))) << "the skill's icon";
  }
  const auto expectPicturesAndTexts = [&](const auto& section) {
    for (const CardEntry& card : section) {
      SCOPED_TRACE(card.id);
      expectPictureAndTexts(card);
    }
  };
  expectPicturesAndTexts(cards->spells);
  expectPicturesAndTexts(cards->weapons);
  expectPicturesAndTexts(cards->specials);
}

TEST_F(CardFile, StrongSpellsAndWeaponsAreRare) {
  const std::map<int, int> copiesAllowedByPower{{1, 4}, {2, 2}, {3, 2}, {4, 1}, {5, 1}, {6, 1}};

  for (const auto* section : {&cards->spells, &cards->weapons}) {
    for (const auto& card : *section) {
      const int copiesInADeck = card.limit;
      EXPECT_EQ(copiesInADeck, copiesAllowedByPower.at(card.power)) << card.id;
    }
  }
}

TEST_F(CardFile, TextsHaveTheRightLengthAndAlphabet) {
  EXPECT_THAT(Wording(*cards).faults, testing::IsEmpty());
}

// The test above has to find such a name.
TEST(Wording, RussianNameWithALatinLetterIsDetected) {
  CardDatabase lookAlike;
  lookAlike.weapons.emplace_back();
  lookAlike.weapons[0].id = "w_red_cleaver";
  lookAlike.weapons[0].name = {"теcак", "cleaver"};  // the c is Latin, but looks like a Cyrillic letter

  EXPECT_THAT(Wording(lookAlike).faults, testing::ElementsAre("w_red_cleaver, name: теcак"));
}

TEST_F(CardFile, CardsOfTheSameKindHaveDifferentNames) {
  const auto expectDifferentNames = [](const auto& section, int language) {
    std::set<std::string> names;
    for (const CardEntry& card : section) {
      if (card.description[language].empty()) continue;
      const bool isNew = names.insert(card.name[language]).second;
      EXPECT_TRUE(isNew) << card.id << " has another card's name";
    }
  };
  for (const int language : {0, 1}) {  // Russian and English
    expectDifferentNames(cards->units, language);
    expectDifferentNames(cards->spells, language);
    expectDifferentNames(cards->weapons, language);
    expectDifferentNames(cards->specials, language);
  }
}

// Several units may have the same skill.
TEST_F(CardFile, OnlyUnitsWithTheSameSkillShareTexts) {
  for (const int language : {0, 1}) {  // Russian and English
    std::set<std::string> descriptions;
    std::map<std::string, std::string> skillNamesByText;
    for (const auto& card : cards->units) {
      const std::string& skillName = card.skillName[language];
      const std::string& skillText = card.skillText[language];
      const bool hasSkill = !skillName.empty();
      if (!hasSkill) continue;

      const bool isDescriptionNew = descriptions.insert(card.description[language]).second;
      EXPECT_TRUE(isDescriptionNew) << card.id << " has another card's description";

      skillNamesByText.emplace(skillText, skillName);  // keeps the name of an earlier card with this text
      EXPECT_EQ(skillNamesByText[skillText], skillName) << card.id << " has another name for the same skill";
    }
  }
}

}  // namespace

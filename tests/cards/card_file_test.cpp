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
  CardFile() {
    for (const bridge::UnitEntry& unit : cards->units) {
      const bool isHeroOfTheDungeon = unit.id.ends_with("_hero");
      if (unit.id != "empty" && !isHeroOfTheDungeon) unitsOfPlayers.push_back(unit);
    }
  }

  const std::shared_ptr<const CardDatabase> cards =
      bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json");
  std::vector<bridge::UnitEntry> unitsOfPlayers;  // those that players can have in a deck
};

// Texts are in Russian and English.
TEST_F(CardFile, EveryCardHasAPictureAndTexts) {
  const std::filesystem::path assets = applicationFolder() / "assets";
  const auto isInBothLanguages = testing::Each(testing::Ne(""));
  const auto expectPictureAndTexts = [&](const CardEntry& card) {
    EXPECT_TRUE(exists(assets / "cards" / (card.id + ".png"))) << card.id;
    EXPECT_THAT(card.name, isInBothLanguages) << card.id;
    EXPECT_THAT(card.description, isInBothLanguages) << card.id;
  };

  for (const auto& unit : unitsOfPlayers) expectPictureAndTexts(unit);
  for (const auto& spell : cards->spells) expectPictureAndTexts(spell);
  for (const auto& weapon : cards->weapons) expectPictureAndTexts(weapon);
  for (const auto& special : cards->specials) expectPictureAndTexts(special);

  for (const auto& unit : unitsOfPlayers) {
    EXPECT_TRUE(exists(assets / "ui" / (unit.id + "_skill.png"))) << unit.id;
    EXPECT_THAT(unit.skillName, isInBothLanguages) << unit.id;
    EXPECT_THAT(unit.skillText, isInBothLanguages) << unit.id;
  }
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

// `Wording` checks the texts of cards.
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
      const bool isNew = names.insert(card.name[language]).second;
      EXPECT_TRUE(isNew) << card.id << " has another card's name";
    }
  };
  for (const int language : {0, 1}) {  // Russian and English
    expectDifferentNames(unitsOfPlayers, language);
    expectDifferentNames(cards->spells, language);
    expectDifferentNames(cards->weapons, language);
    expectDifferentNames(cards->specials, language);
  }
}

TEST_F(CardFile, UnitsHaveDifferentDescriptions) {
  for (const int language : {0, 1}) {  // Russian and English
    std::set<std::string> descriptions;
    for (const auto& unit : unitsOfPlayers) {
      const bool isNew = descriptions.insert(unit.description[language]).second;
      EXPECT_TRUE(isNew) << unit.id << " has another unit's description";
    }
  }
}

// Several units may have the same skill. Its name and text are repeated for each of them.
TEST_F(CardFile, SkillsWithTheSameTextHaveTheSameName) {
  for (const int language : {0, 1}) {  // Russian and English
    std::map<std::string, std::string> namesByText;
    for (const auto& unit : unitsOfPlayers) {
      const std::string& name = unit.skillName[language];
      const std::string& text = unit.skillText[language];
      namesByText.emplace(text, name);  // keeps the name of an earlier unit with this text
      EXPECT_EQ(namesByText[text], name) << unit.id << " has another name for the same skill";
    }
  }
}

}  // namespace

/*
 * Builds the sessions of battles from their names. The files are read once, when `Sessions` is
 * constructed, and fill a template. `make` copies this template, adds the values of the battle's
 * row, and finally has a CardDealer choose the cards. `drawPlayers` is a separate step for
 * afterwards, since it turns the names that the session has by then into pictures.
 */
#include "host/sessions.h"

#include <array>
#include <nlohmann/json.hpp>
#include <stdexcept>

#include "bridge/battle_kinds.h"
#include "host/card_dealer.h"
#include "host/player_pictures.h"

namespace host {

namespace {

// Loads the pictures of the folder `assets/cards`. Broken files are logged.
void loadPictures(runtime::Application& application, bridge::Session& session) {
  for (const auto& entry : std::filesystem::directory_iterator(application.files.path("assets/cards"))) {
    const std::string name = entry.path().stem();          // without ".png"
    const bool isCard = bridge::kindOf(name).has_value();  // others are, for example, marks on cards
    auto& pictures = isCard ? session.cardImages : session.gameplayImages;
    try {
      // If loading throws, the assignment hasn't created an entry yet. A card with a broken file
      // therefore still counts as missing, and `addMissingPictures` gives it the grey picture.
      pictures[name] = runtime::Picture::load(entry.path());
      // The wreck of the unit "c_red_mekka" isn't a card, although its picture is named like one.
      const bool isWreck = name == "c_red_mekka_hulk";
      // Both maps then point to the same picture.
      if (isWreck) session.gameplayImages[name] = pictures[name];
    } catch (const std::runtime_error& error) {
      application.log.write(error.what());
    }
  }
}

// Cards without a picture get a grey one.
void addMissingPictures(runtime::Application& application, bridge::Session& session) {
  constexpr runtime::Picture::Pixel grey = 0xFF606060;
  // All cards without a picture share this one.
  const auto placeholder = std::make_shared<runtime::Picture>(/*width=*/224, /*height=*/224, grey);
  const auto addMissing = [&](const auto& cards) {
    for (const bridge::CardEntry& card : cards) {
      const bool needsPicture = bridge::kindOf(card.id).has_value();  // false for the entry "empty"
      const bool hasPicture = session.cardImages.contains(card.id);
      if (!needsPicture || hasPicture) continue;
      session.cardImages[card.id] = placeholder;
      application.log.write("there is no picture assets/cards/" + card.id + ".png");
    }
  };
  addMissing(session.cardDatabase->units);
  addMissing(session.cardDatabase->spells);
  addMissing(session.cardDatabase->weapons);
  addMissing(session.cardDatabase->specials);
}

}  // namespace

// Uses the given database, or reads it from the file if `cards` is null. The database must be in
// the session before `addMissingPictures` runs, which goes through its cards, and the pictures
// must be loaded by then, or every card would seem to lack one.
bridge::Session loadFiles(runtime::Application& application,
                          std::shared_ptr<const bridge::CardDatabase> cards) {
  if (!cards) cards = bridge::loadCardDatabase(application.files.path("assets/data/cards.json"));
  bridge::Session session;
  session.cardDatabase = cards;
  loadPictures(application, session);
  addMissingPictures(application, session);

  for (const auto& entry : std::filesystem::directory_iterator(application.files.path("assets/sounds"))) {
    const std::string name = entry.path().stem();  // such as "card_fly"
    // Unlike with pictures, an exception isn't caught here, so it ends the loading.
    session.sounds[name] = runtime::Sound::load(entry.path());
  }
  return session;
}

Sessions::Sessions(runtime::Application& application)
    : application_(application),
      sessionTemplate_(loadFiles(application)),
      typeface_(application.files.path("assets/gui/typeface.ttf")) {
  // A shorter language code is kept as it is, since `substr` stops at the end of the text.
  sessionTemplate_.language = application.device.language.substr(0, 2);  // "en" of "en-US"
  sessionTemplate_.safeAreaInsets = application.device.safeAreaInsets;
}

// Sets the names and ratings of both sides.
static void nameSides(const bridge::BattleRow& kind, bridge::Session& session) {
  // Needs the session's language, which `make` has copied from the template.
  const bool isRussian = session.language == "ru";
  session.my_name = isRussian ? "Я" : "Me";
  session.enemy_name = isRussian ? "Противник" : "Rival";
  session.my_rating = session.enemy_rating = 100;

  // The English name alone decides whether there is a named opponent, also for Russian players.
  // Without one, the general name and the rating of 100 stay.
  const std::string opponentsName = kind.computer.en;
  const bool hasNamedOpponent = !opponentsName.empty();  // such as "Spirit of Luck"
  if (!hasNamedOpponent) return;
  session.enemy_name = isRussian ? kind.computer.ru : kind.computer.en;
  session.enemy_rating = kind.computer.rating;
}

// Returns the row with all values that it leaves open. In the lobby, they depend on the player's battle.
static bridge::BattleRow completed(bridge::BattleRow kind, runtime::Random& random) {
  const auto isOpen = [](std::string_view text) { return text.empty(); };
  if (isOpen(kind.map)) kind.map = "l1_morv_5x5";
  if (isOpen(kind.setting)) {
    constexpr std::array elements{"air", "earth", "fire", "water"};
    // Rounds down to an index from 0 to 3, as long as `next` stays below 1. For example, 0.6 * 4 =
    // 2.4 gives 2, which is "fire".
    const auto index = static_cast<std::size_t>(random.next() * elements.size());
    kind.setting = elements[index];
  }
  // Here and for the health, 0 means that the row leaves the value open, so a row can't ask for 0
  // itself.
  if (kind.turnTimeout == 0) kind.turnTimeout = 120;
  if (kind.health == 0) kind.health = 4;
  return kind;
}

bridge::Session Sessions::make(const std::string& name) {
  const bridge::BattleRow* row = bridge::battleNamed(name);
  if (!row) throw std::runtime_error("unknown kind of battle: \"" + name + "\"");
  const bridge::BattleRow kind = completed(*row, application_.random);

  // Works on a copy, so the values of one battle don't reach the next one.
  bridge::Session session = sessionTemplate_;
  session.gameMode = kind.mode;
  session.duelBotMode = kind.duelBotMode;
  session.map_filename = kind.map;
  session.map_setting = kind.setting;
  session.turn_timeout = kind.turnTimeout;
  session.my_hp = session.enemy_hp = kind.health;
  session.first_turn_is_mine = true;
  constexpr double numSeeds = 10'000'000;
  // Drops the fraction: 0.25 gives the seed 2500000.
  session.initial_seed = static_cast<std::uint32_t>(application_.random.next() * numSeeds);

  nameSides(kind, session);
  // Comes after the mode is set, because the dealer follows the rules of that mode.
  CardDealer(application_.random).deal(session);
  return session;
}

// Sets the names to those of the recorded battle's players.
static void takeReplayedNames(const runtime::Record& replay, bridge::Session& session) {
  const runtime::Record& start = runtime::member(replay, "gamestart");
  const runtime::Record& names = runtime::member(start, "nm");  // such as ["Ann", "Bob"]
  const bool areValid = names.is_array() && names.size() == 2;
  // Without exactly two names, the session keeps those that it has.
  if (!areValid) return;
  session.my_name = runtime::toText(names[0]);
  session.enemy_name = runtime::toText(names[1]);
}

void Sessions::drawPlayers(bridge::Session& session) {
  // Must come before the plates are drawn, or they would show the names from `nameSides` in a
  // replay. Later changes of the names don't reach the plates until this method is called again.
  if (session.replayContent) takeReplayedNames(*session.replayContent, session);
  session.gameplayImages["my_name"] = drawNamePlate(typeface_, session.my_name, Side::player);
  session.gameplayImages["enemy_name"] = drawNamePlate(typeface_, session.enemy_name, Side::opponent);
  // The portraits are the same in every battle. `at` throws if the session has no picture for the
  // card, not even the grey one.
  session.my_avatar = drawAvatar(*session.cardImages.at("c_red_knight"), Side::player);
  session.enemy_avatar = drawAvatar(*session.cardImages.at("c_green_driad"), Side::opponent);
}

}  // namespace host

// effect_gallery [EFFECT]: plays the effects of a battle one after another, or only those whose names start
// with EFFECT. Keys: N next, A again, H half speed.
// effect_gallery --pictures FOLDER [EFFECT [WIDTH HEIGHT]]: saves eight pictures of each effect, from its
// start to its end. Needs no display.
// effect_gallery --words: describes in words what each effect shows.
// effect_gallery --check: plays each effect twice, and reports those that don't look the same both times.
#include <algorithm>
#include <cstdio>
#include <nlohmann/json.hpp>
#include <optional>
#include <utility>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/rooms/card_object_chest_dungeon.h"
#include "battle/dungeon/units/enemy_marker.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "battle/sound_manager.h"
#include "effect_words.h"
#include "host/sessions.h"
#include "recording.h"
#include "runtime/lists.h"
#include "runtime/text_field.h"

namespace {

using namespace battle;

// A battle in which nobody plays cards
struct IdleMode : ModeBase {
  using ModeBase::ModeBase;
  void UseCard(Entity&) override {}
};

// The units on which effects are shown: in a duel two allies and an enemy side by side, in the dungeon a hero
// next to an enemy
struct Board {
  Game& game;
  CardObjectUnit *ally = nullptr, *middleUnit = nullptr, *target = nullptr;  // only in a duel
  CardObjectUnitDungeon *hero = nullptr, *enemy = nullptr;                   // only in the dungeon

  // Replaces the duel's mode and ends its windows and sounds, so that nothing but the effect happens. Also
  // removes the units of an earlier board.
  explicit Board(Game& game) : game(game) {
    game.gui.CloseAllWindows();
    game.gui.visible = false;
    game.sounds.Clear();
    game.mode->Clear();
    game.mode = std::make_unique<IdleMode>(game);
    // Iterates over a copy, because `Remove` changes the list.
    const std::vector<CardObjectUnit*> formerUnits = game.scene.units;
    for (CardObjectUnit* unit : formerUnits) game.scene.Remove(unit);
    constexpr int player = 0;
    constexpr int opponent = 1;
    ally = PlaceUnit("c_green_druid", /*cell=*/1, player);
    middleUnit = PlaceUnit("c_red_knight", /*cell=*/2, player);
    target = PlaceUnit("c_blue_titan", /*cell=*/3, opponent);
  }

  // Shows nobody but the hero, in the middle of the room, and an enemy as the target of effects.
  explicit Board(ModeDungeon& mode) : game(mode.game), hero(mode.room()->playerUnit()) {
    game.gui.visible = false;
    const Room& room = *mode.room();
    for (CardObjectUnitDungeon* other : room.enemyUnitsList()) other->visible = false;
    enemy = room.enemyUnitsList().front();
    enemy->visible = true;

    const Point centre = room.area().center();
    const auto distanceFromCentre = [&](const CardCell* cell) {
      const Point way = cell->position() - centre;
      return way.length();
    };
    CardCell& heroCell = **std::ranges::min_element(game.scene.unitCells, {}, distanceFromCentre);
    const std::vector<CardCell*> heroCellAndNeighbours = room.cells.within(/*reach=*/1, heroCell.position());
    CardCell& enemyCell = *heroCellAndNeighbours.back();  // below the hero, since cells are in reading order
    MoveTo(heroCell, *hero);
    MoveTo(enemyCell, *enemy);
    HideMarks();

    const Point between = (heroCell.position() + enemyCell.position()) * 0.5;
    game.scene.FocusTo(static_cast<int>(between.x), static_cast<int>(between.y));
  }

  // Hides the glow of cells, and markers of enemies, which don't follow them to another cell.
  void HideMarks() {
    for (CardCell* cell : game.scene.unitCells) cell->Glow(false);
    for (const auto& effect : game.scene.CONTAINER_EFFECTS->children()) {
      const bool isMarker = dynamic_cast<EnemyMarker*>(effect.get());
      if (isMarker) effect->visible = false;
    }
  }

  // Moves the unit to this cell at once. Another unit that is there loses its cell.
  static void MoveTo(CardCell& cell, CardObjectUnitDungeon& unit) {
    if (cell.childCard) cell.childCard->LeaveCell();
    unit.TakeCell(cell);
    unit.setPosition(cell.position());
  }

  CardObjectUnit* PlaceUnit(const char* id, int cell, int team) {
    const CardInfo& info = *game.cards.find(id);
    auto* card = game.make<CardObjectUnit>(info, /*x=*/0.0, /*y=*/0.0, team);
    card->TakeCell(*game.scene.unitCells[cell]);
    card->setPosition(card->parentCell->position());
    game.scene.Add(card, game.scene.unitsContainer);
    return card;
  }

  // Returns the place where most effects are shown.
  Point middle() const { return hero ? hero->position() : middleUnit->position(); }
};

// Plays an effect on the board. The functions below return one for each group of effects.
using Play = std::function<void(Board&)>;

// These return functions that play an effect of an element: "fire", "water", "earth" or "air".
Play destruction(const char* element) {
  return [=](Board& board) {
    board.middleUnit->visible = false;
    EffectCardDestroy(board.game, element, board.middle());
  };
}
Play ball(const char* element) {
  return [=](Board& board) {
    // The ball follows a unit, which flies invisibly to the corner of the screen.
    CardObjectUnit& unit = *board.target;
    unit.visible = false;
    unit.movementSpeed = 2000;
    EffectElementBall(element, unit);
    const Point corner = board.game.scene.toWorld({0, 0});
    const auto onArrival = [&] { board.game.scene.Remove(board.target); };  // also ends the effect
    unit.SetDestination(corner.x, corner.y, Movement::steady, onArrival);
  };
}
Play projectile(const char* element) {
  return [=](Board& board) {
    const Point start = board.ally->position();
    const Point end = board.target->position();
    EffectDungeonSpellAtttack(board.game, {.start = start, .end = end, .element = element});
  };
}
// Plays the effect of a spell card, such as "d_red_flame", when it is placed.
Play spell(const char* id) {
  return [=](Board& board) {
    Game& game = board.game;
    auto* card = game.make<CardObjectSpell>(*game.cards.find(id));
    card->isShowing = true;
    card->setPosition(game.scene.supportCells[0]->position());
    game.scene.Add(card, game.scene.unitsContainer);
    card->SetupInCell({.calcImmidiatly = false});
  };
}

// Plays an effect that shows a number, and decreases this number every second.
Play countdown(std::function<EffectHandle(Board&)> play) {
  return [=](Board& board) {
    const EffectHandle effect = play(board);
    for (const double second : {1, 2, 3}) {
      const double milliseconds = 1000 * second;
      board.game.after(milliseconds, [=] { DecreaseCount(effect); });
    }
  };
}

// Plays an effect on the hero of the dungeon. It lasts until the next exhibit.
Play onHero(EffectHandle (*effect)(UnitFigure& owner)) {
  return [=](Board& board) { effect(*board.hero); };
}

// The same on the enemy
Play onEnemy(EffectHandle (*effect)(UnitFigure& owner)) {
  return [=](Board& board) { effect(*board.enemy); };
}

// Plays an effect that belongs to a place.
Play inMiddle(EffectHandle (*effect)(Game& game, Point place)) {
  return [=](Board& board) { effect(board.game, board.middle()); };
}
// Plays a blow of the hero against the enemy. `look` can contain a glow, for example.
Play heroBlow(EffectHandle (*effect)(Game& game, Blow blow), const Blow& look = {}) {
  return [=](Board& board) {
    Blow blow = look;
    blow.start = board.hero->position();
    blow.end = board.enemy->position();
    effect(board.game, blow);
  };
}

// Shows the text for a result of a hit, such as the damage.
Play hitResult(HitResult result) {
  return [=](Board& board) { EffectHitResultDungeon(*board.enemy, result, /*damage=*/12); };
}

// An effect that the gallery shows
struct Exhibit {
  const char* name;
  double seconds;  // until the effect has ended, or long enough to see it
  Play play;
  DungeonClass hero = nobody;  // the hero on the dungeon's board; `nobody`: the effect is shown in a duel
};
const Exhibit exhibits[] = {
    {"EffectCardDestroy fire", 0.9, destruction("fire")},
    {"EffectCardDestroy water", 0.6, destruction("water")},
    {"EffectCardDestroy earth", 0.6, destruction("earth")},
    {"EffectCardDestroy air", 1.1, destruction("air")},
    {"EffectElementBall fire", 0.7, ball("fire")},
    {"EffectElementBall water", 0.7, ball("water")},
    {"EffectElementBall earth", 0.7, ball("earth")},
    {"EffectElementBall air", 0.7, ball("air")},
    {"EffectDungeonSpellAtttack fire", 1, projectile("fire")},
    {"EffectDungeonSpellAtttack water", 1, projectile("water")},
    {"EffectDungeonSpellAtttack earth", 1, projectile("earth")},
    {"EffectDungeonSpellAtttack air", 1, projectile("air")},
    {"EffectCompareHit", 0.9,
     [](Board& board) {
       EffectCompareHit(board.game, board.middle() + Point{180, 0});
     }},
    {"EffectParamsChange rise", 1.6,
     [](Board& board) { EffectParamsChange(*board.middleUnit, CornerChange::rise); }},
    {"EffectParamsChange drop", 1.6,
     [](Board& board) { EffectParamsChange(*board.middleUnit, CornerChange::drop); }},
    {"EffectCornerBuff rise", 1,
     [](Board& board) { EffectCornerBuff(board.game, board.middle(), CornerChange::rise); }},
    {"EffectCornerBuff drop", 1,
     [](Board& board) { EffectCornerBuff(board.game, board.middle(), CornerChange::drop); }},
    {"EffectDebuff", 1, [](Board& board) { EffectDebuff(board.game, board.middle()); }},
    {"EffectParamsVampiric", 2, [](Board& board) { EffectParamsVampiric(*board.middleUnit, *board.target); }},
    {"EffectGlobalBuffChange", 0.5,
     [](Board& board) {
       EffectGlobalBuffChange(board.game, *board.game.scene.CONTAINER_EFFECTS, board.middle());
     }},
    {"EffectTitanBeam", 1.1, [](Board& board) { EffectTitanBeam(*board.middleUnit, *board.target); }},
    {"EffectRocket", 2.4, [](Board& board) { EffectRocket(*board.middleUnit, *board.target); }},
    {"EffectAssistChain", 1.9,
     [](Board& board) {
       EffectAssistChain(*board.middleUnit, *board.ally);
       EffectAssistChain(*board.ally, *board.middleUnit);
     }},
    {"EffectWeaponEquip", 0.6, [](Board& board) { EffectWeaponEquip(board.game, board.middle()); }},
    {"EffectWeaponEquip reverse", 0.6, [](Board& board) { EffectWeaponRemove(board.game, board.middle()); }},
    {"EffectSpellSetup fire", 0.9, spell("d_red_flame")},
    {"EffectSpellSetup water", 1.5, spell("d_blue_icespear")},
    {"EffectSpellSetup earth", 0.9, spell("d_green_spikes")},
    {"EffectSpellSetup air", 0.9, spell("d_yellow_lightning")},
    {"EffectSpecialActivated", 0.6, [](Board& board) { EffectSpecialActivated(*board.target); }},
    {"EffectFrozen", 1, [](Board& board) { EffectFrozen(*board.target, {}); }},
    {"EffectMine", 1.8, inMiddle(EffectMine)},
    {"EffectGhost", 2, [](Board& board) { EffectGhost(*board.target); }},
    {"EffectAntimagicFlash", 0.6, [](Board& board) { EffectAntimagicFlash(board.game, board.middle()); }},
    {"EffectCloning", 1.1,
     [](Board& board) {
       board.middleUnit->movementSpeed = 2000;
       board.middleUnit->SetDestination(0, -360);
       EffectCloning(*board.middleUnit);
     }},
    {"EffectSkillT1", 0.6, [](Board& board) { EffectSkillT1(*board.middleUnit); }},
    {"EffectCardRitual", 3.5, countdown([](Board& board) { return EffectCardRitual(*board.middleUnit); })},
    {"EffectCardTargeted", 3.5,
     countdown([](Board& board) { return EffectCardTargeted(*board.middleUnit, *board.target); })},
    {"EffectTemporaryFreezing", 3.5,
     countdown([](Board& board) { return EffectTemporaryFreezing(*board.target, 4); })},
    {"EffectEnergyShield", 3,
     [](Board& board) {
       ++board.middleUnit->hitPoints;
       EffectEnergyShield(*board.middleUnit);
       board.game.after(1000, [&] { board.middleUnit->TakeHit(board.target); });
     }},
    {"EffectSoughtElement", 2,
     [](Board& board) { EffectSoughtElement(*board.middleUnit, board.target->cardInfo->element); }},
    {"EffectFacelessCopying", 1.2, [](Board& board) { EffectFacelessCopying(*board.middleUnit); }},
    {"EffectOgreRage", 0.6, [](Board& board) { EffectOgreRage(*board.middleUnit); }},
    {"EffectMinotaurConterstrike", 1,
     [](Board& board) { EffectMinotaurConterstrike(*board.middleUnit, *board.target); }},
    {"EffectCardReturn", 1.5,
     [](Board& board) {
       EffectCardReturn(*board.middleUnit);
       board.game.after(400, [&] { board.middleUnit->parentCell = nullptr; });
     }},
    {"EffectTitanSelection", 2, [](Board& board) { EffectTitanSelection(*board.target); }},
    {"EffectGoldCoin", 2.4,
     [](Board& board) {
       for (int i = 0; i < 10; ++i) {
         const Point off{double(board.game.random.wholeBetween(-36, 36)),
                         double(board.game.random.wholeBetween(-36, 36))};
         EffectGoldCoin(board.game, board.middle() + off, i, 0);
       }
     }},
    {"EffectDiamond", 2.4, [](Board& board) { EffectDiamond(board.game, board.middle(), 0); }},
    {"EffectCatalizator", 2.4, [](Board& board) { EffectCatalizator(board.game, board.middle(), 0); }},
    {"EffectScroll", 2.4, [](Board& board) { EffectScroll(board.game, board.middle(), 1); }},
    {"EffectFireworks", 3,
     [](Board& board) { EffectFireworks(board.game, *board.game.scene.CONTAINER_EFFECTS); }},
    {"EmitParticles placementDust", 0.6,
     [](Board& board) {
       EmitParticles(board.game, "placementDust", *board.game.scene.CONTAINER_EFFECTS, board.middle());
     }},
    // Dungeon: blows and their results
    {"EffectDungeonMeleeHit", 0.6, heroBlow(EffectDungeonMeleeHit), knight},
    {"EffectDungeonBowAtttack", 0.6, heroBlow(EffectDungeonBowAtttack), ranger},
    {"EffectDungeonBowAtttack glow", 0.6, heroBlow(EffectDungeonBowAtttack, {.glow = 0x00FF00}), ranger},
    {"EffectDungeonTrapArrow", 0.8,
     [](Board& board) {
       const Point far = board.middle() - Point{1080, 0};
       EffectDungeonTrapArrow(board.game, far, board.middle(), [](Point) {}, {});
     },
     knight},
    {"EffectHitResultDungeon hit", 1, hitResult(HitResult::hit), knight},
    {"EffectHitResultDungeon crit", 1, hitResult(HitResult::crit), knight},
    {"EffectHitResultDungeon block", 1, hitResult(HitResult::block), knight},
    {"EffectHitResultDungeon miss", 1, hitResult(HitResult::miss), knight},
    {"EffectHitResultDungeon kill", 1, hitResult(HitResult::kill), assassin},
    {"EffectHitResultDungeon pass", 1, hitResult(HitResult::pass), knight},
    {"EffectDungeonHeal", 1.6, inMiddle(EffectDungeonHeal), knight},
    // Skills
    {"EffectDungeonCleave", 1, inMiddle([](Game& game, Point at) { return EffectDungeonCleave(game, at); }),
     knight},
    {"EffectDungeonInstantKillHit", 0.1,
     [](Board& board) { EffectDungeonInstantKillHit(board.game, board.enemy->position()); }, assassin},
    {"EffectDungeoStunshotCharge", 0.9,
     inMiddle([](Game& game, Point at) { return EffectDungeoStunshotCharge(game, at, {}); }), ranger},
    {"EffectDungeonBowPierce", 0.6,
     [](Board& board) {
       EffectDungeonBowPierce(board.game, board.middle(), board.enemy->position(), [](Point) {}, {});
     },
     ranger},
    {"EffectDungeonIceBlast", 2.2,
     inMiddle([](Game& game, Point at) { return EffectDungeonIceBlast(game, at, {}, {}); }), mage},
    {"EffectDungeonFrostRain", 1,
     [](Board& board) { EffectDungeonFrostRain(board.game, board.middle(), board.enemy->position()); }, mage},
    {"EffectDungeonTeleport", 1.2,
     [](Board& board) {
       EffectDungeonTeleport(*board.hero, board.game.callback([&board] {
         board.hero->setPosition(board.hero->position() - Point{0, 360});
       }));
     },
     mage},
    {"EffectDungeonTransformation", 2.8,
     inMiddle([](Game& game, Point at) { return EffectDungeonTransformation(game, at, {}); }), knight},
    {"EffectDungeonRessurection", 2.8,
     onEnemy([](UnitFigure& boss) { return EffectDungeonRessurection(boss, {}); }), knight},
    {"EffectDungeonIceNova", 0.8, inMiddle(EffectDungeonIceNova), knight},
    {"EffectDungeonStealedSkillCharge", 0.6,
     [](Board& board) { EffectDungeonStealedSkillCharge(*board.enemy, board.middle(), 0); }, knight},
    {"EffectDungeonRedFlash", 0.6, inMiddle(EffectDungeonRedFlash), knight},
    {"EffectDungeonAngelFlash", 0.2, inMiddle(EffectDungeonAngelFlash), knight},
    {"EffectDungeonSkillCharge", 1.5,
     [](Board& board) { EffectDungeonSkillCharge(*board.hero, board.enemy->position()); }, knight},
    {"EffectChestDungeon", 3,
     [](Board& board) {
       board.enemy->visible = false;
       Game& game = board.game;
       game.scene.Add(game.make<CardObjectChestDungeon>(*board.enemy->parentCell), game.scene.cellsContainer);
     },
     knight},
    // Effects that last on a unit
    {"EffectDungeonStealth", 2, onHero(EffectDungeonStealth), ranger},
    {"EffectDungeonHypothermia", 2, onHero(EffectDungeonHypothermia), mage},
    {"EffectDungeonAngelHypothermia", 2, onEnemy(EffectDungeonAngelHypothermia), knight},
    {"EffectDungeonUltimateEvasion", 2,
     onHero([](UnitFigure& hero) { return EffectDungeonUltimateEvasion(hero); }), assassin},
    {"EffectDungeonPierceAura", 3, onHero(EffectDungeonPierceAura), ranger},
    {"EffectDungeonInstantKillAura", 2, onHero(EffectDungeonInstantKillAura), assassin},
    {"EffectDungeonBleeding", 2, onHero(EffectDungeonBleeding), knight},
    {"EffectDungeonPoisoning", 2, onEnemy(EffectDungeonPoisoning), knight},
    {"EffectDungeonBurning", 2, onHero(EffectDungeonBurning), ranger},
    {"EffectDungeonFreeze", 2, onEnemy(EffectDungeonFreeze), knight},
    {"EffectDungeonStun", 2, onEnemy(EffectDungeonStun), knight},
    {"EffectDungeonRootsStun", 2, onHero(EffectDungeonRootsStun), knight},
    {"EffectDungeonDebuffFear", 2, onHero(EffectDungeonDebuffFear), knight},
    {"EffectDungeonBerserking", 2, onEnemy(EffectDungeonBerserking), knight},
    {"EffectDungeonBossSparks", 2, onEnemy(EffectDungeonBossSparks), knight},
};

// Each effect gets a battle of its own, so that nothing is left of the previous one.
class Gallery {
 public:
  // Shows the effects whose names begin with `prefix`.
  Gallery(runtime::Application& application, const std::string& prefix)
      : application_(application), duel_(host::Sessions(application).make()), dungeon_(duel_) {
    for (const Exhibit& exhibit : exhibits) {
      const std::string_view name = exhibit.name;
      if (name.starts_with(prefix)) shown_.push_back(&exhibit);
    }
    if (shown_.empty()) throw std::runtime_error("there is no effect " + prefix);

    duel_.map_filename = "l1_one_three_one";
    dungeon_.gameMode = "dungeon";
    dungeon_.map_setting = "dungeon";
    dungeon_.dungeonConfig = runtime::share({{"first_room", "dung_2"}});
  }

  std::size_t size() const { return shown_.size(); }
  const Exhibit& current() const { return *shown_[current_]; }
  Game& game() const { return battle_->game(); }
  double secondsPlayed() const { return secondsPlayed_; }  // game seconds since the effect began
  bool isHalfSpeed = false;

  // Starts a new battle for the effect with this index. `Update` plays the effect when the battle is ready.
  void Show(std::size_t index) {
    current_ = index % size();  // the first one follows the last one
    secondsPlayed_ = 0;
    secondsInRoom_ = 0;
    application_.random.seed(1);  // so that the effect always looks the same
    board_.reset();
    application_.destroyLater(std::move(battle_));
    const bridge::Session& session = isInDuel() ? duel_ : dungeon_;
    battle_ = std::make_shared<battle::Main>(application_, application_.stage, lobby_, session, assets_);
  }
  void ShowNext() { Show(current_ + 1); }
  void ShowAgain() { Show(current_); }

  // Called in each frame. Returns false until the board is set up.
  bool Update(double seconds) {
    Game& game = battle_->game();
    if (game.isDestroyed()) throw std::runtime_error("the battle can't start");
    if (!board_) {
      const bool isPrepared = PrepareBattle(game, seconds);
      if (!isPrepared) return false;
      AddCaption(game);
      Play();
    }

    game.gamespeed = isHalfSpeed ? 0.5 : 1;
    secondsPlayed_ += seconds * game.gamespeed;
    char text[100];  // such as "EffectRocket  1.25"
    std::snprintf(text, sizeof text, "%s  %.2f", current().name, secondsPlayed_);
    caption_->setText(text);
    return true;
  }

  // Plays the effect again in the same battle, so that it gets the objects of its last use.
  void PlayAgain() {
    for (Entity* entity : effects()) {
      auto* effect = dynamic_cast<IRecycle*>(entity);
      if (effect) effect->Recycle();  // ends it. Cards stay on the board
    }
    Play();
  }
  // Returns what the effect has added to the battle and not removed yet.
  std::vector<Entity*> effects() const {
    std::vector<Entity*> added;
    for (Entity* entity : game().scene.entityList()) {
      const bool isOfBoard = runtime::holds(entitiesOfBoard_, entity);
      if (!isOfBoard) added.push_back(entity);
    }
    return added;
  }

 private:
  bool isInDuel() const { return current().hero == nobody; }

  // Plays the effect on a new board, because the effect may already have changed the units of the last one.
  void Play() {
    if (isInDuel()) {
      board_.emplace(game());
    } else {
      board_.emplace(dynamic_cast<ModeDungeon&>(*game().mode));
    }
    entitiesOfBoard_ = game().scene.entityList();
    secondsPlayed_ = 0;
    current().play(*board_);
  }

  // Called in each frame until it returns true.
  bool PrepareBattle(Game& game, double seconds) {
    if (!game.mode) return false;  // the battle is still loading
    if (isInDuel()) return true;

    auto& mode = dynamic_cast<ModeDungeon&>(*game.mode);
    if (!mode.isStarted) return false;
    const bool hasEnteredRoom = secondsInRoom_ > 0;
    if (!hasEnteredRoom) {
      mode.ChooseHero(current().hero);
      game.gui.CloseWindow<WindowDungeonCardSelect>();
    }
    secondsInRoom_ += seconds;
    constexpr double secondsUntilCurtainIsUp = 3;
    if (secondsInRoom_ < secondsUntilCurtainIsUp) return false;
    game.scene.ZoomTo(2 * game.scene.zoom, Pace::immediately);
    return true;
  }

  // Adds the text in the upper left corner. `Update` fills it.
  void AddCaption(Game& game) {
    const runtime::TextField::Style style{.size = 24};
    caption_ = std::make_shared<runtime::TextField>(game.font, "", style);
    caption_->setPosition({20, 20});
    game.addChild(caption_);
  }

  runtime::Application& application_;
  bridge::DetachedLobby lobby_;
  bridge::Session duel_, dungeon_;
  bridge::BattleAssets assets_;
  std::shared_ptr<battle::Main> battle_;
  std::optional<Board> board_;
  std::vector<Entity*> entitiesOfBoard_;  // everything in the scene before the effect began
  std::shared_ptr<runtime::TextField> caption_;
  std::vector<const Exhibit*> shown_;
  std::size_t current_ = 0;
  double secondsPlayed_ = 0, secondsInRoom_ = 0;
};

// Saves eight pictures of each effect, from its start to its end. Needs no window.
void savePictures(const std::filesystem::path& folder, const std::string& prefix, int width, int height) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.display = runtime::Application::Display::offscreen,
                                    .width = width,
                                    .height = height,
                                    .clock = clock});
  Gallery gallery(application, prefix);
  std::filesystem::create_directories(folder);
  const auto runFrame = [&] {  // returns whether the effect has begun
    constexpr double msPerFrame = 1000.0 / 60;
    clock->advance(msPerFrame);
    application.turn();
    return gallery.Update(msPerFrame / 1000);
  };

  for (std::size_t i = 0; i < gallery.size(); ++i) {
    gallery.Show(i);
    gallery.game().alpha = 0;  // skips drawing between the pictures
    bool hasBegun = false;
    while (!hasBegun) hasBegun = runFrame();

    std::string name = gallery.current().name;
    std::ranges::replace(name, ' ', '_');
    constexpr int pictures = 8;
    for (int picture = 0; picture < pictures; ++picture) {
      const double moment = gallery.current().seconds * picture / (pictures - 1);
      while (gallery.secondsPlayed() < moment) runFrame();
      gallery.game().alpha = 1;
      const std::string file = name + "_" + std::to_string(picture) + ".png";
      application.snapshot()->save(folder / file);
      gallery.game().alpha = 0;
    }
  }
}

// Plays effects without a window. Each always looks the same, because nothing depends on chance, on the time
// at which the effect begins, or on the player's language.
class Playback {
 public:
  Gallery& gallery() { return gallery_; }
  runtime::Canvas& canvas() { return canvas_; }

  // Starts the effect with this index.
  void Start(std::size_t index) {
    sounds_.clear();
    gallery_.Show(index);
    Game& game = gallery_.game();
    game.alpha = 0;            // skips drawing, since the effects are drawn on `canvas`
    game.random.always = 0.4;  // so that nothing differs by chance; makes all random signs negative
    bool hasBegun = false;
    while (!hasBegun) hasBegun = RunFrame();
  }

  // Calls `afterFrame` after each frame.
  void Run(
      double seconds, const std::function<void()>& afterFrame = [] {}) {
    for (double passed = 0; passed < 1000 * seconds; passed += msPerFrame) {
      RunFrame();
      for (const auto& channel : application_.mixer.playing()) runtime::addOnce(sounds_, channel);
      afterFrame();
    }
  }

  // Returns the names of all sounds that the effect has played.
  std::vector<std::string> soundNames() const {
    std::vector<std::string> names;
    for (const auto& channel : sounds_) {
      const std::filesystem::path file = channel->sound().name();
      names.push_back(file.stem());
    }
    return names;
  }

 private:
  // Returns whether the effect has begun.
  bool RunFrame() {
    clock_->advance(msPerFrame);
    application_.turn();
    gallery_.game().scene.tick = 0.5;  // so that pulsing effects don't depend on the time at which they begin
    return gallery_.Update(msPerFrame / 1000);
  }

  static constexpr double msPerFrame = 16;
  const std::shared_ptr<runtime::ManualClock> clock_ = std::make_shared<runtime::ManualClock>();
  runtime::Application application_{
      {.display = runtime::Application::Display::offscreen, .clock = clock_, .device = {}}};
  runtime::TexturePages pages_;
  runtime::Canvas canvas_{pages_};
  Gallery gallery_{application_, /*prefix=*/""};  // shows all effects
  std::vector<runtime::SoundChannelPtr> sounds_;
};

// Plays each effect twice in one battle. The second time, it gets the objects of the first, which must not
// keep anything of their last use. Reports all effects that look different the second time. Returns whether
// there are none.
bool checkReuse() {
  Playback playback;
  Gallery& gallery = playback.gallery();
  const auto recordEffect = [&] {
    Recording recording(playback.canvas());
    playback.Run(gallery.current().seconds, [&] { recording.AddFrame(gallery.effects()); });
    return recording;
  };

  bool areAllSame = true;
  for (std::size_t i = 0; i < gallery.size(); ++i) {
    playback.Start(i);
    const Recording firstUse = recordEffect();
    gallery.PlayAgain();
    const Recording secondUse = recordEffect();

    const std::string difference = firstUse.DifferenceFrom(secondUse);
    if (difference.empty()) continue;
    areAllSame = false;
    std::printf("%s looks different the second time: %s\n", gallery.current().name, difference.c_str());
  }
  if (!areAllSame) std::puts("Start() of these classes has to reset whatever the last use has changed.");
  return areAllSame;
}

// Prints what each effect shows when half of its time is over, the pictures that it only shows at other
// times, and all sounds that it plays.
void printWords() {
  Playback playback;
  Gallery& gallery = playback.gallery();
  for (std::size_t i = 0; i < gallery.size(); ++i) {
    playback.Start(i);
    const double halfTime = gallery.current().seconds / 2;
    playback.Run(halfTime);
    std::vector<std::string> lines = describe(gallery.effects(), playback.canvas());
    playback.Run(halfTime);
    const std::vector<std::string> sounds = playback.soundNames();

    gallery.game().random.always = 0.6;  // makes all random signs positive
    gallery.PlayAgain();
    playback.Run(gallery.current().seconds, [&] {
      const std::vector<std::string> shownNow = describe(gallery.effects(), playback.canvas());
      addMissingPictures(shownNow, lines);
    });
    for (const std::string& name : sounds) lines.push_back("sound " + name);

    std::printf("%s\n", gallery.current().name);
    for (const std::string& line : withoutRepetitions(lines)) std::printf("  %s\n", line.c_str());
  }
}

// Plays the effects one after another. The keys are explained at the top of this file.
void showInWindow(const std::string& prefix) {
  runtime::Application application(
      {.title = "Effects", .display = runtime::Application::Display::window, .sound = true});
  Gallery gallery(application, prefix);
  gallery.Show(0);
  const auto frameListener = application.stage.frame.add([&](double seconds) {
    const bool isSetUp = gallery.Update(seconds);
    constexpr double pause = 0.7;  // seconds between two effects
    const double end = gallery.current().seconds + pause;
    const bool isOver = isSetUp && gallery.secondsPlayed() > end;
    if (isOver) gallery.ShowNext();
  });
  const auto keyListener = application.stage.keyDown.add([&](const runtime::KeyEvent& event) {
    if (event.code == 'N') gallery.ShowNext();
    if (event.code == 'A') gallery.ShowAgain();
    if (event.code == 'H') gallery.isHalfSpeed = !gallery.isHalfSpeed;
  });
  application.run();
}

}  // namespace

// Arguments: [EFFECT] or --pictures FOLDER [EFFECT [WIDTH HEIGHT]]. EFFECT is the prefix of effects' names.
int main(int count, char** words) {
  const std::vector<std::string> arguments(words + 1, words + count);
  const auto argumentOrEmpty = [&](std::size_t i) { return i < arguments.size() ? arguments[i] : ""; };
  try {
    if (argumentOrEmpty(0) == "--check") {
      const bool hasPassed = checkReuse();
      return hasPassed ? 0 : 1;
    }
    if (argumentOrEmpty(0) == "--words") {
      printWords();
      return 0;
    }
    if (argumentOrEmpty(0) == "--pictures") {
      const std::string folder = argumentOrEmpty(1);
      const std::string prefix = argumentOrEmpty(2);  // "" for all effects
      const bool hasSize = arguments.size() > 4;
      const int width = hasSize ? std::stoi(arguments[3]) : 1280;
      const int height = hasSize ? std::stoi(arguments[4]) : 720;
      savePictures(folder, prefix, width, height);
    } else {
      const std::string prefix = argumentOrEmpty(0);
      showInWindow(prefix);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "effect_gallery: %s\n", error.what());
    return 2;
  }
}

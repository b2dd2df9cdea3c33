// effect_gallery [EFFECT]: plays the effects of a battle one after another, or only those whose names start
// with EFFECT. Keys: N next, A again, H half speed.
// effect_gallery --pictures FOLDER [EFFECT [WIDTH HEIGHT]]: saves eight pictures of each effect, from its
// start to its end. Needs no display.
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
#include "battle/dungeon/rooms/treasure.h"
#include "battle/dungeon/units/enemy_marker.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/effects.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "host/sessions.h"
#include "runtime/text_field.h"

namespace {

using namespace battle;

struct NobodyPlays : ModeBase {
  using ModeBase::ModeBase;
  void UseCard(Entity*, const Placement&) override {}
};

// Two allies and an enemy side by side, or a hero of the dungeon next to an enemy
struct Board {
  Game& game;
  CardObjectUnit *ally = nullptr, *owner = nullptr, *target = nullptr;
  CardObjectUnitDungeon *hero = nullptr, *enemy = nullptr;

  explicit Board(Game& game) : game(game) {
    game.gui.CloseAllWindows();
    game.gui.visible = false;
    game.mode->Clear();
    game.mode = std::make_unique<NobodyPlays>(game);
    ally = Place("c_green_druid", 1, 0);
    owner = Place("c_red_knight", 2, 0);
    target = Place("c_blue_titan", 3, 1);
  }

  explicit Board(ModeDungeon& mode) : game(mode.game), hero(mode.room->playerUnit) {
    game.gui.visible = false;
    const Room& room = *mode.room;
    const Point middle = room.area().center();
    const auto toMiddle = [&](const CardCell* cell) { return (cell->position() - middle).length(); };
    CardCell& home = **std::ranges::min_element(game.scene.unitCells, {}, toMiddle);
    CardCell& next = *room.cellsWithin(1, home.position()).back();
    for (CardObjectUnitDungeon* other : room.enemyUnitsList) other->visible = false;
    enemy = room.enemyUnitsList.front();
    enemy->visible = true;
    Stand(*hero, home);
    Stand(*enemy, next);
    for (CardCell* cell : game.scene.unitCells) cell->Glow(false);
    for (const auto& effect : game.scene.CONTAINER_EFFECTS->children()) {
      // A marker doesn't follow its enemy, which was moved to another cell.
      if (dynamic_cast<EnemyMarker*>(effect.get())) effect->visible = false;
    }
    game.scene.ZoomTo(2 * game.scene.zoom, Pace::immediately);
    const Point between = (home.position() + next.position()) * 0.5;
    game.scene.FocusTo(static_cast<int>(between.x), static_cast<int>(between.y));
  }
  static void Stand(CardObjectUnitDungeon& unit, CardCell& cell) {
    if (cell.childCard) cell.childCard->LeaveCell();
    unit.TakeCell(cell);
    unit.setPosition(cell.position());
  }

  CardObjectUnit* Place(const char* id, int cell, int team) {
    auto* card = game.make<CardObjectUnit>(*game.cards.find(id), 0.0, 0.0, team);
    card->TakeCell(*game.scene.unitCells[cell]);
    card->setPosition(card->parentCell->position());
    game.scene.Add(card, game.scene.unitsContainer);
    return card;
  }
  Point middle() const { return hero ? hero->position() : owner->position(); }
};

using Play = std::function<void(Board&)>;

Play burst(const char* element) {
  return [=](Board& board) {
    board.owner->visible = false;
    EffectCardDestroy(board.game, element, board.middle());
  };
}
Play ball(const char* element) {
  return [=](Board& board) {
    board.target->visible = false;
    board.target->movementSpeed = 2000;
    EffectElementBall(element, *board.target);
    const Point corner = board.game.scene.toWorld({0, 0});
    board.target->SetDestination(corner.x, corner.y, Movement::steady,
                                 [&] { board.game.scene.Remove(board.target); });
  };
}
Play projectile(const char* element) {
  return [=](Board& board) {
    EffectDungeonSpellAtttack(
        board.game, {.start = board.ally->position(), .end = board.target->position(), .element = element});
  };
}
Play spell(const char* id) {
  return [=](Board& board) {
    auto* card = board.game.make<CardObjectSpell>(*board.game.cards.find(id));
    card->isShowing = true;
    card->setPosition(board.game.scene.supportCells[0]->position());
    board.game.scene.Add(card, board.game.scene.unitsContainer);
    card->SetupInCell({.calcImmidiatly = false});
  };
}

// Plays an effect that shows a number, and decreases this number every second.
Play counting(std::function<EffectHandle(Board&)> play) {
  return [=](Board& board) {
    const EffectHandle counter = play(board);
    for (const double second : {1, 2, 3}) board.game.after(1000 * second, [=] { DecreaseCount(counter); });
  };
}

// Plays an effect on the hero of the dungeon. It lasts until the next exhibit.
Play onHero(EffectHandle (*effect)(UnitFigure& owner)) {
  return [=](Board& board) { effect(*board.hero); };
}
Play onEnemy(EffectHandle (*effect)(UnitFigure& owner)) {
  return [=](Board& board) { effect(*board.enemy); };
}
Play at(EffectHandle (*effect)(Game& game, Point at)) {
  return [=](Board& board) { effect(board.game, board.middle()); };
}
Play blow(EffectHandle (*effect)(Game& game, Blow blow), Blow how = {}) {
  return [=](Board& board) mutable {
    how.start = board.hero->position();
    how.end = board.enemy->position();
    effect(board.game, how);
  };
}
Play words(HitResult result) {
  return [=](Board& board) { EffectHitResultDungeon(*board.enemy, result, 12); };
}

struct Exhibit {
  const char* name;
  double seconds;
  Play play;
  DungeonClass hero = nobody;  // the hero on the dungeon's board; `nobody`: the effect is shown in a duel
};
const Exhibit exhibits[] = {
    {"EffectCardDestroy fire", 0.9, burst("fire")},
    {"EffectCardDestroy water", 0.9, burst("water")},
    {"EffectCardDestroy earth", 0.9, burst("earth")},
    {"EffectCardDestroy air", 1.1, burst("air")},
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
     [](Board& board) { EffectParamsChange(*board.owner, CornerChange::rise); }},
    {"EffectParamsChange drop", 1.6,
     [](Board& board) { EffectParamsChange(*board.owner, CornerChange::drop); }},
    {"EffectCornerBuff rise", 1,
     [](Board& board) { EffectCornerBuff(board.game, board.middle(), CornerChange::rise); }},
    {"EffectCornerBuff drop", 1,
     [](Board& board) { EffectCornerBuff(board.game, board.middle(), CornerChange::drop); }},
    {"EffectDebuff", 1, [](Board& board) { EffectDebuff(board.game, board.middle()); }},
    {"EffectParamsVampiric", 2, [](Board& board) { EffectParamsVampiric(*board.owner, *board.target); }},
    {"EffectGlobalBuffChange", 0.5,
     [](Board& board) {
       EffectGlobalBuffChange(board.game, *board.game.scene.CONTAINER_EFFECTS, board.middle());
     }},
    {"EffectTitanBeam", 1.1, [](Board& board) { EffectTitanBeam(*board.owner, *board.target); }},
    {"EffectRocket", 2.4, [](Board& board) { EffectRocket(*board.owner, *board.target); }},
    {"EffectAssistChain", 1.9,
     [](Board& board) {
       EffectAssistChain(*board.owner, *board.ally);
       EffectAssistChain(*board.ally, *board.owner);
     }},
    {"EffectWeaponEquip", 0.6, [](Board& board) { EffectWeaponEquip(board.game, board.middle()); }},
    {"EffectWeaponEquip reverse", 0.6, [](Board& board) { EffectWeaponRemove(board.game, board.middle()); }},
    {"EffectSpellSetup fire", 1, spell("d_red_flame")},
    {"EffectSpellSetup water", 1.5, spell("d_blue_icespear")},
    {"EffectSpellSetup earth", 1, spell("d_green_spikes")},
    {"EffectSpellSetup air", 0.9, spell("d_yellow_lightning")},
    {"EffectSpecialActivated", 0.6, [](Board& board) { EffectSpecialActivated(*board.target); }},
    {"EffectFrozen", 1, [](Board& board) { EffectFrozen(*board.target, {}); }},
    {"EffectGhost", 2, [](Board& board) { EffectGhost(*board.target); }},
    {"EffectAntimagicFlash", 0.6, [](Board& board) { EffectAntimagicFlash(board.game, board.middle()); }},
    {"EffectCloning", 1.1,
     [](Board& board) {
       board.owner->movementSpeed = 2000;
       board.owner->SetDestination(0, -360);
       EffectCloning(*board.owner);
     }},
    {"EffectSkillT1", 0.6, [](Board& board) { EffectSkillT1(*board.owner); }},
    {"EffectCardRitual", 3.5, counting([](Board& board) { return EffectCardRitual(*board.owner); })},
    {"EffectCardTargeted", 3.5,
     counting([](Board& board) { return EffectCardTargeted(*board.owner, *board.target); })},
    {"EffectTemporaryFreezing", 3.5,
     counting([](Board& board) { return EffectTemporaryFreezing(*board.target, 4); })},
    {"EffectEnergyShield", 3,
     [](Board& board) {
       ++board.owner->hitPoints;
       EffectEnergyShield(*board.owner);
       board.game.after(1000, [&] { board.owner->TakeHit(board.target); });
     }},
    {"EffectSoughtElement", 2,
     [](Board& board) { EffectSoughtElement(*board.owner, board.target->cardInfo->element); }},
    {"EffectFacelessCopying", 1.2, [](Board& board) { EffectFacelessCopying(*board.owner); }},
    {"EffectOgreRage", 0.6, [](Board& board) { EffectOgreRage(*board.owner); }},
    {"EffectMinotaurConterstrike", 1,
     [](Board& board) { EffectMinotaurConterstrike(*board.owner, *board.target); }},
    {"EffectCardReturn", 1.5,
     [](Board& board) {
       EffectCardReturn(*board.owner);
       board.game.after(400, [&] { board.owner->parentCell = nullptr; });
     }},
    {"EffectTitanSelection", 2, [](Board& board) { EffectTitanSelection(*board.target); }},
    {"EffectGoldCoin", 2.4,
     [](Board& board) {
       for (int i = 0; i < 10; ++i) {
         const Point off{double(board.game.random.RandomInt(36, -36)),
                         double(board.game.random.RandomInt(36, -36))};
         EffectGoldCoin(board.game, board.middle() + off, i, 0);
       }
     }},
    {"EffectDiamond", 2.4, [](Board& board) { EffectDiamond(board.game, board.middle(), 0); }},
    {"EffectCatalizator", 2.4, [](Board& board) { EffectCatalizator(board.game, board.middle(), 0); }},
    {"EffectScroll", 2.4, [](Board& board) { EffectScroll(board.game, board.middle(), 1); }},
    {"EffectFireworks", 3,
     [](Board& board) { EffectFireworks(board.game, *board.game.scene.CONTAINER_EFFECTS); }},
    {"EmitParticles pe_cardset", 0.7,
     [](Board& board) {
       EmitParticles(board.game, "pe_cardset", *board.game.scene.CONTAINER_EFFECTS, board.middle());
     }},
    // Dungeon: blows and their results
    {"EffectDungeonMeleeHit", 0.6, blow(EffectDungeonMeleeHit), knight},
    {"EffectDungeonBowAtttack", 0.6, blow(EffectDungeonBowAtttack), ranger},
    {"EffectDungeonBowAtttack glow", 0.6, blow(EffectDungeonBowAtttack, {.glow = 0x00FF00}), ranger},
    {"EffectDungeonTrapArrow", 0.8,
     [](Board& board) {
       const Point far = board.middle() - Point{1080, 0};
       EffectDungeonTrapArrow(board.game, far, board.middle(), [](Point) {}, {});
     },
     knight},
    {"EffectHitResultDungeon hit", 1, words(HitResult::hit), knight},
    {"EffectHitResultDungeon crit", 1, words(HitResult::crit), knight},
    {"EffectHitResultDungeon block", 1, words(HitResult::block), knight},
    {"EffectHitResultDungeon miss", 1, words(HitResult::miss), knight},
    {"EffectHitResultDungeon kill", 1, words(HitResult::kill), assassin},
    {"EffectHitResultDungeon pass", 1, words(HitResult::pass), knight},
    {"EffectDungeonHeal", 1.6, at(EffectDungeonHeal), knight},
    // Skills
    {"EffectDungeonCleave", 1, at([](Game& game, Point at) { return EffectDungeonCleave(game, at); }),
     knight},
    {"EffectDungeonInstantKillHit", 0.3,
     [](Board& board) { EffectDungeonInstantKillHit(board.game, board.enemy->position()); }, assassin},
    {"EffectDungeoStunshotCharge", 1,
     at([](Game& game, Point at) { return EffectDungeoStunshotCharge(game, at, {}); }), ranger},
    {"EffectDungeonBowPierce", 0.6,
     [](Board& board) {
       EffectDungeonBowPierce(board.game, board.middle(), board.enemy->position(), [](Point) {}, {});
     },
     ranger},
    {"EffectDungeonIceBlast", 2.2,
     at([](Game& game, Point at) { return EffectDungeonIceBlast(game, at, {}, {}); }), mage},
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
     at([](Game& game, Point at) { return EffectDungeonTransformation(game, at, {}); }), knight},
    {"EffectDungeonRessurection", 2.8,
     onEnemy([](UnitFigure& boss) { return EffectDungeonRessurection(boss, {}); }), knight},
    {"EffectDungeonIceNova", 0.8, at(EffectDungeonIceNova), knight},
    {"EffectDungeonStealedSkillCharge", 0.6,
     [](Board& board) { EffectDungeonStealedSkillCharge(*board.enemy, board.middle(), 0); }, knight},
    {"EffectDungeonRedFlash", 0.6, at(EffectDungeonRedFlash), knight},
    {"EffectDungeonAngelFlash", 0.4, at(EffectDungeonAngelFlash), knight},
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
  Gallery(runtime::Application& application, const std::string& wanted)
      : application_(application), duel_(host::Sessions(application).make()), dungeon_(duel_) {
    for (const Exhibit& exhibit : exhibits) {
      if (std::string_view(exhibit.name).starts_with(wanted)) shown_.push_back(&exhibit);
    }
    if (shown_.empty()) throw std::runtime_error("there is no effect " + wanted);
    duel_.map_filename = "l1_one_three_one";
    dungeon_.gameMode = "dungeon";
    dungeon_.map_setting = "dungeon";
    dungeon_.dungeonConfig = runtime::share({{"first_room", "dung_2"}});
  }

  std::size_t size() const { return shown_.size(); }
  const Exhibit& current() const { return *shown_[place_]; }
  Game& game() const { return battle_->game(); }
  double passed() const { return passed_; }  // game seconds since the effect began
  bool isHalfSpeed = false;

  void Show(std::size_t place) {
    place_ = place % size();
    passed_ = 0;
    application_.random.seed(1);
    board_.reset();
    waited_ = 0;
    application_.release(std::exchange(battle_, nullptr));
    const bridge::Session& session = current().hero == nobody ? duel_ : dungeon_;
    battle_ = std::make_shared<battle::Main>(application_, application_.stage, lobby_, session, assets_);
  }
  void Next() { Show(place_ + 1); }
  void Again() { Show(place_); }

  // Called in each frame. Returns false until the board is set up.
  bool Update(double seconds) {
    Game& game = battle_->game();
    if (game.isDestroyed()) throw std::runtime_error("the battle can't start");
    if (!board_) {
      if (!Build(game, seconds)) return false;
      passed_ = 0;
      const runtime::TextField::Style style{.size = 24};
      caption_ = std::make_shared<runtime::TextField>(game.font, "", style);
      caption_->setPosition({20, 20});
      game.addChild(caption_);
      current().play(*board_);
    }
    game.gamespeed = isHalfSpeed ? 0.5 : 1;
    passed_ += seconds * game.gamespeed;
    char text[100];
    std::snprintf(text, sizeof text, "%s  %.2f", current().name, passed_);
    caption_->setText(text);
    return true;
  }

 private:
  bool Build(Game& game, double seconds) {
    if (!game.mode) return false;
    if (current().hero == nobody) {
      board_.emplace(game);
      return true;
    }
    constexpr double untilTheCurtainIsUp = 3;
    auto& mode = dynamic_cast<ModeDungeon&>(*game.mode);
    if (!mode.isStarted) return false;
    if (waited_ == 0) {
      mode.ChooseHero(current().hero);
      game.gui.CloseWindow<WindowDungeonCardSelect>();
    }
    waited_ += seconds;
    if (waited_ < untilTheCurtainIsUp) return false;
    board_.emplace(mode);
    return true;
  }

  runtime::Application& application_;
  bridge::DetachedLobby lobby_;
  bridge::Session duel_, dungeon_;
  bridge::BattleAssets assets_;
  std::shared_ptr<battle::Main> battle_;
  std::optional<Board> board_;
  std::shared_ptr<runtime::TextField> caption_;
  std::vector<const Exhibit*> shown_;
  std::size_t place_ = 0;
  double passed_ = 0, waited_ = 0;
};

// Saves eight pictures of each effect, from its start to its end. Needs no window.
void paint(const std::string& folder, const std::string& wanted, int width, int height) {
  constexpr double frame = 1000.0 / 60;
  constexpr int moments = 8;
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.display = runtime::Application::Display::offscreen,
                                    .width = width,
                                    .height = height,
                                    .clock = clock});
  Gallery gallery(application, wanted);
  std::filesystem::create_directories(folder);
  const auto turn = [&] {
    clock->advance(frame);
    application.turn();
    return gallery.Update(frame / 1000);
  };
  for (std::size_t i = 0; i < gallery.size(); ++i) {
    gallery.Show(i);
    gallery.game().alpha = 0;  // skips drawing between the pictures
    while (!turn()) continue;
    for (int moment = 0; moment < moments; ++moment) {
      while (gallery.passed() < gallery.current().seconds * moment / (moments - 1)) turn();
      std::string name = gallery.current().name;
      std::replace(name.begin(), name.end(), ' ', '_');
      gallery.game().alpha = 1;
      application.snapshot()->save(std::filesystem::path(folder) /
                                   (name + "_" + std::to_string(moment) + ".png"));
      gallery.game().alpha = 0;
    }
  }
}

void play(const std::string& wanted) {
  runtime::Application application(
      {.title = "Effects", .display = runtime::Application::Display::window, .sound = true});
  Gallery gallery(application, wanted);
  gallery.Show(0);
  const auto frame = application.stage.frame.add([&](double seconds) {
    constexpr double rest = 0.7;
    if (gallery.Update(seconds) && gallery.passed() > gallery.current().seconds + rest) gallery.Next();
  });
  const auto key = application.stage.keyDown.add([&](const runtime::KeyEvent& event) {
    if (event.code == 'N') gallery.Next();
    if (event.code == 'A') gallery.Again();
    if (event.code == 'H') gallery.isHalfSpeed = !gallery.isHalfSpeed;
  });
  application.run();
}

}  // namespace

int main(int count, char** words) {
  const std::vector<std::string> arguments(words + 1, words + count);
  const auto argument = [&](std::size_t i) { return i < arguments.size() ? arguments[i] : ""; };
  try {
    if (argument(0) == "--pictures") {
      const bool isSized = arguments.size() > 4;
      paint(argument(1), argument(2), isSized ? std::stoi(argument(3)) : 1280,
            isSized ? std::stoi(argument(4)) : 720);
    } else {
      play(argument(0));
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "effect_gallery: %s\n", error.what());
    return 2;
  }
}

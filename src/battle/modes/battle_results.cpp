#include "battle/modes/battle_results.h"

#include <algorithm>
#include <array>

#include "bridge/lobby_connection.h"

namespace battle {

namespace {

using namespace bridge::result;

// clang-format off
constexpr std::array results{
    // type, victory, title, text, text on a full field
    BattleResult{DEFEAT, false, "defeat;поражение",
     "Unfortunately you're out of luck. Maybe next time you'll be victorious;"
     "К сожалению, сегодня удача не на вашей стороне. Возможно, повезет в следующий раз",
     "Battlefield is full. But your enemy has placed more units than you. Defeat is imminent.;"
     "Поле заполнено, однако врагу удалось разместить больше карт бойцов на поле боя. Поражение."},
    BattleResult{VICTORY, true, "victory;победа",
     "Your strategic genious is triumphant, you win this match easily!;"
     "Ваш стратегический гений позволил вам с легкостью одержать победу!",
     "Battlefield is full. But you managed to place more unit cards on the battlefield, than your enemy. "
     "Victory is yours!;"
     "Поле заполнено, но вам удалось разместить больше карт бойцов на поле боя, чем противник. "
     "Победа за вами."},
    BattleResult{DRAW, true, "draw;ничья",
     "It turns out that your opponent is a hard nut to crack. This match ends in draw;"
     "Ваши силы и силы врага оказались равны. Боги смилостивились и остановили это бессмысленное сражение",
     "There is even quantity of unit cards on the filled battlefield. It's a draw.;"
     "Противник и вы поровну заполнили поле боя картами бойцов. Это ничья."},
    BattleResult{ENEMY_RETREAT, true, "victory;победа",
     "Enemy fled from the battlefield;Противник бесславно бежал с поля боя", nullptr},
    BattleResult{LOST_CONNECTION, false, "error;ошибка",
     "You've lost connection with server;Вы потеряли связь с сервером", nullptr},
    BattleResult{ENEMY_LOST_CONNECTION, false, "victory;победа",
     "Enemy fled from the battlefield;Противник бежал с поля боя", nullptr},
    BattleResult{AFK, false, "defeat;поражение",
     "technical defeat due to 3 timeouts;вы получили техническое поражение за 3 таймаута", nullptr},
    BattleResult{ENEMY_AFK, true, "victory;победа",
     "enemy defeated due to 3 timeouts;ваш соперник получил техническое поражение за 3 таймаута", nullptr},
    BattleResult{NOT_STARTED, false, "error;ошибка",
     "the opponent had an initialization error;ошибка инициализации игры у соперника", nullptr},
};
// clang-format on

}  // namespace

const BattleResult& resultOf(const std::string& type) {
  const auto row =
      std::find_if(results.begin(), results.end(), [&](const auto& result) { return type == result.type; });
  return row == results.end() ? results.front() : *row;
}

}  // namespace battle

#include "battle/ai/ai.h"

namespace battle {

struct AI::Mind {};

AI::AI(Game& game) : game_(game) {}
AI::~AI() = default;
void AI::Init() {}
void AI::StartSolve() { StupidMove(); }
void AI::StupidMove() {}
void AI::AnswerToEmote(int) {}
void AI::Clear() {}

}  // namespace battle

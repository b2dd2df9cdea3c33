#include "battle/modes/mode_base.h"

#include "battle/skills/skill.h"

namespace battle {

struct ModeBase::Pipeline {};

ModeBase::ModeBase(Game& game) : game(game) {}
ModeBase::~ModeBase() = default;
void ModeBase::Start() { isStarted = true; }
void ModeBase::Clear() {}
bool ModeBase::isAtRest() const { return true; }
CardCell* ModeBase::CheckCellAccessibility(Entity*) const { return nullptr; }
CardCell* ModeBase::CheckCellAccessibility(const CardObject&, Entity*) { return nullptr; }
void ModeBase::AddCardToLog(CardObject*) {}
void ModeBase::RebuildHubs() {}
void ModeBase::UpdateCells() {}
void ModeBase::Pass() {}
void ModeBase::Skip() {}
void ModeBase::NextTurn() {}
void ModeBase::ContinueBattle() {}
void ModeBase::ServerNotify(const bridge::Event&) {}
void ModeBase::Endgame(const std::string&, std::function<void()>, int) {}
void ModeBase::CompleteEndgame(bool, const runtime::Record&) {}
void ModeBase::StartCalcs() {}
void ModeBase::PredebuffProcessSkills() {}
void ModeBase::PredebuffSkillsStep() {}
void ModeBase::ProcessDebuf() {}
void ModeBase::DebufStep() {}
void ModeBase::ProcessAssist() {}
void ModeBase::AssistingStep() {}
void ModeBase::ProcessSkills() {}
void ModeBase::SkillsStep() {}
void ModeBase::ProcessCompare() {}
void ModeBase::CompareStep() {}
void ModeBase::CheckComparingResults(CardObjectUnit*) {}
void ModeBase::ProcessEndSkills() {}
void ModeBase::SkillsEndStep() {}
void ModeBase::EndCalcs() {}
void ModeBase::AddSavedSkill(Skill&) {}
void ModeBase::RemoveSkillFromLists(Skill&) {}

}  // namespace battle

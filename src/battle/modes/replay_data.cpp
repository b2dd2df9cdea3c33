#include "battle/modes/replay_data.h"

namespace battle {

void ReplayData::Init(const runtime::Record& record) { content = record; }
void ReplayData::Clear(bool) { log.clear(); }

}  // namespace battle

#include "battle/board/grid.h"

namespace battle {

void Grid::Create(const std::string&) {}
void Grid::Destroy() { points.clear(); }

}  // namespace battle

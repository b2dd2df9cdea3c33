// Reads the field of a clan war. It was drawn with a tile editor, whose file contains the tiles of the land,
// and marks on some cells.
#pragma once

#include <vector>

#include "core/cell.h"
#include "runtime/record.h"

namespace lobby {

struct ClanWarField {
  int size;                       // cells on each side
  std::vector<core::Cell> cells;  // row by row
};

// Throws std::runtime_error that says what is wrong with the file.
ClanWarField readClanWarField(const runtime::Record& raw);

}  // namespace lobby

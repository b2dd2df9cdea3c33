// All that theme.xml offers, on one sheet.
#pragma once

#include "sample_lobby.h"

// Frames at three sizes, buttons in all their looks, and texts with their contrast to the ground.
runtime::PicturePtr drawStyles(SampleLobby& lobby);

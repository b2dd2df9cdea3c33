// Draws all styles of theme.xml on one sheet.
#pragma once

#include "sample_lobby.h"

// Draws panels in three sizes, buttons in all states, and texts with their contrast to the background.
runtime::PicturePtr drawStyles(SampleLobby& lobby);

// The forms in which pictures are kept.
#pragma once

#include <filesystem>

#include "drawing.h"

// As PNG; throws if it shows nothing.
void writePicture(const Surface& picture, const std::filesystem::path& file);

// What fills its whole rectangle takes a fifth of the room as JPEG; throws if something is clear.
void writePainting(const Surface& picture, const std::filesystem::path& file);

// As the world map loads it.
void writeTexture(const Surface& picture, const std::filesystem::path& file);

// What was kept in whatever form.
Surface readPicture(const std::filesystem::path& file);

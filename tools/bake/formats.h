// The file formats of pictures.
#pragma once

#include <filesystem>

#include "drawing.h"

// Writes a PNG file; throws if the picture is fully transparent.
void writePicture(const Surface& picture, const std::filesystem::path& file);

// Writes a JPEG file, a fifth as large as a PNG; throws if the picture isn't opaque everywhere.
void writePainting(const Surface& picture, const std::filesystem::path& file);

// Writes a texture in the format that the world map loads.
void writeTexture(const Surface& picture, const std::filesystem::path& file);

// Reads a picture in any of these formats.
Surface readPicture(const std::filesystem::path& file);

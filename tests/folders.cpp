/*
 * Both paths are fixed at compile time by macros from the build.
 */
#include "folders.h"

std::filesystem::path applicationFolder() { return APPLICATION_FOLDER; }
std::filesystem::path projectFolder() { return PROJECT_FOLDER; }

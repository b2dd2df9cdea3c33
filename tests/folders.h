// Where tests and benchmarks find files, whatever folder they are started in
#pragma once

#include <filesystem>

std::filesystem::path applicationFolder();
std::filesystem::path projectFolder();

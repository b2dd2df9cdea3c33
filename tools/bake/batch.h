// Makes the files of the bake, but only those that change.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// A file that the bake makes.
struct Product {
  std::string file;      // below the output folder
  std::string cacheKey;  // its sources, code and settings; the file is made again when this text changes
  std::function<void(const std::filesystem::path&)> make;
};

// Makes the products that have changed since the last run, in parallel, and removes files that are no longer
// listed. `recordFile` stores what was made. Returns the number of products made; throws one error that
// lists every fault.
int makeProducts(const std::vector<Product>& products, const std::filesystem::path& folder,
                 const std::filesystem::path& recordFile);

// Calls a function with 0 to count - 1, on up to eight processors. It must not throw.
void runInParallel(std::size_t count, const std::function<void(std::size_t)>& call);

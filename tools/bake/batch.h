// The products of the bake, made only when they change.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

// A file that the bake makes.
struct Product {
  std::string file;         // below the output folder
  std::string ingredients;  // all that it is made of: it is made anew when this text changes
  std::function<void(const std::filesystem::path&)> make;
};

// Makes, side by side, the products that changed since the last run, and removes files no longer listed.
// `record` remembers what was made. Returns how many were made; throws one error that lists every fault.
int makeProducts(const std::vector<Product>& products, const std::filesystem::path& folder,
                 const std::filesystem::path& record);

// Calls with 0 to count - 1 on all processors; a call must not throw.
void sideBySide(std::size_t count, const std::function<void(std::size_t)>& call);

#include "batch.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <map>
#include <thread>

#include "faults.h"

namespace fs = std::filesystem;

namespace {

using Record = std::map<std::string, size_t>;  // file -> hash of its ingredients

Record readRecord(const fs::path& file) {
  Record record;
  std::ifstream in(file);
  for (size_t hash; in >> hash;) {
    std::string name;
    std::getline(in >> std::ws, name);
    record[name] = hash;
  }
  return record;
}

void writeRecord(const fs::path& file, const Record& record) {
  fs::create_directories(file.parent_path());
  std::ofstream out(file);
  for (const auto& [name, hash] : record) out << hash << ' ' << name << '\n';
}

}  // namespace

int makeProducts(const std::vector<Product>& products, const fs::path& folder, const fs::path& record) {
  Record before = readRecord(record), after;
  std::vector<const Product*> due;
  for (const Product& product : products) {
    const size_t hash = std::hash<std::string>()(product.ingredients);
    const auto known = before.find(product.file);
    if (known == before.end() || known->second != hash || !fs::exists(folder / product.file))
      due.push_back(&product);
    after[product.file] = hash;
    fs::create_directories((folder / product.file).parent_path());
  }
  for (const auto& [file, hash] : before)
    if (!after.contains(file)) fs::remove(folder / file);

  Faults faults;
  std::vector<char> failed(due.size());
  std::atomic<size_t> next = 0;
  {
    std::vector<std::jthread> workers;
    for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i)
      workers.emplace_back([&] {
        for (size_t i; (i = next++) < due.size();) try {
            due[i]->make(folder / due[i]->file);
          } catch (const std::exception& error) {
            failed[i] = true;
            faults.add(error.what());
          }
      });
  }
  for (size_t i = 0; i < due.size(); ++i)
    if (failed[i]) after.erase(due[i]->file);
  writeRecord(record, after);
  faults.raise();
  return static_cast<int>(due.size());
}

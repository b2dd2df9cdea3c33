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

void runInParallel(size_t count, const std::function<void(size_t)>& call) {
  std::atomic<size_t> next = 0;
  std::vector<std::jthread> workers;
  for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i)
    workers.emplace_back([&] {
      for (size_t i; (i = next++) < count;) call(i);
    });
}

int makeProducts(const std::vector<Product>& products, const fs::path& folder, const fs::path& record) {
  struct Work {
    const Product* product;
    size_t hash;
    bool done = false;
  };
  Record before = readRecord(record), made;
  std::vector<Work> due;
  for (const Product& product : products) {
    const size_t hash = std::hash<std::string>()(product.ingredients);
    const auto known = before.extract(product.file);
    if (!known.empty() && known.mapped() == hash && fs::exists(folder / product.file))
      made[product.file] = hash;
    else
      due.push_back({&product, hash});
    fs::create_directories((folder / product.file).parent_path());
  }
  for (const auto& [file, hash] : before) fs::remove(folder / file);
  // The record of finished files is saved first. Files that an interruption leaves unfinished aren't in it,
  // and are made again by the next run.
  writeRecord(record, made);

  Faults faults;
  runInParallel(due.size(), [&](size_t i) {
    try {
      due[i].product->make(folder / due[i].product->file);
      due[i].done = true;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  });
  for (const Work& work : due)
    if (work.done) made[work.product->file] = work.hash;
  writeRecord(record, made);
  faults.raise();
  return static_cast<int>(due.size());
}

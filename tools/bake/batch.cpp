#include "batch.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <map>
#include <thread>

#include "faults.h"

namespace fs = std::filesystem;

namespace {

using Record = std::map<std::string, size_t>;  // file -> hash of its cache key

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

struct Task {
  const Product* product;
  size_t hash;  // of its cache key
  bool isDone = false;
};

// Makes the products in parallel and marks those that succeeded.
void runTasks(std::vector<Task>& tasks, const fs::path& folder, Faults& faults) {
  runInParallel(tasks.size(), [&](size_t i) {
    Task& task = tasks[i];
    try {
      task.product->make(folder / task.product->file);
      task.isDone = true;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  });
}

}  // namespace

void runInParallel(size_t count, const std::function<void(size_t)>& call) {
  std::atomic<size_t> nextIndex = 0;
  const auto work = [&] {
    for (size_t index = nextIndex++; index < count; index = nextIndex++) call(index);
  };
  std::vector<std::jthread> workers;  // their destructors wait until all work is done
  for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i) workers.emplace_back(work);
}

int makeProducts(const std::vector<Product>& products, const fs::path& folder, const fs::path& recordFile) {
  Record oldRecord = readRecord(recordFile), newRecord;
  std::vector<Task> tasks;
  for (const Product& product : products) {
    const size_t hash = std::hash<std::string>()(product.cacheKey);
    const auto recorded = oldRecord.extract(product.file);
    const bool hasChanged = recorded.empty() || recorded.mapped() != hash;
    if (hasChanged || !fs::exists(folder / product.file))
      tasks.push_back({&product, hash});
    else
      newRecord[product.file] = hash;
    fs::create_directories((folder / product.file).parent_path());
  }
  // What is left of the old record is no longer listed.
  for (const auto& [file, hash] : oldRecord) fs::remove(folder / file);
  // The record of finished files is saved first. Files that an interruption leaves unfinished aren't in it,
  // and are made again by the next run.
  writeRecord(recordFile, newRecord);

  Faults faults;
  runTasks(tasks, folder, faults);
  for (const Task& task : tasks)
    if (task.isDone) newRecord[task.product->file] = task.hash;
  writeRecord(recordFile, newRecord);
  faults.throwIfAny();
  return static_cast<int>(tasks.size());
}

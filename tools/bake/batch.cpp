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

// Each line of the file contains a hash and a file name, such as "7046029254386353 gui/coin.png".
Record readRecord(const fs::path& file) {
  Record record;
  std::ifstream in(file);
  size_t hash = 0;
  while (in >> hash) {
    in >> std::ws;  // skips the blank
    std::string name;
    std::getline(in, name);
    record[name] = hash;
  }
  return record;
}

void writeRecord(const fs::path& file, const Record& record) {
  fs::create_directories(file.parent_path());
  std::ofstream out(file);
  for (const auto& [name, hash] : record) out << hash << ' ' << name << '\n';
}

// A product that has to be made.
struct Task {
  const Product* product;
  size_t hash;  // of its cache key
  bool isDone = false;
};

// Makes the products in parallel and marks those that succeeded.
void runTasks(std::vector<Task>& tasks, const fs::path& folder, Faults& faults) {
  const auto run = [&](size_t i) {
    Task& task = tasks[i];
    try {
      task.product->make(folder / task.product->file);
      task.isDone = true;
    } catch (const std::exception& error) {
      faults.add(error.what());
    }
  };
  runInParallel(tasks.size(), run);
}

}  // namespace

void runInParallel(size_t count, const std::function<void(size_t)>& call) {
  std::atomic<size_t> nextIndex = 0;  // shared by all threads
  const auto work = [&] {
    while (true) {
      const size_t index = nextIndex++;
      if (index >= count) return;
      call(index);
    }
  };
  // More threads could need too much memory, such as in a container on a large server.
  constexpr unsigned maxThreads = 8;
  const unsigned numCores = std::thread::hardware_concurrency();  // 0 if unknown
  const unsigned numThreads = std::clamp(numCores, 1u, maxThreads);
  std::vector<std::jthread> threads;
  for (unsigned i = 0; i < numThreads; ++i) threads.emplace_back(work);
  // The destructors of the threads wait until all work is done.
}

int makeProducts(const std::vector<Product>& products, const fs::path& folder, const fs::path& recordFile) {
  Record oldRecord = readRecord(recordFile);
  Record newRecord;
  std::vector<Task> tasks;
  for (const Product& product : products) {
    const fs::path file = folder / product.file;
    const size_t hash = std::hash<std::string>()(product.cacheKey);
    const bool isUnchanged = oldRecord.contains(product.file) && oldRecord.at(product.file) == hash;
    oldRecord.erase(product.file);
    if (isUnchanged && fs::exists(file)) {
      newRecord[product.file] = hash;
    } else {
      tasks.push_back({&product, hash});
    }
    fs::create_directories(file.parent_path());
  }
  // The files that are left in the old record are no longer listed.
  for (const auto& [file, hash] : oldRecord) fs::remove(folder / file);
  // The record of finished files is saved first. Files that an interruption leaves unfinished aren't in it,
  // and are made again by the next run.
  writeRecord(recordFile, newRecord);

  Faults faults;
  runTasks(tasks, folder, faults);
  for (const Task& task : tasks) {
    if (task.isDone) newRecord[task.product->file] = task.hash;
  }
  writeRecord(recordFile, newRecord);
  faults.throwIfAny();
  return static_cast<int>(tasks.size());
}

// The parsed records that were used last, since parsing a record costs more than everything else. If they
// take more than a limit, those that were not used for longest are removed.
#pragma once

#include <cstddef>
#include <list>
#include <map>
#include <nlohmann/json.hpp>
#include <string>

#include "runtime/record.h"

namespace server {

class RecordCache {
 public:
  // The limit is in bytes of the records' JSON text. The parsed records take ten times as much memory.
  explicit RecordCache(std::size_t limit) : limit_(limit) {}
  void setLimit(std::size_t limit) { limit_ = limit; }  // is respected from the next change on

  // Returns null if there is no such record. The pointer is valid until the next change of the cache.
  const runtime::Record* find(const std::string& key);
  // Adds a record, or replaces the one with this key. `size` is that of its JSON text.
  void add(const std::string& key, const runtime::Record& record, std::size_t size);
  // These two need a record that the cache contains. `update` changes it by copying only the values that
  // differ, which is faster than `add`. Returns false if there are none. Otherwise call `setSize` as soon as
  // the size of the new JSON text is known.
  bool update(const std::string& key, const runtime::Record& record);
  void setSize(const std::string& key, std::size_t size);
  void remove(const std::string& key);  // does nothing if there is no such record
  void clear();

 private:
  struct Entry {
    std::string key;
    runtime::Record record;
    std::size_t size;  // of its JSON text, in bytes
  };
  void removeSurplus();

  std::size_t limit_;
  std::size_t totalSize_ = 0;  // of all entries
  std::list<Entry> entries_;   // the most recently used first
  std::map<std::string, std::list<Entry>::iterator> index_;
};

}  // namespace server

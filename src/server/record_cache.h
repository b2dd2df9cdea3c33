// The parsed records that were used last, since parsing a record costs more than everything else.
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
  void add(const std::string& key, const runtime::Record& record, std::size_t size);
  // Replaces a record that the cache contains. Returns false if it is the same already.
  bool update(const std::string& key, const runtime::Record& record);
  void setSize(const std::string& key, std::size_t size);  // of a record that was updated
  void remove(const std::string& key);                     // does nothing if there is no such record
  void clear();

 private:
  struct Entry {
    std::string key;
    runtime::Record record;
    std::size_t size;  // of its JSON text, in bytes
  };
  void removeUnused();

  std::size_t limit_;
  std::size_t totalSize_ = 0;
  std::list<Entry> entries_;  // the most recently used first
  std::map<std::string, std::list<Entry>::iterator> index_;
};

}  // namespace server

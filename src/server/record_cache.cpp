#include "server/record_cache.h"

#include <algorithm>

using runtime::Record;

namespace server {

const Record* RecordCache::find(const std::string& key) {
  const auto found = index_.find(key);
  if (found == index_.end()) return nullptr;
  const auto entry = found->second;
  entries_.splice(entries_.begin(), entries_, entry);  // moves it to the front, as the most recently used one
  return &entry->record;
}

void RecordCache::add(const std::string& key, const Record& record, std::size_t size) {
  remove(key);  // otherwise the list would have two entries with this key
  entries_.push_front({.key = key, .record = record, .size = size});
  index_[key] = entries_.begin();
  totalSize_ += size;
  removeSurplus();
}

// Whether both are objects that contain the same names in the same order
static bool haveSameNames(const Record& one, const Record& other) {
  if (!one.is_object() || !other.is_object()) return false;
  const auto& values = one.get_ref<const Record::object_t&>();  // names with their values
  const auto& otherValues = other.get_ref<const Record::object_t&>();
  const auto isSameName = [](const auto& left, const auto& right) { return left.first == right.first; };
  return std::ranges::equal(values, otherValues, isSameName);
}

// Makes `target` equal to `source` by copying only the values that differ. Returns false if there are none.
static bool copyDifferences(const Record& source, Record& target) {
  if (!haveSameNames(source, target)) {  // for example, both are numbers or lists
    const bool differs = target != source;
    if (differs) target = source;
    return differs;
  }

  bool isAnyDifferent = false;
  auto sourceValue = source.begin();  // always has the same name as `targetValue`
  for (Record& targetValue : target) {
    const bool differs = copyDifferences(*sourceValue, targetValue);
    if (differs) isAnyDifferent = true;
    ++sourceValue;
  }
  return isAnyDifferent;
}

bool RecordCache::update(const std::string& key, const Record& record) {
  return copyDifferences(record, index_.at(key)->record);
}

void RecordCache::setSize(const std::string& key, std::size_t size) {
  Entry& entry = *index_.at(key);
  totalSize_ -= entry.size;
  totalSize_ += size;
  entry.size = size;
  removeSurplus();
}

// If the cache is too large, removes the records that were not used for longest.
void RecordCache::removeSurplus() {
  while (totalSize_ > limit_) {
    const std::string leastRecentlyUsed = entries_.back().key;  // a copy, since `remove` destroys the entry
    remove(leastRecentlyUsed);
  }
}

void RecordCache::remove(const std::string& key) {
  const auto found = index_.find(key);
  if (found == index_.end()) return;
  const auto entry = found->second;
  totalSize_ -= entry->size;
  entries_.erase(entry);
  index_.erase(found);
}

void RecordCache::clear() {
  index_.clear();
  entries_.clear();
  totalSize_ = 0;
}

}  // namespace server

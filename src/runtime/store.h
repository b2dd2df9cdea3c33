// Persistent settings: a JSON file in the user's folder, written at every change.
#pragma once

#include <filesystem>
#include <memory>
#include <string>

#include "runtime/record.h"

namespace runtime {

class Application;

class Store {
 public:
  // The file is named after `name`. Special characters are escaped, so it is always in the user's folder. A
  // damaged file counts as empty.
  Store(Application& application, const std::string& name);
  ~Store();

  // Null if there is no such key. The reference is valid until this value is removed.
  const Record& get(const std::string& key) const;
  void set(const std::string& key, Record value);  // null removes the key
  void clear();
  void copyIfNew(const Store& model);  // copies its values, unless something was stored here before

 private:
  void save() const;  // a failure is logged, and the values are kept until the program ends

  Application& application_;
  std::filesystem::path file_;
  std::unique_ptr<Record> values_;  // an object, or null before the first value; never a null pointer
};

}  // namespace runtime

// Persistent settings: a JSON file in the user's folder, written at every change.
#pragma once

#include <filesystem>
#include <string>

#include "runtime/record.h"

namespace runtime {

class Application;

class Store {
 public:
  // The file is named after `name`. Special characters are escaped, so it is always in the user's folder. A
  // damaged file counts as empty.
  Store(Application& application, const std::string& name);

  const Record& get(const std::string& key) const;  // null if there is no such key
  void set(const std::string& key, Record value);   // null removes the key
  void clear();

 private:
  void save() const;  // a failure is logged, and the values are kept until the program ends

  Application& application_;
  std::filesystem::path file_;
  RecordPtr values_;  // never a null pointer; the record is null before the first value
};

}  // namespace runtime

// Settings that last: a JSON file of the user's own, written at every change.
#pragma once

#include <filesystem>
#include <string>

#include "runtime/record.h"

namespace runtime {

class Application;

class Store {
 public:
  // The name may come from anywhere: none leads out of the folder. A damaged file counts as empty.
  Store(Application& application, const std::string& name);

  const Record& get(const std::string& key) const;  // null for an absent key
  void set(const std::string& key, Record value);   // null removes the key
  void clear();

 private:
  void save() const;  // a failure is logged, and the value holds until the end of the program

  Application& application_;
  std::filesystem::path file_;
  RecordPtr values_;
};

}  // namespace runtime

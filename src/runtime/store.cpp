#include "runtime/store.h"

#include <nlohmann/json.hpp>
#include <stdexcept>

#include "runtime/application.h"
#include "runtime/bytes.h"
#include "runtime/file.h"

namespace runtime {

Store::Store(Application& application, const std::string& name)
    : application_(application), file_(application.userFile(encodeUriComponent(name) + ".json")) {
  Record values;
  try {
    if (exists(file_)) values = runtime::parse(readFile(file_));
    if (!values.is_object() && !values.is_null()) throw std::runtime_error("not a JSON object");
  } catch (const std::exception& error) {
    application_.log.write(file_.string() + " is damaged and treated as empty: " + error.what());
    values = {};
  }
  values_ = share(std::move(values));
}

const Record& Store::get(const std::string& key) const { return member(*values_, key); }

void Store::set(const std::string& key, Record value) {
  Record values = *values_;
  if (value.is_null()) {
    if (values.is_object()) values.erase(key);
  } else {
    values[key] = std::move(value);
  }
  values_ = share(std::move(values));
  save();
}

void Store::clear() {
  values_ = share({});
  save();
}

void Store::save() const {
  try {
    create_directories(file_.parent_path());
    writeFile(file_, values_->dump(2, ' ', false, Record::error_handler_t::replace));
  } catch (const std::exception& error) {
    application_.log.once(error.what());
  }
}

}  // namespace runtime

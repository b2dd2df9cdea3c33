/*
 * Searches the entries by name or by class, and both ways end in `viewOf`, while listing the names
 * creates no view.
 */
#include "gui/registry.h"

#include <algorithm>

#include "runtime/log.h"

namespace gui {

std::vector<std::string> Registry::names() const {
  std::vector<std::string> names;
  for (const Entry& entry : entries_) names.push_back(entry.name);
  return names;
}

Symbol* Registry::find(std::string_view name) {
  const auto entry = std::ranges::find(entries_, name, &Entry::name);
  if (entry == entries_.end()) return nullptr;
  return &viewOf(*entry);
}

Symbol& Registry::get(std::type_index kind) {
  // Only the exact class given to `add` matches, not a base of it.
  const auto entry = std::ranges::find(entries_, kind, &Entry::kind);
  ASSERT(entry != entries_.end(), (std::string("no registry adds the view ") + kind.name()).c_str());
  return viewOf(*entry);
}

// Returns the entry's view, which is created when it is first needed.
Symbol& Registry::viewOf(Entry& entry) {
  // `view` stays null while `make` runs, so a constructor that looks up its own view would recurse
  // endlessly.
  if (!entry.view) entry.view = entry.make();
  return *entry.view;
}

}  // namespace gui

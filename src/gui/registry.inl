// Included by the source of a Registry, behind the headers of its views.
#include "gui/registry.h"

namespace gui {

template <class Kind>
View<Kind>::View(Registry& registry, const char* name) : AnyView(registry, name) {}

}  // namespace gui

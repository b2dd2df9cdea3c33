#include "gui/looks.h"

#include "core/colors.h"
#include "core/numbers.h"
#include "gui/gui.h"
#include "gui/text_field.h"

namespace gui {

static std::shared_ptr<runtime::Filter> filter(const core::ColorMatrix& matrix) {
  return std::make_shared<runtime::ColorFilter>(matrix.values());
}

Looks::Looks()
    : disabled(filter(core::ColorMatrix().adjustSaturation(0).adjustContrast(-0.3).adjustBrightness(0.7))),
      filter_desat100(filter(core::ColorMatrix().adjustSaturation(0))) {}

void SetDisplayObjectSelectionState(runtime::DisplayObject& object, bool selected) {
  object.color = selected ? runtime::Color(1.3F, 1.3F, 1.3F) : runtime::Color();
  object.shine = selected ? runtime::Color(0x424238) : runtime::Color(0, 0, 0);
}

void SetDialogAvailabilityDisplayState(const Looks& looks, runtime::DisplayObject& dialog, bool available) {
  ASSERT(available || dialog.filters.empty(), "it wears a filter already");
  dialog.filters.clear();
  if (!available) dialog.filters.push_back(looks.disabled);
}

void PulseTextColor(Gui& gui, TextField& text, runtime::Rgb start, runtime::Rgb target, double seconds,
                    const std::string& id) {
  const auto pulse = [weakText = text.weak_from_this(), start, target](double progress) {
    const auto text = std::static_pointer_cast<TextField>(weakText.lock());
    if (!text) return false;
    constexpr double peak = 0.4;  // the progress at which the text has the target colour
    text->setColor(runtime::mix(start, target, core::bell_curve(progress, peak)));
    return progress < 1;
  };
  if (id.empty()) {
    gui.loop.task.process(pulse, seconds);
  } else {
    gui.loop.task.namedProcess(id, pulse, seconds);
  }
}

std::string CardLevelCaption(const core::Language& language, int level) {
  return language.tr("ур. %1", "Lvl. %1", {level + 1});
}

}  // namespace gui

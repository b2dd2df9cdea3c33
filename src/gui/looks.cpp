#include "gui/looks.h"

#include <cmath>

#include "core/color_matrix.h"
#include "core/numbers.h"
#include "gui/gui.h"
#include "gui/text_field.h"

namespace gui {

static std::shared_ptr<runtime::Filter> filterOf(const core::ColorMatrix& matrix) {
  return std::make_shared<runtime::ColorFilter>(matrix.values());
}

static std::shared_ptr<runtime::Filter> makeDisabledFilter() {
  core::ColorMatrix matrix;
  matrix.adjustSaturation(0);  // makes all colours grey
  matrix.adjustContrast(-0.3);
  matrix.adjustBrightness(0.7);  // of 255
  return filterOf(matrix);
}

Looks::Looks()
    : disabled(makeDisabledFilter()), filter_desat100(filterOf(core::ColorMatrix().adjustSaturation(0))) {}

void SetDisplayObjectSelectionState(runtime::DisplayObject& object, bool selected) {
  if (selected) {
    object.color = runtime::Color(1.3F, 1.3F, 1.3F);  // multiplies the colours
    object.shine = runtime::Color(0x424238);          // is added to them
  } else {
    object.color = runtime::Color();
    object.shine = runtime::Color(0, 0, 0);
  }
}

void SetDialogAvailabilityDisplayState(const Looks& looks, runtime::DisplayObject& dialog, bool available) {
  ASSERT(available || dialog.filters.empty(), "the dialog has a filter already");
  dialog.filters.clear();
  if (!available) dialog.filters.push_back(looks.disabled);
}

void PulseTextColor(Gui& gui, TextField& text, runtime::Rgb start, runtime::Rgb target, double seconds,
                    const std::string& id) {
  // Called in each frame with a progress from 0 to 1. The pulse ends when this returns false.
  const auto pulse = [weakText = text.weak_from_this(), start, target](double progress) {
    const auto field = std::static_pointer_cast<TextField>(weakText.lock());
    if (!field) return false;  // the text has been destroyed

    constexpr double peak = 0.4;  // the progress at which the text has the target colour
    const double targetShare = core::bell_curve(progress, peak);
    field->setColor(runtime::mix(start, target, targetShare));
    return progress < 1;
  };
  if (id.empty()) {
    gui.loop.task.process(pulse, seconds);
  } else {
    gui.loop.task.namedProcess(id, pulse, seconds);
  }
}

void SetAlpha(runtime::DisplayObject& object, double alpha, double threshold) {
  const double change = std::abs(alpha - object.alpha);
  if (change >= threshold) object.alpha = alpha;
}

}  // namespace gui

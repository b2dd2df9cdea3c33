// A handle for one use of a pooled effect.
#pragma once

namespace battle {

class IRecycle;

// Effects are reused after their end. A handle only belongs to the use for which it was created: it does
// nothing once that use has ended, even if the object already shows another effect.
class EffectHandle {
 public:
  EffectHandle() = default;  // for no effect
  explicit EffectHandle(IRecycle& effect);

  bool running() const;
  IRecycle* get() const { return running() ? effect_ : nullptr; }
  void end();

 private:
  IRecycle* effect_ = nullptr;
  unsigned use_ = 0;  // compared with IRecycle::uses
};

}  // namespace battle

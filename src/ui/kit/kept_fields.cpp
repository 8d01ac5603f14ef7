#include "ui/kit/kept_fields.h"

namespace ui::kit {

void KeptFields::refill(const Texts& stored) {
  const Texts typed = changed();
  for (const auto& [key, field] : fields_) {
    if (typed.contains(key)) continue;
    read_[key] = stored.at(key);
    field.set(read_[key]);
  }
}

void KeptFields::let_go() {
  for (const auto& [key, field] : fields_) read_[key] = field.typed();
}

KeptFields::Texts KeptFields::changed() const {
  Texts changed;
  for (const auto& [key, field] : fields_) {
    const auto read = read_.find(key);
    if (field.typed() != (read == read_.end() ? "" : read->second)) changed[key] = field.typed();
  }
  return changed;
}

}  // namespace ui::kit

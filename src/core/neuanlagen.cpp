#include "core/neuanlagen.h"

#include <algorithm>

#include "base/bytes.h"

namespace tamrek_core {

Neuanlagen::Versuch Neuanlagen::beginnen(const CalendarEvent& termin) {
  const std::lock_guard lock(mutex_);
  const auto frueher = std::ranges::find(offen_, termin, &Offen::termin);
  if (frueher != offen_.end()) return {frueher->marke, true};
  return {offen_.emplace_back(termin, base::random_uuid()).marke, false};
}

void Neuanlagen::geklaert(const std::string& marke) {
  const std::lock_guard lock(mutex_);
  std::erase_if(offen_, [&](const Offen& jeder) { return jeder.marke == marke; });
}

}  // namespace tamrek_core

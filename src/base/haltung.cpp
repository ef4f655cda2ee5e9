#include "base/haltung.h"

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "base/leistung.h"
#include "base/sperre.h"

namespace tamrek::leistung {
namespace {

thread_local std::string_view taetigkeit = "sonst";

}  // namespace

Taetigkeit::Taetigkeit(std::string_view name) : vorher_(std::exchange(taetigkeit, name)) {}
Taetigkeit::~Taetigkeit() {
  taetigkeit = vorher_;
}

void gehalten(std::string_view was, std::chrono::nanoseconds dauer) {
  if (dauer < kurz_gehalten) return;
  const std::string text = std::string(was) + ": " + std::string(taetigkeit);
  // Never destroyed: other threads may write until the process is gone.
  static auto& alle = *new base::Sperre<std::map<std::string, std::chrono::nanoseconds, std::less<>>>;
  {
    const auto griff = alle.lock_trotzdem();
    auto& laengste = (*griff)[text];
    if (dauer <= laengste) return;
    laengste = dauer;
  }
  schreiben("gehalten", static_cast<uint64_t>(dauer / std::chrono::milliseconds(1)), text);
}

}  // namespace tamrek::leistung

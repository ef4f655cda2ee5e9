#include "shell/rahmen/neuigkeiten.h"

#include <utility>

namespace tamrek {

// Called with the lock held.
std::string Neuigkeiten::staende() const {
  base::Json alle = base::Json::object();
  for (const auto& [was, name] : enum_texts(Neuigkeit{}))
    alle.set(name, staende_.at(static_cast<size_t>(was)));
  return alle.write();
}

void Neuigkeiten::melden(Neuigkeit was) {
  std::unique_lock sperre(mutex_);
  ++staende_.at(static_cast<size_t>(was));
  if (wartende_.empty()) return;
  const auto wartende = std::exchange(wartende_, {});
  const std::string json = staende();
  sperre.unlock();
  for (const auto& [fenster, antworten] : wartende) antworten(json);
}

uint64_t Neuigkeiten::stand(Neuigkeit was) const {
  const std::lock_guard sperre(mutex_);
  return staende_.at(static_cast<size_t>(was));
}

void Neuigkeiten::hoeren(const std::string& fenster, std::string_view gesehen, Antworten antworten) {
  std::unique_lock sperre(mutex_);
  std::string json = staende();
  if (json == gesehen) {
    std::swap(wartende_[fenster], antworten);
    json = "null";  // for the question before
  }
  sperre.unlock();
  if (antworten) antworten(std::move(json));
}

void Neuigkeiten::vergessen(const std::string& fenster) {
  std::unique_lock sperre(mutex_);
  const auto alte = wartende_.extract(fenster);
  sperre.unlock();
  if (alte) alte.mapped()("null");
}

}  // namespace tamrek

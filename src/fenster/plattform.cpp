#include "fenster/plattform.h"

#include <algorithm>
#include <atomic>

namespace fenster {

std::string_view Anfrage::kopfzeile(std::string_view name) const {
  constexpr auto klein = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
  for (const auto& [eigener, wert] : kopf)
    if (std::ranges::equal(eigener, name, {}, klein, klein)) return wert;
  return "";
}

struct Antworter::Stand {
  std::function<void(Antwort)> senden;
  std::atomic<bool> benutzt = false;

  explicit Stand(std::function<void(Antwort)> f) : senden(std::move(f)) {}
  ~Stand() {
    if (!benutzt) senden({500, {}, ""});
  }
};

Antworter::Antworter(std::function<void(Antwort)> senden)
    : stand_(std::make_shared<Stand>(std::move(senden))) {}

void Antworter::operator()(Antwort antwort) const {
  if (!stand_->benutzt.exchange(true)) stand_->senden(std::move(antwort));
}

}  // namespace fenster

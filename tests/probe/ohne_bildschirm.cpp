#include "probe/ohne_bildschirm.h"

namespace probe {

OhneBildschirm::OhneBildschirm(std::function<void()> bereit, std::string browserliste)
    : bereit_(std::move(bereit)), browserliste_(std::move(browserliste)) {}

void OhneBildschirm::anfragen(const std::string& schema, fenster::Anfrage anfrage,
                              fenster::Antworter antworten) {
  // On the main thread, as the window asks.
  posten([this, schema, anfrage = std::move(anfrage), antworten = std::move(antworten)] {
    fenster::Schema bedienen;
    {
      const std::lock_guard sperre(mutex_);
      if (auto gefunden = schemata_.find(schema); gefunden != schemata_.end()) bedienen = gefunden->second;
    }
    if (bedienen)
      bedienen(anfrage, antworten);
    else
      antworten({404, {}, ""});
  });
}

std::vector<Ereignis> OhneBildschirm::ereignisse() {
  const std::lock_guard sperre(mutex_);
  return std::exchange(ereignisse_, {});
}

void OhneBildschirm::beenden() {
  const std::lock_guard sperre(mutex_);
  fenster_.clear();
  neues_.notify_all();
}

void OhneBildschirm::schema(std::string name, fenster::Schema bedienen) {
  const std::lock_guard sperre(mutex_);
  schemata_[std::move(name)] = std::move(bedienen);
}

std::expected<void, std::string> OhneBildschirm::oeffnen(const fenster::Fenster& fenster) {
  const std::lock_guard sperre(mutex_);
  if (!fenster_.insert(fenster.label).second)
    return std::unexpected("a window with label `" + fenster.label + "` already exists");
  ereignisse_.push_back(
      {.art = "fenster_offen", .fenster = fenster.label, .seite = fenster.seite, .titel = fenster.titel});
  return {};
}

std::expected<void, std::string> OhneBildschirm::schliessen(const std::string& label) {
  const std::lock_guard sperre(mutex_);
  if (!fenster_.erase(label)) return std::unexpected("window not found");
  ereignisse_.push_back({.art = "fenster_zu", .fenster = label});
  neues_.notify_all();
  return {};
}

std::expected<void, std::string> OhneBildschirm::datei_ziehen(const std::string& label,
                                                              const std::filesystem::path& datei) {
  const std::lock_guard sperre(mutex_);
  ereignisse_.push_back({.art = "gezogen", .fenster = label, .ziel = datei.string()});
  return {};
}

std::expected<void, std::string> OhneBildschirm::im_system_oeffnen(const std::string& ziel) {
  const std::lock_guard sperre(mutex_);
  ereignisse_.push_back({.art = "im_system", .ziel = ziel});
  if (!browserliste_.empty() && (ziel.starts_with("https://") || ziel.starts_with("http://")))
    std::ofstream(browserliste_, std::ios::app) << ziel << std::endl;
  return {};
}

bool OhneBildschirm::melden(const std::string& titel, const std::string& text) {
  const std::lock_guard sperre(mutex_);
  ereignisse_.push_back({.art = "meldung", .titel = titel, .text = text});
  return true;
}

bool OhneBildschirm::posten(std::function<void()> aufgabe) {
  const std::lock_guard sperre(mutex_);
  if (beendet_) return false;
  aufgaben_.push_back(std::move(aufgabe));
  neues_.notify_all();
  return true;
}

std::expected<void, std::string> OhneBildschirm::laufen() {
  bereit_();
  std::unique_lock sperre(mutex_);
  while (true) {
    neues_.wait(sperre, [this] { return !aufgaben_.empty() || fenster_.empty(); });
    if (fenster_.empty()) break;
    const auto aufgabe = std::move(aufgaben_.front());
    aufgaben_.pop_front();
    sperre.unlock();
    aufgabe();
    sperre.lock();
  }
  beendet_ = true;
  return {};
}

}  // namespace probe

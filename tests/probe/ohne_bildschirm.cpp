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
  schluss_ = true;
  fenster_.clear();
  wecken();
}

// The loop looks again whether windows are left.
void OhneBildschirm::wecken() {
  aufgaben_.emplace_back([] {});
  neues_.notify_all();
}

void OhneBildschirm::schema(std::string name, fenster::Schema bedienen) {
  const std::lock_guard sperre(mutex_);
  schemata_[std::move(name)] = std::move(bedienen);
}

std::expected<void, std::string> OhneBildschirm::oeffnen(const fenster::Fenster& fenster) {
  const std::lock_guard sperre(mutex_);
  if (schluss_) return {};  // nobody is left who could close it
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
  wecken();
  return {};
}

std::vector<std::string> OhneBildschirm::offene() {
  const std::lock_guard sperre(mutex_);
  return {fenster_.begin(), fenster_.end()};
}

std::expected<void, std::string> OhneBildschirm::nach_vorn(const std::string& label, const std::string&,
                                                           const std::string&) {
  const std::lock_guard sperre(mutex_);
  if (!fenster_.contains(label)) return std::unexpected("window not found");
  ereignisse_.push_back({.art = "fenster_vorn", .fenster = label});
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

std::expected<void, std::string> OhneBildschirm::laufen(const std::function<bool()>& fertig) {
  bereit_();
  std::unique_lock sperre(mutex_);
  while (true) {
    if (aufgaben_.empty()) {
      const bool alle_zu = fenster_.empty();
      sperre.unlock();
      const bool ende = alle_zu && fertig();
      sperre.lock();
      if (ende && fenster_.empty() && aufgaben_.empty()) break;
      neues_.wait(sperre, [this] { return !aufgaben_.empty(); });
    }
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

#include <array>
#include <set>

#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "app/texte.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "store/adressen.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"

// The user's preferences.
namespace tamrek_app {

using tamrek_store::Store;
using Palette = std::map<std::string, std::string>;
using Wert = std::optional<std::string>;

namespace {

constexpr std::array<std::string_view, 9> vorgabefarben = {
    "#d96a6a", "#d9975f", "#c9b458", "#6fbf73", "#5fa9d9", "#8f7fd9", "#d97fb8", "#5fc2b8", "#9aa3ad"};

std::string_view vorgabefarbe(std::string_view kategorie) {
  size_t summe = 0;
  for (const char zeichen : kategorie) summe += static_cast<unsigned char>(zeichen);
  return vorgabefarben[summe % vorgabefarben.size()];
}

std::string_view schalter(bool an) {
  return an ? "1" : "0";
}

// An unreadable palette counts as empty, so that the next change mends it.
Result<Palette> palette(tamrek_store::Store& store, std::string_view schluessel) {
  const Wert text = TRY(meta(store, schluessel));
  return base::from_json<Palette>(text.value_or("{}")).value_or(Palette());
}

}  // namespace

// ---- switches

Result<bool> klick_liest(Store& store) {
  return TRY(meta(store, "klick_liest")) != "0";
}
Result<void> klick_liest_setzen(Store& store, bool an) {
  return set_meta(store, "klick_liest", schalter(an));
}

Result<bool> telefon_waehlt(Store& store) {
  return TRY(meta(store, "telefon_waehlt")) == "1";
}
Result<void> telefon_waehlt_setzen(Store& store, bool an) {
  return set_meta(store, "telefon_waehlt", schalter(an));
}

Result<bool> meldungen_an(Store& store) {
  return TRY(meta(store, "meldungen_an")) != "0";
}
Result<void> meldungen_setzen(Store& store, bool an) {
  return set_meta(store, "meldungen_an", schalter(an));
}

Result<bool> meldungen_fuer(Store& store, std::string_view konto) {
  if (!TRY(meldungen_an(store))) return false;
  return TRY(konto_wert(store, konto, "meldungen_an")) != "0";
}
Result<void> meldungen_fuer_setzen(Store& store, std::string_view konto, bool an) {
  return set_konto_wert(store, konto, "meldungen_an", schalter(an));
}

Result<std::vector<MeldungKontoDto>> meldungen_postfaecher(Store& store) {
  std::vector<MeldungKontoDto> postfaecher;
  for (KontoDto& konto : TRY(konten_uebersicht(store))) {
    const bool an = TRY(konto_wert(store, konto.adresse, "meldungen_an")) != "0";
    postfaecher.push_back({std::move(konto.adresse), std::move(konto.name), an});
  }
  return postfaecher;
}

// ---- colours

Result<Palette> kalender_farben(Store& store) {
  return palette(store, "kalender_farben");
}

Result<void> kalender_farbe_setzen(Store& store, std::string_view kalender,
                                   const std::optional<std::string>& farbe) {
  const std::string schluessel(base::trim(kalender));
  if (schluessel.empty()) return std::unexpected(ApiError::ungueltig("Kein Kalender genannt."));
  Palette farben = TRY(kalender_farben(store));
  const std::string neu(farbe ? base::trim(*farbe) : "");
  if (neu.empty())
    farben.erase(schluessel);
  else if (ist_farbwert(neu))
    farben[schluessel] = base::lower_ascii(neu);
  else
    return std::unexpected(ApiError::ungueltig("„" + neu + "“ ist keine Farbe der Form #rrggbb."));
  return set_meta(store, "kalender_farben", base::to_json(farben));
}

Result<std::vector<KategorieDto>> kategorie_farben(Store& store) {
  const Palette farben = TRY(palette(store, "kategorie_farben"));
  std::set<std::string> namen;
  for (const auto& [name, farbe] : farben) namen.insert(name);
  for (const std::string& name : TRY(kategorien_in_gebrauch(store))) namen.insert(name);
  std::vector<KategorieDto> kategorien;
  for (const std::string& name : namen) {
    const auto gewaehlt = farben.find(name);
    if (gewaehlt != farben.end())
      kategorien.push_back({name, gewaehlt->second, true});
    else
      kategorien.push_back({name, std::string(vorgabefarbe(name)), false});
  }
  return kategorien;
}

Result<void> kategorie_farbe_setzen(Store& store, std::string_view name, std::string_view farbe) {
  name = base::trim(name);
  if (name.empty()) return std::unexpected(ApiError::ablage("Eine Kategorie braucht einen Namen."));
  Palette farben = TRY(palette(store, "kategorie_farben"));
  farben[std::string(name)] = farbe;
  return set_meta(store, "kategorie_farben", base::to_json(farben));
}

Result<void> kategorie_vergessen(Store& store, std::string_view name) {
  Palette farben = TRY(palette(store, "kategorie_farben"));
  farben.erase(std::string(name));
  TRY(kategorie_austragen(store, name));
  return set_meta(store, "kategorie_farben", base::to_json(farben));
}

// ---- others

Result<std::string> rueckmeldung_ziel(Store& store) {
  return TRY(meta(store, "rueckmeldung_ziel")).value_or("");
}
Result<void> rueckmeldung_ziel_setzen(Store& store, std::string_view ziel) {
  return set_meta(store, "rueckmeldung_ziel", base::trim(ziel));
}

namespace {

// None yet: what is chosen then is kept for when there is one.
Result<std::vector<std::string>> aufbewahrende(Store& store) {
  std::vector<std::string> konten = TRY(accounts(store));
  if (konten.empty()) konten.emplace_back();
  return konten;
}

bool kuerzer(uint32_t tage, uint32_t als) {
  return tage && (!als || tage < als);
}

}  // namespace

Result<uint32_t> kuerzeste_aufbewahrung(Store& store) {
  uint32_t kuerzeste = 0;
  for (const std::string& konto : TRY(aufbewahrende(store)))
    if (const uint32_t tage = TRY(aufbewahrung(store, konto)); kuerzer(tage, kuerzeste)) kuerzeste = tage;
  return kuerzeste;
}
Result<void> set_aufbewahrung(Store& store, uint32_t tage) {
  for (const std::string& konto : TRY(aufbewahrende(store))) TRY(aufbewahrung_setzen(store, konto, tage));
  return {};
}
Result<uint64_t> aufbewahrung_loescht(Store& store, uint32_t tage, int64_t jetzt) {
  uint64_t anzahl = 0;
  for (const std::string& konto : TRY(accounts(store)))
    if (kuerzer(tage, TRY(aufbewahrung(store, konto))))
      anzahl += TRY(messages_older_than(store, konto, jetzt - tage * tamrek_core::zeit::tag_ms));
  return anzahl;
}

}  // namespace tamrek_app

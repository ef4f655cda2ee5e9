#include <array>
#include <set>

#include "app/dto/konto.h"
#include "app/konto.h"
#include "app/leser.h"
#include "app/leser/texte.h"
#include "app/sicht_dto.h"
#include "base/unicode.h"

// The user's preferences.
namespace tamrek_app {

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
  const Wert text = TRY(store.meta(schluessel));
  return base::from_json<Palette>(text.value_or("{}")).value_or(Palette());
}

}  // namespace

bool ist_farbwert(std::string_view text) {
  return text.size() == 7 && text[0] == '#' &&
         text.find_first_not_of("0123456789abcdefABCDEF", 1) == text.npos;
}

// ---- switches

Result<bool> Leser::klick_liest() {
  return TRY(store_.meta("klick_liest")) != "0";
}
Result<void> Leser::klick_liest_setzen(bool an) {
  return store_.set_meta("klick_liest", schalter(an));
}

Result<bool> Leser::telefon_waehlt() {
  return TRY(store_.meta("telefon_waehlt")) == "1";
}
Result<void> Leser::telefon_waehlt_setzen(bool an) {
  return store_.set_meta("telefon_waehlt", schalter(an));
}

Result<bool> Leser::meldungen_an() {
  return TRY(store_.meta("meldungen_an")) != "0";
}
Result<void> Leser::meldungen_setzen(bool an) {
  return store_.set_meta("meldungen_an", schalter(an));
}

Result<bool> Leser::meldungen_fuer(std::string_view konto) {
  if (!TRY(meldungen_an())) return false;
  return TRY(store_.konto_wert(konto, "meldungen_an")) != "0";
}
Result<void> Leser::meldungen_fuer_setzen(std::string_view konto, bool an) {
  return store_.set_konto_wert(konto, "meldungen_an", schalter(an));
}

Result<std::vector<MeldungKontoDto>> Leser::meldungen_postfaecher() {
  std::vector<MeldungKontoDto> postfaecher;
  for (KontoDto& konto : TRY(konten_uebersicht())) {
    const bool an = TRY(store_.konto_wert(konto.adresse, "meldungen_an")) != "0";
    postfaecher.push_back({std::move(konto.adresse), std::move(konto.name), an});
  }
  return postfaecher;
}

// ---- colours

Result<Palette> Leser::kalender_farben() {
  return palette(store_, "kalender_farben");
}

Result<void> Leser::kalender_farbe_setzen(std::string_view kalender,
                                          const std::optional<std::string>& farbe) {
  const std::string schluessel(base::trim(kalender));
  if (schluessel.empty()) return std::unexpected(ApiError::ungueltig("Kein Kalender genannt."));
  Palette farben = TRY(kalender_farben());
  const std::string neu(farbe ? base::trim(*farbe) : "");
  if (neu.empty())
    farben.erase(schluessel);
  else if (ist_farbwert(neu))
    farben[schluessel] = base::lower_ascii(neu);
  else
    return std::unexpected(ApiError::ungueltig("„" + neu + "“ ist keine Farbe der Form #rrggbb."));
  return store_.set_meta("kalender_farben", base::to_json(farben));
}

Result<std::vector<KategorieDto>> Leser::kategorie_farben() {
  TRY(store_.kategorien_nachtragen());
  const Palette farben = TRY(palette(store_, "kategorie_farben"));
  std::set<std::string> namen;
  for (const auto& [name, farbe] : farben) namen.insert(name);
  for (const std::string& name : TRY(store_.kategorien_in_gebrauch())) namen.insert(name);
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

Result<void> Leser::kategorie_farbe_setzen(std::string_view name, std::string_view farbe) {
  name = base::trim(name);
  if (name.empty()) return std::unexpected(ApiError::ablage("Eine Kategorie braucht einen Namen."));
  Palette farben = TRY(palette(store_, "kategorie_farben"));
  farben[std::string(name)] = farbe;
  return store_.set_meta("kategorie_farben", base::to_json(farben));
}

Result<void> Leser::kategorie_vergessen(std::string_view name) {
  Palette farben = TRY(palette(store_, "kategorie_farben"));
  farben.erase(std::string(name));
  return store_.set_meta("kategorie_farben", base::to_json(farben));
}

// ---- others

Result<std::string> Leser::rueckmeldung_ziel() {
  return TRY(store_.meta("rueckmeldung_ziel")).value_or("");
}
Result<void> Leser::rueckmeldung_ziel_setzen(std::string_view ziel) {
  return store_.set_meta("rueckmeldung_ziel", base::trim(ziel));
}

Result<uint32_t> Leser::aufbewahrung() {
  return TRY(sicht()).aufbewahrung();
}
Result<void> Leser::set_aufbewahrung(uint32_t tage) {
  for (const std::string& konto : TRY(store_.accounts())) TRY(aufbewahrung_setzen(store_, konto, tage));
  return {};
}
Result<uint64_t> Leser::aufbewahrung_loescht(int64_t grenze) {
  uint64_t anzahl = 0;
  for (const std::string& konto : TRY(store_.accounts()))
    anzahl += TRY(store_.messages_older_than(konto, grenze));
  return anzahl;
}

}  // namespace tamrek_app

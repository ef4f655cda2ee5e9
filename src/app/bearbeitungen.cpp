#include "app/bearbeitungen.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <fstream>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/leistung.h"
#include "base/try.h"

namespace tamrek_app {
namespace {

namespace fs = std::filesystem;
namespace leistung = tamrek::leistung;

constexpr uint64_t mb = 1 << 20;
constexpr uint64_t zusammen_hoechstens = 400 * mb;
constexpr size_t hoechstzahl = 64;
constexpr int64_t hoechstalter = 12 * 60 * 60 * 1000;

std::unexpected<ApiError> ablehnung(const std::string& text) {
  return std::unexpected(ApiError::ablage(text));
}

std::string neuer_schluessel(const std::string& name, int64_t jetzt) {
  static std::atomic<unsigned long> lauf = 0;
  std::string quelle = name;
  for (int bits = 0; bits < 64; bits += 8)
    quelle += static_cast<char>(static_cast<uint64_t>(jetzt) >> bits & 0xff);
  char zahl[17];
  std::snprintf(zahl, sizeof zahl, "%04lx", lauf++);
  return base::fnv1a_hex(quelle) + zahl;
}

}  // namespace

Bearbeitungen::Bearbeitungen(fs::path ordner, std::function<void()> geaendert)
    : ordner_(std::move(ordner)), geaendert_(std::move(geaendert)) {
  wiederfinden();
}

// A file begins with a line that says what the rest is.
void Bearbeitungen::wiederfinden() {
  auto tabelle = tabelle_.lock_trotzdem();
  std::error_code fehler;
  for (fs::directory_iterator i(ordner_, fehler); !fehler && i != fs::directory_iterator();
       i.increment(fehler)) {
    std::ifstream datei(i->path(), std::ios::binary);
    std::string zeile;
    if (i->path().extension() == ".neu" || !std::getline(datei, zeile)) continue;
    auto angaben = base::from_json<Angaben>(zeile);
    std::error_code unlesbar;
    const uint64_t groesse = fs::file_size(i->path(), unlesbar);
    if (!angaben || unlesbar || groesse <= zeile.size() + 1) {
      leistung::fehler("Ein bearbeitetes Dokument ist unlesbar: „" + i->path().string() + "“");
      continue;
    }
    tabelle->sitzungen.emplace(
        i->path().filename().string(),
        Sitzung{.angaben = std::move(*angaben), .groesse = groesse - zeile.size() - 1, .fassung = 1});
  }
}

Result<std::string> Bearbeitungen::inhalt_von(const std::string& schluessel, const Sitzung& sitzung) const {
  if (sitzung.inhalt) return *sitzung.inhalt;
  auto inhalt = base::datei_lesen(datei(schluessel));
  if (!inhalt) return ablehnung("„" + sitzung.angaben.name + "“ liess sich nicht lesen: " + inhalt.error());
  inhalt->erase(0, inhalt->find('\n') + 1);
  return std::move(*inhalt);
}

Result<Bearbeitungen::Sitzung> Bearbeitungen::finden(const std::string& schluessel) const {
  auto tabelle = tabelle_.lock();
  if (!tabelle)
    return ablehnung(
        "Die Ablage der Editor-Sitzungen ist nicht mehr lesbar — bitte das Editor-Fenster neu öffnen.");
  const auto gefunden = (*tabelle)->sitzungen.find(schluessel);
  if (gefunden != (*tabelle)->sitzungen.end() && gefunden->second.uebergeben.empty()) return gefunden->second;

  std::string grund = "Vielleicht wurde sie schon angehängt oder verworfen.";
  for (const auto& weg : (*tabelle)->weggeraeumt)
    if (weg.schluessel == schluessel)
      grund =
          weg.grund == Grund::abgelaufen
              ? "Es stand länger als 12 Stunden offen, und so lange wird eine Bearbeitung nicht aufgehoben."
              : "Es waren zu viele Editor-Fenster gleichzeitig offen — zusammen mehr als 400 MB, und dann "
                "weicht das älteste. Mit weniger offenen Fenstern passiert das nicht.";
  return ablehnung("Zu diesem Editor-Fenster liegt keine Sitzung mehr vor (" + schluessel + "). " + grund +
                   " Schliesse das Fenster und öffne die Datei neu.");
}

// Only documents go that nobody would miss.
void Bearbeitungen::platz_schaffen(Tabelle& tabelle, uint64_t bytes, int64_t jetzt) {
  auto& sitzungen = tabelle.sitzungen;
  const auto wegraeumen = [&](auto sitzung, Grund grund) {
    tabelle.weggeraeumt.emplace_back(sitzung->first, grund, std::move(sitzung->second.angaben));
    if (tabelle.weggeraeumt.size() > hoechstzahl) tabelle.weggeraeumt.pop_front();
    return sitzungen.erase(sitzung);
  };
  for (auto i = sitzungen.begin(); i != sitzungen.end();)
    i = i->second.schutzlos() && jetzt - i->second.angaben.angelegt >= hoechstalter
            ? wegraeumen(i, Grund::abgelaufen)
            : std::next(i);
  while (true) {
    uint64_t belegt = bytes;
    size_t zahl = 0;
    auto aelteste = sitzungen.end();
    for (auto i = sitzungen.begin(); i != sitzungen.end(); ++i) {
      if (i->second.inhalt) belegt += i->second.groesse;
      if (!i->second.schutzlos()) continue;
      ++zahl;
      if (aelteste == sitzungen.end() || i->second.angaben.angelegt < aelteste->second.angaben.angelegt)
        aelteste = i;
    }
    if (aelteste == sitzungen.end() || (zahl < hoechstzahl && belegt <= zusammen_hoechstens)) return;
    wegraeumen(aelteste, Grund::verdraengt);
  }
}

Result<std::string> Bearbeitungen::beginnen(Dokument dokument, Herkunft herkunft, int64_t jetzt) {
  const uint64_t groesse = dokument.inhalt.size();
  if (groesse > dokument_hoechstens)
    return ablehnung("„" + dokument.name + "“ ist " + std::to_string(groesse / mb) +
                     " MB gross — der eingebaute Editor nimmt bis 60 MB." + std::string(18, ' ') +
                     "Öffne die Datei im Standardprogramm.");
  if (groesse == 0) return ablehnung("„" + dokument.name + "“ ist leer — da gibt es nichts zu bearbeiten.");

  const std::string schluessel = neuer_schluessel(dokument.name, jetzt);
  std::optional<std::string> summe;
  if (herkunft.pfad) summe = base::fnv1a_hex(dokument.inhalt);
  const std::lock_guard aendern(aendern_);  // a document that is just being saved must not give way
  auto tabelle = tabelle_.lock_trotzdem();
  platz_schaffen(*tabelle, groesse, jetzt);
  tabelle->sitzungen.emplace(
      schluessel, Sitzung{.angaben = {.name = std::move(dokument.name),
                                      .art = std::move(dokument.art),
                                      .nachricht = std::move(herkunft.nachricht),
                                      .konto = std::move(herkunft.konto),
                                      .angelegt = jetzt,
                                      .anhang = std::move(herkunft.anhang),
                                      .pfad = std::move(herkunft.pfad),
                                      .summe = std::move(summe)},
                          .groesse = groesse,
                          .inhalt = std::make_shared<const std::string>(std::move(dokument.inhalt))});
  return schluessel;
}

BearbeitungStandDto Bearbeitungen::als_dto(const std::string& schluessel, const Sitzung& sitzung) {
  const Angaben& angaben = sitzung.angaben;
  std::optional<std::string> quelle = angaben.pfad;
  if (!quelle && angaben.nachricht) quelle = *angaben.nachricht + "/" + angaben.anhang.value_or("");
  return {.schluessel = schluessel,
          .name = angaben.name,
          .art = angaben.art,
          .gespeichert = sitzung.fassung > 0,
          .groesse = sitzung.groesse,
          .nachricht = angaben.nachricht,
          .konto = angaben.konto,
          .gesichert = !sitzung.inhalt || sitzung.abgelegt,
          .quelle = std::move(quelle),
          .pfad = angaben.pfad};
}

Result<BearbeitungStandDto> Bearbeitungen::stand(const std::string& schluessel) const {
  return als_dto(schluessel, TRY(finden(schluessel)));
}

std::vector<BearbeitungStandDto> Bearbeitungen::offene() const {
  std::vector<std::pair<int64_t, BearbeitungStandDto>> alle;
  const auto tabelle = tabelle_.lock_trotzdem();
  for (const auto& [schluessel, sitzung] : tabelle->sitzungen)
    if (!sitzung.schutzlos() && sitzung.uebergeben.empty())
      alle.emplace_back(sitzung.angaben.angelegt, als_dto(schluessel, sitzung));
  std::ranges::stable_sort(alle, {}, [](const auto& eine) { return eine.first; });
  std::vector<BearbeitungStandDto> dtos;
  for (auto& [_, dto] : alle) dtos.push_back(std::move(dto));
  return dtos;
}

Result<Bearbeitungen::Dokument> Bearbeitungen::quelle(const std::string& schluessel) const {
  Sitzung sitzung = TRY(finden(schluessel));
  return Dokument{sitzung.angaben.name, sitzung.angaben.art, TRY(inhalt_von(schluessel, sitzung)),
                  sitzung.fassung};
}

bool Bearbeitungen::sichern(const std::string& schluessel, const Angaben& angaben,
                            const std::string& inhalt) const {
  std::error_code egal;  // writing will say what is wrong
  fs::create_directories(ordner_, egal);
  const auto gesichert = base::datei_ersetzen(datei(schluessel), base::to_json(angaben) + "\n" + inhalt);
  if (!gesichert)
    leistung::fehler("Ein bearbeitetes Dokument bleibt nur im Arbeitsspeicher: " + gesichert.error());
  return gesichert.has_value();
}

void Bearbeitungen::nachsichern() {
  const std::lock_guard aendern(aendern_);
  auto offen = tabelle_.lock_trotzdem()->sitzungen;
  std::erase_if(offen, [](const auto& eine) { return eine.second.schutzlos() || !eine.second.inhalt; });
  for (const auto& [schluessel, sitzung] : offen)
    if (sichern(schluessel, sitzung.angaben, *sitzung.inhalt))
      tabelle_.lock_trotzdem()->sitzungen.at(schluessel).inhalt = nullptr;
}

void Bearbeitungen::wiederbeleben(const std::string& schluessel) {
  auto tabelle = tabelle_.lock_trotzdem();
  auto& weg = tabelle->weggeraeumt;
  const auto gefunden = std::ranges::find(weg, schluessel, &Tabelle::Weggeraeumt::schluessel);
  if (gefunden == weg.end()) return;
  tabelle->sitzungen.emplace(schluessel, Sitzung{.angaben = std::move(gefunden->angaben)});
  weg.erase(gefunden);
}

Result<void> Bearbeitungen::ergebnis_ablegen(const std::string& schluessel, std::string inhalt) {
  const std::lock_guard aendern(aendern_);
  if (!inhalt.empty()) wiederbeleben(schluessel);
  const Sitzung sitzung = TRY(finden(schluessel));
  if (inhalt.empty())
    return ablehnung("Der Editor hat für „" + sitzung.angaben.name +
                     "“ eine leere Datei abgeliefert — das wird nicht angehängt.");
  const bool gesichert = sichern(schluessel, sitzung.angaben, inhalt);

  auto tabelle = tabelle_.lock_trotzdem();
  Sitzung& neu = tabelle->sitzungen.at(schluessel);
  neu.groesse = inhalt.size();
  neu.inhalt = gesichert ? nullptr : std::make_shared<const std::string>(std::move(inhalt));
  neu.abgelegt = false;
  ++neu.fassung;
  geaendert_();
  return {};
}

Result<Bearbeitungen::Dokument> Bearbeitungen::ergebnis(const std::string& schluessel) const {
  Dokument dokument = TRY(quelle(schluessel));
  if (dokument.fassung == 0)
    return ablehnung("„" + dokument.name +
                     "“ wurde im Editor noch nicht gespeichert — erst dort speichern, dann ablegen.");
  return dokument;
}

bool Bearbeitungen::fremd_geaendert(const std::string& schluessel, std::string_view auf_platte) {
  const std::string summe = base::fnv1a_hex(auf_platte);
  auto tabelle = tabelle_.lock_trotzdem();
  const auto gefunden = tabelle->sitzungen.find(schluessel);
  if (gefunden == tabelle->sitzungen.end()) return false;
  return std::exchange(gefunden->second.angaben.summe, summe) != summe;
}

void Bearbeitungen::abgelegt(const std::string& schluessel, Dokument dokument, std::string pfad) {
  const std::lock_guard aendern(aendern_);
  auto tabelle = tabelle_.lock_trotzdem();
  const auto gefunden = tabelle->sitzungen.find(schluessel);
  if (gefunden == tabelle->sitzungen.end()) return;
  Sitzung& sitzung = gefunden->second;
  sitzung.angaben.pfad = std::move(pfad);
  sitzung.angaben.summe = base::fnv1a_hex(dokument.inhalt);
  if (sitzung.fassung != dokument.fassung || !sitzung.uebergeben.empty()) return;  // saved again meanwhile
  sitzung.abgelegt = true;
  sitzung.inhalt = std::make_shared<const std::string>(std::move(dokument.inhalt));
  std::error_code egal;
  fs::remove(datei(schluessel), egal);
  geaendert_();
}

Result<std::string> Bearbeitungen::abschliessen(
    const std::string& schluessel, const std::function<Result<std::string>(Dokument)>& anhaengen) {
  const std::lock_guard aendern(aendern_);
  Dokument dokument = TRY(quelle(schluessel));
  if (dokument.fassung == 0)
    return ablehnung("„" + dokument.name +
                     "“ wurde im Editor noch nicht gespeichert — erst speichern, dann anhängen.");
  std::string marke = TRY(anhaengen(std::move(dokument)));
  tabelle_.lock_trotzdem()->sitzungen.at(schluessel).uebergeben = marke;
  geaendert_();
  return marke;
}

template <class F>
void Bearbeitungen::mit_marke(const std::string& marke, F tun) {
  if (marke.empty()) return;
  const std::lock_guard aendern(aendern_);
  auto tabelle = tabelle_.lock_trotzdem();
  const auto gefunden = std::ranges::find(tabelle->sitzungen, marke,
                                          [](const auto& eintrag) { return eintrag.second.uebergeben; });
  if (gefunden == tabelle->sitzungen.end()) return;
  tun(tabelle->sitzungen, gefunden);
  geaendert_();
}

void Bearbeitungen::versandt(const std::string& marke) {
  mit_marke(marke, [this](auto& sitzungen, auto sitzung) {
    std::error_code egal;
    fs::remove(datei(sitzung->first), egal);
    sitzungen.erase(sitzung);
  });
}

void Bearbeitungen::zurueckgeben(const std::string& marke) {
  mit_marke(marke, [](auto&, auto sitzung) { sitzung->second.uebergeben.clear(); });
}

void Bearbeitungen::verwerfen(const std::string& schluessel) {
  const std::lock_guard aendern(aendern_);
  auto tabelle = tabelle_.lock_trotzdem();
  const auto gefunden = tabelle->sitzungen.find(schluessel);
  if (gefunden == tabelle->sitzungen.end() || !gefunden->second.uebergeben.empty()) return;
  std::error_code egal;
  fs::remove(datei(schluessel), egal);
  tabelle->sitzungen.erase(gefunden);
  geaendert_();
}

}  // namespace tamrek_app

#include "shell/dateien/schriften.h"

#include <cstdlib>

#include "base/datei.h"
#include "base/result.h"
#include "base/zeit.h"

namespace tamrek {
namespace {

namespace katalog = tamrek_dokument::schriftkatalog;
namespace fs = std::filesystem;
using std::string;
using tamrek_plugin::Geladen;

constexpr size_t fruehere_hoechstens = 4;

fs::path wurzel(const fs::path& datenverzeichnis) {
  if (const char* ort = std::getenv("TAMREK_SCHRIFTEN")) return ort;
  if (const char* eigene = std::getenv("LOCALAPPDATA")) return fs::path(eigene) / "TAMREK" / "schriften";
  return datenverzeichnis / "schriften";  // the list is a script, so others must not write it
}

struct Paketliste {
  string text, paket, summe;
};

Result<Paketliste> paketliste(const Geladen& editor) {
  const fs::path datei = editor.ordner / "sdkjs" / "common" / "AllFonts.js";
  auto text = base::datei_lesen(datei);
  if (!text)
    return std::unexpected(tamrek_plugin::gezeigt(datei) + " liess sich nicht lesen: " + text.error());
  string summe = katalog::paket_summe(*text);
  return Paketliste{std::move(*text), editor.manifest.kennung + " " + editor.manifest.fassung,
                    std::move(summe)};
}

// These errors are shown as those of everything that is stored.
template <class T>
Result<T> als_ablage(base::Result<T> ergebnis) {
  if (!ergebnis) return std::unexpected("Ablage: " + ergebnis.error());
  return ergebnis;
}

}  // namespace

Schriften::Schriften(const fs::path& datenverzeichnis) : wurzel_(wurzel(datenverzeichnis)) {}

SchriftenStandDto Schriften::stand() const {
  SchriftenStandDto dto{.ordner = tamrek_plugin::gezeigt(wurzel_)};
  for (const fs::path& ordner : katalog::ordner()) dto.quellen.push_back(tamrek_plugin::gezeigt(ordner));
  if (const auto aktuell = staende_.lock_trotzdem()->aktuell) {
    dto.da = true;
    dto.familien = aktuell->neue_familien;
    dto.dateien = aktuell->neue_dateien;
  }
  return dto;
}

void Schriften::abloesen(std::optional<katalog::Katalog> neuer) {
  std::shared_ptr<Stand> stand;
  if (neuer) {
    stand =
        std::make_shared<Stand>(Stand{std::move(neuer->text), {}, neuer->neue_familien, neuer->neue_dateien});
    for (auto& datei : neuer->dateien) stand->dateien.emplace(datei.id, datei);
  }
  auto staende = staende_.lock_trotzdem();
  if (staende->aktuell) staende->fruehere.push_front(staende->aktuell);
  if (staende->fruehere.size() > fruehere_hoechstens) staende->fruehere.pop_back();
  staende->aktuell = std::move(stand);
}

void Schriften::wiederfinden(const Geladen& editor) {
  const std::lock_guard bauen(bauen_);
  const auto liste = paketliste(editor);
  if (!liste || staende_.lock_trotzdem()->aktuell) return;
  if (auto abgelegt = katalog::abgelegt_holen(wurzel_, liste->paket, liste->summe))
    abloesen(std::move(abgelegt));
}

Result<SchriftenStandDto> Schriften::bauen(const Geladen& editor, const katalog::Fortschritt& fortschritt) {
  const std::lock_guard bauen(bauen_);
  const Paketliste liste = TRY(paketliste(editor));
  if (katalog::ordner().empty())
    return std::unexpected("Auf diesem Rechner ist kein Schriftordner zu finden.");
  const string kennzeichen = katalog::kennzeichen(now_ms());
  auto neuer = TRY(als_ablage(
      katalog::erzeugen(liste.text, editor.ordner / "fonts", katalog::dateien(), kennzeichen, fortschritt)));
  TRY(als_ablage(katalog::ablegen(wurzel_, neuer, kennzeichen, liste.paket, liste.summe)));
  auto klagen = std::move(neuer.klagen);
  abloesen(std::move(neuer));
  SchriftenStandDto dto = stand();
  dto.klagen = std::move(klagen);
  return dto;
}

Result<SchriftenStandDto> Schriften::verwerfen() {
  const std::lock_guard bauen(bauen_);
  TRY(als_ablage(katalog::verwerfen(wurzel_)));
  abloesen(std::nullopt);
  return stand();
}

std::optional<string> Schriften::katalog() const {
  const auto aktuell = staende_.lock_trotzdem()->aktuell;
  if (!aktuell) return std::nullopt;
  return aktuell->text;
}

std::optional<Result<string>> Schriften::datei(const string& id, const Geladen* editor) {
  const auto eintrag = [&]() -> std::optional<katalog::Eintrag> {
    const auto staende = staende_.lock_trotzdem();
    auto alle = staende->fruehere;
    if (staende->aktuell) alle.push_front(staende->aktuell);
    for (const auto& stand : alle)
      if (const auto gefunden = stand->dateien.find(id); gefunden != stand->dateien.end())
        return gefunden->second;
    return std::nullopt;
  }();
  if (!eintrag) return std::nullopt;
  auto schrift = base::datei_lesen(eintrag->pfad);
  if (!schrift) return std::unexpected(eintrag->pfad + " liess sich nicht lesen: " + schrift.error());
  if (!eintrag->verkleidet && editor) {
    std::call_once(schluessel_gesucht_,
                   [&] { schluessel_ = katalog::schluessel_finden(editor->ordner / "fonts"); });
    katalog::verkleiden(*schrift, schluessel_);
  }
  return std::move(*schrift);
}

}  // namespace tamrek

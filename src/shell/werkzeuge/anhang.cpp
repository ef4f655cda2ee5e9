#include "shell/werkzeuge/anhang.h"

#include <algorithm>
#include <cstdlib>

#include "app/leser.h"
#include "app/leser/mail.h"
#include "base/unicode.h"
#include "shell/dateien/anhangdateien.h"
#include "shell/werkzeuge/argumente.h"
#include "shell/werkzeuge/eintrag.h"
#include "store/kennungen.h"

namespace tamrek::werkzeuge {

using base::Json;

namespace {

Result<std::string> genannt(const Argumente& argumente, std::string_view feld) {
  std::string wert = argumente.text(feld);
  if (!wert.empty() && wert.size() <= 4096) return wert;
  return std::unexpected("Das Feld „" + std::string(feld) + "“ fehlt, ist leer oder zu lang.");
}

}  // namespace

Result<Anhang> anhang_info(AppState& state, const Argumente& argumente) {
  Anhang anhang{.nachricht = TRY(genannt(argumente, "kennung"))};
  const std::string kennung = TRY(genannt(argumente, "anhang"));
  auto leser = TRY(tamrek_app::Leser::oeffnen(state.datenverzeichnis));
  const std::string konto = argumente.konto() ? TRY(postfach_namens(leser, *argumente.konto())) : "";
  anhang.konto = TRY(eintrag_finden(state, leser, Ziel::mail, konto, anhang.nachricht)).konto;
  const auto nachricht = TRY(message(leser, anhang.konto, anhang.nachricht));
  if (!nachricht) return std::unexpected("Die Nachricht liegt hier nicht vor.");
  if (nachricht->hasAttachments && nachricht->anhaenge.empty())
    return std::unexpected(
        "Die Anhangliste dieser älteren Nachricht fehlt noch. Bitte die Nachricht zuerst in QXV Vemra "
        "öffnen.");
  const auto heute = heutiger_anhang(leser.store(), anhang.konto, anhang.nachricht, kennung);
  if (!heute) return std::unexpected(heute.error().text());
  const auto gefunden = std::ranges::find(nachricht->anhaenge, heute->anhang, &tamrek_app::AnhangDto::id);
  if (gefunden == nachricht->anhaenge.end())
    return std::unexpected("Dieser Anhang gehört nicht zur angegebenen Nachricht.");
  anhang.datei = *gefunden;
  return anhang;
}

Result<std::string> Anhang::holen(AppState& state) const {
  return anhang_holen(state, konto, nachricht, datei.id);
}

namespace {

// "Downloads" is the one in the user's own folder. Neither he nor a model knows the whole path by heart.
std::string ganzer_pfad(std::string ordner) {
  const char* heim = std::getenv("HOME");
  if (ordner.starts_with("~/")) ordner.erase(0, 2);
  if (!heim || ordner.empty() || ordner.starts_with('/') || ordner.starts_with('\\')) return ordner;
  return (std::filesystem::path(heim) / ordner).lexically_normal().string();
}

// Names and places come from a model that has read strangers' mail. Hidden folders hold what the system
// trusts and starts by itself; the user's own folder may lie in one with all that he has.
Result<void> ablage_pruefen(const std::string& ordner, const std::string& name) {
  if (ordner.starts_with("\\\\") || ordner.starts_with("//"))
    return std::unexpected(
        "Der Agent speichert Anhänge in lokalen Ordnern. Bitte für Netzwerkablagen den Explorer verwenden.");
  if (!ordner.starts_with('/'))
    return std::unexpected(
        "Bitte den Zielordner als ganzen Pfad angeben, zum Beispiel /home/anna/Dokumente.");
  std::error_code fehler;
  const auto ort = std::filesystem::weakly_canonical(ordner, fehler);
  const char* home = std::getenv("HOME");
  const auto heim = std::filesystem::weakly_canonical(home ? home : "", fehler);
  const auto darunter =
      !heim.empty() && liegt_in(ort, heim) ? std::ranges::mismatch(heim, ort).in2 : ort.begin();
  if (std::any_of(darunter, ort.end(), [](const auto& teil) { return teil.native().starts_with('.'); }) ||
      (!heim.empty() && liegt_in(ort, heim / "Library")))
    return std::unexpected("Anhänge werden nicht in versteckten Ordnern gespeichert.");
  if (!std::filesystem::is_directory(ort, fehler))
    return std::unexpected("Den Ordner „" + ordner + "“ gibt es nicht.");
  if (const auto endung = startende_endung(name))
    return std::unexpected("„" + name + "“ ist eine ausführbare Datei (" + std::string(*endung) +
                           "); solche Dateien werden nicht gespeichert.");
  return {};
}

struct Ablage {
  Anhang anhang;
  std::string ordner, name;
};
Result<Ablage> ablage(AppState& state, const Argumente& argumente) {
  Ablage wohin{.anhang = TRY(anhang_info(state, argumente)), .ordner = argumente["ordner"].text_or()};
  if (wohin.ordner.empty()) return std::unexpected("Zielordner fehlt.");
  wohin.name =
      TRY(ablagename(argumente["dateiname"].text_or(), anhang_name_saeubern(wohin.anhang.datei.name)));
  TRY(ablage_pruefen(wohin.ordner, wohin.name));
  return wohin;
}

// Before anybody is asked.
Result<void> anhang_ablegbar(const Ruf& ruf, Json& argumente) {
  argumente.set("ordner", ganzer_pfad(std::string(base::trim(argumente["ordner"].text_or()))));
  argumente.set("dateiname", TRY(ablage(ruf.state, Argumente(argumente))).name);
  return {};
}

// In the folder "ordner", under the name "dateiname" if there is one. Nothing is replaced.
Ausgang anhang_speichern(const Ruf& ruf, const Argumente& argumente) {
  const auto [anhang, ordner, name] = TRY(ablage(ruf.state, argumente));
  const std::string inhalt = TRY(anhang.holen(ruf.state));
  TRY(ruf.weiter());
  auto abgelegt = datei_ablegen(ordner, name, inhalt, /*ueberschreiben=*/false);
  if (!abgelegt && abgelegt.error().grund() == base::Grund::schon_da)
    return std::unexpected(std::string(schon_da) + (std::filesystem::path(ordner) / name).string());
  const std::string pfad = TRY(std::move(abgelegt));
  ruf.state.neuigkeiten->melden(Neuigkeit::dokumente);
  return Json::object({{"gespeichert", true}, {"pfad", pfad}, {"groesse", uint64_t{inhalt.size()}}});
}

}  // namespace

std::vector<Werkzeug> anhangwerkzeuge() {
  using R = Recht;
  using W = Wirkung;
  return {
      {.name = "mail.anhang_speichern",
       .kreis = Kreis::modelle,
       .recht = R::mail_lesen,
       .wirkung = W::folgenreich,  // whoever uses this computer may read it there
       .rumpf = anhang_speichern,
       .argumente = {muss(text("kennung", "Nachrichtenkennung")),
                     muss(text("anhang", "Anhang-ID aus mail.lesen")),
                     text("konto", "Optionales Postfach aus mail.suchen"),
                     muss(text("ordner",
                               "Vorhandener Ordner auf diesem Rechner: ganzer Pfad, oder Name im "
                               "eigenen Ordner des Nutzers wie Downloads")),
                     text("dateiname", "Optionaler neuer Dateiname")},
       .beschreibung = "Speichert einen Mailanhang in einem lokalen Ordner, ohne vorhandene Dateien zu "
                       "überschreiben.",
       .vorbereiten = anhang_ablegbar,
       .abriss = "Das Speichern des Anhangs brach ab: ",
       .frage = "Den Anhang „{dateiname}“ der Nachricht „{kennung}“ im Ordner {ordner} speichern.",
       .ziel = Ziel::mail,
       .ordner_ist_pfad = true},
  };
}

}  // namespace tamrek::werkzeuge

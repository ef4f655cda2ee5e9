// The program's log, reports to its makers, and the protection of the stored data.
#include <sys/utsname.h>

#include <fstream>

#include "app/datenschutz.h"
#include "app/leser.h"
#include "app/leser/einstellungen.h"
#include "app/leser/mail.h"
#include "app/rueckmeldung.h"
#include "base/leistung.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/fassung.h"

namespace tamrek {
namespace {

using std::string;

// ---- log

struct ProtokollDto {
  string pfad;
  uint64_t zeilen = 0;
  int64_t laengsteBlockadeMs = 0;
  FIELDS(pfad, zeilen, laengsteBlockadeMs)
};

ProtokollDto protokoll_stand() {
  return {base::valid_utf8(leistung::pfad().value_or("").string()), leistung::zeilen(),
          leistung::laengste_blockade_ms()};
}

Result<void> protokoll_zeigen(fenster::Plattform& plattform) {
  const auto pfad = leistung::pfad();
  if (!pfad) return std::unexpected("Es wird gerade kein Protokoll geschrieben.");
  if (auto offen = plattform.im_system_oeffnen(pfad->parent_path().string()); !offen)
    return std::unexpected("Der Ordner liess sich nicht öffnen: " + offen.error());
  return {};
}

void protokoll_marke(string text) {
  string marke;
  for (char32_t c : base::chars(base::first_chars(text, 200)))
    base::append_char(marke, c < 0x20 || (c >= 0x7f && c <= 0x9f) ? U' ' : c);
  leistung::schreiben("marke", 0, marke);
}

// ---- reports

// Name, version and processor of the system, "Debian GNU/Linux 12 (bookworm), Linux 6.1.0 (x86_64)".
string systemzeile() {
  constexpr std::string_view schluessel = "PRETTY_NAME=";
  string name;
  std::ifstream angaben("/etc/os-release");
  for (string zeile; name.empty() && std::getline(angaben, zeile);)
    if (zeile.starts_with(schluessel)) name = zeile.substr(schluessel.size());
  std::erase(name, '"');
  utsname kern{};
  if (::uname(&kern) != 0) return name;
  return base::valid_utf8(name.empty() ? "" : name + ", ") + kern.sysname + " " + kern.release + " (" +
         kern.machine + ")";
}

string protokollauszug() {
  return tamrek_app::protokoll_kuerzen(leistung::auszug().value_or(""));
}

struct RueckmeldungUmstaendeDto {
  std::string_view fassung = tamrek::fassung;
  string system, postfaecher, protokoll, ziel;
  FIELDS(fassung, system, postfaecher, protokoll, ziel)
};

Result<RueckmeldungUmstaendeDto> rueckmeldung_umstaende(AppState& state) {
  RueckmeldungUmstaendeDto umstaende{.system = systemzeile(), .protokoll = protokollauszug()};
  const auto leser = TRY(sperren(*state.leser, "leser"));
  umstaende.postfaecher = TRY(postfacharten(*leser));
  umstaende.ziel = TRY(rueckmeldung_ziel(*leser));
  return umstaende;
}

struct Meldung {
  string titel, text, art;
  bool mitProtokoll = false;
  // As the user saw it. More may have been written since.
  std::optional<string> protokoll;
  FIELDS(titel, text, art, mitProtokoll, protokoll)
};

Result<tamrek_app::Vorgang> rueckmeldung_senden(AppState& state, Meldung meldung) {
  const auto [ziel, postfaecher] = TRY([&]() -> Result<std::pair<string, string>> {
    const auto leser = TRY(sperren(*state.leser, "leser"));
    return std::pair{TRY(rueckmeldung_ziel(*leser)), TRY(postfacharten(*leser))};
  }());
  string protokoll;
  if (meldung.mitProtokoll) protokoll = meldung.protokoll ? std::move(*meldung.protokoll) : protokollauszug();
  return tamrek_app::senden(*state.netz, ziel,
                            {.titel = std::move(meldung.titel),
                             .text = std::move(meldung.text),
                             .art = std::move(meldung.art),
                             .fassung = string(fassung),
                             .system = systemzeile(),
                             .postfaecher = postfaecher,
                             .protokoll = std::move(protokoll)});
}

// ---- protection of the stored data

Result<void> datenschutz_anfordern(AppState& state) {
  if (auto angefordert = tamrek_app::datenschutz::anfordern(state.datenverzeichnis); !angefordert)
    return std::unexpected("EFS konnte nicht aktiviert werden: " + angefordert.error() +
                           ". Bitte die EFS-Verfügbarkeit und das Wiederherstellungszertifikat durch die IT "
                           "prüfen lassen.");
  return {};
}

}  // namespace

BEFEHLE(diagnose) {
  return {
      befehl("datenschutz_anfordern", datenschutz_anfordern).nebenher(),
      befehl("datenschutz_stand",
             [](AppState& state) { return tamrek_app::datenschutz::stand(state.datenverzeichnis); })
          .nebenher(),
      befehl("protokoll_marke", protokoll_marke, "text"),
      befehl("protokoll_stand", protokoll_stand),
      befehl("protokoll_zeigen", protokoll_zeigen).nebenher(),
      befehl("rueckmeldung_senden", rueckmeldung_senden).zu_ende(),
      befehl("rueckmeldung_umstaende", rueckmeldung_umstaende).nebenher(),
      befehl("rueckmeldung_ziel_setzen", tamrek_app::rueckmeldung_ziel_setzen, "ziel"),
  };
}

}  // namespace tamrek

#include "shell/dateien/anhangdateien.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <iostream>

#include "app/postfaecher.h"
#include "base/bytes.h"
#include "base/datei.h"
#include "base/leistung.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/try.h"
#include "base/unicode.h"
#include "shell/dateien/anlagen.h"
#include "shell/rahmen/hintergrund.h"
#include "shell/rahmen/hinweise.h"

namespace tamrek {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using std::chrono::system_clock;

namespace {

std::unexpected<std::string> absage(const std::string& name, const std::string& text) {
  return std::unexpected("„" + base::valid_utf8(name) + "“ " + text);
}

// A folder that nobody else can read or put links into.
base::Result<void> eigener_ordner(const fs::path& ordner) {
  struct stat angaben {};
  int fehler = 0;
  if (::mkdir(ordner.c_str(), 0700) != 0 && errno != EEXIST)
    fehler = errno;
  else if (::lstat(ordner.c_str(), &angaben) != 0)
    fehler = errno;
  else if (!S_ISDIR(angaben.st_mode))
    fehler = ENOTDIR;
  else if (angaben.st_uid != ::geteuid())
    fehler = EACCES;
  else if ((angaben.st_mode & 0077) && ::chmod(ordner.c_str(), 0700) != 0)
    fehler = errno;
  if (!fehler) return {};
  return std::unexpected("Der Ablageordner liess sich nicht anlegen: " + base::systemfehler(fehler) + ".");
}

// When something was last put into the compartment or changed there.
base::Result<system_clock::time_point, std::error_code> juengste_aenderung(const fs::path& fach) {
  const auto aenderung = [](const fs::path& pfad) -> std::optional<system_clock::time_point> {
    struct stat angaben {};
    if (::lstat(pfad.c_str(), &angaben) != 0) return std::nullopt;
    return system_clock::time_point(std::chrono::seconds(angaben.st_mtim.tv_sec) +
                                    std::chrono::nanoseconds(angaben.st_mtim.tv_nsec));
  };
  std::optional<system_clock::time_point> juengste;
  std::error_code fehler;
  for (fs::directory_iterator inhalt(fach, fehler); !fehler && inhalt != fs::directory_iterator();
       inhalt.increment(fehler))
    juengste = std::max(juengste, aenderung(inhalt->path()));
  if (fehler) return std::unexpected(fehler);
  if (!juengste) juengste = aenderung(fach);
  if (!juengste) return std::unexpected(std::error_code(errno, std::generic_category()));
  return *juengste;
}

// So long a file is kept that the user may still want: one that belongs to an unfinished text, or was written
// in.
constexpr std::chrono::seconds geschriebenes_bleibt = 90 * 24h;

// Names the mailbox that the compartment's attachment is from.
constexpr const char* postfachname = ".postfach";

// Whether another program has written there since the attachment came: that exists nowhere else.
bool ist_beschrieben(const fs::path& fach) {
  std::error_code fehler, egal;
  const auto geholt = fs::last_write_time(fach / postfachname, fehler);
  return !fehler && std::ranges::any_of(fs::directory_iterator(fach, egal), [&](const auto& datei) {
    return datei.last_write_time(egal) > geholt;
  });
}

// The file with this content. What another program has written under its name exists nowhere else, so it
// stays, and the attachment as it came lies beside it: "Plan (2).odt".
Result<fs::path> unberuehrte_datei(const fs::path& erste, const std::string& inhalt) {
  fs::path datei = erste;
  for (int nummer = 2;; ++nummer) {
    if (base::datei_lesen(datei, inhalt.size()) == inhalt) return datei;
    // The folder keeps others out. Where the file is dragged to, it comes with its rights.
    const auto neu = base::datei_anlegen(datei, inhalt, /*ersetzen=*/false, base::uebliche_rechte);
    if (!neu) return std::unexpected("Der Anhang liess sich nicht ablegen: " + neu.error() + ".");
    // Pressing the button and the click that follows may both have come to write it.
    if (*neu || base::datei_lesen(datei, inhalt.size()) == inhalt) return datei;
    datei.replace_filename(erste.stem());
    datei += " (" + std::to_string(nummer) + ")";
    datei += erste.extension();
  }
}

bool ist_fach(const fs::directory_entry& eintrag) {
  std::error_code fehler;
  return anlagen::ist_marke(eintrag.path().filename().string()) && eintrag.is_directory(fehler);
}

}  // namespace

Result<std::string> datei_ablegen(const std::string& ordner, const std::string& name, std::string_view inhalt,
                                  bool ueberschreiben) {
  std::error_code fehler;
  if (!fs::is_directory(ordner, fehler)) return absage(ordner, "ist kein Ordner.");
  if (name.empty() || name == "." || name == ".." || name.contains('/'))
    return absage(name, "ist kein Dateiname, sondern ein Pfad.");
  const fs::path ziel = fs::path(ordner) / name;
  fs::path datei = ziel;
  if (fs::is_symlink(fs::symlink_status(ziel, fehler))) {
    const fs::path innen = fs::canonical(ordner, fehler);
    if (fehler) return absage(ordner, "liess sich nicht aufloesen: " + base::systemfehler(fehler) + ".");
    datei = fs::canonical(ziel, fehler);
    if (fehler || !liegt_in(datei, innen))
      return absage(name, "zeigt aus „" + ordner + "“ hinaus — dorthin schreibt QXV Vemra nicht.");
  }
  if (fs::is_directory(datei, fehler))
    return absage(name, "gibt es hier schon als Ordner. Bitte wähle einen anderen Namen.");
  // Replacing needs only the folder's consent, but a file that is protected was meant to stay.
  struct stat angaben {};
  if (ueberschreiben && ::stat(datei.c_str(), &angaben) == 0 &&
      ((angaben.st_mode & 0222) == 0 || ::access(datei.c_str(), W_OK) != 0))
    return absage(name, "ist schreibgeschützt.");
  const auto geschrieben = base::datei_anlegen(datei, inhalt, ueberschreiben, base::uebliche_rechte);
  if (!geschrieben) return absage(name, "liess sich nicht schreiben: " + geschrieben.error() + ".");
  if (!*geschrieben)
    return std::unexpected(
        Absage("In diesem Ordner gibt es schon eine Datei mit diesem Namen.", base::Grund::schon_da));
  return ziel.string();
}

bool liegt_in(const fs::path& pfad, const fs::path& ordner) {
  return std::ranges::mismatch(ordner, pfad).in1 == ordner.end();
}

Result<std::string> anhang_holen(AppState& state, const tamrek_app::Kontowahl& konto,
                                 const std::string& nachricht, const std::string& anhang) {
  return state.anhangholungen->gemeinsam(
      konto.value_or("") + '\n' + nachricht + '\n' + anhang, [&]() -> base::Result<std::string> {
        return TRY(TRY(state.postfaecher->oeffnen(konto)).anhang_holen(nachricht, anhang)).bytes;
      });
}

base::Result<std::string> Anhangholungen::gemeinsam(const std::string& schluessel,
                                                    const std::function<base::Result<std::string>()>& holen) {
  std::packaged_task<base::Result<std::string>()> aufgabe(holen);
  std::shared_future<base::Result<std::string>> ergebnis = aufgabe.get_future().share();
  bool selbst = false;
  {
    const auto laufende = laufende_.lock_trotzdem();
    const auto [platz, neu] = laufende->try_emplace(schluessel, ergebnis);
    selbst = neu;
    ergebnis = platz->second;
  }
  if (selbst) {
    aufgabe();
    laufende_.lock_trotzdem()->erase(schluessel);
  }
  return ergebnis.get();
}

fs::path anhangablage(const fs::path& datenverzeichnis) {
  return datenverzeichnis / "anhaenge";
}

Result<fs::path> anhang_ins_fach(AppState& state, const tamrek_app::Kontowahl& konto,
                                 const std::string& nachricht, const std::string& anhang,
                                 std::string_view name) {
  const std::string inhalt = TRY(anhang_holen(state, konto, nachricht, anhang));
  const fs::path ablage = anhangablage(state.datenverzeichnis),
                 fach = ablage / base::fnv1a_hex(nachricht + "-" + anhang);
  TRY(eigener_ordner(ablage));
  TRY(eigener_ordner(fach));
  const bool beschrieben = ist_beschrieben(fach);
  const fs::path erste = fach / anhang_name_saeubern(name), datei = TRY(unberuehrte_datei(erste, inhalt));
  if (beschrieben || datei != erste) return datei;
  // Comes last: whatever is newer was written by others.
  const std::string wessen = TRY(state.postfaecher->oeffnen(konto)).konto();
  if (!base::datei_anlegen(fach / postfachname, wessen, true))
    leistung::fehler("Das Postfach eines Anhangs liess sich nicht vermerken.");
  return datei;
}

void anhaenge_vergessen(const fs::path& datenverzeichnis, const std::string& konto) {
  std::error_code fehler, egal;
  for (fs::directory_iterator inhalt(anhangablage(datenverzeichnis), fehler);
       !fehler && inhalt != fs::directory_iterator(); inhalt.increment(fehler)) {
    const fs::path& fach = inhalt->path();
    if (!ist_fach(*inhalt) || base::datei_lesen(fach / postfachname).value_or("") != konto) continue;
    if (!ist_beschrieben(fach)) fs::remove_all(fach, egal);
  }
}

Aufraeumbericht anhaenge_aufraeumen(const fs::path& wurzel, std::chrono::seconds grenze,
                                    system_clock::time_point jetzt) {
  Aufraeumbericht bericht;
  // Whatever a link leads to isn't ours.
  struct stat angaben {};
  if (::lstat(wurzel.c_str(), &angaben) != 0 || !S_ISDIR(angaben.st_mode) || angaben.st_uid != ::geteuid())
    return bericht;
  std::error_code fehler;
  fs::directory_iterator inhalt(wurzel, fehler);
  if (fehler) {
    bericht.fehler.push_back(wurzel.string() + " liess sich nicht lesen: " + base::systemfehler(fehler));
    return bericht;
  }
  for (; inhalt != fs::directory_iterator(); inhalt.increment(fehler)) {
    if (!ist_fach(*inhalt)) {
      ++bericht.fremd;
      continue;
    }
    const fs::path fach = inhalt->path();
    const auto aenderung = juengste_aenderung(fach);
    if (!aenderung) {
      ++bericht.behalten;
      bericht.fehler.push_back("Das Alter von " + fach.string() + " war nicht zu ermitteln (" +
                               base::systemfehler(aenderung.error()) + ") — es bleibt liegen.");
    } else if (jetzt - *aenderung <
               (ist_beschrieben(fach) ? std::max(grenze, geschriebenes_bleibt) : grenze)) {
      ++bericht.behalten;
    } else if (std::error_code gescheitert; fs::remove_all(fach, gescheitert), !gescheitert) {
      ++bericht.geraeumt;
    } else {
      ++bericht.behalten;
      bericht.fehler.push_back(fach.string() + " liess sich nicht räumen (" +
                               base::systemfehler(gescheitert) +
                               ") — vermutlich ist eine Datei daraus gerade in einem Programm geöffnet.");
    }
  }
  if (fehler)
    bericht.fehler.push_back("Ein Eintrag in " + wurzel.string() +
                             " war unlesbar: " + base::systemfehler(fehler));
  return bericht;
}

namespace {

// By the clock of a mailbox's server when ours is ahead of it: else a text that was left unfinished yesterday
// could lose its files. None when no server has answered; a clock that is far off keeps them all away.
std::optional<system_clock::time_point> verlaessliche_zeit(AppState& state) {
  const auto zeit = state.postfaecher->serverzeit();
  if (!zeit) return std::nullopt;
  return std::min(system_clock::now(), system_clock::time_point(std::chrono::milliseconds(*zeit)));
}

}  // namespace

void anhaenge_aufraeumen_starten(AppState& state) {
  state.pool->post("Anhangfächer", [&state] {
    if (!pause(state, 60s)) return;  // by then a server has answered
    const auto jetzt = verlaessliche_zeit(state);
    if (!jetzt) return;
    // A text that was left unfinished is offered again, and its files with it.
    anhaenge_aufraeumen(anlagen::ordner(state.datenverzeichnis), geschriebenes_bleibt, *jetzt);
    const fs::path ablage = anhangablage(state.datenverzeichnis);
    const auto bericht = anhaenge_aufraeumen(ablage, 7 * 24h, *jetzt);
    for (const std::string& fehler : bericht.fehler) leistung::fehler("Anhangfaecher: " + fehler);
    std::cerr << "Anhangfaecher unter " << ablage.string() << ": " << bericht.geraeumt << " geraeumt, "
              << bericht.behalten << " behalten, " << bericht.fremd << " fremd.\n";
    if (bericht.fehler.empty() || bericht.geraeumt + bericht.behalten + bericht.fremd) return;
    state.hinweise->setzen(Hinweisquelle::anhaenge,
                           "Die abgelegten Anhänge unter " + ablage.string() +
                               " liessen sich nicht aufräumen: " + base::join(bericht.fehler, " "));
  });
}

}  // namespace tamrek

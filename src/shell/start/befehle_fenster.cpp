// Further windows, links and folders that other programs show, and the program's version.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <map>

#include "base/sperre.h"
#include "base/systemfehler.h"
#include "base/unicode.h"
#include "shell/dateien/dateien.h"
#include "shell/plugins/plugins.h"
#include "shell/rahmen/befehl.h"
#include "shell/rahmen/fassung.h"

namespace tamrek {
namespace {

Result<void> fenster_oeffnen(fenster::Plattform& plattform, const Rufer& rufer, std::string pfad,
                             std::string titel, std::string art) {
  if (art != "mail" && art != "notizen" && art != "verfassen" && art != "bearbeiten")
    return std::unexpected("Unbekannte Fensterart „" + art + "“.");
  if (!pfad.starts_with("index.html")) return std::unexpected("Ein eigenes Fenster zeigt nur eigene Seiten.");

  // A letter has one window: from two it would go out twice.
  static base::Sperre<std::map<std::string, std::string>> briefe;  // labels, by what the window shows
  const auto brieffenster = briefe.lock_trotzdem();
  if (art == "verfassen")
    if (const auto da = brieffenster->find(pfad);
        da != brieffenster->end() && plattform.nach_vorn(da->second, rufer.kennung, ""))
      return {};

  static std::atomic<uint64_t> nummer = 0;
  fenster::Fenster fenster{.label = art + "-" + std::to_string(getpid()) + "-" + std::to_string(nummer++),
                           .seite = pfad,
                           .titel = std::string(base::trim(titel)),
                           .breite = 1080,
                           .hoehe = 780,
                           .min_breite = 560,
                           .min_hoehe = 420};
  if (fenster.titel.empty()) fenster.titel = anzeigename;
  if (art == "bearbeiten") {
    fenster.breite = 1280;
    fenster.hoehe = 860;
    fenster.seite_schliesst = true;  // the editor may have changes that aren't saved
    fenster.eigener_prozess = true;  // and is the work of others
  } else {
    fenster.geoeffnet_in = rufer.kennung;
  }
  if (auto offen = plattform.oeffnen(fenster); !offen)
    return std::unexpected("Das Fenster liess sich nicht öffnen: " + offen.error());
  if (art == "verfassen") brieffenster->insert_or_assign(std::move(pfad), fenster.label);
  return {};
}

// Who opens a window goes on typing. See fenster::Fenster::geoeffnet_in.
void tasten_nehmen(fenster::Plattform& plattform, const Rufer& rufer) {
  plattform.tasten_nehmen(rufer.kennung);
}

Result<void> fenster_schliessen(fenster::Plattform& plattform, const Rufer& rufer) {
  if (rufer.ist_hauptfenster()) return {};
  if (auto zu = plattform.schliessen(rufer.kennung); !zu)
    return std::unexpected("Das Fenster liess sich nicht schliessen: " + zu.error());
  return {};
}

Result<void> link_oeffnen(fenster::Plattform& plattform, std::string url) {
  const std::string_view link = base::trim(url);
  const bool steuerzeichen = std::ranges::any_of(base::chars(link), [](char32_t c) {
    return c < 0x20 || (c >= 0x7f && c <= 0x9f) || c == U'"' || c == U'\'';
  });
  const bool erlaubt = std::ranges::any_of(
      std::to_array<std::string_view>({"https://", "http://", "mailto:", "tel:"}), [&](std::string_view art) {
        return link.size() > art.size() && base::equal_ignoring_ascii_case(link.substr(0, art.size()), art);
      });
  if (steuerzeichen || !erlaubt)
    return std::unexpected("„" + std::string(base::first_chars(link, 80)) +
                           "“ ist keine Adresse, die QXV Vemra öffnet.");
  if (auto offen = plattform.im_system_oeffnen(std::string(link)); !offen)
    return std::unexpected("Das Standardprogramm liess sich nicht starten: " + offen.error());
  return {};
}

Result<void> ordner_zeigen(fenster::Plattform& plattform, std::string pfad) {
  std::error_code fehler;
  const auto platte = dateien::auf_platte(pfad);
  if (!std::filesystem::is_directory(platte, fehler)) return std::unexpected("Das ist kein Ordner.");
  const auto ordner = std::filesystem::canonical(platte, fehler);
  if (fehler) return std::unexpected(base::systemfehler(fehler));
  if (auto offen = plattform.im_system_oeffnen(ordner.string()); !offen)
    return std::unexpected("Der Dateimanager liess sich nicht starten: " + offen.error());
  return {};
}

struct UeberDto {
  std::string_view fassung = tamrek::fassung, herausgeber = tamrek::herausgeber;
  std::string pluginordner;
  FIELDS(fassung, herausgeber, pluginordner)
};

UeberDto ueber(AppState& state) {
  return {.pluginordner = tamrek_plugin::gezeigt(state.plugins->lager.wurzel())};
}

}  // namespace

BEFEHLE(fenster) {
  return {
      befehl("fassung", [] { return fassung; }),
      befehl("fenster_oeffnen", fenster_oeffnen, "pfad", "titel", "art").nebenher(),
      befehl("fenster_schliessen", fenster_schliessen),
      befehl("link_oeffnen", link_oeffnen, "url").nebenher(),
      befehl("ordner_zeigen", ordner_zeigen, "pfad").nebenher(),
      befehl("sync_stand", [](AppState& state) { return state.sync_stand->load(); }),
      befehl("tasten_nehmen", tasten_nehmen),
      befehl("ueber", ueber),
  };
}

}  // namespace tamrek

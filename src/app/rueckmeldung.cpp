#include "app/rueckmeldung.h"

#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/fehler.h"
#include "core/grenzen.h"

namespace tamrek_app {

namespace {

// What the service is told.
struct Sendung {
  std::string_view art;
  std::string rumpf;
  std::string_view titel;
  FIELDS(art, rumpf, titel)
};

}  // namespace

base::Result<void> Rueckmeldung::taugt() const {
  if (base::blank(titel))
    return std::unexpected("Ohne Überschrift lässt sich der Vorgang später nicht wiederfinden.");
  if (base::char_count(titel) > tamrek_core::grenzen::rueckmeldungstitel)
    return std::unexpected("Die Überschrift ist zu lang — sie soll in eine Zeile passen.");
  if (base::blank(text)) return std::unexpected("Ohne Beschreibung steht im Vorgang nur eine Überschrift.");
  return {};
}

std::string Rueckmeldung::rumpf() const {
  const auto oder = [](std::string_view wert, std::string_view sonst) {
    return std::string(base::blank(wert) ? sonst : base::trim(wert));
  };
  std::string rumpf = oder(text, "_(ohne Beschreibung)_") + "\n\n---\n\n";
  rumpf += "* Fassung: " + oder(fassung, "—") + "\n";
  rumpf += "* System: " + oder(system, "—") + "\n";
  rumpf += "* Postfächer: " + oder(postfaecher, "—") + "\n";
  if (!base::blank(protokoll)) {
    rumpf += "\n<details><summary>Leistungsprotokoll (letzte Zeilen)</summary>\n\n```\n";
    rumpf += base::trim_end(protokoll);
    rumpf += "\n```\n\n</details>\n";
  }
  return rumpf;
}

base::Result<Vorgang> senden(const base::http::Client& netz, std::string_view ziel,
                             const Rueckmeldung& meldung) {
  ziel = base::trim(ziel);
  if (ziel.empty())
    return std::unexpected(
        "Für Rückmeldungen ist noch keine Adresse hinterlegt — sie steht unter Einstellungen → Ansicht.");
  if (!ziel.starts_with("https://"))
    return std::unexpected("Die Adresse für Rückmeldungen muss mit https:// beginnen.");
  TRY(meldung.taugt());
  const auto antwort = netz.send(
      {.method = "POST",
       .url = std::string(ziel),
       .headers{{"Content-Type", "application/json"}},
       .body = base::to_json(Sendung{base::trim(meldung.art), meldung.rumpf(), base::trim(meldung.titel)}),
       .limits{.total = std::chrono::seconds(20), .max_body = 1 << 20}});
  if (!antwort)
    return std::unexpected("Der Dienst war nicht erreichbar: " + tamrek_core::netzursache(antwort.error()));
  const std::string gesagt = base::valid_utf8(antwort->body);
  if (!antwort->ok())
    return std::unexpected("Der Dienst lehnte ab (" + base::http::status_text(antwort->status) + "). " +
                           std::string(base::first_chars(gesagt, 300)));
  auto vorgang = base::from_json<Vorgang>(gesagt);
  if (!vorgang)
    return std::unexpected("Die Antwort des Dienstes war nicht zu lesen: " + vorgang.error().text() +
                           ". Er sagte: " + std::string(base::first_chars(gesagt, 200)));
  return std::move(*vorgang);
}

std::string protokoll_kuerzen(std::string_view protokoll) {
  constexpr size_t hoechstens = 4000;  // characters
  const size_t laenge = base::char_count(protokoll);
  if (laenge <= hoechstens) return std::string(base::trim(protokoll));
  protokoll.remove_prefix(base::first_chars(protokoll, laenge - hoechstens).size());
  if (const size_t zeile = protokoll.find('\n'); zeile != protokoll.npos) protokoll.remove_prefix(zeile + 1);
  return "… (gekürzt)\n" + std::string(base::trim_end(protokoll));
}

}  // namespace tamrek_app

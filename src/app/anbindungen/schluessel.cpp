#include "app/anbindungen/schluessel.h"

#include "auth/schluesselbund.h"
#include "base/bytes.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app::anbindungen {
namespace {

using tamrek_auth::schluesselbund::Eintrag;

// The entry with the connection's name says how many pieces the key has. An entry without this beginning is
// the key itself.
constexpr std::string_view kopf = "#vemra-anbindung-v1:";
constexpr uint32_t stuecke_hoechstens = 64;
constexpr std::string_view nicht_gespeichert = "Der Verbindungsschlüssel konnte nicht gespeichert werden.";

template <class T>
base::Result<T> sonst(tamrek_auth::schluesselbund::Result<T> ergebnis, std::string_view satz) {
  if (!ergebnis) return std::unexpected(std::string(satz));
  if constexpr (std::is_void_v<T>)
    return {};
  else
    return std::move(*ergebnis);
}

class Tresor {
public:
  static base::Result<Tresor> oeffnen(const std::filesystem::path& datenverzeichnis,
                                      const std::string& verbindung) {
    std::error_code fehler;
    const auto pfad = std::filesystem::canonical(datenverzeichnis, fehler);
    if (fehler) return std::unexpected("Das Vemra-Profil ist nicht verfügbar.");
    const std::string profil = base::hex(base::sha256(base::valid_utf8(pfad.string()))).substr(0, 24);
    return Tresor(profil + ":" + verbindung);
  }

  base::Result<Eintrag> erster() const { return eintrag(""); }
  base::Result<Eintrag> stueck(uint32_t nummer) const { return eintrag("#" + std::to_string(nummer)); }

  base::Result<void> stuecke_loeschen(uint32_t ab, std::string_view klage) const {
    for (uint32_t i = ab; i < stuecke_hoechstens; ++i) TRY(sonst(TRY(stueck(i)).loeschen(), klage));
    return {};
  }

private:
  explicit Tresor(std::string name) : name_(std::move(name)) {}
  base::Result<Eintrag> eintrag(const std::string& zusatz) const {
    return sonst(tamrek_auth::schluesselbund::eintrag("QXV-Vemra-Anbindungen", name_ + zusatz),
                 "Der Anmeldespeicher ist nicht verfügbar.");
  }
  std::string name_;
};

}  // namespace

base::Result<Schluessel> schluessel_lesen(const std::filesystem::path& datenverzeichnis,
                                          const std::string& verbindung) {
  const Tresor tresor = TRY(Tresor::oeffnen(datenverzeichnis, verbindung));
  auto erster =
      TRY(sonst(TRY(tresor.erster()).lesen(), "Der Verbindungsschlüssel konnte nicht gelesen werden."));
  if (!erster || !erster->starts_with(kopf)) return erster;

  const auto anzahl = base::parse_u32(std::string_view(*erster).substr(kopf.size()));
  if (!anzahl) return std::unexpected("Der hinterlegte Verbindungsschlüssel ist unvollständig.");
  if (*anzahl == 0 || *anzahl > stuecke_hoechstens)
    return std::unexpected("Der hinterlegte Verbindungsschlüssel ist ungültig.");
  std::string schluessel;
  for (uint32_t i = 0; i < *anzahl; ++i) {
    const auto stueck = TRY(tresor.stueck(i)).lesen();
    if (!stueck || !*stueck)
      return std::unexpected(
          "Ein Teil des Verbindungsschlüssels fehlt. Bitte den Schlüssel neu hinterlegen.");
    schluessel += **stueck;
  }
  return schluessel;
}

base::Result<void> schluessel_setzen(const std::filesystem::path& datenverzeichnis,
                                     const std::string& verbindung, const Schluessel& schluessel) {
  const Tresor tresor = TRY(Tresor::oeffnen(datenverzeichnis, verbindung));
  const Eintrag erster = TRY(tresor.erster());
  if (!schluessel) {
    TRY(tresor.stuecke_loeschen(0, "Ein Schlüsselteil konnte nicht entfernt werden."));
    TRY(sonst(erster.loeschen(), "Der Verbindungsschlüssel konnte nicht entfernt werden."));
    return {};
  }

  if (schluessel->empty() || schluessel->size() > 32'000 ||
      schluessel->find_first_of("\r\n") != std::string::npos)
    return std::unexpected("Der Verbindungsschlüssel ist leer, zu lang oder enthält Zeilenumbrüche.");
  const auto stuecke = tamrek_auth::schluesselbund::stuecke(*schluessel);
  // Without its first entry there is no key, so an interruption leaves none rather than a mixed one.
  TRY(sonst(erster.loeschen(), nicht_gespeichert));
  for (uint32_t i = 0; i < stuecke.size(); ++i)
    TRY(sonst(TRY(tresor.stueck(i)).setzen(stuecke[i]), nicht_gespeichert));
  TRY(sonst(erster.setzen(std::string(kopf) + std::to_string(stuecke.size())), nicht_gespeichert));
  return tresor.stuecke_loeschen(static_cast<uint32_t>(stuecke.size()),
                                 "Ein alter Schlüsselteil konnte nicht entfernt werden.");
}

}  // namespace tamrek_app::anbindungen

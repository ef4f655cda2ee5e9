#include "app/uebernahme.h"

#include <algorithm>

#include "app/dto/mail.h"
#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_app {
namespace {

constexpr int64_t hoechstalter = 12 * 60 * 60 * 1000;
constexpr size_t hoechstzahl = 16;
constexpr const char* zustandstexte[] = {"offen", "holt", "bereit", "fehler", "verworfen"};
constexpr const char* unlesbar =
    "Der Vorrat der übernommenen Anhänge ist nicht mehr lesbar — bitte das Verfassen-Fenster neu öffnen.";

std::unexpected<ApiError> ablehnung(const std::string& text) {
  return std::unexpected(ApiError::ablage(text));
}

}  // namespace

void Uebernahmen::Posten::setzen(Zustand neu, std::string neuer_inhalt,
                                 std::optional<base::Klage> neue_klage) {
  zustand = neu;
  inhalt = std::move(neuer_inhalt);
  klage = std::move(neue_klage);
}

void Uebernahmen::Vorrat::nachtragen(const std::vector<AnhangDto>& anhaenge) {
  for (const AnhangDto& anhang : anhaenge)
    if (!std::ranges::count(posten, anhang.id, &Posten::id))
      posten.push_back({.id = anhang.id, .name = anhang.name, .art = anhang.art, .groesse = anhang.groesse});
}

template <class F>
auto Uebernahmen::mit(const std::string& marke, F tun) -> decltype(tun(std::declval<Vorrat&>())) {
  auto tabelle = tabelle_.lock();
  if (!tabelle) return ablehnung(unlesbar);
  const auto gefunden = (*tabelle)->find(marke);
  if (gefunden == (*tabelle)->end())
    return std::unexpected(ApiError::ablage(
        "Zu diesem Verfassen-Fenster liegen keine übernommenen Anhänge (mehr) bereit (" + marke +
            "). Das passiert, wenn es sehr lange offen stand. Schliesse es und leite die Nachricht "
            "neu weiter — dann gehen die Anhänge wieder mit.",
        base::Grund::fehlt));
  return tun(gefunden->second);
}

template <class F>
Result<void> Uebernahmen::mit_posten(const std::string& marke, const std::string& anhang, F tun) {
  return mit(marke, [&](Vorrat& vorrat) -> Result<void> {
    const auto posten = std::ranges::find(vorrat.posten, anhang, &Posten::id);
    if (posten == vorrat.posten.end())
      return ablehnung("Anhang " + anhang + " gehört nicht zu " + marke + ".");
    tun(*posten);
    return {};
  });
}

Result<std::string> Uebernahmen::aufnehmen(const std::string& quelle, Vorrat vorrat) {
  static std::atomic<uint64_t> lauf = 0;
  const int64_t jetzt = vorrat.angelegt;
  std::string marke =
      "wl-" + base::fnv1a_hex(quelle) + "-" + std::to_string(jetzt) + "-" + std::to_string(lauf++);

  auto tabelle = tabelle_.lock();
  if (!tabelle) return ablehnung(unlesbar);
  std::erase_if(**tabelle,
                [&](const auto& eintrag) { return jetzt - eintrag.second.angelegt >= hoechstalter; });
  while ((*tabelle)->size() >= hoechstzahl)
    // The map is in the order of the marks, so of equal times the smaller mark goes.
    (*tabelle)->erase(
        std::ranges::min_element(**tabelle, {}, [](const auto& eintrag) { return eintrag.second.angelegt; }));
  (*tabelle)->emplace(marke, std::move(vorrat));
  return marke;
}

Result<std::string> Uebernahmen::anlegen(const Kontowahl& konto, const std::string& nachricht,
                                         const std::vector<AnhangDto>& anhaenge, bool liste_fehlt,
                                         int64_t jetzt) {
  Vorrat vorrat{.nachricht = nachricht, .konto = konto, .angelegt = jetzt, .liste_fehlt = liste_fehlt};
  vorrat.nachtragen(anhaenge);
  return aufnehmen(nachricht, std::move(vorrat));
}

Result<std::string> Uebernahmen::aus_datei(std::string name, std::string art, std::string inhalt,
                                           int64_t jetzt) {
  const std::string quelle = "bearbeitung:" + name;
  Vorrat vorrat{.nachricht = {}, .konto = {}, .angelegt = jetzt};
  const uint64_t groesse = inhalt.size();
  vorrat.posten.push_back({.id = "bearbeitung",
                           .name = std::move(name),
                           .art = std::move(art),
                           .groesse = groesse,
                           .zustand = Zustand::bereit,
                           .inhalt = std::move(inhalt)});
  return aufnehmen(quelle, std::move(vorrat));
}

Result<UebernahmeStandDto> Uebernahmen::stand(const std::string& marke) {
  return mit(marke, [&](Vorrat& vorrat) -> Result<UebernahmeStandDto> {
    UebernahmeStandDto stand{.marke = marke, .laeuft = vorrat.liste_fehlt};
    bool fehler = false;
    for (const Posten& posten : vorrat.posten) {
      stand.anhaenge.push_back({.anhang = posten.id,
                                .name = posten.name,
                                .groesse = posten.groesse,
                                .art = posten.art,
                                .zustand = zustandstexte[std::to_underlying(posten.zustand)],
                                .klage = posten.klage});
      stand.laeuft |= posten.zustand == Zustand::offen || posten.zustand == Zustand::holt;
      fehler |= posten.zustand == Zustand::fehler;
    }
    stand.sendbar = !stand.laeuft && !fehler;
    if (vorrat.liste_fehlt)
      stand.klage =
          "Diese Nachricht trägt Anhänge, deren Liste hier noch fehlt — QXV Vemra schlägt sie beim Anbieter "
          "nach. Sie erscheinen gleich.";
    return stand;
  });
}

Result<uint32_t> Uebernahmen::erneut(const std::string& marke) {
  return mit(marke, [](Vorrat& vorrat) -> Result<uint32_t> {
    uint32_t anzahl = 0;
    if (std::erase_if(vorrat.posten,
                      [](const Posten& p) { return p.id.empty() && p.zustand == Zustand::fehler; })) {
      vorrat.liste_fehlt = true;
      ++anzahl;
    }
    for (Posten& posten : vorrat.posten)
      if (posten.zustand == Zustand::fehler) {
        posten.setzen(Zustand::offen, {}, {});
        ++anzahl;
      }
    return anzahl;
  });
}

Result<void> Uebernahmen::verwerfen(const std::string& marke, const std::string& anhang) {
  return mit_posten(marke, anhang, [](Posten& posten) { posten.setzen(Zustand::verworfen, {}, {}); });
}

Result<std::vector<mime::NeuerAnhang>> Uebernahmen::abholen(const std::string& marke) {
  return mit(marke, [](Vorrat& vorrat) -> Result<std::vector<mime::NeuerAnhang>> {
    if (vorrat.liste_fehlt)
      return ablehnung(
          "Die Anhänge dieser Nachricht werden gerade nachgeschlagen — einen Moment, dann geht sie mit allem "
          "hinaus.");
    for (const Posten& posten : vorrat.posten)
      if (posten.zustand == Zustand::offen || posten.zustand == Zustand::holt)
        return ablehnung("„" + posten.name +
                         "“ wird noch geholt — einen Moment, dann geht die Nachricht mit allen Anhängen "
                         "hinaus.");
    std::vector<mime::NeuerAnhang> anhaenge;
    for (const Posten& posten : vorrat.posten) {
      if (posten.zustand == Zustand::fehler)
        return ablehnung("„" + posten.name + "“ liess sich nicht holen: " + posten.klage->text +
                         " — QXV Vemra schickt die Weiterleitung nicht stillschweigend ohne ihn hinaus. "
                         "Entweder noch einmal versuchen oder den Anhang aus der Liste nehmen.");
      if (posten.zustand == Zustand::bereit) anhaenge.push_back({posten.name, posten.art, posten.inhalt});
    }
    return anhaenge;
  });
}

void Uebernahmen::freigeben(const std::string& marke) {
  if (auto tabelle = tabelle_.lock()) (*tabelle)->erase(marke);
}

Result<Uebernahmen::Auftrag> Uebernahmen::auftrag(const std::string& marke) {
  return mit(marke, [](Vorrat& vorrat) -> Result<Auftrag> {
    return Auftrag{vorrat.nachricht, vorrat.konto, vorrat.liste_fehlt};
  });
}

Result<void> Uebernahmen::liste_nachtragen(const std::string& marke, const std::vector<AnhangDto>& anhaenge) {
  return mit(marke, [&](Vorrat& vorrat) -> Result<void> {
    vorrat.liste_fehlt = false;
    vorrat.nachtragen(anhaenge);
    return {};
  });
}

Result<void> Uebernahmen::liste_gescheitert(const std::string& marke, const base::Klage& klage) {
  return mit(marke, [&](Vorrat& vorrat) -> Result<void> {
    vorrat.liste_fehlt = false;
    if (!std::ranges::count(vorrat.posten, "", &Posten::id))
      vorrat.posten.push_back(
          {.id = "", .name = "Anhangliste", .art = "", .zustand = Zustand::fehler, .klage = klage});
    return {};
  });
}

Result<std::optional<Uebernahmen::Offener>> Uebernahmen::naechster_offener(const std::string& marke) {
  return mit(marke, [](Vorrat& vorrat) -> Result<std::optional<Offener>> {
    const auto posten = std::ranges::find(vorrat.posten, Zustand::offen, &Posten::zustand);
    if (posten == vorrat.posten.end()) return std::nullopt;
    posten->zustand = Zustand::holt;
    return Offener{posten->id, posten->name};
  });
}

Result<void> Uebernahmen::eingetroffen(const std::string& marke, const std::string& anhang, std::string art,
                                       std::string inhalt) {
  return mit_posten(marke, anhang, [&](Posten& posten) {
    if (posten.zustand == Zustand::verworfen) return;
    if (!base::blank(art)) posten.art = std::move(art);
    posten.groesse = inhalt.size();
    posten.setzen(Zustand::bereit, std::move(inhalt), {});
  });
}

Result<void> Uebernahmen::gescheitert(const std::string& marke, const std::string& anhang,
                                      const base::Klage& klage) {
  return mit_posten(marke, anhang, [&](Posten& posten) {
    if (posten.zustand != Zustand::verworfen) posten.setzen(Zustand::fehler, {}, klage);
  });
}

}  // namespace tamrek_app

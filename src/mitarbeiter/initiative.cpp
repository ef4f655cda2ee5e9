#include "mitarbeiter/initiative.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/zeit.h"
#include "mitarbeiter/aufbewahrung.h"

namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_core::zeit::tag_ms;

namespace {

constexpr std::string_view block = "```vorschlaege";

Json zustand(const std::vector<Fakt>& gruppe, const Fakt& geltende) {
  std::set<int64_t> versionen;
  for (const Fakt& jeder : gruppe) versionen.insert(jeder.version);
  const Pflege& pflege = geltende.pflege;
  return Json::object({{"versionen", Json(std::vector(versionen.begin(), versionen.end()))},
                       {"aktuell", geltende.aktuell},
                       {"gueltigBis", pflege.gueltigBis},
                       {"referenz", base::as_json(pflege.referenz)},
                       {"pruefstatus", pflege.pruefstatus},
                       {"zustand", pflege.zustand}});
}

std::optional<Vorschlag> zu_fakt(const std::vector<Fakt>& gruppe) {
  const auto geltende =
      std::ranges::find_if(gruppe, [](const Fakt& jeder) { return jeder.version == jeder.aktuell; });
  if (geltende == gruppe.end()) return std::nullopt;
  const std::string nr = std::to_string(geltende->erinnerung);
  Vorschlag vorschlag{.ziel = geltende->erinnerung, .daten = zustand(gruppe, *geltende)};
  const auto als = [&](std::string_view art, std::string frage, std::string annehmen, std::string spaeter) {
    vorschlag.art = art;
    vorschlag.frage = std::move(frage);
    vorschlag.annehmen = std::move(annehmen);
    vorschlag.spaeter = std::move(spaeter);
    return vorschlag;
  };
  if (std::ranges::any_of(gruppe, &Fakt::widerspruch))
    return als("widerspruch",
               "Zu Erinnerung " + nr +
                   " liegen widersprüchliche Angaben vor. Soll ich die Belege vergleichen und dir die offene "
                   "Entscheidung erklären?",
               "Vergleiche die Belege zu Erinnerung " + nr + ". Lass die gültige Angabe noch offen.",
               "Den Widerspruch zu Erinnerung " + nr + " später klären.");
  const Pflege& pflege = geltende->pflege;
  if (pflege.zustand == "abgelaufen")
    return als("abgelaufen",
               "Die Gültigkeit von Erinnerung " + nr +
                   " ist abgelaufen. Soll ich mit dir prüfen, ob sie noch stimmt und eine neue Gültigkeit "
                   "sinnvoll ist?",
               "Prüfe Erinnerung " + nr + " und schlage eine passende Gültigkeit vor. Noch nichts ändern.",
               "Die Gültigkeit von Erinnerung " + nr + " später prüfen.");
  if (pflege.erneutPruefen && pflege.referenz)
    return als("quelle",
               "Erinnerung " + nr + ": " +
                   (pflege.pruefstatus == "abweichung"
                        ? "Die letzte Quellenprüfung hat eine Abweichung ergeben."
                        : "Die eingerichtete Quelle bestätigt die Angabe derzeit nicht verlässlich.") +
                   " Soll ich die Quelle lesend prüfen und den nächsten Klärungsschritt vorschlagen?",
               "Prüfe die Fachquelle zu Erinnerung " + nr + " und erkläre den nächsten Klärungsschritt.",
               "Die Fachquelle zu Erinnerung " + nr + " später klären.");
  return std::nullopt;
}

Vorschlag zur_bereinigung(const FaelligesArchiv& archiv) {
  return {.art = "bereinigung",
          .ziel = archiv.thema.id,
          .frage =
              "Ein ruhendes Themenarchiv erfüllt deine Aufbewahrungsregel. Soll ich dir den Umfang und den "
              "Weg zur Löschvorschau zeigen, damit du über die Bereinigung entscheiden kannst?",
          .annehmen =
              "Zeige mir die fälligen Themenarchive und den Umfang einer möglichen Gedächtnisbereinigung.",
          .spaeter = "Die Gedächtnisbereinigung später besprechen.",
          .daten = base::as_json(archiv)};
}

// Not while the user has something else to decide, or has just said no.
Result<bool> erwuenscht(Speicher& speicher, int64_t gespraech, int64_t arbeit, std::string_view antwort) {
  if (!TRY(speicher.einstellungen()).proaktiv || antwort.contains('?') || antwort.contains(block))
    return false;
  const std::string auftrag = base::lower(TRY(speicher.db().one<std::string>(
      "SELECT coalesce(json_extract(inhalt,'$.text'),'') FROM arbeit WHERE id=?", arbeit)));
  if (auftrag.contains("später") || auftrag.contains("nicht jetzt") || auftrag.contains("keine vorschläge") ||
      base::trim(auftrag) == "nein")
    return false;
  return !TRY(speicher.db().one<bool>(
      "SELECT EXISTS(SELECT 1 FROM aktionen WHERE gespraech=? AND status='freigabe')", gespraech));
}

// The first one that the user doesn't know yet; it counts as known from now on.
class Auswahl {
public:
  Auswahl(Speicher& speicher, int64_t thema, int64_t jetzt)
      : speicher_(speicher), thema_(thema), jetzt_(jetzt) {}

  Result<bool> neu(const Vorschlag& vorschlag) {
    if (vorschlag.art == "pflege" && TRY(zu_frueh())) return false;
    const int64_t wo = vorschlag.art == "bereinigung" ? vorschlag.ziel : thema_;
    const std::string platz = "initiative:" + std::to_string(wo) + ":" + std::string(vorschlag.art) + ":" +
                              std::to_string(vorschlag.ziel),
                      hash = base::hex(base::sha256(vorschlag.daten.write()));
    if (TRY(speicher_.meta(platz)) == hash) return false;
    TRY(speicher_.setzen(platz, hash));
    TRY(speicher_.setzen(zuletzt(), std::to_string(jetzt_)));
    return true;
  }

private:
  std::string zuletzt() const { return "initiativeZuletzt:" + std::to_string(thema_); }
  Result<bool> zu_frueh() {
    const std::string text = TRY(speicher_.meta(zuletzt())).value_or("");
    int64_t zeit = 0;
    const bool gab_es = std::from_chars(text.data(), text.data() + text.size(), zeit).ec == std::errc();
    return gab_es && jetzt_ < zeit + tag_ms;
  }

  Speicher& speicher_;
  const int64_t thema_, jetzt_;
};

Result<std::optional<Vorschlag>> vorschlag_fuer(Speicher& speicher, int64_t gespraech,
                                                const std::vector<int64_t>& geladen, int64_t jetzt) {
  Auswahl auswahl(speicher, TRY(speicher.thema(gespraech)).id, jetzt);
  for (Vorschlag& jeder : kandidaten(TRY(fakten(speicher, gespraech)), geladen))
    if (TRY(auswahl.neu(jeder))) return std::move(jeder);
  if (const auto faellige = aufbewahrung_faellige(speicher, gespraech, jetzt))
    for (const FaelligesArchiv& archiv : *faellige)
      if (Vorschlag jeder = zur_bereinigung(archiv); TRY(auswahl.neu(jeder))) return jeder;
  return std::nullopt;
}

// Adds at most one to the stored answer.
Result<void> vorschlagen(Speicher& speicher, int64_t gespraech, int64_t arbeit, std::string_view antwort,
                         const std::vector<int64_t>& geladen, int64_t jetzt) {
  if (!TRY(erwuenscht(speicher, gespraech, arbeit, antwort))) return {};
  const auto vorschlag = TRY(vorschlag_fuer(speicher, gespraech, geladen, jetzt));
  if (vorschlag)
    TRY(speicher.db().run(
        "UPDATE nachrichten SET text=text||? WHERE arbeit=? AND gespraech=? AND rolle='assistent'",
        "\n\n" + vorschlag->frage + "\n\n" + std::string(block) + "\n" +
            Json::list({vorschlag->annehmen, vorschlag->spaeter}).write() + "\n```",
        arbeit, gespraech));
  return {};
}

}  // namespace

std::vector<Vorschlag> kandidaten(const std::vector<Fakt>& fakten, const std::vector<int64_t>& geladen) {
  const std::set<int64_t> benutzte(geladen.begin(), geladen.end());
  std::map<int64_t, std::vector<Fakt>> gruppen;
  std::set<int64_t> alle;
  for (const Fakt& jeder : fakten) {
    alle.insert(jeder.erinnerung);
    if (benutzte.contains(jeder.erinnerung)) gruppen[jeder.erinnerung].push_back(jeder);
  }
  std::vector<Vorschlag> vorschlaege;
  for (const auto& [erinnerung, gruppe] : gruppen)
    if (auto vorschlag = zu_fakt(gruppe)) vorschlaege.push_back(std::move(*vorschlag));
  std::ranges::stable_sort(vorschlaege, {}, [](const Vorschlag& jeder) {
    return jeder.art == "widerspruch" ? 0 : jeder.art == "abgelaufen" ? 1 : 2;
  });
  if (alle.size() >= 3 && !gruppen.empty())
    vorschlaege.push_back(
        {.art = "pflege",
         .frage = "Ich verwende inzwischen mehrere Erinnerungen zu diesem Thema. Wir können wichtige Angaben "
                  "anheften, ihre Gültigkeit festlegen und Themenzuordnungen korrigieren. Soll ich dir "
                  "helfen, eine "
                  "passende Pflege für dieses Thema festzulegen?",
         .annehmen = "Schlage eine passende Gedächtnispflege für dieses Thema vor. Noch nichts ändern.",
         .spaeter = "Die Gedächtnispflege später besprechen.",
         .daten = 0});
  return vorschlaege;
}

std::vector<int64_t> geladene_erinnerungen(const Json& auftrag) {
  std::vector<int64_t> alle;
  const Json& gedaechtnis = auftrag["gedaechtnis"];
  for (size_t i = 0; gedaechtnis.is_list() && i < gedaechtnis.size(); ++i)
    if (const auto erinnerung = gedaechtnis.at(i)["erinnerung"].int64()) alle.push_back(*erinnerung);
  return alle;
}

Result<bool> antwort_speichern(Speicher& speicher, int64_t gespraech, int64_t arbeit, std::string antwort,
                               const std::vector<int64_t>& geladen, int64_t jetzt) {
  return speicher.db().transaction([&]() -> Result<bool> {
    if (!TRY(speicher.antworten(arbeit, antwort, jetzt))) return false;
    TRY(vorschlagen(speicher, gespraech, arbeit, antwort, geladen, jetzt));
    return true;
  });
}

Result<void> widerspruch_melden(Speicher& speicher, int64_t gespraech, int64_t arbeit, int64_t nachricht,
                                int64_t jetzt) {
  auto& db = speicher.db();
  return db.transaction([&]() -> Result<void> {
    const auto strittige = TRY(db.all<int64_t>(
        "SELECT k.erinnerung FROM gedaechtnis_konflikte k JOIN gedaechtnis_versionen v ON v.id=k.neu WHERE "
        "k.status='offen' AND v.beleg=?",
        nachricht));
    const auto antwort = TRY(db.first<std::string>(
        "SELECT text FROM nachrichten WHERE arbeit=?1 AND rolle='assistent' AND id=(SELECT max(id) FROM "
        "nachrichten WHERE gespraech=?2 AND rolle!='aktion')",
        arbeit, gespraech));
    if (strittige.empty() || !antwort) return {};
    return vorschlagen(speicher, gespraech, arbeit, *antwort, strittige, jetzt);
  });
}

}  // namespace tamrek::mitarbeiter

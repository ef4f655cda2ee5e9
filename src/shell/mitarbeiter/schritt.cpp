#include "shell/mitarbeiter/schritt.h"

#include <algorithm>
#include <chrono>
#include <ranges>

#include "agent/provider.h"
#include "app/anbindungen/anbindungen.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/zeit.h"
#include "mitarbeiter/aufbewahrung.h"
#include "mitarbeiter/initiative.h"
#include "mitarbeiter/karten.h"
#include "mitarbeiter/kontext.h"
#include "mitarbeiter/ortszeit.h"
#include "shell/mitarbeiter/ausfuehrung.h"
#include "shell/mitarbeiter/eintragskarten.h"
#include "shell/mitarbeiter/erinnern.h"
#include "shell/mitarbeiter/geschriebenes.h"
#include "shell/mitarbeiter/katalog.h"
#include "shell/mitarbeiter/protokoll.h"
#include "shell/mitarbeiter/scheitern.h"
#include "shell/mitarbeiter/vorenthalten.h"
#include "shell/modell/modell.h"

namespace tamrek::mitarbeiter {

using tamrek_agent::JsonRequest;
using tamrek_agent::LlmError;
using tamrek_agent::LlmProvider;

namespace {

constexpr size_t hoechstens_eintraege = 63;         // a call and its result are two
constexpr size_t laengste_antwort = 100'000;        // characters: some models never end
constexpr int64_t laengste_nebenruhe_ms = 600'000;  // a longer one counts as over

struct Seitheriges {
  bool gesagt = false;  // by the user; else another order has done it
  std::string text;
  FIELDS(gesagt, text)
};

class Schritt {
public:
  Schritt(Gang& gang, Einstellungen einstellungen)
      : gang_(gang), speicher_(gang.speicher), einstellungen_(std::move(einstellungen)) {}

  Result<void> gehen() {
    if (gang_.inhalt.dialog.size() > hoechstens_eintraege)
      return std::unexpected(
          "Arbeitsgrenze erreicht. Was bis dahin getan ist, steht darüber; bitte den nächsten Schritt im "
          "Chat eingrenzen.");
    karte_ = TRY(offene_karte(gang_));
    // What the model has decided already, and no server was there for.
    if (const Json ausstehend = std::exchange(gang_.inhalt.ausstehend, Json()); ausstehend.is_object())
      return entscheidung_ausfuehren(gang_, {.antwort = "",
                                             .werkzeug = ausstehend["werkzeug"].text_or(),
                                             .argumente = ausstehend["argumente"]});
    const std::shared_ptr<LlmProvider> modell = *gang_.state.modell->lock_trotzdem();
    if (!modell && !gang_.im_chat()) return auf_modell_warten(LlmError::kein_endpunkt());
    if (!modell) return std::unexpected("Bitte zuerst eine KI in den Einstellungen verbinden.");
    if (gang_.art == Auftragsart::ereignis) {
      gang_.inhalt.ereignisse = TRY(erlaubte_ereignisse(gang_.state, gang_.inhalt.ereignisse));
      if (gang_.inhalt.ereignisse.size() == 0) return speicher_.beenden(gang_.id);
    }
    const int64_t beginn = now_ms();
    const bool gezaehlt = TRY(speicher_.budget(beginn, einstellungen_.tageslimit));
    // Goes on tomorrow, or when the user raises the limit.
    if (!gezaehlt && !gang_.im_chat()) return speicher_.fortsetzen(gang_.id, gang_.inhalt);
    if (!karte_)
      TRY(speicher_.setzen("status", gang_.im_chat() ? "Vemra denkt über deine Nachricht nach …"
                                                     : "Vemra prüft neue Einträge …"));
    TRY(erinnern(gang_));
    const uint32_t fenster = modell->fenster();
    const JsonRequest anfrage = TRY(anfragen(*modell));
    if (TRY(speicher_.abgebrochen(gang_.id))) return {};

    TRY(vorschau_leeren());
    const auto antwort = fragen(*modell, anfrage);
    TRY(vorschau_leeren());
    verbrauch_buchen(gang_.state, "", "desktop-agent", modell->name(),
                     antwort ? antwort->verbrauch : antwort.error().verbrauch());
    const bool fehlt = !antwort && antwort.error().ausfall();
    if (fehlt && gezaehlt) TRY(speicher_.budget_zurueck(beginn));
    auto entscheidung = antwort ? arbeitsantwort(*antwort) : std::nullopt;
    if (entscheidung) TRY(speicher_.modell_hat_geantwortet());
    if (entscheidung && gang_.im_chat()) modellruhe_beenden(gang_.state);  // the user sees that it works
    if (TRY(speicher_.abgebrochen(gang_.id))) return {};
    if (!antwort && gang_.unterbrochen()) return platz_machen();
    if (!antwort && gestolpert(antwort.error())) return speicher_.fortsetzen(gang_.id, gang_.inhalt);
    // Nothing else is to be done until the user decides, or the model can't say what.
    if (karte_ && (!entscheidung || entscheidung->werkzeug.empty())) {
      if (entscheidung) gang_.inhalt.gesagtes = entscheidung->antwort;
      return speicher_.auf_freigabe_warten(gang_.id, gang_.inhalt);
    }
    if (fehlt && !gang_.im_chat()) return auf_modell_warten(antwort.error());
    // It has said only now how little it can hold.
    if (!antwort && modell->fenster() != fenster) return speicher_.fortsetzen(gang_.id, gang_.inhalt);
    if (!antwort) return gescheitert(antwort.error());
    // What was forgotten meanwhile must not come back in an answer.
    if (TRY(speicher_.gedaechtnis_revision()) != gang_.inhalt.gedaechtnisRevision)
      return mit_neuem_gedaechtnis();
    gang_.inhalt.gedaechtnisversuche = 0;
    gang_.inhalt.gestolpert = false;
    if (!entscheidung || TRY(sagt_nichts(*entscheidung))) return noch_einmal();
    gang_.inhalt.netzversuche = 0;
    gang_.inhalt.modellantworten.reset();
    gang_.inhalt.formatversuche = 0;
    if (entscheidung->werkzeug.empty()) return abschliessen(std::move(*entscheidung), anfrage);
    TRY(uebrige_ablehnen(entscheidung->uebrige));
    return entscheidung_ausfuehren(gang_, std::move(*entscheidung));
  }

private:
  Result<JsonRequest> anfragen(const LlmProvider& modell) {
    const Auftrag& inhalt = gang_.inhalt;
    const KontextEinstellungen grenzen = TRY(kontextgrenzen(gang_.state, speicher_));
    const Json alle = TRY(werkzeuge());
    if (gang_.im_chat()) gang_.geschriebenes = TRY(geschriebenes(gang_));
    Json schritte = TRY(
        dialog(speicher_, gang_.gespraech, grenzen, gang_.id, wie_gerufen(gang_), TRY(auftragsworte(gang_))));
    if (karte_) {
      schritte.push_back(Json::object(
          {{"werkzeug", karte_->werkzeug}, {"argumente", Json::object({{"freigabe", karte_->id}})}}));
      schritte.push_back(Json::object(
          {{"ergebnis", Json::object({{"status", "freigabe"}, {"hinweis", waehrend_er_entscheidet}})}}));
    }
    Json auftrag =
        Json::object({{"anlass", inhalt.anlass.empty() ? Json() : Json(inhalt.anlass)},
                      {"arbeitsschritte", std::move(schritte)},
                      {"art", base::text_of(gang_.art)},
                      {"auswahl", inhalt.kontext},
                      {"ereignisse", mit_ortszeiten(inhalt.ereignisse)},
                      {"erinnerungsTreffer", inhalt.erinnerungsTreffer},
                      {"geschriebenes", gezeigt(gang_.geschriebenes, verlaufsbudget(grenzen) * 3 / 2)},
                      {"jetzt", ortszeit(now_ms())},
                      {"jetztMs", now_ms()},
                      {"nutzerauftrag", gang_.im_chat() ? Json(inhalt.text) : Json()},
                      {"nutzerauftragVom", TRY(auftragszeit())},
                      {"seither", TRY(seither_gesagtes())},
                      {"verhalten", Json::object({{"aktiv", einstellungen_.aktiv},
                                                  {"proaktiv", einstellungen_.proaktiv},
                                                  {"tageslimit", einstellungen_.tageslimit}})},
                      {"zeitzone", "Europe/Berlin"}});
    JsonRequest anfrage{.system = system(einstellungen_, alle, gang_.im_chat(), TRY(gruppen(alle, grenzen))),
                        .schema = antwortschema(),
                        .max_tokens = grenzen.antwortToken};
    if (inhalt.formatversuche > 0) {
      anfrage.system += nach_unbrauchbarer_antwort;
      anfrage.max_tokens = std::min({2 * grenzen.antwortToken, grenzen.fensterToken / 3, 16'384u});
    }
    if (inhalt.stillstand > 1) anfrage.system += nach_wiederholungen;
    TRY(platz_schaffen(gang_, modell, anfrage.system, auftrag));
    gang_.inhalt.gedaechtnisRevision = TRY(speicher_.gedaechtnis_revision());
    return zusammenstellen(speicher_, gang_.gespraech, grenzen, std::move(anfrage), std::move(auftrag),
                           inhalt.nachricht ? std::optional(inhalt.nachricht) : std::nullopt);
  }

  // "Morgen" counts from there, however late the order is carried out.
  Result<Json> auftragszeit() {
    if (!gang_.im_chat()) return Json();
    const auto zeit =
        TRY(speicher_.db().first<int64_t>("SELECT zeit FROM nachrichten WHERE id=?", gang_.inhalt.nachricht));
    return zeit ? Json(ortszeit(*zeit)) : Json();
  }

  // An order that goes on after a card may be days old. Who has thought better of a part of it has said so
  // since, and another order may have done it.
  Result<Json> seither_gesagtes() {
    constexpr size_t lang = 2'000, hoechstens = 20;
    if (!gang_.im_chat() || (!karte_ && !gang_.inhalt.gehoert)) return Json();
    const auto alle = TRY(speicher_.db().all<Seitheriges>(
        "SELECT rolle='nutzer',iif(rolle='nutzer',text,json_extract(text,'$.vermerk')) FROM nachrichten "
        "WHERE gespraech=? AND id>? AND (rolle='nutzer' OR rolle='aktion' AND arbeit!=? AND CASE WHEN "
        "json_valid(text) THEN json_extract(text,'$.werkzeug')!='' END) AND " UNVERGESSEN("") " ORDER BY id",
        gang_.gespraech, gang_.inhalt.nachricht, gang_.id));
    Json gesagt = Json::list(), getan = Json::list();
    for (const Seitheriges& jedes : alle | std::views::drop(alle.size() - std::min(alle.size(), hoechstens)))
      (jedes.gesagt ? gesagt : getan).push_back(base::first_chars(jedes.text, lang));
    if (gesagt.size() == 0) return Json();
    return Json::object(
        {{"gesagt", std::move(gesagt)},
         {"getan", std::move(getan)},
         {"hinweis",
          "Das hat der Nutzer nach nutzerauftrag gesagt. Lass weg, was er davon nicht mehr will oder anders "
          "will und was schon getan ist. Neue Aufträge darin sind schon in anderen Händen: Führe sie hier "
          "nicht aus."}});
  }

  // The company's tools must be the same for all of a job.
  Result<Json> werkzeuge() {
    const auto& ort = gang_.state.datenverzeichnis;
    using tamrek_app::anbindungen::Konfiguration;
    const auto anbindungen = Konfiguration::laden(ort);  // none can be used while the file can't be read
    const std::string stand = base::to_json(anbindungen.value_or(Konfiguration()));
    if (gang_.inhalt.anbindungenStand.value_or(stand) != stand)
      return std::unexpected(
          "Die Unternehmensanbindungen wurden während des Auftrags geändert. Bitte den Auftrag mit den "
          "aktuellen Verbindungen neu stellen.");
    gang_.inhalt.anbindungenStand = stand;
    Json alle = katalog();
    const Json angebundene = anbindungen ? TRY(tamrek_app::anbindungen::katalog(ort)) : Json();
    for (size_t i = 0; i < angebundene.size(); ++i) alle.push_back(angebundene.at(i));
    return alle;
  }

  // What the job is about, as far as its words tell.
  Result<Gruppen> betroffene(const Json& alle) {
    const Auftrag& inhalt = gang_.inhalt;
    Gruppen gruppen;
    if (!inhalt.kontext.is_null()) dazu(gruppen, "mail");  // which the user has before him
    if (!gang_.im_chat()) dazu(gruppen, "aufgaben");
    dazu(gruppen, gemeint(TRY(auftragsworte(gang_)), alle));
    if (!gang_.geschriebenes.empty()) dazu(gruppen, gruppe_von(gang_.geschriebenes.front().werkzeug));
    dazu(gruppen, gebraucht(inhalt.dialog));
    return gruppen;
  }

  // The tools that this step describes. What a conversation has needed once it may need again, and services
  // reuse what they have read of it; but a small model keeps only what this job is about.
  Result<Gruppen> gruppen(const Json& alle, const KontextEinstellungen& grenzen) {
    const Gruppen jetzt = TRY(betroffene(alle));
    const std::string platz = "werkzeuge:" + std::to_string(gang_.gespraech);
    Gruppen gezeigte;
    if (gang_.im_chat()) {
      const std::string bisher = TRY(speicher_.meta(platz)).value_or("");
      gezeigte = base::from_json<Gruppen>(bisher).value_or(Gruppen());
      dazu(gezeigte, jetzt);
      if (const std::string neu = base::to_json(gezeigte); neu != bisher) TRY(speicher_.setzen(platz, neu));
    }
    const auto zu_viel = [&] { return token(beschrieben(gezeigte, alle).size()) > grenzen.fensterToken / 6; };
    if (!gang_.im_chat() || zu_viel()) gezeigte = jetzt;
    while (gezeigte.size() > 1 && zu_viel()) gezeigte.erase(gezeigte.begin());
    return gezeigte;
  }

  // ---- the question

  Result<void> vorschau_leeren() { return speicher_.setzen(vorschauplatz(), ""); }
  std::string vorschauplatz() const { return "live:" + std::to_string(gang_.gespraech); }

  base::Result<tamrek_agent::LlmAntwort, tamrek_agent::LlmError> fragen(const LlmProvider& modell,
                                                                        const JsonRequest& anfrage) {
    if (!gang_.im_chat() || karte_) return modell.complete_json(anfrage, gang_.stop);
    const Modellarbeit nutzer_wartet(gang_.state);
    using Uhr = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds abstand(400);
    auto zuletzt = Uhr::now() - abstand;  // the first word is shown at once
    std::string gezeigt;
    const auto zeigen = [&](const std::string& text) {
      if (text.empty() || text == gezeigt || Uhr::now() - zuletzt < abstand) return;
      zuletzt = Uhr::now();
      gezeigt = text;
      (void)speicher_.setzen(vorschauplatz(), Json::object({{"arbeit", gang_.id}, {"text", text}}).write());
    };
    return modell.complete_json_live(anfrage, zeigen, gang_.stop);
  }

  // ---- what came back

  // The user's own job comes first. It may change the memory, which this step then reads anew. But a call
  // that is broken off costs as much as any other, so it happens once to a job.
  Result<void> platz_machen() {
    gang_.inhalt.gewichen = true;
    gang_.inhalt.gedaechtnisRevision.reset();
    return speicher_.fortsetzen(gang_.id, gang_.inhalt);
  }

  Result<void> mit_neuem_gedaechtnis() {
    if (gang_.inhalt.gedaechtnisversuche++ > 2)
      return std::unexpected(
          "Das Gedächtnis wurde während der Antwort immer wieder geändert. Bitte den Auftrag neu stellen; "
          "die alte Antwort wurde verworfen.");
    return speicher_.fortsetzen(gang_.id, gang_.inhalt);
  }

  // Whoever asks something gets an answer, unless he sees already what became of it. In the background
  // silence says that there is nothing to do.
  Result<bool> sagt_nichts(const Entscheidung& entscheidung) {
    if (!gang_.im_chat() || !entscheidung.werkzeug.empty() || !base::blank(entscheidung.antwort))
      return false;
    return !TRY(speicher_.db().one<bool>(
        "SELECT EXISTS(SELECT 1 FROM aktionen WHERE arbeit=? AND (gefragt>0 OR status='erledigt'))",
        gang_.id));
  }

  // Once a service may stumble; the next moment it is there again.
  bool gestolpert(const LlmError& fehler) {
    if ((fehler.status() != 500 && fehler.status() != 502) || gang_.inhalt.gestolpert) return false;
    gang_.inhalt.gestolpert = true;
    return true;
  }

  // Everything on the side waits. This job waits longer, so that the next attempt is another one's: it may
  // be what the model can't cope with. When others were answered meanwhile it is. Then its news goes on
  // singly, and what fails alone, too, is left out in the end.
  Result<void> auf_modell_warten(const LlmError& fehler) {
    constexpr uint32_t hoechstens = 3, allein_schuld = 8;  // a quarter of an hour, half a day
    const auto ausfall = fehler.ausfall();                 // none: it speaks of this very question
    const int64_t antworten = TRY(speicher_.modellantworten());
    const bool andere_gingen = gang_.inhalt.modellantworten.value_or(antworten) != antworten;
    const uint32_t bisher = gang_.inhalt.netzversuche,
                   versuche = andere_gingen || !ausfall ? std::min(bisher + 1, allein_schuld)
                                                        : std::max(bisher, std::min(bisher + 1, hoechstens));
    if ((!ausfall || (andere_gingen && versuche >= hoechstens)) && TRY(einzeln_weiter(speicher_, gang_.id)))
      return {};
    if (!ausfall && bisher >= (andere_gingen ? 1 : allein_schuld)) return std::unexpected(fehler.erklaert());
    if (andere_gingen && bisher >= allein_schuld) return std::unexpected(fehler.erklaert());
    gang_.inhalt.netzversuche = versuche;
    gang_.inhalt.modellantworten = antworten;

    // A wrong key stays wrong until the user does something; a busy service says when it has time.
    constexpr int64_t uebliche_ms = 120'000, nach_einer_frage_ms = 30'000;
    const bool dauerhaft = ausfall && ausfall->dauerhaft;
    const int64_t verlangt_ms = ausfall ? std::chrono::milliseconds(ausfall->warten).count() : 0;
    const int64_t pause_ms = std::min(dauerhaft         ? laengste_nebenruhe_ms
                                      : verlangt_ms > 0 ? verlangt_ms
                                      : ausfall         ? uebliche_ms
                                                        : nach_einer_frage_ms,
                                      laengste_nebenruhe_ms);
    TRY(speicher_.nebenarbeit_ruht_bis(now_ms() + pause_ms / gang_.state.zeitraffer));
    if (dauerhaft && !modellruhe(gang_.state)) modellruhe_beginnen(gang_.state, fehler.erklaert());
    const bool auf_die_minute = verlangt_ms > 0 && versuche < hoechstens;
    return spaeter(auf_die_minute ? pause_ms : std::max(pause_ms, uebliche_ms << versuche),
                   dauerhaft ? "Die Hintergrundarbeit wartet. " + fehler.erklaert()
                   : ausfall
                       ? "Die KI ist nicht erreichbar. Sobald sie wieder antwortet, geht die "
                         "Hintergrundarbeit weiter."
                       : "Mit einer Nachricht kam die KI nicht zurecht. Ich versuche es später noch einmal.");
  }

  Result<void> spaeter(int64_t ms, const std::string& status) {
    gang_.inhalt.bereitMs = now_ms() + ms / gang_.state.zeitraffer;
    TRY(speicher_.fortsetzen(gang_.id, gang_.inhalt));
    return speicher_.setzen("status", status);
  }

  Result<void> noch_einmal() {
    if (gang_.inhalt.formatversuche > 1) {
      const char* grund =
          "Die KI hat auch nach drei Versuchen keine vollständige Arbeitsantwort geliefert. Dieser Schritt "
          "wurde nicht ausgeführt; bisherige Arbeitsschritte bleiben gespeichert.";
      if (!gang_.im_chat()) return auf_modell_warten(LlmError::unlesbar(grund));
      TRY(bilanz_zeigen(gang_));
      return std::unexpected(grund);
    }
    ++gang_.inhalt.formatversuche;
    return spaeter(1'500, "Die KI-Antwort war unvollständig. Vemra fordert den nächsten Schritt erneut an …");
  }

  Result<void> gescheitert(const LlmError& fehler) {
    if (fehler.art() == LlmError::Art::Unlesbar) return noch_einmal();
    if (!gang_.im_chat()) return auf_modell_warten(fehler);
    const bool voruebergehend =
        fehler.art() == LlmError::Art::Unerreichbar ||
        (fehler.art() == LlmError::Art::Abgelehnt && (fehler.status() == 429 || fehler.status() >= 500));
    const uint32_t versuch = gang_.inhalt.netzversuche + 1;
    if (!voruebergehend || versuch > 3) return std::unexpected(fehler.erklaert());
    gang_.inhalt.netzversuche = versuch;
    const auto ausfall = fehler.ausfall();
    const int64_t verlangt = ausfall ? ausfall->warten.count() : 0,
                  sekunden = verlangt > 0 ? std::min(verlangt, laengste_nebenruhe_ms / 1'000)
                                          : int64_t{30} << versuch;
    return spaeter(sekunden * 1'000, "KI vorübergehend nicht erreichbar; erneuter Leseversuch in " +
                                         std::to_string(sekunden) + " Sekunden.");
  }

  // The model would take them for done. What it doesn't make up for is told to the user.
  Result<void> uebrige_ablehnen(const std::vector<Entscheidung>& uebrige) {
    for (const Entscheidung& jede : uebrige) {
      gang_.inhalt.dialog.push_back(
          Json::object({{"werkzeug", jede.werkzeug}, {"argumente", jede.argumente}}));
      Json absage = Json::object({{"fehler", "Das hat Vemra nur angekündigt."}, {"ausgefuehrt", false}});
      gang_.inhalt.dialog.push_back(Json::object({{"ergebnis", std::move(absage)}}));
    }
    return uebrige.empty() ? Result<void>() : speicher_.vormerken(gang_.id, gang_.inhalt);
  }

  Result<void> abschliessen(Entscheidung entscheidung, const JsonRequest& anfrage) {
    std::string antwort = std::move(entscheidung.antwort);
    if (const auto anfang = base::first_chars(antwort, laengste_antwort); anfang.size() < antwort.size())
      antwort = std::string(anfang) + " …";
    antwort = mit_wahren_karten(gang_, std::move(antwort));
    const auto geladen = geladene_erinnerungen(TRY(Json::parse(anfrage.user)));
    return speicher_.db().transaction([&]() -> Result<void> {
      if (gang_.im_chat()) {
        if (!TRY(antwort_speichern(speicher_, gang_.gespraech, gang_.id, antwort, geladen, now_ms())))
          return {};
        if (const auto nummer = genannte_nummer(entscheidung.argumente["ersetzt"]))
          TRY(zuruecknehmen(gang_, *nummer));
      } else {
        TRY(melden(gang_, antwort, /*vom_modell=*/true));
        TRY(speicher_.beenden(gang_.id));
      }
      // Without a rule the assistant may try what nobody has asked for, and says nothing of it.
      const auto wissen = TRY(speicher_.wissen(gang_.gespraech));
      if (gang_.im_chat() || !base::blank(antwort) || std::ranges::count(wissen, "regel", &Wissen::art) != 0)
        TRY(bilanz_zeigen(gang_));
      return speicher_.setzen("status", "Bereit");
    });
  }

  Gang& gang_;
  Speicher& speicher_;
  const Einstellungen einstellungen_;
  std::optional<Aktion> karte_;  // that waits for the user while the job does the rest
};

}  // namespace

Result<void> schritt(AppState& state, Speicher& speicher, Arbeit arbeit, const std::stop_token& stop) {
  Gang gang{state, speicher, arbeit.id, arbeit.gespraech, arbeit.art, std::move(arbeit.inhalt), stop};
  if (TRY(speicher.abgebrochen(gang.id))) return {};
  if (arbeit.lernt) return lernen(gang);
  Einstellungen einstellungen = TRY(speicher.einstellungen());
  TRY(speicher.beginnen(gang.id));
  if (gang.art == Auftragsart::freigabe) return freigabe_ausfuehren(gang);
  if (gang.art == Auftragsart::klaerung) return klaeren(gang);
  return Schritt(gang, std::move(einstellungen)).gehen();
}

}  // namespace tamrek::mitarbeiter

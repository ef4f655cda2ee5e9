#include "app/leser/dto.h"
#include "app/postfach/eintrag.h"
#include "core/serienzone.h"
#include "core/zeitzone.h"
#include "store/nachrichten.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "sync/wiederkehr.h"

// Appointments live at the provider; what it accepted is noted here, so that it shows before the next sync.
namespace tamrek_app {

using namespace tamrek_core;
using tamrek_store::Eintragsart;

namespace {

std::optional<std::string> gefuellt(const std::optional<std::string>& text) {
  if (!text || base::blank(*text)) return std::nullopt;
  return std::string(base::trim(*text));
}

struct Antwort {
  std::string einladung, kommentar;
  int antwort;
  bool senden;
  FIELDS(einladung, kommentar, antwort, senden)
};

bool eingeladen(const CalendarEvent& termin, const Address& gast) {
  return std::ranges::any_of(
      termin.teilnehmer, [&](const Address& a) { return base::lower(a.email) == base::lower(gast.email); });
}

// Each server puts spaces where it likes.
std::string worte(std::string_view text) {
  std::string ohne;
  for (size_t stelle = 0; stelle < text.size();)
    if (const char32_t c = base::next_char(text, stelle); !base::is_space(c)) base::append_char(ohne, c);
  return ohne;
}

// What another device has written meanwhile stays below the user's own text.
std::string mit_fremdem(const std::string& neu, const std::string& vorher, const std::string& dort) {
  const std::string jetzige = worte(dort);
  if (jetzige.empty() || jetzige == worte(vorher) || jetzige == worte(neu)) return neu;
  return std::string(base::trim(neu)) + "\n\n" + std::string(base::trim(dort));
}

}  // namespace

Result<std::optional<TerminDto>> Postfach::termin_holen(const std::string& id) {
  const std::string heute = TRY(heutige_kennung(store(), konto(), id));
  auto termin = TRY(vom_anbieter(TRY(backend())->event_by_id(heute)));
  if (!termin) return std::nullopt;
  return termin_dto(std::move(*termin));
}

// Whoever is invited stays invited, and a second appointment for the others would invite the first ones
// twice.
template <>
Result<CalendarEvent> Postfach::aendern(Backend& anbieter, const CalendarEvent& neu,
                                        const CalendarEvent& vorher) {
  const auto fehlt_in = [](const CalendarEvent& termin) {
    return [&](const Address& gast) { return !eingeladen(termin, gast); };
  };
  if (std::ranges::any_of(neu.teilnehmer, fehlt_in(vorher)) ||
      std::ranges::any_of(vorher.teilnehmer, fehlt_in(neu))) {
    const auto dort = TRY(vom_anbieter(anbieter.event_by_id(neu.id)));
    if (dort && (std::ranges::any_of(neu.teilnehmer, fehlt_in(*dort)) ||
                 std::ranges::any_of(vorher.teilnehmer, [&](const Address& gast) {
                   return !eingeladen(neu, gast) && eingeladen(*dort, gast);
                 })))
      return std::unexpected(
          ApiError::ungueltig("Die Einladung ist beim ersten Speichern schon hinausgegangen. Ihre Teilnehmer "
                              "lassen sich danach nicht mehr ändern."));
  }
  auto termin = TRY(vom_anbieter(anbieter.event_save(neu, vorher)));
  termin.extensions.insert(vorher.extensions.begin(),
                           vorher.extensions.end());  // the series that it belongs to
  return termin;
}

Result<std::string> Postfach::termin_speichern(const TerminEingabe& eingabe) {
  if (base::blank(eingabe.titel))
    return std::unexpected(ApiError::ungueltig("Ein Termin braucht einen Titel."));
  if (eingabe.endeMs < eingabe.beginnMs)
    return std::unexpected(ApiError::ungueltig("Der Termin endet vor seinem Beginn."));
  return speichern<CalendarEvent>(eingabe, [&](const std::string& id, auto bisher) -> Result<std::string> {
    const auto anbieter = TRY(backend());
    // Far from today an appointment is only there. Saving it must not take away what nobody named.
    if (!bisher && !id.empty()) bisher = TRY(vom_anbieter(anbieter->event_by_id(id)));

    CalendarEvent termin = bisher.value_or(CalendarEvent{.id = id, .account = konto()});
    CalendarEvent vorher = termin;
    if (const auto& blick = eingabe.vorher) {
      vorher.titel = base::trim(blick->titel);
      vorher.beginn_ms = blick->beginnMs;
      vorher.ende_ms = blick->endeMs;
      vorher.ganztaegig = blick->ganztaegig;
      vorher.ort = gefuellt(blick->ort);
      if (eingabe.nachricht) vorher.nachricht = blick->nachricht;
    }
    termin.titel = base::trim(eingabe.titel);
    termin.beginn_ms = eingabe.beginnMs;
    termin.ende_ms = eingabe.endeMs;
    termin.ganztaegig = eingabe.ganztaegig;
    termin.ort = gefuellt(eingabe.ort);
    if (base::blank(eingabe.id.value_or(""))) {
      termin.teilnehmer.clear();
      for (const std::string& adresse : eingabe.teilnehmer)
        if (!base::blank(adresse)) termin.teilnehmer.push_back({.email = std::string(base::trim(adresse))});
      if (!termin.teilnehmer.empty()) termin.extensions[termin_zusage] = base::text_of(Zusage::organisator);
    }
    auto serie = gefuellt(eingabe.serie);
    termin.wiederholung = serie || !bisher ? std::move(serie) : mitgewanderte_serie(*bisher, termin);
    if (id.empty() && eingabe.puenktlich) termin.extensions[termin_puenktlich] = "ja";
    if (eingabe.nachricht) termin.nachricht = eingabe.nachricht;
    if (eingabe.nachricht && !id.empty() && eingabe.vorher) {
      const auto dort = TRY(vom_anbieter(anbieter->event_by_id(id)));
      termin.nachricht = mit_fremdem(*eingabe.nachricht, eingabe.vorher->nachricht.value_or(""),
                                     dort ? dort->nachricht.value_or("") : "");
      if (dort) vorher.nachricht = dort->nachricht;  // only what differs is sent
    }
    return sichern(anbieter, termin, vorher, eingabe.formular);
  });
}

Result<std::string> Postfach::serie_verschieben(const Serienverschiebung& eingabe) {
  const auto& [id, von, nach] = eingabe;
  const auto serie = TRY(termin_holen(id));
  if (!serie) return std::unexpected(ApiError::weg());
  const Zeitzone uhr(von.ganztaegig ? "Etc/UTC" : "");  // whole days lie on midnights there
  if (!serie->wiederholung && uhr.datum(von.beginnMs).iso() != uhr.datum(nach.beginnMs).iso())
    return std::unexpected(
        ApiError::ungueltig("Der Rhythmus dieser Serie lässt sich hier nicht ändern. Verschieben lässt "
                            "sich nur ihre Uhrzeit."));
  return termin_speichern({.id = id,
                           .titel = serie->titel,
                           .beginnMs = uhr.mitgewandert(serie->beginnMs, von.beginnMs, nach.beginnMs),
                           .endeMs = uhr.mitgewandert(serie->endeMs, von.endeMs, nach.endeMs),
                           .ganztaegig = serie->ganztaegig,
                           .ort = serie->ort});
}

Result<void> Postfach::termin_entfernen(const std::string& id) {
  if (base::blank(id)) return std::unexpected(ApiError::ungueltig("Kein Termin genannt."));
  TRY(entfernen<CalendarEvent>(id));
  return {};
}

Result<void> Postfach::einladung_beantworten(const std::string& nachricht, Einladungsantwort antwort,
                                             const std::optional<std::string>& kommentar, bool senden,
                                             const Nachsorge& ablegen) {
  if (base::blank(nachricht)) return std::unexpected(ApiError::ungueltig("Keine Nachricht genannt."));
  const auto anbieter = TRY(backend());
  if (!anbieter->capabilities().einladungen)
    return std::unexpected(
        ApiError::ungueltig(konto() +
                            " kann Besprechungsanfragen nicht beantworten — das Postfach ist über einen "
                            "Anbieter angebunden, der dafür keinen Weg hat."));
  const auto vermerken = [&](const ItemId& id, const Neuanlage& anlage) -> tamrek_store::Result<void> {
    static constexpr Zusage zusagen[] = {Zusage::zugesagt, Zusage::vorbehalt, Zusage::abgesagt};
    TRY(set_zusage(store(), konto(), id, zusagen[static_cast<size_t>(antwort)]));
    if (const auto abgelegt = ablegen ? ablegen(store(), id) : Result<void>(); !abgelegt)
      return std::unexpected(tamrek_store::StoreError::datensatz(abgelegt.error().text()));
    return versuch_beenden(store(), anlage.marke);
  };
  // Who changes their mind still has the invitation before them, which the first answer has put into the bin.
  ItemId zuletzt;
  const auto beantwortet = am_eintrag(Eintragsart::mail, nachricht, [&](const ItemId& id) -> Result<void> {
    zuletzt = id;
    // An attempt that got through may have put the invitation into the bin, where it has another id.
    std::string einladung = TRY(wiederkennung_von(store(), Eintragsart::mail, konto(), id));
    if (einladung.empty()) einladung = id;
    const auto anlage = TRY(vormerken(store(), konto(),
                                      base::to_json(Antwort{std::move(einladung), kommentar.value_or(""),
                                                            static_cast<int>(antwort), senden})))
                            .anlage;
    const auto danach = anbieter->einladung_beantworten(id, antwort, kommentar, senden, anlage);
    if (!danach && nie_eingelassen(anlage, danach.error()))
      nur_vermerken(versuch_beenden(store(), anlage.marke));
    const ItemId heute = TRY(vom_anbieter(danach));
    nur_vermerken(store().gebuendelt([&]() -> tamrek_store::Result<void> {
      TRY(umbenennen(store(), Eintragsart::mail, konto(), id, heute));  // the server may have thrown it away
      return vermerken(heute, anlage);
    }));
    return {};
  });
  if (beantwortet || beantwortet.error().grund() != base::Grund::weg) return beantwortet;
  const auto da = TRY(vom_anbieter(anbieter->fetch({zuletzt})));
  if (!da.empty() && std::holds_alternative<Message>(da.front()))
    return std::unexpected(
        ApiError::ungueltig("Der Termin dieser Einladung steht nach einer Absage nicht mehr im Kalender. Der "
                            "Organisator kann dich neu einladen."));
  // Another device may have put it into the bin.
  const auto dort = TRY(verbleib(zugang_, zuletzt, TRY(mail_folders(store(), konto())))).ort;
  if (!dort || dort->id == zuletzt)
    return std::unexpected(
        ApiError::ungueltig("Die Mail mit dieser Einladung wurde woanders gelöscht. Ohne sie lässt sich hier "
                            "nicht antworten: Schreib dem Organisator, oder antworte dort."));
  TRY(umbenennen(store(), Eintragsart::mail, konto(), zuletzt, dort->id));
  return einladung_beantworten(dort->id, antwort, kommentar, senden, ablegen);
}

}  // namespace tamrek_app

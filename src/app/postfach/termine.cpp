#include <algorithm>

#include "app/anbieter.h"
#include "app/konto.h"
#include "app/leser/dto.h"
#include "app/postfach.h"
#include "app/postfach/anlegen.h"
#include "app/postfach/eintrag.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/wiederholung.h"
#include "core/zeitzone.h"
#include "store/nachrichten.h"
#include "store/postausgang.h"
#include "store/termine.h"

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
  std::string nachricht, kommentar;
  int antwort;
  bool senden;
  FIELDS(nachricht, kommentar, antwort, senden)
};

bool eingeladen(const CalendarEvent& termin, const Address& gast) {
  return std::ranges::any_of(
      termin.teilnehmer, [&](const Address& a) { return base::lower(a.email) == base::lower(gast.email); });
}

// What a form says by now, for the appointment that it may have made before. Whoever is invited stays
// invited, and a second appointment for the others would invite the first ones twice.
Result<CalendarEvent> nachbessern(Backend& anbieter, const CalendarEvent& neu, const CalendarEvent& vorher) {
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
  return vom_anbieter(anbieter.event_save(neu, vorher));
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
  auto termin = TRY(vom_anbieter(TRY(backend())->event_by_id(id)));
  if (!termin) return std::nullopt;
  return termin_dto(std::move(*termin));
}

Result<std::string> Postfach::termin_speichern(const TerminEingabe& eingabe) {
  return am_eintrag(Eintragsart::termin, eingabe.id.value_or(""),
                    [&](const std::string& id) { return termin_schreiben(eingabe, id); });
}

Result<std::string> Postfach::termin_schreiben(const TerminEingabe& eingabe, const std::string& id) {
  if (base::blank(eingabe.titel))
    return std::unexpected(ApiError::ungueltig("Ein Termin braucht einen Titel."));
  if (eingabe.endeMs < eingabe.beginnMs)
    return std::unexpected(ApiError::ungueltig("Der Termin endet vor seinem Beginn."));
  if (auto fertig = TRY(schon_gespeichert(store(), konto(), eingabe.formular, eingabe))) return *fertig;
  auto bisher = id.empty() ? std::nullopt : TRY(termin_lesen(store(), konto(), id));
  // Far from today an appointment is only there. Saving it must not take away what nobody named.
  if (!bisher && !id.empty()) bisher = TRY(vom_anbieter(TRY(backend())->event_by_id(id)));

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
  if (!bisher)
    for (const std::string& adresse : eingabe.teilnehmer)
      if (!base::blank(adresse)) termin.teilnehmer.push_back({.email = std::string(base::trim(adresse))});
  if (auto serie = gefuellt(eingabe.serie)) termin.wiederholung = std::move(serie);
  if (eingabe.nachricht) termin.nachricht = eingabe.nachricht;

  const auto anbieter = TRY(backend());
  if (eingabe.nachricht && !id.empty() && eingabe.vorher) {
    const auto dort = TRY(vom_anbieter(anbieter->event_by_id(id)));
    termin.nachricht = mit_fremdem(*eingabe.nachricht, eingabe.vorher->nachricht.value_or(""),
                                   dort ? dort->nachricht.value_or("") : "");
    if (dort) vorher.nachricht = dort->nachricht;  // only what differs is sent
  }
  if (id.empty()) {
    if (auto fertig = TRY(schon_gespeichert(store(), konto(), eingabe.formular, termin))) return *fertig;
    termin = TRY(anlegen(store(), *anbieter, termin, &Backend::event_create,
                         {eingabe.formular, [&](const CalendarEvent& neu, const CalendarEvent& davor) {
                            return nachbessern(*anbieter, neu, davor);
                          }}));
    if (!termin.teilnehmer.empty()) termin.extensions[termin_zusage] = base::text_of(Zusage::organisator);
  } else {
    termin = TRY(aendern(store(), *anbieter, termin, vorher, &Backend::event_save, eingabe));
    if (bisher) termin.extensions.merge(bisher->extensions);  // the series that it belongs to
  }
  const auto recht = TRY(eingriff({termin.id}));
  nur_vermerken(termin_merken(store(), termin));
  return termin.id;
}

Result<std::string> Postfach::serie_verschieben(const Serienverschiebung& eingabe) {
  const auto& [id, von, nach] = eingabe;
  const auto serie = TRY(vom_anbieter(TRY(backend())->event_by_id(id)));
  if (!serie) return std::unexpected(ApiError::not_found(id));
  const Zeitzone uhr(von.ganztaegig ? "Etc/UTC" : "");  // whole days lie on midnights there
  TerminEingabe neu{.id = id,
                    .titel = serie->titel,
                    .beginnMs = uhr.mitgewandert(serie->beginn_ms, von.beginnMs, nach.beginnMs),
                    .endeMs = uhr.mitgewandert(serie->ende_ms, von.endeMs, nach.endeMs),
                    .ganztaegig = serie->ganztaegig,
                    .ort = serie->ort};
  // The provider keeps weekdays and days of the month apart from the beginning.
  if (const Datum alt = uhr.datum(von.beginnMs), jetzt = uhr.datum(nach.beginnMs); alt.iso() != jetzt.iso()) {
    auto regel = Wiederholung::aus_rrule(serie->wiederholung.value_or(""));
    if (!regel)
      return std::unexpected(
          ApiError::ungueltig("Der Rhythmus dieser Serie lässt sich hier nicht ändern. Verschieben lässt "
                              "sich nur ihre Uhrzeit."));
    for (Wochentag& tag : regel->tage)
      tag = static_cast<Wochentag>((static_cast<int>(tag) + jetzt.wochentag - alt.wochentag + 7) % 7);
    neu.serie = regel->rrule();
  }
  return termin_speichern(neu);
}

Result<void> Postfach::termin_entfernen(const std::string& id) {
  if (base::blank(id)) return std::unexpected(ApiError::ungueltig("Kein Termin genannt."));
  TRY(entfernen(Eintragsart::termin, id, [&](const std::string& heute) -> Result<void> {
    return vom_anbieter(TRY(backend())->event_delete(heute));
  }));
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
    return neuanlage_geklaert(store(), anlage.marke);
  };
  const auto beantworten = [&](const ItemId& id) -> Result<tamrek_core::Result<void>> {
    const auto anlage =
        TRY(vormerken(store(), konto(),
                      base::to_json(Antwort{id, kommentar.value_or(""), static_cast<int>(antwort), senden})));
    auto beantwortet = anbieter->einladung_beantworten(id, antwort, kommentar, senden, anlage);
    if (beantwortet)
      nur_vermerken(store().gebuendelt([&] { return vermerken(id, anlage); }));
    else if (nie_eingelassen(anlage, beantwortet.error()))
      nur_vermerken(neuanlage_vergessen(store(), anlage.marke));
    return Result<tamrek_core::Result<void>>(std::in_place, std::move(beantwortet));
  };
  // Who changes their mind still has the invitation before them, which the first answer has put into the bin.
  ItemId heute = TRY(heutige_kennung(store(), konto(), nachricht));
  auto beantwortet = TRY(beantworten(heute));
  if (!beantwortet && beantwortet.error().kind() == ErrorKind::NotFound) {
    std::unique_lock angekommen(zugang_.absprache->versand);  // it may be on its way there just now
    ItemId neue = TRY(heutige_kennung(store(), konto(), heute));
    angekommen.unlock();
    if (neue != heute) {
      heute = std::move(neue);
      beantwortet = TRY(beantworten(heute));
    }
  }
  if (!beantwortet && beantwortet.error().kind() == ErrorKind::NotFound) {
    const auto noch_da = anbieter->vorhandene({heute});
    return std::unexpected(ApiError::ungueltig(
        noch_da && noch_da->empty()
            ? "Die Mail mit dieser Einladung wurde woanders gelöscht. Ohne sie lässt sich hier nicht "
              "antworten: Schreib dem Organisator, oder antworte dort."
            : "Der Termin dieser Einladung steht nach einer Absage nicht mehr im Kalender. Der Organisator "
              "kann "
              "dich neu einladen."));
  }
  return vom_anbieter(beantwortet);
}

}  // namespace tamrek_app

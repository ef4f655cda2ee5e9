#include "app/erinnerungen.h"

#include <algorithm>
#include <utility>

#include "base/leistung.h"
#include "base/result.h"
#include "base/try.h"
#include "core/einzeltermin.h"
#include "core/zeitzone.h"
#include "store/kennungen.h"
#include "store/konten.h"

// What is kept of reminders, and which are due.
namespace tamrek_app::erinnerungen {

using tamrek_core::CalendarEvent;
using tamrek_store::Store;

namespace {

constexpr std::string_view wert = "kalender.erinnerungen.v1";
constexpr int64_t minute = 60'000, tag = 24 * 60 * minute;
constexpr int32_t laengster_vorlauf = 1440;

// Another start makes it another reminder.
std::string schluessel(const CalendarEvent& termin, const std::string& id) {
  return base::Json::list({termin.account, id, termin.beginn_ms}).write();
}

// The same reminder, of an appointment that is called something else since it was moved.
base::Result<std::string> heutiger_schluessel(Store& store, std::string_view konto,
                                              const std::string& damals) {
  const auto teile = base::Json::parse(damals);
  if (!teile || !teile->is_list() || teile->size() != 3) return damals;
  const auto id = heutige_kennung(store, konto, teile->at(1).text_or());
  if (!id) return std::unexpected(id.error().text());
  return base::Json::list({teile->at(0), *id, teile->at(2)}).write();
}

}  // namespace

int64_t beginnt(int64_t beginn_ms, bool ganztaegig) {
  // Hours on the wall clock: on some days there are more or fewer of them before nine.
  return ganztaegig ? tamrek_core::Zeitzone("").mitgewandert(ortsdatum(beginn_ms), /*von=*/0,
                                                             /*nach=*/9 * 60 * minute)
                    : beginn_ms;
}

base::Result<Speicher> Speicher::lesen(Store& store, std::string_view konto, bool hauptkonto) {
  const auto text = konto_wert(store, konto, wert);
  if (!text) return std::unexpected(text.error().text());
  auto speicher = base::from_json<Speicher>(text->value_or("null"));
  if (!speicher && *text)
    tamrek::leistung::fehler("Kalendererinnerungen nicht lesbar: " + speicher.error().text());
  if (!speicher) return Speicher{.minuten = hauptkonto ? 15 : -1, .quittungen = {}, .ungewaehlt = true};
  for (auto& [damals, quittung] : std::exchange(speicher->quittungen, {}))
    speicher->quittungen.emplace(TRY(heutiger_schluessel(store, konto, damals)), quittung);
  return std::move(*speicher);
}

base::Result<void> Speicher::speichern(Store& store, std::string_view konto) const {
  const std::string neu = base::to_json(*this);
  const auto text = konto_wert(store, konto, wert);
  if (!text) return std::unexpected(text.error().text());
  // What the main account does by itself it goes on doing when another one takes its place.
  if (!*text && ungewaehlt && minuten < 0 && quittungen.empty()) return {};
  if (*text == neu) return {};  // passes come every few seconds and rarely change anything
  if (auto geschrieben = set_konto_wert(store, konto, wert, neu); !geschrieben)
    return std::unexpected(geschrieben.error().text());
  return {};
}

base::Result<void> Speicher::aendern(Store& store, std::string_view konto, bool hauptkonto,
                                     const std::function<base::Result<void>(Speicher&)>& tun) {
  base::Result<void> ergebnis;
  const auto in_einem = [&]() -> base::Result<void> {
    Speicher speicher = TRY(lesen(store, konto, hauptkonto));
    TRY(tun(speicher));
    return speicher.speichern(store, konto);
  };
  const auto geschrieben = store.gebuendelt([&]() -> tamrek_store::Result<void> {
    ergebnis = in_einem();
    return {};
  });
  if (!geschrieben) return std::unexpected(geschrieben.error().text());
  return ergebnis;
}

base::Result<void> Speicher::einstellen(int32_t neu) {
  if (neu < -1 || neu > laengster_vorlauf)
    return std::unexpected("Der Vorlauf muss zwischen 0 und 1440 Minuten liegen (-1 schaltet aus).");
  minuten = neu;
  ungewaehlt = false;
  return {};
}

base::Result<void> Speicher::quittieren(const std::string& schluessel,
                                        std::optional<uint32_t> schlummer_minuten, int64_t jetzt) {
  if (schlummer_minuten && (*schlummer_minuten < 1 || *schlummer_minuten > 1440))
    return std::unexpected("Schlummerzeit muss zwischen 1 und 1440 Minuten liegen.");
  const auto gefunden = quittungen.find(schluessel);
  if (gefunden == quittungen.end()) return std::unexpected("Diese Erinnerung ist nicht mehr verfügbar.");
  Quittung& quittung = gefunden->second;
  quittung.erledigt = !schlummer_minuten;
  quittung.bisMs = jetzt + int64_t{schlummer_minuten.value_or(0)} * minute;
  quittung.gemeldet = false;
  quittung.zuletztMs = jetzt;
  return {};
}

void Speicher::gemeldet(const std::string& schluessel) {
  if (auto gefunden = quittungen.find(schluessel); gefunden != quittungen.end())
    gefunden->second.gemeldet = true;
}

std::vector<Erinnerung> Speicher::faellig(const std::vector<CalendarEvent>& termine, int64_t jetzt) {
  // What was noted while the clock was ahead says nothing about the true time: what is yet to come would stay
  // away, and what was put off for minutes would be for hours.
  std::erase_if(quittungen, [&](const auto& jede) {
    const int64_t alter = jetzt - jede.second.zuletztMs;
    return alter < -minute || alter > 7 * tag;
  });
  std::vector<Erinnerung> faellige;
  if (minuten < 0) return faellige;
  for (const CalendarEvent& termin : termine) {
    if (findet_nicht_statt(termin)) continue;
    const int64_t beginn = termin.ganztaegig ? ortsdatum(termin.beginn_ms) : termin.beginn_ms;
    const int64_t ende = termin.ganztaegig ? ortsdatum(termin.ende_ms) : termin.ende_ms;
    // What was made to remind comes at its time, and stays until somebody sees it.
    const bool puenktlich = termin.extensions.contains(tamrek_core::termin_puenktlich);
    const int64_t ab = puenktlich ? beginn : beginnt(termin.beginn_ms, termin.ganztaegig) - minuten * minute;
    if (jetzt < ab || beginn < jetzt - tag || (!puenktlich && jetzt >= std::max(ende, beginn + minute)))
      continue;
    std::string eigener = schluessel(termin, termin.id);
    // Until the next sync the first date of a new series goes by the id of the series. What the user did with
    // its reminder holds on.
    if (!quittungen.contains(eigener))
      if (const std::string serie = tamrek_core::serie_von(termin); !serie.empty())
        if (auto frueher = quittungen.extract(schluessel(termin, serie)))
          quittungen.emplace(eigener, frueher.mapped());
    Quittung& quittung = quittungen[eigener];
    if (quittung.zuletztMs == 0) quittung.zuletztMs = jetzt;
    if (quittung.erledigt || jetzt < quittung.bisMs) continue;
    faellige.push_back({std::move(eigener), termin.account, termin.titel, beginn, termin.ganztaegig,
                        termin.ort, quittung.gemeldet});
  }
  std::ranges::stable_sort(faellige, {}, &Erinnerung::beginnMs);
  return faellige;
}

}  // namespace tamrek_app::erinnerungen

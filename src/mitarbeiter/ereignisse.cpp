#include <algorithm>
#include <charconv>
#include <map>
#include <ranges>

#include "base/try.h"
#include "core/zeit.h"
#include "mitarbeiter/speicher.h"
#include "store/einblick.h"

// New mail, appointments, tasks and notes become jobs. Appointments and the like that an account already had
// when it was first looked at are no news, nor are those that come into sight because time goes on; of mail
// only what arrived since then counts.
namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Datenbank;
using tamrek_store::Einblick;
using tamrek_store::Eintragsart;
using tamrek_store::Kurzfassung;
using tamrek_store::Ort;

namespace {

constexpr Eintragsart arten[] = {Eintragsart::mail, Eintragsart::termin, Eintragsart::aufgabe,
                                 Eintragsart::notiz};

int64_t zahl_oder(const std::optional<std::string>& text, int64_t sonst) {
  if (!text) return sonst;
  std::string_view ziffern = *text;
  if (ziffern.starts_with('+')) ziffern.remove_prefix(1);
  int64_t zahl = 0;
  const auto [ende, fehler] = std::from_chars(ziffern.data(), ziffern.data() + ziffern.size(), zahl);
  return fehler == std::errc() && ende == ziffern.data() + ziffern.size() ? zahl : sonst;
}

// Nearly everything has been seen before: it isn't read as a whole, and nothing is written for it, which the
// chat would wait for.
Result<std::vector<Ort>> ungesehene(Datenbank& assistent, Einblick& haupt, Eintragsart art, int64_t seit) {
  const auto gesehene = TRY(
      assistent.all<Ort>("SELECT konto,id FROM gesehen WHERE art=? ORDER BY konto,id", base::text_of(art)));
  auto alle = TRY(haupt.orte(art, seit));
  std::erase_if(alle, [&](const Ort& jeder) { return std::ranges::binary_search(gesehene, jeder); });
  return alle;
}

// The same message may come again under another id, after it was moved. Its Message-ID stays; one that
// has none is known by its head.
Result<bool> ist_neue_mail(Speicher& speicher, std::string_view konto, const Kurzfassung& mail) {
  return speicher.gesehen("mail-identitaet", konto,
                          mail.internet_id.empty()
                              ? mail.titel + "\n" + mail.inhalt.substr(0, mail.inhalt.find("; Inhalt: "))
                              : mail.internet_id);
}

// What an account has had: all of its entries until that time.
struct Bestand {
  int64_t bis = 0;
  std::string name;  // under which that is remembered
};
constexpr int64_t ohne_ende = 1;

// Accounts that are being loaded for the first time are missing.
Result<std::map<std::string, Bestand>> geladene(Einblick& haupt, Eintragsart art) {
  std::map<std::string, Bestand> alle;
  for (const std::string& konto : TRY(haupt.konten()))
    if (const auto bis = TRY(haupt.geladen_bis(art, konto)))
      // Moved to another kind of server, all of them get other ids, and are no news for that.
      alle[konto] = {std::max(*bis, ohne_ende), "basis:" + std::string(base::text_of(art)) + ":" +
                                                    TRY(haupt.postfachart(konto)) + ":" + konto};
  return alle;
}

// Whether an appointment at that time would have been here by then. After a clock was put right, a whole
// calendar wasn't.
bool war_in_sicht(int64_t zeit, int64_t bis) {
  constexpr int64_t spanne =
      (tamrek_store::termine_zurueck + tamrek_store::termine_voraus + 1) * tamrek_core::zeit::tag_ms;
  return bis == ohne_ende || (zeit < bis && zeit >= bis - spanne);
}

Json als_ereignis(Eintragsart art, const Ort& ort, const Kurzfassung& eintrag) {
  Json ereignis = Json::object({{"art", base::text_of(art)},
                                {"konto", ort.konto},
                                {"kennung", ort.kennung},
                                {"titel", eintrag.titel},
                                {"inhalt", eintrag.inhalt}});
  const char* zeit = art == Eintragsart::mail      ? "empfangMs"
                     : art == Eintragsart::aufgabe ? "faelligMs"
                                                   : "beginnMs";
  // "When Eva writes": her address may not tell her name.
  if (!eintrag.von.empty()) ereignis.set("von", eintrag.von);
  if (eintrag.zeit) ereignis.set(zeit, *eintrag.zeit);
  if (eintrag.ende) ereignis.set("endeMs", *eintrag.ende);
  if (eintrag.ganztaegig) ereignis.set("ganztaegig", true);
  return ereignis;
}

struct Wartender {
  int64_t id = 0;
  std::string inhalt;
  FIELDS(id, inhalt)
};

// Each job costs calls of the model. So news joins the last one of its kind, while that has not begun yet.
Result<void> einreihen(Speicher& speicher, std::string_view art, std::vector<Json> neues, int64_t now) {
  constexpr size_t je_auftrag = 5;
  if (neues.empty()) return {};
  const auto wartender = TRY(speicher.db().first<Wartender>(
      "SELECT id,inhalt FROM arbeit WHERE art='ereignis' AND status IN ('wartet','budget','pausiert') AND "
      "CASE WHEN json_valid(inhalt) THEN json_extract(inhalt,'$.ereignisse[0].art') END=? ORDER BY id DESC "
      "LIMIT 1",
      art));
  int64_t bei = 0;  // the job that they join
  Json gruppe = Json::list();
  if (wartender) {
    const Auftrag seiner{.ereignisse =
                             base::from_json<Auftrag>(wartender->inhalt).value_or(Auftrag()).ereignisse};
    if (wartender->inhalt == base::to_json(seiner) && seiner.ereignisse.size() < je_auftrag) {
      bei = wartender->id;
      gruppe = seiner.ereignisse;
    }
  }
  for (size_t i = 0; i < neues.size(); ++i) {
    gruppe.push_back(std::move(neues[i]));
    if (gruppe.size() < je_auftrag && i + 1 < neues.size()) continue;
    const Auftrag inhalt{.ereignisse = std::exchange(gruppe, Json::list())};
    const int64_t seiner = std::exchange(bei, 0);
    TRY(seiner ? speicher.vormerken(seiner, inhalt)
               : speicher.auftrag(allgemein, Auftragsart::ereignis, inhalt, now));
  }
  return {};
}

}  // namespace

Result<void> Speicher::ereignisse(const std::filesystem::path& datenverzeichnis, int64_t now) {
  Einblick haupt = TRY(Einblick::oeffnen(datenverzeichnis));
  const std::string gemerkt = TRY(meta("seit")).value_or("");  // none: from now on
  int64_t seit = zahl_oder(gemerkt, now);
  if (gemerkt.empty() || seit > now) {
    const auto neueste = TRY(haupt.neueste_mail());
    // The clock was ahead when this was written. Then whatever has come since is newer than what was here.
    if (seit > now) seit = std::min(seit, zahl_oder(TRY(meta("bestand")), neueste.value_or(now)) + 1);
    if (gemerkt.empty()) TRY(setzen("bestand", neueste ? std::to_string(*neueste) : ""));
  }
  TRY(setzen("seit", std::to_string(seit)));

  std::vector<std::map<std::string, Bestand>> bestand;  // before the entries: they may come just now
  for (const Eintragsart art : arten) bestand.push_back(TRY(geladene(haupt, art)));
  // What the assistant has made there while the answer got lost would look like somebody else's.
  for (const auto& konto : TRY(db_->all<std::optional<std::string>>(
           "SELECT json_extract(a.argumente,'$.konto') FROM aktionen a JOIN arbeit b ON b.art='klaerung' AND "
           "b.status IN ('wartet','laeuft') AND json_extract(b.inhalt,'$.aktion')=a.id")))
    for (auto& seine : bestand | std::views::drop(1)) seine.erase(konto.value_or(""));
  std::vector<std::vector<Ort>> ungesehen;
  for (const Eintragsart art : arten) ungesehen.push_back(TRY(ungesehene(*db_, haupt, art, seit)));
  return db_->transaction([&]() -> Result<void> {
    for (size_t nummer = 0; nummer < std::size(arten); ++nummer) {
      const std::string art(base::text_of(arten[nummer]));
      const bool mail = arten[nummer] == Eintragsart::mail;
      std::vector<Json> neues;
      std::map<std::string, int64_t> bisher;
      for (const auto& [konto, seiner] : bestand[nummer])
        if (const auto damals = TRY(meta(seiner.name))) bisher[konto] = zahl_oder(damals, ohne_ende);
      for (const Ort& ort : ungesehen[nummer]) {
        const auto& [konto, kennung] = ort;
        if (!mail && !bestand[nummer].contains(konto)) continue;
        const auto eintrag = TRY(haupt.kurzfassung(arten[nummer], ort));
        if (!eintrag) continue;  // gone meanwhile
        bool neu = TRY(gesehen(art, konto, kennung));
        if (mail) {
          // What is here already at the first look isn't new, even when the clock is years behind.
          neu = TRY(ist_neue_mail(*this, konto, *eintrag)) && neu && !gemerkt.empty();
        } else {
          // A series is news once, however many dates it has.
          if (!eintrag->serie.empty()) neu = TRY(gesehen(art, konto, eintrag->serie)) && neu;
          const auto bekannt = bisher.find(konto);
          neu = neu && bekannt != bisher.end() && war_in_sicht(eintrag->zeit.value_or(0), bekannt->second) &&
                !TRY(haupt.wurde_verschoben(ort));
        }
        if (neu) neues.push_back(als_ereignis(arten[nummer], ort, *eintrag));
      }
      TRY(einreihen(*this, art, std::move(neues), now));
      for (const auto& [konto, seiner] : bestand[nummer])
        TRY(setzen(seiner.name, std::to_string(seiner.bis)));
    }
    return {};
  });
}

}  // namespace tamrek::mitarbeiter

#include <charconv>
#include <map>
#include <set>

#include "base/try.h"
#include "mitarbeiter/speicher.h"

// New mail, appointments, tasks and notes become jobs. Appointments and the like that an account already had
// when it was first looked at are no news; of mail only what arrived since then counts.
namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Datenbank;

namespace {

struct Ort {
  std::string konto, kennung;
  auto operator<=>(const Ort&) const = default;
  FIELDS(konto, kennung)
};
struct Eintrag {
  std::string titel, inhalt;
  FIELDS(titel, inhalt)
};

struct Quelle {
  const char* art;
  tamrek_store::Sql orte;     // all since parameter 1
  tamrek_store::Sql eintrag;  // one of them
};
constexpr Quelle quellen[] = {
    {"mail",
     "SELECT m.account,m.id FROM messages m JOIN folders f ON f.account=m.account AND f.id=m.folder WHERE "
     "m.received_at>=?1 AND lower(f.role) NOT IN "
     "('drafts','sent','trash','junk','deleted','outbox','spam') ORDER BY m.received_at,m.id",
     "SELECT subject,printf('Von: %s; Empfang: %d; Inhalt: "
     "%s',from_email,received_at,substr(coalesce(body_text,''),1,6000)) FROM messages WHERE account=? AND "
     "id=?"},
    {"termin", "SELECT account,id FROM termine WHERE ?1>=0",
     "SELECT titel,printf('Beginn: %d; Ende: %d; Ort: %s',beginn_ms,ende_ms,ort) FROM termine WHERE "
     "account=? AND id=?"},
    {"aufgabe", "SELECT account,id FROM aufgaben WHERE ?1>=0",
     "SELECT titel,printf('Fällig: %d; Erledigt: %d',faellig_ms,erledigt) FROM aufgaben WHERE account=? AND "
     "id=?"},
    {"notiz", "SELECT account,id FROM notizen WHERE ?1>=0",
     "SELECT titel,substr(text,1,12000) FROM notizen WHERE account=? AND id=?"},
};

int64_t zahl_oder(const std::optional<std::string>& text, int64_t sonst) {
  if (!text) return sonst;
  std::string_view ziffern = *text;
  if (ziffern.starts_with('+')) ziffern.remove_prefix(1);
  int64_t zahl = 0;
  const auto [ende, fehler] = std::from_chars(ziffern.data(), ziffern.data() + ziffern.size(), zahl);
  return fehler == std::errc() && ende == ziffern.data() + ziffern.size() ? zahl : sonst;
}

// Nearly everything has been seen before: it is neither read as a whole nor holds up the chat, which waits
// for whoever writes.
Ergebnis<std::vector<Ort>> ungesehene(Datenbank& assistent, Datenbank& haupt, const Quelle& quelle,
                                      int64_t seit) {
  std::set<Ort> gesehene;
  for (Ort& jeder :
       TRY(assistent.all<Ort>("SELECT konto,id FROM gesehen WHERE art=? ORDER BY konto,id", quelle.art)))
    gesehene.insert(gesehene.end(), std::move(jeder));
  std::vector<Ort> neue;
  for (Ort& jeder : TRY(haupt.all<Ort>(quelle.orte, seit)))
    if (!gesehene.contains(jeder)) neue.push_back(std::move(jeder));
  return neue;
}

}  // namespace

Ergebnis<void> Speicher::ereignisse(const std::filesystem::path& datenverzeichnis, int64_t now) {
  const auto haupt = TRY(Datenbank::open_readonly(datenverzeichnis / "tamrek.db"));
  const int64_t seit = zahl_oder(TRY(meta("seit")), now);
  TRY(setzen("seit", std::to_string(seit)));

  std::vector<std::vector<Ort>> ungesehen;
  for (const Quelle& quelle : quellen) ungesehen.push_back(TRY(ungesehene(*db_, *haupt, quelle, seit)));
  return db_->transaction([&]() -> Ergebnis<void> {
    for (size_t nummer = 0; nummer < std::size(quellen); ++nummer) {
      const Quelle& quelle = quellen[nummer];
      const std::string art = quelle.art;
      const bool mail = art == "mail";
      Json gruppe = Json::list();
      const auto einreihen = [&]() -> Ergebnis<void> {
        if (!gruppe.size()) return {};
        TRY(db_->run("INSERT INTO arbeit(art,inhalt,zeit) VALUES ('ereignis',?,?)",
                     Json::object({{"ereignisse", std::exchange(gruppe, Json::list())}}).write(), now));
        return {};
      };
      std::map<std::string, bool> bekannt;  // accounts that were looked at before
      for (const auto& [konto, kennung] : ungesehen[nummer]) {
        const auto eintrag = TRY(haupt->first<Eintrag>(quelle.eintrag, konto, kennung));
        if (!eintrag) continue;  // gone meanwhile
        bool neu = TRY(gesehen(art, konto, kennung));
        if (mail) {
          // The same message may come again under another id, after it was moved.
          const std::string merkmal =
              eintrag->titel + "\n" + eintrag->inhalt.substr(0, eintrag->inhalt.find("; Inhalt: "));
          neu = TRY(gesehen("mail-identitaet", konto, merkmal)) && neu;
        } else {
          if (!bekannt.contains(konto)) bekannt[konto] = TRY(meta("basis:" + art + ":" + konto)).has_value();
          neu = neu && bekannt[konto];
        }
        if (!neu) continue;
        gruppe.push_back(Json::object({{"art", art},
                                       {"konto", konto},
                                       {"kennung", kennung},
                                       {"titel", eintrag->titel},
                                       {"inhalt", eintrag->inhalt}}));
        if (gruppe.size() == 5) TRY(einreihen());
      }
      TRY(einreihen());
      for (const std::string& konto : TRY(haupt->all<std::string>("SELECT id FROM accounts")))
        TRY(db_->run("INSERT OR IGNORE INTO meta VALUES (?,'1')", "basis:" + art + ":" + konto));
    }
    return {};
  });
}

}  // namespace tamrek::mitarbeiter

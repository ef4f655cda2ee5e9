#include <charconv>
#include <map>

#include "base/try.h"
#include "mitarbeiter/speicher.h"

// New mail, appointments, tasks and notes become jobs. Appointments and the like that an account already had
// when it was first looked at are no news; of mail only what arrived since then counts.
namespace tamrek::mitarbeiter {

using base::Json;
using tamrek_store::Datenbank;

namespace {

struct Eintrag {
  std::string konto, kennung, titel, inhalt;
  FIELDS(konto, kennung, titel, inhalt)
};

struct Quelle {
  const char* art;
  tamrek_store::Sql sql;
};
constexpr Quelle quellen[] = {
    {"mail",
     "SELECT m.account,m.id,m.subject,printf('Von: %s; Empfang: %d; Inhalt: "
     "%s',m.from_email,m.received_at,substr(coalesce(m.body_text,''),1,6000)) FROM messages m JOIN folders f "
     "ON f.account=m.account AND f.id=m.folder WHERE m.received_at>=?1 AND lower(f.role) NOT IN "
     "('drafts','sent','trash','junk','deleted','outbox','spam') ORDER BY m.received_at,m.id"},
    {"termin",
     "SELECT account,id,titel,printf('Beginn: %d; Ende: %d; Ort: %s',beginn_ms,ende_ms,ort) FROM termine "
     "WHERE ?1>=0"},
    {"aufgabe",
     "SELECT account,id,titel,printf('Fällig: %d; Erledigt: %d',faellig_ms,erledigt) FROM aufgaben WHERE "
     "?1>=0"},
    {"notiz", "SELECT account,id,titel,substr(text,1,12000) FROM notizen WHERE ?1>=0"},
};

int64_t zahl_oder(const std::optional<std::string>& text, int64_t sonst) {
  if (!text) return sonst;
  std::string_view ziffern = *text;
  if (ziffern.starts_with('+')) ziffern.remove_prefix(1);
  int64_t zahl = 0;
  const auto [ende, fehler] = std::from_chars(ziffern.data(), ziffern.data() + ziffern.size(), zahl);
  return fehler == std::errc() && ende == ziffern.data() + ziffern.size() ? zahl : sonst;
}

}  // namespace

Ergebnis<void> Speicher::ereignisse(const std::filesystem::path& datenverzeichnis, int64_t now) {
  const auto haupt = TRY(Datenbank::open_readonly(datenverzeichnis / "tamrek.db"));
  const int64_t seit = zahl_oder(TRY(meta("seit")), now);
  TRY(setzen("seit", std::to_string(seit)));

  return db_->transaction([&]() -> Ergebnis<void> {
    for (const Quelle& quelle : quellen) {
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
      for (const Eintrag& jeder : TRY(haupt->all<Eintrag>(quelle.sql, seit))) {
        bool neu = TRY(gesehen(art, jeder.konto, jeder.kennung));
        if (mail) {
          // The same message may come again under another id, after it was moved.
          const std::string merkmal =
              jeder.titel + "\n" + jeder.inhalt.substr(0, jeder.inhalt.find("; Inhalt: "));
          neu = TRY(gesehen("mail-identitaet", jeder.konto, merkmal)) && neu;
        } else {
          if (!bekannt.contains(jeder.konto))
            bekannt[jeder.konto] = TRY(meta("basis:" + art + ":" + jeder.konto)).has_value();
          neu = neu && bekannt[jeder.konto];
        }
        if (!neu) continue;
        gruppe.push_back(Json::object({{"art", art},
                                       {"konto", jeder.konto},
                                       {"kennung", jeder.kennung},
                                       {"titel", jeder.titel},
                                       {"inhalt", jeder.inhalt}}));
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

#include "store/einblick.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "store/datenbank.h"
#include "store/kennungen.h"
#include "store/spalten.h"

namespace tamrek_store {

namespace {

// By account and id, in the order of Eintragsart.
constexpr std::array<Sql, 8> titel_sql = {
    "SELECT name FROM folders WHERE account=? AND id=?",
    "SELECT subject || ' (' || from_email || ')' FROM messages WHERE account=? AND id=?",
    // Weeks of meetings have the same name. Whole days lie between UTC midnights.
    "SELECT titel || coalesce(CASE WHEN ganztaegig THEN strftime(' (%d.%m.%Y)', beginn_ms/1000, 'unixepoch') "
    "ELSE strftime(' (%d.%m.%Y, %H:%M)', beginn_ms/1000, 'unixepoch', 'localtime') END, '') FROM termine "
    "WHERE account=? AND id=?",
    "SELECT name FROM kontakte WHERE account=? AND id=?",
    "SELECT titel FROM aufgaben WHERE account=? AND id=?",
    "SELECT name FROM aufgabenordner WHERE account=? AND id=?",
    "SELECT titel FROM notizen WHERE account=? AND id=?",
    "SELECT name FROM notizordner WHERE account=? AND id=?"};

struct Quelle {
  Eintragsart art;
  Sql orte;  // all since parameter 1
  Sql kurzfassung;
};
// Of folders: what lies there is not received mail, or the user wants nothing of it.
#define WEGGELEGT "('drafts','sent','trash','junk','deleted','outbox','spam')"
#define EMPFANGENE \
  "messages m JOIN folders f ON f.account=m.account AND f.id=m.folder AND lower(f.role) NOT IN " WEGGELEGT
#define MAILKOPF "printf('Von: %s; Empfang: %d; Inhalt: ',from_email,received_at)"
constexpr Quelle quellen[] = {
    {Eintragsart::mail,
     "SELECT m.account,m.id FROM " EMPFANGENE " WHERE m.received_at>=?1 ORDER BY m.received_at,m.id",
     "SELECT subject," MAILKOPF "||substr(coalesce(body_text,''),1,6000),received_at,NULL,0,internet_id,'',"
     "iif(coalesce(from_name,'')='','',from_name||' <'||from_email||'>') FROM messages WHERE "
     "account=? AND id=?"},
    {Eintragsart::termin, "SELECT account,id FROM termine WHERE ?1>=0 ORDER BY beginn_ms",
     "SELECT titel,printf('Ort: %s',ort),beginn_ms,ende_ms,ganztaegig,'',coalesce(extensions->>"
     "'$.\"graph.serientermin\"',extensions->>'$.\"ews.serientermin\"',''),'' FROM termine WHERE account=? "
     "AND "
     "id=?"},
    {Eintragsart::aufgabe, "SELECT account,id FROM aufgaben WHERE ?1>=0",
     "SELECT titel,printf('Erledigt: %s',iif(erledigt,'ja','nein')),faellig_ms,NULL,0,'','','' FROM aufgaben "
     "WHERE "
     "account=? AND id=?"},
    {Eintragsart::notiz, "SELECT account,id FROM notizen WHERE ?1>=0",
     "SELECT titel,substr(text,1,12000),NULL,NULL,0,'','','' FROM notizen WHERE account=? AND id=?"},
};

const Quelle* quelle(Eintragsart art) {
  for (const Quelle& jede : quellen)
    if (jede.art == art) return &jede;
  return nullptr;
}

}  // namespace

Einblick::Einblick(std::unique_ptr<Datenbank> db) : db_(std::move(db)) {}
Einblick::Einblick(Einblick&&) noexcept = default;
Einblick::~Einblick() = default;

Result<Einblick> Einblick::oeffnen(const std::filesystem::path& datenverzeichnis) {
  return Einblick(TRY(Datenbank::open_readonly(datenverzeichnis / "tamrek.db")));
}

Result<std::optional<std::string>> Einblick::titel(Eintragsart art, std::string_view konto,
                                                   std::string_view kennung) {
  ::tzset();  // people travel with the program open
  return db_->first<std::string>(titel_sql.at(static_cast<size_t>(art)), konto, kennung);
}

Result<std::optional<std::string>> Einblick::ordner(Eintragsart art, const Ort& ort) {
#define ORDNER_VON(eintraege, ordner, wo)                                               \
  "SELECT o.name FROM " eintraege " e JOIN " ordner " o ON o.account=e.account AND " wo \
  " WHERE e.account=? AND e.id=?"
#define ODER_DER_UEBLICHE "(o.id=e.ordner OR e.ordner='' AND o.standard)"
  static constexpr struct {
    Eintragsart art;
    Sql ordner;
  } alle[] = {{Eintragsart::mail, ORDNER_VON("messages", "folders", "o.id=e.folder")},
              {Eintragsart::kontakt, ORDNER_VON("kontakte", "kontaktordner", ODER_DER_UEBLICHE)},
              {Eintragsart::aufgabe, ORDNER_VON("aufgaben", "aufgabenordner", ODER_DER_UEBLICHE)},
              {Eintragsart::notiz, ORDNER_VON("notizen", "notizordner", ODER_DER_UEBLICHE)}};
  for (const auto& jede : alle)
    if (jede.art == art)
      return db_->first<std::string>(jede.ordner, ort.konto,
                                     TRY(tamrek_store::heutige_kennung(*db_, ort.konto, ort.kennung)));
  return std::nullopt;
}

Result<std::vector<std::string>> Einblick::konten() {
  return db_->all<std::string>(
      "SELECT id FROM accounts WHERE id NOT IN (SELECT account FROM "
      "account_settings WHERE key = 'entfernt')");
}

Result<std::optional<int64_t>> Einblick::neueste_mail() {
  return db_->one<std::optional<int64_t>>("SELECT max(received_at) FROM messages");
}

Result<std::optional<int64_t>> Einblick::geladen_bis(Eintragsart art, std::string_view konto) {
  return db_->first<int64_t>(
      "SELECT CAST(value AS INTEGER) FROM account_settings WHERE account=? AND key='geladen_' || ?", konto,
      base::text_of(art));
}

Result<std::string> Einblick::postfachart(std::string_view konto) {
  return TRY(db_->first<std::string>("SELECT value FROM account_settings WHERE account=? AND key='protokoll'",
                                     konto))
      .value_or("");
}

Result<std::vector<Ort>> Einblick::orte(Eintragsart art, int64_t seit) {
  const Quelle* gefunden = quelle(art);
  if (!gefunden) return {};
  // A sync that was under way may still write what comes from a mailbox that the user has just removed.
  const auto verbundene = TRY(konten());
  auto alle = TRY(db_->all<Ort>(gefunden->orte, seit));
  std::erase_if(alle, [&](const Ort& jeder) { return std::ranges::count(verbundene, jeder.konto) == 0; });
  return alle;
}

Result<std::optional<Kurzfassung>> Einblick::kurzfassung(Eintragsart art, const Ort& ort) {
  const Quelle* gefunden = quelle(art);
  if (!gefunden) return std::nullopt;
  return db_->first<Kurzfassung>(gefunden->kurzfassung, ort.konto, ort.kennung);
}

Result<bool> Einblick::wurde_verschoben(const Ort& ort) {
  const auto fruehere = TRY(db_->all<std::string>("SELECT frueher FROM kennungen WHERE account=? AND heute=?",
                                                  ort.konto, ort.kennung));
  return !std::ranges::all_of(fruehere, noch_ohne_kennung);
}

Result<std::optional<std::string>> Einblick::heutige_kennung(Eintragsart art, const Ort& ort) {
  if (std::ranges::count(TRY(konten()), ort.konto) == 0) return std::nullopt;
  std::string heute = TRY(tamrek_store::heutige_kennung(*db_, ort.konto, ort.kennung));
  const bool da = art == Eintragsart::mail ? TRY(db_->one<bool>("SELECT EXISTS (SELECT 1 FROM " EMPFANGENE
                                                                " WHERE m.account = ?1 AND m.id = ?2)",
                                                                ort.konto, heute))
                                           : TRY(titel(art, ort.konto, heute)).has_value();
  return da ? std::optional(std::move(heute)) : std::nullopt;
}

Result<bool> Einblick::steht_noch(Eintragsart art, const Ort& ort) {
  const auto heute = TRY(heutige_kennung(art, ort));
  if (!heute || art != Eintragsart::aufgabe) return heute.has_value();
  return TRY(db_->one<bool>("SELECT erledigt=0 FROM aufgaben WHERE account=? AND id=?", ort.konto, *heute));
}

}  // namespace tamrek_store

#include "store/rettung.h"

#include <algorithm>
#include <fstream>
#include <mutex>
#include <thread>

#include "base/datei.h"
#include "base/sperre.h"
#include "base/systemfehler.h"
#include "base/unicode.h"
#include "store/bergung.h"
#include "store/datenbank.h"
#include "store/eingerichtet.h"
#include "store/schadbild.h"
#include "store/schema.h"
#include "store/spalten.h"
#include "store/store.h"

namespace tamrek_store {

namespace fs = std::filesystem;

namespace {

constexpr const char* zubehoer[] = {"", "-wal", "-shm"};  // the files of one database

fs::path daneben(fs::path datei, const char* endung) {
  return datei += endung;
}
fs::path sicherheitskopie(const fs::path& datei) {
  return datei.parent_path() / (datei.stem().string() + "-sicherheitskopie.db");
}

Eingerichtete& eingerichtete_kopien() {
  static Eingerichtete kopien;
  return kopien;
}

void wegraeumen(const fs::path& datei) {
  eingerichtete_kopien().vergessen(datei);
  std::error_code egal;
  for (const char* endung : zubehoer) fs::remove(daneben(datei, endung), egal);
  fs::remove(schadensmarke(datei), egal);
}

bool ist_leer(const fs::path& datei) {
  std::error_code fehlt;
  const auto groesse = fs::file_size(datei, fehlt);
  return fehlt || groesse == 0;
}
bool vorhanden(const fs::path& datei) {
  std::error_code egal;
  return fs::exists(datei, egal);
}

enum class Pruefung { kurz, seiten, alles };
Result<void> pruefen(const fs::path& datei, const Rettung& rettung, Pruefung pruefung) {
  if (!kopf_lesbar(datei)) return std::unexpected(StoreError::beschaedigt());
  const auto db = TRY(Datenbank::open(datei));
  TRY(fassung_verlangen(*db, rettung.fassung));
  if (pruefung == Pruefung::kurz) return {};
  constexpr Sql seiten = "PRAGMA quick_check(1)", alles = "PRAGMA integrity_check(1)";
  if (TRY(db->one<std::string>(pruefung == Pruefung::alles ? alles : seiten)) != "ok")
    return std::unexpected(StoreError::beschaedigt());
  return {};
}

// Held while a safety copy is written, or read to rescue a file.
std::mutex& einer_zugleich() {
  static std::mutex mutex;
  return mutex;
}

std::string als_text(const std::string& wert) {
  return "'" + base::replace_all(wert, "'", "''") + "'";
}

// How often the copy was brought up to date. The file hears of it first, so it can only know less than the
// copy when it has lost its latest changes.
int64_t sicherungszahl(const Rohverbindung& db) {
  const auto zahl =
      db.texte("WITH m (name, wert) AS (SELECT * FROM meta) SELECT wert FROM m WHERE name = 'sicherung'");
  return zahl.empty() ? 0 : std::strtoll(zahl.front().c_str(), nullptr, 10);
}
bool sicherungszahl_setzen(const Rohverbindung& db, int64_t zahl) {
  return db.ausfuehren("INSERT OR REPLACE INTO meta VALUES ('sicherung', '" + std::to_string(zahl) + "')");
}

Result<void> gelungen(const Rohverbindung& db, bool ja) {
  if (ja) return {};
  return std::unexpected(StoreError::datenbank(ursache(db.fehlercode(), db.meldung())));
}

// One rescue, with the files that it needs beside the damaged one.
class Rettungslauf {
public:
  Rettungslauf(const fs::path& datei, const Rettung& rettung)
      : datei_(datei), rettung_(rettung), kopie_(sicherheitskopie(datei)) {
    aufraeumen();  // after a run that was killed
  }
  ~Rettungslauf() { aufraeumen(); }
  Rettungslauf(const Rettungslauf&) = delete;

  // A new file with everything that is left. Answers the tables with gaps.
  Result<std::vector<std::string>> neu_aufbauen() {
    TRY(leer_anlegen(neu_));
    TRY(muster_anlegen());
    const Schadbild bild(datei_, muster_);
    const Rohverbindung alt = bild.oeffnen(), neu(neu_);
    std::vector<std::string> luecken;
    bool nichts_da = false;
    for (const auto& tabelle : rettung_.behalten) {
      const auto [zeilen, vollstaendig] = TRY(zeilen_bergen(neu, alt, tabelle.name, tabelle.bedingung));
      if (!vollstaendig) luecken.push_back(tabelle.name);
      nichts_da |= zeilen == 0 && &tabelle == &rettung_.behalten.front();
    }
    if (vorhanden(kopie_)) {
      const bool veraltet =
          !std::ranges::count(luecken, "meta") && sicherungszahl(alt) < sicherungszahl(Rohverbindung(kopie_));
      TRY(aus_der_kopie(neu, veraltet ? Weise::ueberschreiben : Weise::ergaenzen, [&](const auto& tabelle) {
        return nichts_da || veraltet || tabelle.loescht_nichts || std::ranges::count(luecken, tabelle.name);
      }));
      std::erase_if(luecken, [&](const std::string& name) {
        return std::ranges::find(rettung_.behalten, name, &Rettung::Tabelle::name)->gesichert;
      });
    }
    // All of it into the file itself: its log stays behind.
    TRY(gelungen(neu, neu.ausfuehren("PRAGMA wal_checkpoint(TRUNCATE)") && ist_leer(daneben(neu_, "-wal"))));
    return luecken;
  }

  // The file is sound, but was put back to an earlier state, or has lost its log.
  Result<void> nachtragen() {
    TRY(rettung_.anlegen(datei_));  // it may lack what came later
    const Rohverbindung db(datei_);
    TRY(gelungen(db, db.ausfuehren(rettung_.aufbereiten)));
    return aus_der_kopie(db, Weise::ueberschreiben, [](const auto&) { return true; });
  }

  const fs::path& neu() const { return neu_; }

private:
  void aufraeumen() const {
    for (const fs::path& jede : {neu_, muster_, auszug_}) wegraeumen(jede);
  }

  // Without the rows that every new file begins with: they would stand in the way of the user's own.
  Result<void> leer_anlegen(const fs::path& datei) const {
    TRY(rettung_.anlegen(datei));
    const Rohverbindung db(datei);
    for (const auto& tabelle : rettung_.behalten)
      TRY(gelungen(db, db.ausfuehren("DELETE FROM " + tabelle.name)));
    return {};
  }

  // The copy knows where the tables of the file begin; in a new one they may lie elsewhere.
  Result<void> muster_anlegen() const {
    std::error_code fehler;
    fs::copy_file(neu_, muster_, fehler);
    if (fehler) return std::unexpected(StoreError::datenbank(base::systemfehler(fehler)));
    if (!vorhanden(kopie_)) return {};
    const Rohverbindung muster(muster_);
    muster.ausfuehren("ATTACH " + als_text(kopie_.string()) + " AS kopie");
    if (muster.texte("SELECT 1 FROM kopie.wurzeln LIMIT 1").empty()) return {};
    return gelungen(
        muster,
        muster.ausfuehren(
            "PRAGMA writable_schema = ON; BEGIN;"
            "DELETE FROM main.sqlite_schema WHERE type IN ('trigger', 'view') OR "
            "rootpage > 0 AND name NOT IN (SELECT name FROM kopie.wurzeln);"
            "UPDATE main.sqlite_schema SET rootpage = (SELECT seite FROM kopie.wurzeln w WHERE w.name = "
            "sqlite_master.name) WHERE rootpage > 0; COMMIT"));
  }

  template <class F>
  Result<void> aus_der_kopie(const Rohverbindung& ziel, Weise weise, F&& gebraucht) const {
    TRY(leer_anlegen(auszug_));
    const Schadbild bild(kopie_, auszug_);
    const Rohverbindung kopie = bild.oeffnen(), auszug(auszug_);
    for (const auto& tabelle : rettung_.behalten)
      if (tabelle.gesichert) TRY(zeilen_bergen(auszug, kopie, tabelle.name, tabelle.bedingung));
    TRY(gelungen(auszug, auszug.ausfuehren(rettung_.aufbereiten)));
    for (const auto& tabelle : rettung_.behalten)
      if (tabelle.gesichert && gebraucht(tabelle))
        TRY(zeilen_bergen(ziel, auszug, tabelle.name, tabelle.bedingung, weise));
    return gelungen(ziel, sicherungszahl_setzen(ziel, std::max(sicherungszahl(ziel), sicherungszahl(kopie))));
  }

  const fs::path& datei_;
  const Rettung& rettung_;
  const fs::path kopie_, neu_ = daneben(datei_, ".neu"), muster_ = daneben(datei_, ".muster"),
                         auszug_ = daneben(datei_, ".auszug");
};

// The last steps, each of which may be the one after which the program is killed. From the first on, the new
// file is whole and known as such.
fs::path fertige(const fs::path& datei) {
  return daneben(datei, ".fertig");
}
Result<fs::path> einsetzen(const fs::path& datei, int64_t jetzt) {
  const auto vom_system = [](std::error_code fehler) -> Result<void> {
    if (!fehler) return {};
    return std::unexpected(StoreError::datenbank(base::systemfehler(fehler)));
  };
  std::error_code fehler, egal;
  fs::path beiseite;
  if (vorhanden(datei) || vorhanden(daneben(datei, "-wal"))) {
    beiseite = datei.parent_path() / (datei.stem().string() + "-beiseite-" + std::to_string(jetzt) + ".db");
    if (vorhanden(datei)) {
      fs::create_hard_link(datei, beiseite, fehler);
      // Not every file system knows links. A copy would end the locks that this process has on the file.
      if (fehler) fs::rename(datei, beiseite, fehler);
      TRY(vom_system(fehler));
    }
    // It would be taken for that of the new file.
    if (vorhanden(daneben(datei, "-wal")))
      fs::rename(daneben(datei, "-wal"), daneben(beiseite, "-wal"), fehler);
    TRY(vom_system(fehler));
    fs::remove(daneben(datei, "-shm"), egal);
  }
  if (const auto ersetzt = base::datei_nachruecken(fertige(datei), datei); !ersetzt)
    return std::unexpected(StoreError::datenbank(ersetzt.error()));
  fs::remove(schadensmarke(datei), egal);
  return beiseite;
}

}  // namespace

Result<void> fassung_verlangen(Datenbank& db, int64_t mindestens) {
  // A new file has no table `meta`, nor has one of another program. The very first builds had other tables
  // than today, and had come to number 27 with them. One statement, because another connection may be
  // creating the tables right now.
  if (!TRY(db.one<bool>(
          "WITH da (name) AS (SELECT name FROM sqlite_schema WHERE type = 'table') "
          "SELECT (user_version < ?1 OR ?1 > 0 AND user_version <= 27 AND 'kennungen' NOT IN da) "
          "AND 'meta' IN da FROM pragma_user_version",
          mindestens)))
    return {};
  schaden_melden(db.file());
  return std::unexpected(StoreError::frueher());
}

fs::path schadensmarke(const fs::path& datei) {
  return daneben(datei, ".beschaedigt");
}

namespace {
base::Sperre<std::function<void(const fs::path&)>> schadensmelder;
}

void bei_schaden(std::function<void(const fs::path&)> melder) {
  *schadensmelder.lock_trotzdem() = std::move(melder);
}

void schaden_melden(const fs::path& datei) {
  std::ofstream(schadensmarke(datei)).flush();
  if (const auto melder = schadensmelder.lock_trotzdem(); *melder) (*melder)(datei);
}

namespace {

Result<void> fertigstellen(const Rettungslauf& lauf, const fs::path& datei) {
  if (const auto fertig = base::datei_nachruecken(lauf.neu(), fertige(datei)); !fertig)
    return std::unexpected(StoreError::datenbank(fertig.error()));
  return {};
}

// Those who have the old file open go on with the new one.
Result<Gerettet> austauschen(const fs::path& datei, int64_t jetzt, Gerettet gerettet) {
  auto beiseite = Result<fs::path>();
  Datenbank::austauschen([&] { beiseite = einsetzen(datei, jetzt); });
  gerettet.beiseite = TRY(std::move(beiseite));
  return gerettet;
}

// No connection writes into the file as long as this lives. It takes the lock without a look at the content:
// one that has the damaged pages in memory could still write.
class Schreibsperre {
public:
  explicit Schreibsperre(const fs::path& datei) : db_(datei), offen_(db_.datei()) {}
  Schreibsperre(const Schreibsperre&) = delete;
  ~Schreibsperre() {
    if (gesperrt_) sperren(SQLITE_SHM_UNLOCK);
    if (verbunden_) offen_->pMethods->xShmUnmap(offen_, 0);
  }

  // Waits until others have written.
  Result<void> nehmen() {
    if (!offen_) return {};        // there is none
    constexpr int stueck = 32768;  // of the memory that all who have a file open share
    void volatile* egal = nullptr;
    int rc = offen_->pMethods->xShmMap(offen_, 0, stueck, 1, &egal);
    verbunden_ = rc == SQLITE_OK;
    for (int i = 0; verbunden_ && i < 2500 && (rc = sperren(SQLITE_SHM_LOCK)) == SQLITE_BUSY; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    gesperrt_ = verbunden_ && rc == SQLITE_OK;
    if (gesperrt_) return {};
    return std::unexpected(StoreError::datenbank(ursache(rc, sqlite3_errstr(rc))));
  }

private:
  int sperren(int was) {
    constexpr int schreibrecht = 0;  // its place among the locks of the write-ahead log
    return offen_->pMethods->xShmLock(offen_, schreibrecht, 1, was | SQLITE_SHM_EXCLUSIVE);
  }
  const Rohverbindung db_;
  sqlite3_file* offen_;
  bool verbunden_ = false, gesperrt_ = false;
};

}  // namespace

Result<std::optional<Gerettet>> datenbank_retten(const fs::path& datei, int64_t jetzt,
                                                 const Rettung& rettung) {
  using Anlass = Gerettet::Anlass;
  if (vorhanden(fertige(datei))) {
    const std::lock_guard allein(einer_zugleich());
    return TRY(austauschen(datei, jetzt, {Anlass::beschaedigt, {}, {}}));
  }
  const fs::path kopie = sicherheitskopie(datei);
  auto anlass = Anlass::beschaedigt;
  if (ist_leer(datei) && ist_leer(daneben(datei, "-wal"))) {
    anlass = Anlass::verschwunden;
    if (!vorhanden(kopie)) return std::nullopt;  // a first start
  } else {
    const auto marke = schadensmarke(datei);
    const bool gemeldet = vorhanden(marke);
    std::error_code egal;
    auto geprueft = pruefen(datei, rettung,
                            gemeldet                   ? Pruefung::alles
                            : rettung.immer_gruendlich ? Pruefung::seiten
                                                       : Pruefung::kurz);
    // That of the copy first: both may be brought up to date just now.
    const int64_t gesichert = geprueft && vorhanden(kopie) ? sicherungszahl(Rohverbindung(kopie)) : 0;
    if (geprueft && sicherungszahl(Rohverbindung(datei)) < gesichert) {
      geprueft = pruefen(datei, rettung, Pruefung::seiten);
      if (geprueft) {
        const std::lock_guard allein(einer_zugleich());
        TRY(Rettungslauf(datei, rettung).nachtragen());
        fs::remove(marke, egal);
        return Gerettet{Anlass::veraltet, {}, {}};
      }
    }
    if (!geprueft && geprueft.error().art() == StoreError::Art::frueher) {
      anlass = Anlass::frueher;
    } else if (!geprueft && geprueft.error().art() != StoreError::Art::beschaedigt) {
      if (!gemeldet) return std::nullopt;
      return std::unexpected(std::move(geprueft).error());  // nobody knows yet whether it is sound
    }
    if (geprueft) {
      if (!gemeldet) return std::nullopt;
      TRY(TRY(Datenbank::open(datei))->script("BEGIN IMMEDIATE;" + rettung.suche_erneuern + ";COMMIT"));
      fs::remove(marke, egal);
      return Gerettet{Anlass::suche, {}, {}};
    }
  }
  const std::lock_guard allein(einer_zugleich());
  auto sperre = std::make_unique<Schreibsperre>(datei);
  TRY(sperre->nehmen());
  Gerettet gerettet{anlass, {}, {}};
  {
    Rettungslauf lauf(datei, rettung);
    gerettet.lueckenhaft = TRY(lauf.neu_aufbauen());
    TRY(fertigstellen(lauf, datei));
  }
  // Whatever is written into the old file from here on would be lost, even when the exchange has to wait.
  static std::vector<std::unique_ptr<Schreibsperre>> fuer_immer;
  fuer_immer.push_back(std::move(sperre));
  gerettet = TRY(austauschen(datei, jetzt, std::move(gerettet)));
  if (anlass == Anlass::frueher)
    wegraeumen(kopie);  // of that build, too; the next one is made of the new file
  return gerettet;
}

namespace {

// What no provider has, or what it takes to reach them.
const std::vector<Rettung::Tabelle>& nur_hier() {
  static const std::vector<Rettung::Tabelle> tabellen = {
      {"accounts"},
      // Mail that is sent counts, too: a window that never heard of it may send it once more.
      {"outbox", "1", true},
      {"versuche"},
      {"notizen"},
      {"aufgaben"},
      {"meta", "key NOT IN ('volltext_aufbau', 'sicherung')"},
      {"account_settings"},
      {"folder_settings"},
      {"eigene_adressen"},
      {"gesendet_an"},
      {"anreden"},
      {"llm_verbrauch"}};
  return tabellen;
}

Result<void> anlegen(const fs::path& neu) {
  TRY(Store::open(neu));
  return {};
}

// The copy doesn't know what was sent in the last moments. Before new mail goes out, the provider is asked
// for its mark, as after every crash. Older mail waits for the user, who may have moved it since, and other
// changes may be long outdated.
constexpr int64_t neu_ms = 600'000;
std::string alte_auftraege(int64_t jetzt) {
  return "DELETE FROM outbox WHERE done_at IS NULL AND NOT " IST_POST
         ";"
         "UPDATE outbox SET attempts = 5, last_error = 'Die Datenbank war verloren, und diese Nachricht "
         "kommt aus "
         "der "
         "Sicherheitskopie. Vielleicht ist sie schon versandt: Bitte erst in den gesendeten Nachrichten "
         "nachsehen.' WHERE done_at IS NULL AND created_at < " +
         std::to_string(jetzt - neu_ms);
}

std::string abgleichen(const Rettung::Tabelle& tabelle) {
  const auto& [name, bedingung, loescht_nichts, gesichert] = tabelle;
  const std::string dort = "SELECT * FROM quelle." + name + " WHERE " + bedingung;
  // Without a look at the payloads, which hold all attachments.
  if (name == "outbox")
    return "DELETE FROM main.outbox WHERE client_token NOT IN (SELECT client_token FROM quelle.outbox);"
           "INSERT OR REPLACE INTO main.outbox " +
           dort +
           " AND NOT EXISTS (SELECT 1 FROM main.outbox hier WHERE hier.client_token = "
           "quelle.outbox.client_token AND hier.done_at IS quelle.outbox.done_at)";
  const std::string hier = "SELECT * FROM main." + name;
  return "DELETE FROM main." + name + " WHERE EXISTS (" + dort + " EXCEPT " + hier + ") OR EXISTS (" + hier +
         " EXCEPT " + dort + ");INSERT INTO main." + name + " " + dort + " AND NOT EXISTS (" + hier + ")";
}

Result<void> kopie_einrichten(const fs::path& kopie, const Rettung& rettung) {
  // One that nobody can read protects nothing.
  const auto heil =
      pruefen(kopie, rettung, vorhanden(schadensmarke(kopie)) ? Pruefung::seiten : Pruefung::kurz);
  std::error_code egal;
  if (heil)
    fs::remove(schadensmarke(kopie), egal);
  else if (heil.error().art() != StoreError::Art::datenbank)
    wegraeumen(kopie);
  TRY(rettung.anlegen(kopie));  // or it may lack what came later
  TRY(TRY(Datenbank::open(kopie))
          ->run("CREATE TABLE IF NOT EXISTS wurzeln (name TEXT PRIMARY KEY, seite INTEGER NOT NULL)"));
  eingerichtete_kopien().aufnehmen(kopie);
  return {};
}

Result<std::unique_ptr<Datenbank>> kopie_oeffnen(const fs::path& datei, const Rettung& rettung) {
  const fs::path kopie = sicherheitskopie(datei);
  if (!eingerichtete_kopien().enthaelt(kopie) || vorhanden(schadensmarke(kopie)))
    TRY(kopie_einrichten(kopie, rettung));
  auto db = TRY(Datenbank::open(kopie));
  db->ohne_ausloeser();  // what they do comes from the file as well
  return db;
}

const Rettung& hauptrettung() {
  static const Rettung rettung{
      .anlegen = anlegen,
      .behalten = nur_hier(),
      .fassung = erste_fassung,
      .suche_erneuern =
          "INSERT INTO mail_fts (mail_fts) VALUES ('delete-all');DELETE FROM volltext_neu;"
          "INSERT OR REPLACE INTO meta (key, value) SELECT 'volltext_aufbau', MAX(nr) FROM messages "
          "HAVING MAX(nr) IS NOT NULL"};
  return rettung;
}

Result<void> kopie_erneuern(const fs::path& datei, const Rettung& rettung, std::string_view nur) {
  std::unique_lock lock(einer_zugleich());
  const uint64_t austausche = Datenbank::austausche();
  const fs::path kopie = sicherheitskopie(datei);
  // SQLite would take one without a header for a new one, and throw its log away.
  if (ist_leer(datei) || !kopf_lesbar(datei)) return std::unexpected(StoreError::beschaedigt());
  const auto db = TRY(kopie_oeffnen(datei, rettung));
  TRY(db->einstellen("PRAGMA synchronous = NORMAL"));  // sichern() is enough, and keeps nobody else waiting
  if (!nur.empty()) db->protokoll_lassen();
  TRY(db->run("ATTACH ?1 AS quelle", datei.string()));
  const int64_t zahl = sicherungszahl(Rohverbindung(kopie));
  if (sicherungszahl(Rohverbindung(datei)) < zahl) return std::unexpected(StoreError::beschaedigt());
  for (const auto& tabelle : rettung.behalten) {
    if (!tabelle.gesichert || (!nur.empty() && nur != tabelle.name)) continue;
    // An immediate transaction would keep others from writing into the original, too.
    TRY(db->script("BEGIN;" + abgleichen(tabelle) + ";COMMIT"));
    lock.unlock();  // mail that is being sent waits no longer than for one of them
    lock.lock();
    if (Datenbank::austausche() != austausche) return {};  // the rest would come from the old file
  }
  if (!nur.empty()) {
    lock.unlock();
    return db->sichern();
  }
  TRY(
      db->script("DELETE FROM wurzeln WHERE name NOT IN (SELECT name FROM quelle.sqlite_schema);"
                 "INSERT OR REPLACE INTO wurzeln SELECT name, rootpage FROM quelle.sqlite_schema "
                 "WHERE rootpage > 0 EXCEPT SELECT * FROM wurzeln"));
  if (TRY(db->one<int64_t>("SELECT total_changes()")) == 0) return {};
  // Another connection may write for long, and then the next time will do.
  const Rohverbindung original(datei);
  original.ausfuehren("PRAGMA busy_timeout = 100; PRAGMA synchronous = NORMAL");
  if (sicherungszahl_setzen(original, zahl + 1) && original.sichern())
    sicherungszahl_setzen(Rohverbindung(kopie), zahl + 1);
  return {};
}

}  // namespace

Result<void> sicherheitskopie_erneuern(const fs::path& datei, const Rettung& rettung, std::string_view nur) {
  auto erneuert = kopie_erneuern(datei, rettung, nur);
  // It reads everything that exists only here, so it is often the first to come across damage.
  if (!erneuert && erneuert.error().art() == StoreError::Art::beschaedigt) schaden_melden(datei);
  return erneuert;
}

Result<std::optional<Gerettet>> datenbank_retten(const fs::path& datei, int64_t jetzt) {
  Rettung rettung = hauptrettung();
  rettung.aufbereiten = alte_auftraege(jetzt);
  return datenbank_retten(datei, jetzt, rettung);
}

Result<void> sicherheitskopie_erneuern(const fs::path& datei, std::string_view nur) {
  return sicherheitskopie_erneuern(datei, hauptrettung(), nur);
}

Result<std::unique_lock<std::mutex>> vorab_sichern(const fs::path& datei, const NeuerAuftrag& auftrag) {
  std::error_code egal;
  // One with this mail alone would know no account that could send it.
  if (!fs::exists(sicherheitskopie(datei), egal)) TRY(sicherheitskopie_erneuern(datei));
  std::unique_lock lock(einer_zugleich());
  TRY(auftrag_eintragen(*TRY(kopie_oeffnen(datei, hauptrettung())), auftrag));
  return lock;
}

void sicherheitskopie_loeschen(const fs::path& datei) {
  const std::lock_guard lock(einer_zugleich());
  wegraeumen(sicherheitskopie(datei));
}

}  // namespace tamrek_store

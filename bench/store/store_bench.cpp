#include <sqlite3.h>

#include <cstdlib>
#include <stdexcept>

#include "base/unicode.h"
#include "postfach.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/packen.h"
#include "store/suche.h"
#include "vergleich.h"

// The store against bare SQLite that runs the same statements.
//
//   bench_store [number of messages]    20,000 take half a minute; the ratios stay the same with more
namespace {

using tamrek_core::Message;

// The least that a program has to do for a statement: bind, step, touch every column.
class Blank {
public:
  explicit Blank(const std::filesystem::path& datei) {
    if (sqlite3_open_v2(datei.c_str(), &db_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr) !=
        SQLITE_OK)
      throw std::runtime_error(sqlite3_errmsg(db_));
    sqlite3_exec(db_,
                 "PRAGMA synchronous = NORMAL; PRAGMA temp_store = MEMORY; PRAGMA wal_autocheckpoint = 4000",
                 nullptr, nullptr, nullptr);
  }
  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* stmt = nullptr;
    if (sqlite3_prepare_v3(db_, sql, -1, SQLITE_PREPARE_PERSISTENT, &stmt, nullptr) != SQLITE_OK)
      throw std::runtime_error(sqlite3_errmsg(db_));
    return stmt;
  }
  static void bind(sqlite3_stmt* stmt, int nr, const std::string& text) {
    sqlite3_bind_text(stmt, nr, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
  }
  static size_t run(sqlite3_stmt* stmt) {
    size_t zeilen = 0;
    int rc;
    while ((rc = sqlite3_step(stmt)) == SQLITE_ROW) {
      ++zeilen;
      for (int i = 0; i < sqlite3_column_count(stmt); ++i) {
        bytes += sqlite3_column_type(stmt, i) == SQLITE_TEXT
                     ? *sqlite3_column_text(stmt, i) + static_cast<size_t>(sqlite3_column_bytes(stmt, i))
                     : static_cast<size_t>(sqlite3_column_int64(stmt, i));
      }
    }
    if (rc != SQLITE_DONE) throw std::runtime_error(sqlite3_errstr(rc));
    sqlite3_reset(stmt);
    return zeilen;
  }
  static inline size_t bytes = 0;

private:
  sqlite3* db_ = nullptr;
};

// What storing messages asks of SQLite, with the values ready to bind.
class BlankesSpeichern {
public:
  explicit BlankesSpeichern(Blank& db)
      : begin_(db.prepare("BEGIN IMMEDIATE")),
        commit_(db.prepare("COMMIT")),
        bekannt_(db.prepare("SELECT EXISTS (SELECT 1 FROM messages WHERE account = ?1 AND id = ?2)")),
        nachricht_(db.prepare(
            "INSERT INTO messages (account, id, folder, thread, received_at, is_read, has_attachments, "
            "from_email, from_name, subject, kategorien, vorschau, empfaenger, anhaenge, an_liste, cc_liste, "
            "extensions, body_text, body_html) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, ?16, ?17, ?18, ?19) "
            "ON CONFLICT(account, id) DO UPDATE SET folder = excluded.folder, body_text = "
            "excluded.body_text, "
            "body_html = excluded.body_html")),
        adresse_(
            db.prepare("INSERT INTO adressen_bekannt (schluessel, name, anzahl) VALUES (?1, ?2, 1) "
                       "ON CONFLICT(schluessel) DO UPDATE SET anzahl = anzahl + 1, name = excluded.name")),
        kategorie_(db.prepare("INSERT INTO kategorien_bekannt (name, zuletzt) VALUES (?1, 1) "
                              "ON CONFLICT(name) DO UPDATE SET zuletzt = excluded.zuletzt")),
        volltext_(
            db.prepare("INSERT INTO mail_fts (rowid, subject, from_name, from_email, empfaenger, body_text) "
                       "SELECT m.nr, subject, from_name, from_email, empfaenger, body_text "
                       "FROM volltext_neu n CROSS JOIN messages m ON m.nr = n.nr ORDER BY n.nr")),
        erledigt_(db.prepare("DELETE FROM volltext_neu")) {}

  struct Werte {
    std::string kategorien, vorschau, empfaenger, anhaenge, an, cc, extensions, html;
  };
  static Werte werte(const Message& m) {
    return {base::to_json(m.kategorien),
            m.body_text->substr(0, 320),
            "Eva Muster <eva.muster@firma-beispiel.de>",
            base::to_json(m.attachments),
            base::to_json(m.to),
            base::to_json(m.cc),
            base::to_json(m.extensions),
            tamrek_store::gepackt(*m.body_html)};
  }
  void buendel(auto&& arbeit) {
    Blank::run(begin_);
    arbeit();
    Blank::run(volltext_);
    Blank::run(erledigt_);
    Blank::run(commit_);
  }
  void operator()(const Message& m, const Werte& werte) {
    Blank::bind(bekannt_, 1, m.account);
    Blank::bind(bekannt_, 2, m.id);
    Blank::run(bekannt_);
    int nr = 0;
    for (const std::string* text : {&m.account, &m.id, &m.folder, &m.thread})
      Blank::bind(nachricht_, ++nr, *text);
    sqlite3_bind_int64(nachricht_, ++nr, m.received_at);
    sqlite3_bind_int64(nachricht_, ++nr, m.is_read);
    sqlite3_bind_int64(nachricht_, ++nr, m.has_attachments);
    for (const std::string* text :
         {&m.from.email, &*m.from.name, &m.subject, &werte.kategorien, &werte.vorschau, &werte.empfaenger,
          &werte.anhaenge, &werte.an, &werte.cc, &werte.extensions, &*m.body_text, &werte.html})
      Blank::bind(nachricht_, ++nr, *text);
    Blank::run(nachricht_);
    adresse(m.from);
    for (const auto& address : m.to) adresse(address);
    for (const auto& address : m.cc) adresse(address);
    for (const auto& kategorie : m.kategorien) {
      Blank::bind(kategorie_, 1, kategorie);
      Blank::run(kategorie_);
    }
  }

private:
  void adresse(const tamrek_core::Address& address) {
    Blank::bind(adresse_, 1, address.email);
    Blank::bind(adresse_, 2, *address.name);
    Blank::run(adresse_);
  }
  sqlite3_stmt *begin_, *commit_, *bekannt_, *nachricht_, *adresse_, *kategorie_, *volltext_, *erledigt_;
};

using bench::ok;

// Stores this many more messages on both sides, so many a transaction.
void einspielen(bench::Vergleich& vergleich, const char* name, tamrek_store::Store& store,
                const std::filesystem::path& blanke, bench::Post& post, int menge, size_t buendel) {
  Blank db(blanke);
  BlankesSpeichern speichern(db);
  double eigene_zeit = 0, blanke_zeit = 0;
  std::vector<Message> block;
  std::vector<BlankesSpeichern::Werte> werte;
  const auto in_buendeln = [&](auto&& eines) {
    for (size_t von = 0; von < block.size(); von += buendel)
      eines(von, std::min(von + buendel, block.size()));
  };
  for (int i = 0; i < menge; i += 1000) {
    block.clear();
    werte.clear();
    for (int j = 0; j < 1000; ++j)
      werte.push_back(BlankesSpeichern::werte(block.emplace_back(post.naechste())));
    eigene_zeit += bench::seconds(
        [&] {
          in_buendeln([&](size_t von, size_t bis) {
            ok(store.gebuendelt([&]() -> tamrek_store::Result<void> {
              for (size_t j = von; j < bis; ++j) ok(upsert_message(store, block[j]));
              return {};
            }));
          });
        },
        bench::prozessor);
    blanke_zeit += bench::seconds(
        [&] {
          in_buendeln([&](size_t von, size_t bis) {
            speichern.buendel([&] {
              for (size_t j = von; j < bis; ++j) speichern(block[j], werte[j]);
            });
          });
        },
        bench::prozessor);
  }
  vergleich.zeile(name, 1.5, eigene_zeit, blanke_zeit);
}

}  // namespace

int main(int argc, char** argv) {
  const int menge = argc > 1 ? std::atoi(argv[1]) : 20'000;
  const bench::Ordner ordner("");
  const auto eigene = ordner.pfad / "eigene.db", blanke = ordner.pfad / "blanke.db";

  bench::Vergleich vergleich(bench::prozessor);
  auto store = ok(tamrek_store::Store::open(eigene));
  ok(tamrek_store::Store::open(blanke));
  bench::Post post;
  // As a sync does it, and as single new mail comes.
  einspielen(vergleich, "store mail, a hundred at a time", store, blanke, post, menge, 100);
  einspielen(vergleich, "store mail, one at a time", store, blanke, post, menge / 10, 1);

  Blank db(eigene);
  const std::string konto = bench::konto;
  std::string ordner_id;
  uint32_t groesster = 0;
  for (const auto& [id, zaehler] : ok(ordner_zaehler(store, konto)))
    if (zaehler.gesamt > groesster) ordner_id = id, groesster = zaehler.gesamt;

  auto* liste = db.prepare(
      "SELECT id, folder, thread, received_at, is_read, is_flagged, has_attachments, antwort, from_email, "
      "from_name, subject, empfaenger, kategorien, anlass_art, anlass_start, anlass_ende, anlass_ort, "
      "einladung_art, einladung_zusage, '', vorschau, NULL FROM messages "
      "WHERE account = ?1 AND folder = ?2 ORDER BY received_at DESC, nr DESC LIMIT 10000");
  Blank::bind(liste, 1, konto);
  Blank::bind(liste, 2, ordner_id);
  vergleich(
      "list of 10,000 rows", 1.5,
      [&] {
        ok(nachrichtenliste(store, konto, {.folder = ordner_id, .n = 10'000},
                            [](const tamrek_store::MessageRow&) {}));
      },
      [&] { Blank::run(liste); });

  auto* zaehler = db.prepare(
      "SELECT folder, COUNT(*), SUM(is_read = 0) FROM messages WHERE account = ?1 GROUP BY folder");
  Blank::bind(zaehler, 1, konto);
  vergleich(
      "counts of all folders", 1.2, [&] { ok(ordner_zaehler(store, konto)); }, [&] { Blank::run(zaehler); });

  auto* suche = db.prepare(
      "SELECT * FROM (SELECT m.account, m.id, m.folder, COALESCE(f.name, ''), m.subject, m.from_name, "
      "m.from_email, m.received_at, m.is_read, snippet(mail_fts, -1, char(14), char(15), '…', 12), "
      "bm25(mail_fts, 10, 4, 4, 4, 1) AS rang, m.anlass_art, m.anlass_start, m.anlass_ende, m.anlass_ort, "
      "m.einladung_art, m.einladung_zusage, m.has_attachments FROM mail_fts JOIN messages m "
      "ON m.nr = mail_fts.rowid LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE mail_fts MATCH ?1 AND m.account = ?2 AND COALESCE(f.role, 'other') NOT IN ('trash', 'junk') "
      "ORDER BY rang, m.received_at DESC, m.id LIMIT 200) ORDER BY received_at DESC, id");
  for (const auto& [name, wort] : {std::pair{"search for a common word", bench::Post::wort(5)},
                                   std::pair{"search for one in long mail", bench::Post::wort(10'000)},
                                   std::pair{"search for a rare word", bench::Post::wort(59'000)}}) {
    const std::string ausdruck = "\"" + wort + "\"*";
    Blank::bind(suche, 1, ausdruck);
    Blank::bind(suche, 2, konto);
    vergleich(
        name, 1.2, [&] { ok(volltext_suchen(store, wort, {.account = konto}, 200, false)); },
        [&] { Blank::run(suche); });
  }
  vergleich.zeitgrenze("search for four letters that begin much", 0.1,
                       [&] { ok(volltext_suchen(store, "plan", {.account = konto}, 200, false)); });
  return vergleich.ergebnis();
}

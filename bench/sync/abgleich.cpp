#include <sqlite3.h>
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <random>
#include <stdexcept>

#include "base/bytes.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "sync/engine.h"
#include "vergleich.h"

// The first synchronisation of a large folder, against SQLite taking in the same mails without any of our
// work: one table with a full-text index, a hundred mails a transaction.
//
//   bench_sync [number of mails]
namespace {

using namespace tamrek_core;

[[noreturn]] void abbrechen(const std::string& text) {
  throw std::runtime_error(text);
}
template <class T>
void pruefen(const T& ergebnis) {
  if (!ergebnis) abbrechen(ergebnis.error().text());
}

// Words follow one another as they do in language: few of them often.
std::string text(std::mt19937& zufall, size_t worte) {
  std::exponential_distribution<double> rang(1.0 / 800);
  std::string out;
  for (size_t i = 0; i < worte; ++i) {
    auto nummer = static_cast<unsigned>(rang(zufall) * 7919) % 20011;
    for (int silben = 0; silben < 3; ++silben, nummer /= 27) {
      out += "bdfgklmnprstvwzhjcq"[nummer % 19];
      out += "aeiou"[nummer % 5];
    }
    out += i % 12 == 11 ? ".\n" : " ";
  }
  return out;
}

Message mail(uint64_t nummer) {
  std::mt19937 zufall(static_cast<unsigned>(nummer));
  Message m;
  m.id = "AAMkAGI2" + base::base64_encode(base::sha256(std::to_string(nummer))) + std::string(80, 'A');
  m.folder = "eingang";
  m.thread = "faden" + std::to_string(nummer / 3);
  m.from = {"absender" + std::to_string(nummer % 500) + "@kunde.example", "Absender"};
  m.to = {{"anna@firma.example", "Anna Berg"}};
  m.subject = text(zufall, 6);
  m.body_text = text(zufall, 50 + zufall() % 400);
  m.body_html = "<html><body><p>" + *m.body_text + "</p></body></html>";
  m.received_at = 1'700'000'000'000 + static_cast<int64_t>(nummer) * 1000;
  return m;
}

// Hands out the folder page by page and keeps nothing.
class Anbieter : public Backend {
public:
  explicit Anbieter(uint64_t anzahl) : anzahl_(anzahl) {}
  Capabilities capabilities() const override { return {}; }
  Result<std::vector<Folder>> folders(std::stop_token) override { return std::vector<Folder>{}; }
  Result<ChangeBatch> sync(const CollectionId&, const SyncRequest& request) override {
    const uint64_t ab = request.state ? std::stoull(*request.state) : 0, bis = std::min(ab + 100, anzahl_);
    ChangeBatch seite;
    for (uint64_t i = ab; i < bis; ++i) {
      Message m = mail(i);
      seite.changes.push_back({.art = Change::Art::upsert, .id = m.id, .item = std::move(m)});
    }
    seite.state = std::to_string(bis);
    seite.more = bis < anzahl_;
    seite.reset = ab == 0;
    return seite;
  }
  Result<std::vector<Item>> fetch(const std::vector<ItemId>&) override { return std::vector<Item>{}; }
  Result<std::vector<MutationResult>> apply(const std::vector<Mutation>&, const Anlauf&) override {
    return std::vector<MutationResult>{};
  }
  Result<std::vector<Notification>> watch(const CollectionId&, std::stop_token) override {
    return std::vector<Notification>{};
  }

private:
  uint64_t anzahl_;
};

long speicher_mib() {
  rusage verbrauch{};
  getrusage(RUSAGE_SELF, &verbrauch);
  return verbrauch.ru_maxrss / 1024;
}

void nur_sqlite(const std::filesystem::path& pfad, uint64_t anzahl) {
  sqlite3* db = nullptr;
  const auto sql = [&](const char* befehl) {
    if (sqlite3_exec(db, befehl, nullptr, nullptr, nullptr) != SQLITE_OK) abbrechen(sqlite3_errmsg(db));
  };
  sqlite3_open(pfad.c_str(), &db);
  sql("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;"
      "CREATE TABLE mails (nr INTEGER PRIMARY KEY, id TEXT UNIQUE, betreff TEXT, von TEXT, text TEXT, html "
      "TEXT,"
      "                    wann INTEGER);"
      "CREATE VIRTUAL TABLE fts USING fts5(betreff, von, text, content = 'mails', content_rowid = 'nr',"
      "                                    tokenize = 'unicode61 remove_diacritics 2')");
  sqlite3_stmt *zeile = nullptr, *volltext = nullptr;
  sqlite3_prepare_v2(db, "INSERT INTO mails VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7)", -1, &zeile, nullptr);
  sqlite3_prepare_v2(db, "INSERT INTO fts (rowid, betreff, von, text) VALUES (?1, ?3, ?4, ?5)", -1, &volltext,
                     nullptr);
  for (uint64_t i = 0; i < anzahl; ++i) {
    if (i % 100 == 0) sql(i ? "COMMIT; BEGIN" : "BEGIN");
    const Message m = mail(i);
    for (sqlite3_stmt* befehl : {zeile, volltext}) {
      const auto binden = [&](int stelle, const std::string& wert) {
        sqlite3_bind_text(befehl, stelle, wert.data(), static_cast<int>(wert.size()), SQLITE_STATIC);
      };
      sqlite3_bind_int64(befehl, 1, static_cast<int64_t>(i) + 1);
      binden(3, m.subject);
      binden(4, m.from.email);
      binden(5, *m.body_text);
      if (befehl == zeile) {
        binden(2, m.id);
        binden(6, *m.body_html);
        sqlite3_bind_int64(befehl, 7, m.received_at);
      }
      if (sqlite3_step(befehl) != SQLITE_DONE) abbrechen(sqlite3_errmsg(db));
      sqlite3_reset(befehl);
    }
  }
  sql("COMMIT");
  sqlite3_finalize(zeile);
  sqlite3_finalize(volltext);
  sqlite3_close(db);
}

int messen(uint64_t anzahl) {
  const auto ordner = std::filesystem::temp_directory_path() / ("tamrek-" + base::random_uuid());
  std::filesystem::create_directories(ordner);
  auto store = tamrek_store::Store::open(ordner / "tamrek.db");
  pruefen(store);
  pruefen(ensure_account(*store, "anna", "Anna"));
  tamrek_sync::SyncEngine engine{std::make_unique<Anbieter>(anzahl), std::move(*store), "anna"};

  const double erzeugen = bench::seconds([&] {
    for (uint64_t i = 0; i < anzahl; ++i) (void)mail(i);
  });
  const long vorher = speicher_mib();
  const double abgleich = bench::seconds([&] {
                            for (bool fertig = false; !fertig;) {
                              const auto report = engine.sync_collection("eingang", std::nullopt, 1, true);
                              pruefen(report);
                              fertig = report->pages < 1000;
                            }
                          }) -
                          erzeugen;
  const long danach = speicher_mib();
  const auto gespeichert = message_count(engine.store, "anna");
  pruefen(gespeichert);
  if (*gespeichert != anzahl) abbrechen("stored " + std::to_string(*gespeichert));
  const double sqlite = bench::seconds([&] { nur_sqlite(ordner / "vergleich.db", anzahl); }) - erzeugen;
  std::filesystem::remove_all(ordner);

  std::printf("first sync: %.0f mails a second, at most %ld MiB more memory\n",
              static_cast<double>(anzahl) / abgleich, danach - vorher);
  bench::Vergleich vergleich;
  vergleich.zeile(("first sync of " + std::to_string(anzahl) + " mails").c_str(), 2.0, abgleich, sqlite);
  return vergleich.ergebnis();
}

}  // namespace

int main(int argc, char** argv) {
  try {
    return messen(argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 100'000);
  } catch (const std::exception& fehler) {
    std::fprintf(stderr, "%s\n", fehler.what());
    return 1;
  }
}

// The whole road of a first sync: a server in a process of its own, its answers read, stored and indexed;
// against SQLite taking in the same mail with a full-text index and nothing else. Then a sync that finds
// nothing new, which must cost the same whatever is stored.
//
//   bench_gesamt [number of mails]
//
// The figures are CPU time: other programs on the machine make every clock run slow.
#include <sqlite3.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <stdexcept>
#include <thread>

#include "app/api.h"
#include "app/dto/abgleich.h"
#include "app/dto/konto.h"
#include "base/bytes.h"
#include "ews/ews.h"
#include "server/erzeugen.h"
#include "server/server.h"
#include "vergleich.h"

namespace {

template <class T, class E>
T ok(std::expected<T, E> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

double cpu(auto&& arbeit) {
  return bench::seconds(arbeit, bench::prozessor);
}

// Answers its address, and ends with the pipe.
std::string server_starten(size_t mails, const std::string& adresse, pid_t& prozess) {
  int hin[2];
  if (pipe(hin)) throw std::runtime_error("no pipe");
  if ((prozess = fork()) == 0) {
    server::Site site;
    server::fill(site, {.address = adresse, .messages = mails});
    server::HttpServer ews(std::make_shared<server::EwsService>(site), /*tls=*/false);
    const std::string url = ews.url() + "\n";
    if (write(hin[1], url.data(), url.size()) < 0) _exit(1);
    pause();
    _exit(0);
  }
  std::string url;
  for (char c = 0; read(hin[0], &c, 1) == 1 && c != '\n';) url += c;
  return url;
}

// The same columns, a hundred mails a transaction.
void nur_sqlite(const std::filesystem::path& quelle, const std::filesystem::path& ziel) {
  sqlite3* db = nullptr;
  sqlite3_open(ziel.c_str(), &db);
  const auto sql = [&](const std::string& befehl) {
    if (sqlite3_exec(db, befehl.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
      throw std::runtime_error(sqlite3_errmsg(db));
  };
  sql("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; ATTACH '" + quelle.string() +
      "' AS q;"
      "CREATE TABLE mails (nr INTEGER PRIMARY KEY, id TEXT UNIQUE, betreff TEXT, von TEXT, text TEXT, html "
      "TEXT,"
      " wann INTEGER);"
      "CREATE VIRTUAL TABLE fts USING fts5(betreff, von, text, content = 'mails', content_rowid = 'nr',"
      " tokenize = 'unicode61 remove_diacritics 2')");
  for (bool mehr = true; mehr;) {
    const int vorher = sqlite3_total_changes(db);
    sql("BEGIN; INSERT INTO mails SELECT nr, id, subject, from_email, body_text, body_html, received_at "
        "FROM q.messages WHERE nr > (SELECT COALESCE(MAX(nr), 0) FROM mails) ORDER BY nr LIMIT 100;"
        "INSERT INTO fts (rowid, betreff, von, text) SELECT nr, betreff, von, text FROM mails "
        "WHERE nr > (SELECT COALESCE(MAX(id), 0) FROM fts_docsize); COMMIT");
    mehr = sqlite3_total_changes(db) > vorher;
  }
  sqlite3_close(db);
}

int messen(size_t mails) {
  const std::string konto = "anna.berg@nordlicht.example";
  pid_t prozess = 0;
  const std::string url = server_starten(mails, konto, prozess);
  struct Ende {
    pid_t prozess;
    std::filesystem::path ordner = std::filesystem::temp_directory_path() / ("tamrek-" + base::random_uuid());
    ~Ende() {
      kill(prozess, SIGKILL);
      waitpid(prozess, nullptr, 0);
      std::filesystem::remove_all(ordner);
    }
  } ende{prozess};
  const auto daten = ende.ordner / "TAMREK";
  std::filesystem::create_directories(daten);

  auto api = ok(tamrek_app::Api::mit_backend(
      daten,
      tamrek_ews::EwsBackend::neu(tamrek_ews::HttpUebergang::neu(url + "/EWS/Exchange.asmx", konto, "geheim"),
                                  konto, {.zeitzone = "Europe/Berlin"}),
      konto, konto));
  const auto abgleichen = [&] {
    return ok(tamrek_app::Api::abgleichen([&](const auto& schritt) { return schritt(api); },
                                          [](const auto&) {}, 1'750'000'000'000));
  };
  uint64_t gespeichert = 0;
  double erster = 0;
  const double dauer = bench::seconds([&] { erster = cpu([&] { gespeichert = abgleichen().upserted; }); });
  const double text = cpu([&] {
    while (ok(api.status()).indexedDocuments + 500 < gespeichert)
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
  });
  abgleichen();  // the one after a start looks for what is missing
  const double nichts = cpu([&] { abgleichen(); });
  const double sqlite = cpu([&] { nur_sqlite(daten / "tamrek.db", ende.ordner / "vergleich.db"); });

  uint64_t bytes = 0;
  for (const auto& datei : std::filesystem::directory_iterator(daten / "index")) bytes += datei.file_size();
  const auto je_sekunde = [&](double zeit) { return static_cast<double>(gespeichert) / zeit; };
  std::printf("%lu mails: %.0f a second, %.0f a second of CPU; bare SQLite %.0f\n", gespeichert,
              je_sekunde(dauer), je_sekunde(erster), je_sekunde(sqlite));
  std::printf("text index: %.0f a second of CPU afterwards, %.1f KB a mail\n", je_sekunde(text),
              static_cast<double>(bytes) / 1e3 / static_cast<double>(gespeichert));
  bench::Vergleich vergleich;
  vergleich.zeile("first sync, with server exchange", 8.0, erster, sqlite);
  std::printf("sync that finds nothing new: %.0f ms of CPU\n", nichts * 1e3);
  return vergleich.ergebnis();
}

}  // namespace

int main(int argc, char** argv) {
  try {
    return messen(argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 20'000);
  } catch (const std::exception& fehler) {
    std::fprintf(stderr, "%s\n", fehler.what());
    return 1;
  }
}

#include <sqlite3.h>

#include <cstdlib>
#include <stdexcept>
#include <thread>

#include "app/dto/mail.h"
#include "app/leser.h"
#include "app/leser/mail.h"
#include "app/leser/suche.h"
#include "postfach.h"
#include "store/ordner.h"
#include "vergleich.h"

// What the user waits for when a folder is opened or searched, on 100,000 messages, alone and while a sync
// writes. Needs 1.5 GB.
//
//   bench_leser [FOLDER]    keeps the mailbox in this folder and uses it again, as bench_start does
namespace {

using bench::konto, bench::ok;

// Reads the columns of a list with nothing around SQLite.
class BlankeListe {
public:
  BlankeListe(const std::filesystem::path& datei, const std::string& folder) {
    sqlite3_open_v2(datei.c_str(), &db_, SQLITE_OPEN_READONLY | SQLITE_OPEN_NOMUTEX, nullptr);
    sqlite3_prepare_v2(
        db_,
        "SELECT id, folder, thread, received_at, is_read, is_flagged, has_attachments, antwort, from_email, "
        "from_name, subject, empfaenger, kategorien, anlass_art, anlass_start, anlass_ende, anlass_ort, "
        "einladung_art, einladung_zusage, vorschau FROM messages "
        "WHERE account = ?1 AND folder = ?2 ORDER BY received_at DESC, nr DESC LIMIT 10000",
        -1, &stmt_, nullptr);
    sqlite3_bind_text(stmt_, 1, konto, -1, SQLITE_STATIC);
    sqlite3_bind_text(stmt_, 2, folder.data(), static_cast<int>(folder.size()), SQLITE_TRANSIENT);
  }
  ~BlankeListe() {
    sqlite3_finalize(stmt_);
    sqlite3_close(db_);
  }
  void operator()() {
    int zeilen = 0;
    for (; sqlite3_step(stmt_) == SQLITE_ROW; ++zeilen)
      for (int i = 0; i < sqlite3_column_count(stmt_); ++i)
        if (sqlite3_column_type(stmt_, i) == SQLITE_TEXT)
          bytes_ = bytes_ + *sqlite3_column_text(stmt_, i) + sqlite3_column_bytes(stmt_, i);
        else
          bytes_ = bytes_ + sqlite3_column_int64(stmt_, i);
    sqlite3_reset(stmt_);
    if (zeilen != 10'000) throw std::runtime_error("expected 10,000 rows, not " + std::to_string(zeilen));
  }

private:
  sqlite3* db_ = nullptr;
  sqlite3_stmt* stmt_ = nullptr;
  volatile int64_t bytes_ = 0;
};

void messen(bench::Vergleich& vergleich, tamrek_app::Leser& leser, BlankeListe& blank,
            const std::string& folder, const std::string& wann) {
  vergleich(("messages: 10,000 rows as JSON" + wann).c_str(), 2,
            [&] { ok(listenneues_json(leser, {}, folder, 10'000, 0, {})).json(); }, blank);
  const auto alle = ok(base::from_json<tamrek_app::ListenneuesDto>(
      ok(listenneues_json(leser, {}, folder, 10'000, 0, {})).json()));
  vergleich(("messages: what changed in 10,000 rows" + wann).c_str(), 2,
            [&] { ok(listenneues_json(leser, {}, folder, 10'000, 0, alle.staende)).json(); }, blank);
  const std::string wort = bench::Post::wort(1);  // in nearly every mail
  for (const bool nach_datum : {false, true})
    vergleich.zeitgrenze(
        ((nach_datum ? "suche: common word, newest" : "suche: common word, best") + wann).c_str(), 0.1,
        [&] { ok(suche(leser, {.anfrage = wort, .weite = "postfach", .nach_datum = nach_datum})); });
}

}  // namespace

int main(int argc, char** argv) {
  const bench::Ordner ordner(argc > 1 ? argv[1] : "");
  const auto daten = ordner.pfad / "TAMREK";
  auto leser = ok(tamrek_app::Leser::oeffnen(daten));
  auto& store = leser.store();
  bench::fuellen(store, 100'000);
  std::string folder;
  uint32_t groesster = 0;
  for (const auto& [id, zaehler] : ok(ordner_zaehler(store, konto)))
    if (zaehler.gesamt > groesster) folder = id, groesster = zaehler.gesamt;

  BlankeListe blank(daten / "tamrek.db", folder);
  bench::Vergleich vergleich(bench::faden);
  messen(vergleich, leser, blank, folder, "");
  std::jthread sync([&](std::stop_token ende) {
    auto eigener = ok(tamrek_store::Store::open(daten / "tamrek.db"));
    bench::Post nochmal;
    while (!ende.stop_requested()) {
      ok(upsert_message(eigener, nochmal.naechste()));
      std::this_thread::sleep_for(std::chrono::milliseconds(1));  // no server is faster
    }
  });
  messen(vergleich, leser, blank, folder, ", during a sync");
  return vergleich.ergebnis();
}

#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>

#include "base/testordner.h"
#include "store/liste.h"
#include "store/postausgang.h"
#include "store/store.h"

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace tamrek_store {

// The value, or a failed test with the error's text.
template <class T>
T ok(Result<T> ergebnis) {
  if (!ergebnis) throw std::runtime_error(ergebnis.error().text());
  if constexpr (!std::is_void_v<T>) return std::move(*ergebnis);
}

struct Ordner : Testordner {
  std::filesystem::path datei() const { return pfad / "tamrek.db"; }
};

// Access past the store, for what it does not show. Answers the first value.
inline std::string sql(const std::filesystem::path& datei, const std::string& text) {
  sqlite3* db = nullptr;
  std::string wert;
  char* fehler = nullptr;
  sqlite3_open(datei.c_str(), &db);
  sqlite3_busy_timeout(db, 5000);
  sqlite3_exec(
      db, text.c_str(),
      [](void* ziel, int, char** spalten, char**) {
        if (spalten[0]) *static_cast<std::string*>(ziel) = spalten[0];
        return 0;
      },
      &wert, &fehler);
  if (fehler) wert = std::string("error: ") + fehler;
  sqlite3_free(fehler);
  sqlite3_close(db);
  return wert;
}

// "ok" when every page is sound and the full-text table says what the messages say.
inline std::string befund(const std::filesystem::path& datei) {
  const std::string seiten = sql(datei, "PRAGMA integrity_check");
  if (seiten != "ok") return seiten;
  const std::string volltext =
      sql(datei, "INSERT INTO mail_fts (mail_fts, rank) VALUES ('integrity-check', 1)");
  return volltext.empty() ? "ok" : volltext;
}

inline tamrek_core::Message nachricht(std::string id, int64_t received_at = 1000,
                                      std::string folder = "eingang") {
  tamrek_core::Message message;
  message.account = "konto";
  message.folder = std::move(folder);
  message.subject = "Betreff " + id;
  message.from = {"Eva@Firma.de", "Eva Muster"};
  message.to = {{"ich@firma.de", std::nullopt}};
  message.body_text = "Text von " + id;
  message.received_at = received_at;
  message.id = std::move(id);
  return message;
}

inline NeuerAuftrag brief(std::string marke, int64_t created_at = 1) {
  return {.client_token = std::move(marke), .account = "konto", .payload = "Brief", .created_at = created_at};
}

template <class T>
std::vector<std::string> ids(const std::vector<T>& zeilen) {
  std::vector<std::string> ids;
  for (const T& zeile : zeilen) ids.push_back(zeile.id);
  return ids;
}

}  // namespace tamrek_store

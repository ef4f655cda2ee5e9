#include <algorithm>
#include <charconv>

#include "base/try.h"
#include "base/unicode.h"
#include "mitarbeiter/speicher.h"

namespace tamrek::mitarbeiter {

Result<int64_t> Speicher::gedaechtnis_revision() {
  const auto text = TRY(meta("gedaechtnisRevision"));
  int64_t revision = 0;
  if (text) std::from_chars(text->data(), text->data() + text->size(), revision);
  return revision;
}

Result<void> Speicher::neue_revision() {
  return setzen("gedaechtnisRevision", std::to_string(TRY(gedaechtnis_revision()) + 1));
}

Result<void> Speicher::revision_erhoehen(int64_t gespraech, int64_t now) {
  TRY(
      db_->run("INSERT INTO gedaechtnis_aktivitaet VALUES(?,?) ON CONFLICT(gespraech) DO UPDATE SET "
               "zeit=excluded.zeit",
               gespraech, now));
  return neue_revision();
}

Result<Thema> Speicher::thema(int64_t gespraech) {
  auto thema = TRY(db_->first<Thema>(
      "SELECT t.id,t.titel FROM gespraech_themen g JOIN gedaechtnis_themen t ON t.id=g.thema WHERE "
      "g.gespraech=?",
      gespraech));
  if (!thema) return std::unexpected("Dieses Gespräch gehört zu keinem Thema.");
  return std::move(*thema);
}

Result<bool> Speicher::bereinigt(std::string_view art, int64_t id) {
  return TRY(
      db_->one<bool>("SELECT EXISTS(SELECT 1 FROM gedaechtnis_entfernt WHERE art=? AND id=?)", art, id));
}

Result<int64_t> Speicher::kompakt_grenze(int64_t gespraech) {
  // A job that waits for the user's yes has all that it needs with it, and he may never decide.
  return TRY(db_->one<int64_t>(
      "SELECT coalesce(min(coalesce(json_extract(inhalt,'$.nachricht'),0)),9223372036854775807) FROM arbeit "
      "WHERE gespraech=? AND art='chat' AND status IN ('wartet','laeuft')",
      gespraech));
}

std::vector<std::string> suchwoerter(std::string_view text) {
  std::vector<std::string> worte;
  std::string wort;
  const auto fertig = [&] {
    if (base::char_count(wort) >= 3 && worte.size() < 16) worte.push_back(base::lower(wort));
    wort.clear();
  };
  for (const char32_t zeichen : base::chars(text)) {
    if (base::is_alnum(zeichen))
      base::append_char(wort, zeichen);
    else
      fertig();
  }
  fertig();
  std::ranges::sort(worte);
  worte.erase(std::ranges::unique(worte).begin(), worte.end());
  return worte;
}

}  // namespace tamrek::mitarbeiter

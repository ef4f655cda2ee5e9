#include "store/kurztexte.h"

#include "core/texte.h"
#include "store/datenbank.h"
#include "store/einbettung.h"
#include "store/konten.h"
#include "store/nachrichten_lesen.h"
#include "store/spalten.h"

// Whole texts for stored HTML mail that has only a preview. Meta "kurztexte" is the mark: messages numbered
// up to it have not been looked at.
namespace tamrek_store {

Result<bool> kurztexte_ergaenzen(Store& store, uint32_t batch, int64_t time) {
  const auto marke = base::parse_u32(TRY(meta(store, "kurztexte")).value_or("")).value_or(0);
  if (marke == 0) return false;
  struct Mail {
    int64_t nr = 0;
    std::string account, id;
    bool kurz = false, suchbar = false;
    std::string subject = {}, text = {};
  };
  std::vector<Mail> mails;
  TRY(store.db().each(
      "SELECT nr, m.account, m.id, body_html IS NOT NULL AND length(COALESCE(body_text, '')) <= 255, "
      "COALESCE(f.role, '') NOT IN ('trash', 'junk') FROM messages m "
      "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE nr <= ?1 ORDER BY nr DESC LIMIT ?2",
      [&](Row& row) {
        Mail& mail = mails.emplace_back();
        row.read(mail.nr, mail.account, mail.id, mail.kurz, mail.suchbar);
      },
      marke, batch));
  const int64_t rest = mails.size() == batch ? mails.back().nr - 1 : 0;
  // Made before anything is locked, for large mails take their time.
  for (Mail& mail : mails) {
    if (!mail.kurz) continue;
    const auto zeile = TRY(message_row(store, mail.account, mail.id));
    if (!zeile || !zeile->body_html) continue;
    mail.subject = zeile->subject;
    mail.text = tamrek_core::text_aus_html(*zeile->body_html);
    if (mail.text.size() <= zeile->body_text.value_or("").size()) mail.text.clear();
  }
  TRY(store.gebuendelt([&]() -> Result<void> {
    for (const Mail& mail : mails) {
      if (mail.text.empty()) continue;
      // Not when a sync has brought it anew meanwhile.
      const bool geaendert =
          TRY(store.db().changed(
              "UPDATE messages SET body_text = ?2, vorschau = ?3 WHERE nr = ?1 AND id = ?4 AND "
              "length(COALESCE(body_text, '')) <= 255",
              mail.nr, mail.text, vorschau(mail.text), mail.id)) > 0;
      if (geaendert && mail.suchbar)
        TRY(enqueue_embedding(store, tamrek_core::doc_key(mail.account, mail.id), mail.account,
                              tamrek_core::text_zum_einbetten(mail.subject, mail.text, max_einbetten), time));
    }
    return set_meta(store, "kurztexte", std::to_string(rest));
  }));
  return rest > 0;
}

}  // namespace tamrek_store

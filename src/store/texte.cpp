#include "core/texte.h"

#include "store/datenbank.h"
#include "store/packen.h"
#include "store/spalten.h"
#include "store/store.h"

// Whole texts for stored HTML mail that has only a preview. Meta "kurztexte" is the mark: messages numbered
// up to it have not been looked at.
namespace tamrek_store {

Result<bool> Store::kurztexte_ergaenzen(uint32_t batch, int64_t time) {
  const auto marke = base::parse_u32(TRY(meta("kurztexte")).value_or("")).value_or(0);
  if (marke == 0) return false;
  struct Mail {
    int64_t nr = 0;
    std::string account, id, subject, text, html;
    bool suchbar = false;
  };
  std::vector<Mail> mails;
  int64_t unten = 0;
  size_t gesehen = 0;
  TRY(db_->each(
      "SELECT nr, m.account, m.id, subject, COALESCE(body_text, ''), COALESCE(body_html, ''), "
      "COALESCE(f.role, '') NOT IN ('trash', 'junk') FROM messages m "
      "LEFT JOIN folders f ON f.account = m.account AND f.id = m.folder "
      "WHERE nr <= ?1 ORDER BY nr DESC LIMIT ?2",
      [&](Row& row) {
        Mail mail;
        row.read(mail.nr, mail.account, mail.id, mail.subject, mail.text, mail.html, mail.suchbar);
        unten = mail.nr;
        ++gesehen;
        if (!mail.html.empty() && base::char_count(mail.text) <= 255) mails.push_back(std::move(mail));
      },
      marke, batch));
  // Made before anything is locked, for large mails take their time.
  std::erase_if(mails, [](Mail& mail) {
    std::string ganz = tamrek_core::text_aus_html(entpackt(mail.html));
    std::swap(mail.text, ganz);
    return mail.text.size() <= ganz.size();
  });
  const bool weiter = gesehen == batch;
  TRY(gebuendelt([&]() -> Result<void> {
    for (const Mail& mail : mails) {
      // Not when a sync has brought it anew meanwhile.
      const bool geaendert =
          TRY(db_->changed("UPDATE messages SET body_text = ?2, vorschau = ?3 WHERE nr = ?1 AND id = ?4 AND "
                           "length(COALESCE(body_text, '')) <= 255",
                           mail.nr, mail.text, vorschau(mail.text), mail.id)) > 0;
      if (geaendert && mail.suchbar)
        TRY(enqueue_embedding(tamrek_core::doc_key(mail.account, mail.id), mail.account, "", time));
    }
    return set_meta("kurztexte", std::to_string(weiter ? unten - 1 : 0));
  }));
  return weiter;
}

}  // namespace tamrek_store

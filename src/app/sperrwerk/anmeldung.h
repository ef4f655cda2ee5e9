#pragma once

#include "app/sperrwerk/anfrage.h"
#include "auth/rueckruf.h"
#include "base/result.h"
#include "base/zeit.h"

// How the program gets access to the mailbox at the spam filter and keeps it: the user confirms once in the
// browser, which holds for 30 days. What renews the short-lived access lies in the keychain and nowhere else.
namespace tamrek_app::sperrwerk {

// The access to the mailbox during this session. It is never written down.
struct Verbindung {
  std::string server;                         // as basis() gives it
  std::string token;                          // access token or mailbox key
  std::optional<int64_t> ablauf = {};         // epoch seconds; a mailbox key has none
  std::optional<std::string> bestaetigt_bis;  // as the server wrote it
  uint64_t nummer = 0;                        // the lists that were read through it carry the same
};

// The address that the user typed, with a final slash.
base::Result<std::string> basis(std::string_view text);
// Whether the text has the form of a mailbox key, which access tokens have, too.
bool ist_zugriff(std::string_view text);

class Anmeldung {
public:
  Anmeldung(tamrek_auth::Browser browser, const base::http::Client& client, base::Clock uhr)
      : browser_(std::move(browser)), client_(client), uhr_(std::move(uhr)) {}

  int64_t jetzt() const { return uhr_() / 1000; }

  // Waits up to five minutes for the user. Nothing has changed then; uebernehmen() makes use of the answer.
  base::Result<base::Json> im_browser(const std::string& server) const;
  // Takes the place of the former sign-in.
  base::Result<Verbindung> uebernehmen(const std::string& server, const base::Json& antwort,
                                       uint64_t nummer) const;
  base::Result<Verbindung> erneuern(uint64_t nummer) const;
  // Revokes and forgets the sign-in. Succeeds when there is none.
  base::Result<void> trennen() const;

private:
  // The server's refusal; `hinfaellig` when the sign-in is worth nothing any more.
  struct Absage {
    std::string text;
    bool hinfaellig = false;
    operator std::string() const { return text; }
  };
  base::Result<base::Json, Absage> anfragen(const std::string& server, std::string_view weg,
                                            base::Json koerper) const;
  base::Result<base::Json, Absage> widerrufen(const std::string& server, const std::string& token) const;
  base::Result<Verbindung> speichern(const std::string& server, const base::Json& antwort,
                                     uint64_t nummer) const;

  tamrek_auth::Browser browser_;
  const base::http::Client& client_;
  base::Clock uhr_;
};

}  // namespace tamrek_app::sperrwerk

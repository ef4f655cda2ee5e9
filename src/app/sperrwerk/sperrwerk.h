#pragma once

#include "app/sperrwerk/anmeldung.h"
#include "base/result.h"
#include "base/sperre.h"

namespace tamrek_app {
struct MessageDetailDto;
}

// The client of Sperrwerk, a spam filter that holds back suspicious mail for the user's mailbox.
namespace tamrek_app::sperrwerk {

enum class Aktion : uint8_t { freigeben, absender_erlauben, spam_melden, absender_blockieren };

// Calls block, up to 20 seconds a request, one after the other. Only while the user is at the browser others
// go on. Nothing is repeated by itself. What the server answers is handed on as it is, without the access
// token in it; texts of held mail in there are written by strangers.
class Sperrwerk {
public:
  explicit Sperrwerk(tamrek_auth::Browser browser, base::http::Options http = {},
                     base::Clock uhr = base::system_clock());

  // These answer the first page of held mail.
  base::Result<base::Json> anmelden(std::string_view server);
  base::Result<base::Json> verbinden(std::string_view server,
                                     const std::string& schluessel);  // for this session
  base::Result<void> trennen();

  base::Result<base::Json> liste(uint64_t seite);
  // `verbindung` is the number that came with the list. After a new sign-in the ids may belong to another
  // mailbox.
  base::Result<base::Json> ausfuehren(Aktion aktion, std::optional<uint64_t> verbindung, uint64_t id);
  // About mail that came through. "report-spam" or "block-sender".
  base::Result<base::Json> mail_feedback(std::string_view aktion, const std::string& postfach,
                                         const MessageDetailDto& nachricht);

private:
  struct Sitzung {
    std::optional<Verbindung> verbindung;
    uint64_t naechste = 1;
  };
  using Griff = base::Sperre<Sitzung>::Griff;

  base::Result<Griff> sperren();
  base::Result<Verbindung> aktuell(Griff& sitzung) const;  // renewed when it runs out within a minute
  base::Result<base::Json> anfragen(const Verbindung& verbindung, const std::string& weg, bool post = false,
                                    std::optional<base::Json> koerper = {}) const;
  base::Result<base::Json> seite(const Verbindung& verbindung, const std::string& auswahl = "") const;

  base::http::Client client_;
  Anmeldung anmeldung_;
  base::Sperre<Sitzung> sitzung_;
};

}  // namespace tamrek_app::sperrwerk

#include "shell/konten/uhrwacht.h"

#include "shell/rahmen/hinweise.h"

namespace tamrek {

void Uhrwacht::gesehen(const std::string& server, bool ausser_der_zeit) {
  auto abgelehnte = abgelehnte_.lock_trotzdem();
  const bool bisher = !abgelehnte->empty();
  if (ausser_der_zeit)
    abgelehnte->insert(server);
  else
    abgelehnte->erase(server);
  if (bisher == !abgelehnte->empty()) return;  // said once, however many servers there are
  if (bisher) return hinweise_->setzen(Hinweisquelle::uhr, std::nullopt);
  hinweise_->setzen(
      Hinweisquelle::uhr,
      "Zurzeit kommen keine neuen Nachrichten an: Nach der Uhr dieses Rechners ist das Zertifikat von " +
          server + " ungültig. Bitte Datum und Uhrzeit prüfen.");
}

}  // namespace tamrek

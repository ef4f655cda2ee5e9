#include "app/sperrwerk/anfrage.h"

namespace tamrek_app::sperrwerk {

using namespace std::chrono_literals;

Antwort senden(const base::http::Client& client, const Anfrage& anfrage) {
  base::http::Request http{.method = anfrage.post || anfrage.koerper ? "POST" : "GET",
                           .url = anfrage.url,
                           .headers = {{"Accept", "application/json"}},
                           .limits = {.connect = 8s, .total = 20s, .max_body = anfrage.hoechstens}};
  if (!anfrage.token.empty()) http.headers.emplace_back("Authorization", "Bearer " + anfrage.token);
  if (anfrage.koerper) {
    http.headers.emplace_back("Content-Type", "application/json");
    http.body = anfrage.koerper->write();
  }
  Antwort antwort;
  http.on_headers = [&](int status, const base::http::Headers&) { antwort.status = status; };
  auto ergebnis = client.send(http);
  if (ergebnis)
    antwort.koerper = std::move(ergebnis->body);
  else if (ergebnis.error().kind == base::http::Error::Kind::too_large)
    antwort.rest = Antwort::Rest::zu_gross;
  else
    antwort.rest = Antwort::Rest::abgebrochen;
  return antwort;
}

}  // namespace tamrek_app::sperrwerk

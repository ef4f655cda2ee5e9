#include "probe/lauf.h"

#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <future>
#include <iostream>

#include "base/heap.h"
#include "diktat/nebenher.h"
#include "probe/http.h"
#include "probe/protokoll.h"
#include "shell/start/start.h"

namespace probe {
namespace {

constexpr const char* hilfe = R"(tamrek-probe [options]

Runs the program without a window. Reads one JSON object a line, answers one a line, in order of completion:
  {"id":1,"cmd":"fassung","args":{},"window":"main"}   {"id":1,"ok":"0.3.40"} or {"id":1,"err":…}
  {"id":2,"scheme":"editor","method":"GET","path":"/x?y=1","headers":{},"body":"<base64>"}
                                                       {"id":2,"status":200,"headers":{…},"body":"<base64>"}
  {"id":3,"events":true}                               {"id":3,"events":[…]}, what was seen since the last time
The end of the input ends it like closing the window. The last line has the events that nobody asked for.

  --graph URL      base address of Microsoft Graph
  --identity URL   base address of the sign-in service
  --ca FILE        trusts this certificate too; may be repeated
  --browser LIST   appends addresses that would open in the browser to this file
  --updates URL    address of the release manifest
  --updates-key KEY  the public key for updates, the file of minisign as Base64
  --agents PORT    where agents on this computer find it, instead of 38473
  --faster N       makes the pauses of background tasks shorter by this factor
  --sync-every MS  how often the mailboxes are brought up to date by themselves
  --serve PORT     serves the user interface over HTTP on loopback; 0 chooses a port. The first line of the
                   output is {"serve":"http://…"}
The data directory is $XDG_DATA_HOME/TAMREK.
)";

}  // namespace

int laufen(int argc, char** argv, const Bildschirmbau& bauen) {
  if (const auto status = tamrek_diktat::als_diktat_gestartet(argc, argv)) return *status;
  tamrek::Optionen optionen;
  std::string browserliste;
  std::optional<unsigned short> port;
  for (int i = 1; i < argc; ++i) {
    const std::string_view name = argv[i];
    const char* wert = i + 1 < argc ? argv[++i] : nullptr;
    if (wert && name == "--graph") {
      optionen.graph = wert;
    } else if (wert && name == "--identity") {
      optionen.identitaet = wert;
      setenv("TAMREK_MS_CLIENT_ID", "11112222-bbbb-3333-cccc-4444dddd5555", /*overwrite=*/0);
    } else if (wert && name == "--ca") {
      optionen.ca.emplace_back(wert);
    } else if (wert && name == "--browser") {
      browserliste = wert;
    } else if (wert && name == "--updates") {
      optionen.updates = wert;
    } else if (wert && name == "--updates-key") {
      optionen.updates_schluessel = wert;
    } else if (wert && name == "--faster") {
      optionen.zeitraffer = std::max(1, std::atoi(wert));
    } else if (wert && name == "--sync-every") {
      optionen.abgleich_alle = std::chrono::milliseconds(std::atoi(wert));
    } else if (wert && (name == "--serve" || name == "--agents")) {
      const std::string_view text = wert;
      unsigned short zahl = 0;
      if (std::from_chars(text.begin(), text.end(), zahl).ptr != text.end()) {
        std::cerr << name << " takes a port\n";
        return 2;
      }
      if (name == "--serve")
        port = zahl;
      else
        optionen.agentenanschluss = zahl;
    } else {
      std::cerr << hilfe;
      return name == "--help" ? 0 : 2;
    }
  }

  base::heap_klein_halten();
  std::unique_ptr<server::HttpServer> http;
  std::optional<Protokoll> protokoll;
  std::unique_ptr<OhneBildschirm> bildschirm;
  std::future<void> leser;
  bildschirm = bauen(
      [&] {
        if (port) {
          http = http_server(*bildschirm, *port);
          protokoll->schreiben("{\"serve\":" + base::to_json(http->url()) + "}");
        }
        leser = std::async(std::launch::async, [&] {
          protokoll->lesen(std::cin);
          bildschirm->beenden();
        });
      },
      std::move(browserliste));
  protokoll.emplace(*bildschirm, std::cout);
  const int status = tamrek::starten(*bildschirm, optionen);
  protokoll->schreiben("{\"events\":" + base::to_json(bildschirm->ereignisse()) + "}");
  // Whoever drives it may still hold the input open; nothing ends that wait.
  if (leser.valid() && leser.wait_for(std::chrono::seconds(1)) != std::future_status::ready) _exit(status);
  http.reset();
  return status;
}

}  // namespace probe

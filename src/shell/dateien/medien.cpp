#include "shell/dateien/medien.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "base/bytes.h"
#include "base/leistung.h"
#include "base/result.h"

namespace tamrek {

using base::http::Server;
namespace fs = std::filesystem;

std::optional<Server::Response> Medienausgabe::beantworten(const Server::Request& anfrage) {
  if (anfrage.method != "GET" && anfrage.method != "HEAD")
    return Server::Response{.status = 405, .reason = "Nur GET", .headers = {{"Allow", "GET, HEAD"}}};
  std::string_view marke = anfrage.target;
  marke.remove_prefix(std::min(marke.find_first_not_of('/'), marke.size()));
  std::optional<Eintrag> eintrag;
  if (const auto eintraege = eintraege_.lock()) {
    const auto gefunden = std::ranges::find(**eintraege, marke, &Eintrag::marke);
    if (gefunden != (*eintraege)->end()) eintrag = *gefunden;
  }
  if (!eintrag) return Server::Response{.status = 404, .reason = "Unbekannt"};
  auto datei = base::OpenFile::open(eintrag->pfad);
  if (!datei) return std::nullopt;
  return base::http::file_response(std::move(*datei), eintrag->art, anfrage.header("Range").value_or(""));
}

base::Result<std::string> Medienausgabe::freigeben(const fs::path& pfad, std::string_view art) {
  return eintragen({.marke = {}, .pfad = pfad, .art = std::string(art)});
}

base::Result<std::string> Medienausgabe::freigeben_inhalt(std::string_view inhalt, std::string_view art) {
  const std::unexpected voll("Für das Video ist nicht genug Speicher frei.");
  const int datei = ::memfd_create("film", MFD_CLOEXEC);
  if (datei < 0) return voll;
  std::shared_ptr<const void> halter(nullptr, [datei](const void*) { ::close(datei); });
  while (!inhalt.empty()) {
    const ssize_t n = ::write(datei, inhalt.data(), inhalt.size());
    if (n < 0 && errno == EINTR) continue;
    if (n <= 0) return voll;
    inhalt.remove_prefix(static_cast<size_t>(n));
  }
  return eintragen({.marke = {},
                    .pfad = "/proc/self/fd/" + std::to_string(datei),
                    .art = std::string(art),
                    .halter = std::move(halter)});
}

base::Result<std::string> Medienausgabe::eintragen(Eintrag eintrag) {
  uint16_t port = 0;
  {
    const auto server = server_.lock_trotzdem();
    if (!*server) {
      const auto ablehnung = [](int status) {
        return Server::Response{.status = status,
                                .reason = status == 431 ? "Header zu gross" : "Kaputte Anfrage"};
      };
      *server = Server::start(
          {.connections = 8, .max_head = 8192, .read = std::chrono::seconds(15), .refusal = ablehnung},
          [this](const Server::Request& anfrage) { return beantworten(anfrage); });
      if (!**server) leistung::fehler("Medienausgabe liess sich nicht starten: " + (*server)->error());
    }
    if (!**server)
      return std::unexpected(
          "Die Medienausgabe liess sich nicht starten — das Video kann nur über das Standardprogramm "
          "laufen.");
    port = (**server)->port();
  }
  std::error_code fehler;
  if (!fs::is_regular_file(eintrag.pfad, fehler)) return std::unexpected("Die Datei ist nicht (mehr) da.");
  const std::string marke = eintrag.marke = base::hex(base::random_bytes(16));
  const auto eintraege = eintraege_.lock();
  if (!eintraege) return std::unexpected("Die Ausgabe klemmt.");
  while ((*eintraege)->size() >= 8) (*eintraege)->pop_front();
  (*eintraege)->push_back(std::move(eintrag));
  return "http://127.0.0.1:" + std::to_string(port) + "/" + marke;
}

void Medienausgabe::sperren(std::string_view url) {
  const std::string_view marke = url.substr(url.rfind('/') + 1);
  if (const auto eintraege = eintraege_.lock())
    std::erase_if(**eintraege, [&](const Eintrag& jeder) { return jeder.marke == marke; });
}

}  // namespace tamrek

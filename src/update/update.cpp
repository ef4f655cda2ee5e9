#include "update/update.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <map>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/record.h"
#include "base/result.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_update {
namespace {

using namespace std::chrono_literals;
using std::string;
using std::string_view;

#if defined(__x86_64__)
constexpr string_view system_hier = "linux-x86_64";
#elif defined(__aarch64__)
constexpr string_view system_hier = "linux-aarch64";
#else
#error "This processor has no name in the release manifest yet."
#endif

constexpr uint64_t auskunft_hoechstens = 1 << 20;
constexpr uint64_t paket_hoechstens = 512 << 20;

struct Paket {
  string url, signature;
  FIELDS(url, signature)
};
struct Auskunft {
  string version;
  std::optional<string> notes;
  std::map<string, Paket> platforms;
  FIELDS(version, notes, platforms)
};

// The signature protects what is fetched; https keeps others from seeing or stopping it.
bool taugt(const std::optional<base::http::Url>& url) {
  const auto hier = {"localhost", "127.0.0.1", "[::1]"};
  return url && !url->host.empty() &&
         (url->scheme == "https" ||
          (url->scheme == "http" && std::ranges::find(hier, url->host) != hier.end()));
}

// "0.3.40" as numbers.
std::optional<std::array<uint32_t, 3>> zahlen(string_view fassung) {
  std::array<uint32_t, 3> alle{};
  for (size_t i = 0; i < alle.size(); ++i) {
    if (i > 0) {
      if (!fassung.starts_with('.')) return std::nullopt;
      fassung.remove_prefix(1);
    }
    const auto [ende, fehler] = std::from_chars(fassung.data(), fassung.data() + fassung.size(), alle[i]);
    if (fehler != std::errc()) return std::nullopt;
    fassung.remove_prefix(static_cast<size_t>(ende - fassung.data()));
  }
  if (!fassung.empty()) return std::nullopt;
  return alle;
}

base::Result<string> abrufen(const base::http::Client& netz, const string& adresse,
                             const base::http::Limits& grenzen) {
  auto antwort = netz.send({.url = adresse, .limits = grenzen, .max_redirects = 10});
  if (!antwort)
    return std::unexpected(antwort.error().kind == base::http::Error::Kind::timeout
                               ? "der Server hat zu lange nicht geantwortet"
                               : "die Verbindung zum Server kam nicht zustande oder brach ab");
  if (!antwort->ok())
    return std::unexpected(adresse + " antwortete mit " + base::http::status_text(antwort->status));
  return std::move(antwort->body);
}

// An old package has a good signature, too. So what is signed along with it says what it is; who signs
// without saying so does without this.
bool ist_was_es_heisst(string_view kommentar, string_view was, string_view erwartet) {
  const size_t ab = kommentar.find(was);
  if (ab == string_view::npos) return true;
  kommentar.remove_prefix(ab + was.size());
  return kommentar.substr(0, kommentar.find_first_of(" \t")) == erwartet;
}

}  // namespace

base::Result<Quelle> Quelle::einrichten(string adresse, string_view schluessel) {
  if (adresse.empty()) return std::unexpected("es ist keine Adresse dafür eingebaut");
  if (!taugt(base::http::parse_url(adresse))) return std::unexpected("die Adresse ist keine https-Adresse");
  const auto datei = base::base64_decode_lenient(schluessel);
  return Quelle(std::move(adresse), TRY(Pruefschluessel::lesen(datei.value_or(""))));
}

base::Result<std::optional<Angebot>> Quelle::fragen(const base::http::Client& netz,
                                                    string_view jetzige) const {
  const string text = TRY(abrufen(netz, adresse_, {.total = 20s, .max_body = auskunft_hoechstens}));
  auto auskunft = base::from_json<Auskunft>(text);
  if (!auskunft) return std::unexpected("die Auskunft ist unlesbar: " + auskunft.error().text());
  const auto neue = zahlen(auskunft->version);
  if (!neue) return std::unexpected("die Auskunft nennt keine Fassung der Form 1.2.3");
  const auto paket = auskunft->platforms.find(string(system_hier));
  if (*neue <= zahlen(jetzige) || paket == auskunft->platforms.end()) return std::nullopt;
  auto signatur = base::base64_decode_lenient(paket->second.signature);
  return Angebot{std::move(auskunft->version), std::move(auskunft->notes), std::move(paket->second.url),
                 std::move(signatur).value_or("")};
}

base::Result<string> Quelle::holen(const base::http::Client& netz, const Angebot& angebot) const {
  if (!taugt(base::http::parse_url(angebot.paket)))
    return std::unexpected("die neue Fassung liegt nicht über https bereit");
  string neues =
      TRY(abrufen(netz, angebot.paket, {.idle = 30s, .idle_bytes = 32'768, .max_body = paket_hoechstens}));
  const string kommentar = TRY(schluessel_.pruefen(neues, angebot.signatur));
  if (!ist_was_es_heisst(kommentar, "version:", angebot.fassung) ||
      !ist_was_es_heisst(kommentar, "platform:", system_hier))
    return std::unexpected("die Signatur gehört zu einer anderen Fassung");
  return neues;
}

base::Result<void> ersetzbar(const std::filesystem::path& programm) {
  struct stat angaben {};
  if (::stat(programm.c_str(), &angaben) == 0 && ::access(programm.parent_path().c_str(), W_OK | X_OK) == 0)
    return {};
  return std::unexpected(base::valid_utf8(programm.string()) +
                         " darf nur ersetzen, wer QXV Vemra auf diesem Rechner installiert hat");
}

base::Result<void> ersetzen(const std::filesystem::path& programm, string_view neues) {
  struct stat angaben {};
  const mode_t rechte = ::stat(programm.c_str(), &angaben) == 0 ? angaben.st_mode & 0777 : 0;
  return base::datei_ersetzen(programm, neues, rechte | 0700);
}

}  // namespace tamrek_update

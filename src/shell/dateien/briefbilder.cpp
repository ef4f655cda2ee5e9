#include "shell/dateien/briefbilder.h"

#include <algorithm>
#include <optional>

#include "base/bytes.h"
#include "base/try.h"
#include "base/unicode.h"
#include "core/grenzen.h"
#include "dokument/medien.h"
#include "shell/dateien/anlagen.h"

namespace tamrek::briefbilder {
namespace {

using anlagen::Anlage;

// /briefbild/MARK/SIZE
constexpr std::string_view anfang = "/briefbild/";

std::optional<Anlage> gemeint(std::string_view pfad) {
  if (!pfad.starts_with(anfang)) return std::nullopt;
  const auto teile = base::split(pfad.substr(anfang.size()), '/');
  const auto groesse = teile.size() == 2 ? base::parse_u32(teile[1]) : std::nullopt;
  if (!groesse || !anlagen::ist_marke(teile[0])) return std::nullopt;
  return Anlage{.marke = std::string(teile[0]), .name = "Bild im Text", .art = "", .groesse = *groesse};
}

// The pages take no other kinds into a letter.
bool ist_bild(std::string_view adresse) {
  constexpr std::string_view arten[] = {"png", "jpeg", "gif", "webp", "bmp"};
  return std::ranges::any_of(arten, [&](std::string_view art) {
    const std::string beginn = "data:image/" + std::string(art) + ";base64,";
    return base::equal_ignoring_ascii_case(adresse.substr(0, beginn.size()), beginn);
  });
}

// Tells for one picture after the other whether to paint it would fill the memory, with those before it. The
// pages go by the same limits where pictures stand in the text itself.
class Bombensucher {
public:
  bool ist_bombe(std::string_view adresse) {
    namespace grenzen = tamrek_core::grenzen;
    const size_t komma = adresse.find(',');
    const auto bytes = base::base64_decode_lenient(adresse.substr(komma + 1, grenzen::bildanfang));
    if (!bytes) return false;
    const auto [breite, hoehe] = tamrek_dokument::bild::mass_aus_bytes(*bytes);
    const uint64_t punkte = uint64_t{breite} * hoehe;
    if (punkte > grenzen::kleines_bild && punkte > grenzen::leer_ab * adresse.size()) leere_ += punkte;
    return punkte > grenzen::bildpunkte || leere_ > grenzen::leere_bildpunkte;
  }

private:
  uint64_t leere_ = 0;
};

// Calls `ersatz` with each text between quotation marks that begins like that, and puts its answer there.
template <class F>
Result<std::string> ersetzt(const std::string& html, std::string_view beginn, F&& ersatz) {
  const std::string gesucht = "\"" + std::string(beginn);
  std::string neu;
  size_t bis = 0;
  for (size_t i = html.find(gesucht); i != html.npos; i = html.find(gesucht, bis + 1)) {
    const size_t von = i + 1, ende = html.find('"', von);
    if (ende == html.npos) break;
    neu.append(html, bis, von - bis)
        .append(TRY(Result<std::string>(ersatz(std::string_view(html).substr(von, ende - von)))));
    bis = ende;
  }
  return neu.append(html, bis);
}

}  // namespace

std::string ablegen(const std::filesystem::path& ordner, const std::string& html,
                    const std::vector<std::string>& bilder) {
  // An address that came with the message is none of ours.
  const auto eigenes = ersetzt(html, anfang, [](std::string_view) { return std::string(); });
  Bombensucher sucher;
  return ersetzt(*eigenes, "qd:",
                 [&](std::string_view name) -> std::string {
                   const auto nummer = base::parse_u32(name.substr(3));
                   if (!nummer || *nummer >= bilder.size()) return std::string(name);
                   const std::string& bild = bilder[*nummer];
                   if (!ist_bild(bild)) return bild;
                   if (sucher.ist_bombe(bild)) return "cid:";  // as if the message hadn't brought it
                   const auto marke = anlagen::anfuegen(ordner, "", bild);
                   return marke ? std::string(anfang) + *marke + "/" + std::to_string(bild.size()) : bild;
                 })
      .value();
}

Result<std::string> einsetzen(const std::filesystem::path& ordner, const std::string& html) {
  return ersetzt(html, anfang, [&](std::string_view adresse) -> Result<std::string> {
    const auto bild = gemeint(adresse);
    if (!bild) return std::string(adresse);
    auto inhalt = anlagen::lesen(ordner, *bild);
    if (!inhalt)
      return std::unexpected("Ein Bild im Text ist nicht mehr da. Bitte entferne es oder füge es neu ein.");
    return inhalt;
  });
}

void freigeben(const std::filesystem::path& ordner, const std::string& html) {
  (void)ersetzt(html, anfang, [&](std::string_view adresse) {
    if (const auto bild = gemeint(adresse)) anlagen::freigeben(ordner, bild->marke);
    return std::string();
  });
}

bool ist_adresse(std::string_view pfad) {
  return pfad.starts_with(anfang);
}

fenster::Antwort antwort(const std::filesystem::path& ordner, std::string_view pfad) {
  constexpr std::string_view als_text = "/text";
  const bool text = pfad.ends_with(als_text);
  if (text) pfad.remove_suffix(als_text.size());
  const auto bild = gemeint(pfad);
  auto adresse = bild ? anlagen::lesen(ordner, *bild) : std::unexpected("");
  if (!adresse || !ist_bild(*adresse)) return {404, {}, ""};
  if (text) return {200, {{"Content-Type", "text/plain"}}, std::move(*adresse)};
  const size_t art = adresse->find(':') + 1, komma = adresse->find(',');
  auto inhalt = base::base64_decode_lenient(std::string_view(*adresse).substr(komma + 1));
  if (!inhalt) return {404, {}, ""};
  return {200,
          {{"Content-Type", base::lower_ascii(adresse->substr(art, adresse->find(';') - art))}},
          std::move(*inhalt)};
}

}  // namespace tamrek::briefbilder

#include "app/mime.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/bytes.h"
#include "base/unicode.h"
#include "core/auftrag.h"
#include "core/mimekopf.h"
#include "core/zeit.h"

namespace tamrek_app::mime {

namespace {

// ---- headers

bool ist_ascii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
}
bool ist_steuerzeichen(char32_t c) {
  return c < 0x20 || (c >= 0x7F && c < 0xA0);
}

// Whatever a header contains, it stays one line: otherwise a subject could add recipients.
std::string einzeilig(std::string_view text) {
  std::string zeile;
  zeile.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    const char32_t c = base::next_char(text, i);
    base::append_char(zeile, ist_steuerzeichen(c) ? ' ' : c);
  }
  return zeile;
}

std::string kopfzeile(std::string_view text) {
  std::string zeile = einzeilig(text);
  if (ist_ascii(zeile)) return zeile;
  return "=?UTF-8?B?" + base::base64_encode(zeile) + "?=";
}

std::string dateiname(std::string name) {
  std::ranges::replace_if(
      name, [](char c) { return c == '"' || c == '\\'; }, '_');
  return kopfzeile(name);
}

std::string mime_art(std::string_view art) {
  // The content is sent in base64, which readers do not decode in mails and multiparts.
  const std::string klein = base::lower_ascii(art);
  if (!ist_ascii(art) || !art.contains('/') || art.contains('"') ||
      std::ranges::any_of(art, ist_steuerzeichen) || klein.starts_with("message/") ||
      klein.starts_with("multipart/"))
    return "application/octet-stream";
  return std::string(art);
}

// ---- bodies

void b64_zeilen(std::string& aus, std::string_view bytes) {
  constexpr size_t je_zeile = 57;  // 76 characters
  for (size_t i = 0; i < bytes.size(); i += je_zeile)
    aus += base::base64_encode(bytes.substr(i, je_zeile)) + "\r\n";
}

void crlf_zeilen(std::string& aus, std::string_view text) {
  for (std::string_view zeile : base::split(text, '\n')) {
    while (zeile.ends_with('\r')) zeile.remove_suffix(1);
    aus += zeile;
    aus += "\r\n";
  }
}

struct Eingebettet {
  std::string cid, name, art, daten;
};

std::string_view endung(std::string_view art) {
  constexpr std::pair<std::string_view, std::string_view> endungen[] = {
      {"image/jpeg", "jpg"}, {"image/jpg", "jpg"},   {"image/png", "png"},
      {"image/gif", "gif"},  {"image/webp", "webp"}, {"image/svg+xml", "svg"}};
  for (const auto& [jede, endung] : endungen)
    if (jede == art) return endung;
  return "img";
}

// The picture in "data:image/png;base64,…", still without names.
std::optional<Eingebettet> bild_aus(std::string_view adresse) {
  constexpr std::string_view anfang = "data:", trenner = ";base64,";
  const size_t stelle = adresse.find(trenner);
  if (!adresse.starts_with(anfang) || stelle == adresse.npos) return std::nullopt;
  const std::string_view art = adresse.substr(anfang.size(), stelle - anfang.size());
  if (art.size() > 40 || !art.starts_with("image/")) return std::nullopt;
  std::string inhalt(adresse.substr(stelle + trenner.size()));
  std::erase_if(inhalt, [](char c) { return c == ' ' || (c >= '\t' && c <= '\r'); });
  auto daten = b64_dekodieren(inhalt);
  if (!daten || daten->empty()) return std::nullopt;
  return Eingebettet{.art = std::string(art), .daten = std::move(*daten)};
}

// Takes the pictures out of the HTML and refers to them by content id: many mail programs show no others.
std::string bilder_ausbetten(std::string_view html, std::string_view kennung,
                             std::vector<Eingebettet>& bilder) {
  constexpr std::string_view marke = "src=";
  std::string aus;
  size_t bis = 0;  // copied so far
  for (size_t i = html.find(marke); i != html.npos; i = html.find(marke, i)) {
    i += marke.size();
    if (i == html.size() || (html[i] != '"' && html[i] != '\'')) continue;
    const size_t ende = html.find(html[i], i + 1);
    if (ende == html.npos) continue;
    if (auto bild = bild_aus(html.substr(i + 1, ende - i - 1))) {
      const std::string name = "bild" + std::to_string(bilder.size() + 1);
      bild->cid = name + "-" + std::string(kennung) + "@tamrek";
      bild->name = name + "." + std::string(endung(bild->art));
      aus += html.substr(bis, i + 1 - bis);
      aus += "cid:" + bild->cid;
      bis = ende;
      bilder.push_back(std::move(*bild));
    }
    i = ende + 1;
  }
  aus += html.substr(bis);
  return aus;
}

// ---- the tree of parts

class Schreiber {
public:
  // The size is a guess that spares large messages from being copied as they grow.
  Schreiber(std::string_view kennung, size_t groesse) : kennung_(kennung) { aus_.reserve(groesse); }

  void zeile(std::string_view name, std::string_view wert) {
    aus_ += name;
    aus_ += ": ";
    aus_ += wert;
    aus_ += "\r\n";
  }
  void leerzeile() { aus_ += "\r\n"; }

  // A multipart. `teile` writes its parts and calls what it is given before each of them.
  template <class F>
  void gruppe(std::string_view art, std::string_view grenze, std::string_view zusatz, F&& teile) {
    const std::string voll = "grenze-" + std::string(kennung_) + "-" + std::string(grenze);
    zeile("Content-Type",
          "multipart/" + std::string(art) + "; boundary=\"" + voll + "\"" + std::string(zusatz));
    leerzeile();
    teile([&] { aus_ += "--" + voll + "\r\n"; });
    aus_ += "--" + voll + "--\r\n";
  }

  void text(std::string_view art, std::string_view inhalt) {
    zeile("Content-Type", "text/" + std::string(art) + "; charset=utf-8");
    zeile("Content-Transfer-Encoding", "8bit");
    leerzeile();
    crlf_zeilen(aus_, inhalt);
  }
  void anhang(const NeuerAnhang& anhang) {
    const std::string name = dateiname(anhang.name);
    zeile("Content-Type", mime_art(anhang.art) + "; name=\"" + name + "\"");
    zeile("Content-Disposition", "attachment; filename=\"" + name + "\"");
    zeile("Content-Transfer-Encoding", "base64");
    leerzeile();
    b64_zeilen(aus_, anhang.daten);
  }
  void bild(const Eingebettet& bild) {
    zeile("Content-Type", mime_art(bild.art));
    zeile("Content-Transfer-Encoding", "base64");
    zeile("Content-ID", "<" + bild.cid + ">");
    zeile("Content-Disposition", "inline; filename=\"" + dateiname(bild.name) + "\"");
    leerzeile();
    b64_zeilen(aus_, bild.daten);
  }

  std::string fertig() && { return std::move(aus_); }

private:
  std::string_view kennung_;
  std::string aus_;
};

size_t groesse_etwa(const Nachrichtenteile& teile) {
  size_t bytes = teile.text.size() + teile.html.value_or("").size() + 4096;
  for (const NeuerAnhang& anhang : teile.anhaenge) bytes += anhang.daten.size() / 57 * 78 + 1024;
  return bytes;
}

std::string liste(std::span<const tamrek_core::Address> personen) {
  return einzeilig(tamrek_core::mime_personen(personen));
}

}  // namespace

std::string nachricht(const Nachrichtenteile& teile, int64_t zeit, std::string_view kennung) {
  Schreiber aus(kennung, groesse_etwa(teile));
  aus.zeile("From", liste({&teile.von, 1}));
  aus.zeile("To", liste(teile.an));
  if (!teile.cc.empty()) aus.zeile("Cc", liste(teile.cc));
  if (!teile.bcc.empty()) aus.zeile("Bcc", liste(teile.bcc));  // the provider needs and removes it
  aus.zeile("Subject", kopfzeile(teile.betreff));
  aus.zeile("Date", tamrek_core::zeit::rfc2822_aus_zeit(zeit));
  aus.zeile("Message-ID", tamrek_core::internet_id_der_post(kennung));
  if (!teile.verweise.empty()) {
    aus.zeile("In-Reply-To", teile.verweise.back());
    aus.zeile("References", base::join({teile.verweise.begin(), teile.verweise.end()}, "\r\n "));
  }
  aus.zeile("MIME-Version", "1.0");

  std::vector<Eingebettet> bilder;
  std::string html;
  if (teile.html) html = bilder_ausbetten(*teile.html, kennung, bilder);

  const auto text = [&] {
    if (!teile.html) return aus.text("plain", teile.text);
    aus.gruppe("alternative", "alt", "", [&](auto&& naechster) {
      naechster();
      aus.text("plain", teile.text);
      naechster();
      aus.text("html", html);
    });
  };
  const auto rumpf = [&] {
    if (bilder.empty()) return text();
    aus.gruppe("related", "verwandt", "; type=\"multipart/alternative\"", [&](auto&& naechster) {
      naechster();
      text();
      for (const Eingebettet& bild : bilder) {
        naechster();
        aus.bild(bild);
      }
    });
  };
  if (teile.anhaenge.empty()) {
    rumpf();
  } else {
    aus.gruppe("mixed", "misch", "", [&](auto&& naechster) {
      naechster();
      rumpf();
      for (const NeuerAnhang& anhang : teile.anhaenge) {
        naechster();
        aus.anhang(anhang);
      }
    });
  }
  return std::move(aus).fertig();
}

}  // namespace tamrek_app::mime

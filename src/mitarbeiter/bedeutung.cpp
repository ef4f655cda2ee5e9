#include "mitarbeiter/bedeutung.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <unordered_map>

#include "base/bytes.h"
#include "base/try.h"

namespace tamrek::mitarbeiter {

using Vektor = Einbetter::Vektor;

namespace {

constexpr size_t hoechstens_neue = 32;
constexpr double nah_genug = 0.2;
constexpr const char* falsche_anzahl = "Einbettungsmodell lieferte eine falsche Anzahl Vektoren.";

// Kept as a JSON array of numbers with nine digits, which give back exactly the same floats. All are equally
// long, " 3.12345678e-02" or "-3.12345678e-02": a search reads millions of them.
constexpr size_t zahl_laenge = 15;

std::string schreiben(const Vektor& werte) {
  std::string text;
  for (const float wert : werte) {
    char zahl[zahl_laenge + 1];
    const char* ende = std::to_chars(zahl, std::end(zahl), wert, std::chars_format::scientific, 8).ptr;
    text += text.empty() ? '[' : ',';
    if (!std::signbit(wert)) text += ' ';
    text.append(zahl, static_cast<size_t>(ende - zahl));
  }
  return text + "]";
}

// By the exponent, for nine digits read as a whole number.
const auto zehntel = [] {
  std::array<double, 100> alle{};
  for (size_t i = 0; i < alle.size(); ++i) alle[i] = std::pow(10.0, -static_cast<double>(i + 8));
  return alle;
}();

// The number that begins at `text`; none when it is damaged. The digits are taken all at once.
std::optional<float> zahl_lesen(const char* text) {
  static_assert(std::endian::native == std::endian::little);
  const auto ziffer = [&](size_t stelle) { return static_cast<unsigned>(text[stelle] - '0'); };
  uint64_t ziffern = 0;
  std::memcpy(&ziffern, text + 3, sizeof ziffern);
  const unsigned vorn = ziffer(1), hoch = 10 * ziffer(13) + ziffer(14);
  const bool heil = (text[0] == ' ' || text[0] == '-') && text[2] == '.' && text[11] == 'e' &&
                    (text[12] == '-' || (text[12] == '+' && hoch == 0)) &&
                    (ziffern & 0xf0f0f0f0f0f0f0f0) == 0x3030303030303030 && vorn < 10 &&
                    hoch < zehntel.size();
  if (!heil) return std::nullopt;
  ziffern = (ziffern & 0x0f0f0f0f0f0f0f0f) * (10 * 256 + 1) >> 8;  // pairs of digits
  ziffern = (ziffern & 0x00ff00ff00ff00ff) * (100 * 65'536 + 1) >> 16;
  ziffern = (ziffern & 0x0000ffff0000ffff) * (10'000 * 4'294'967'296 + 1) >> 32;
  const double betrag = static_cast<double>(vorn * 100'000'000 + ziffern) * zehntel[hoch];
  return static_cast<float>(text[0] == '-' ? -betrag : betrag);
}

double naehe(const Vektor& a, const Vektor& b) {
  double summe = 0;
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) summe += double{a[i]} * double{b[i]};
  return summe;
}

// How close a kept vector is; none when it is damaged.
std::optional<double> naehe(const Vektor& ziel, std::string_view gespeichert) {
  if (gespeichert.size() != ziel.size() * (zahl_laenge + 1) + 1 || gespeichert.back() != ']')
    return std::nullopt;
  const char* stelle = gespeichert.data();
  double summe = 0, quadrate = 0;
  for (size_t i = 0; i < ziel.size(); ++i, stelle += zahl_laenge + 1) {
    const auto zahl = zahl_lesen(stelle + 1);
    if (!zahl || *stelle != (i == 0 ? '[' : ',')) return std::nullopt;
    summe += double{ziel[i]} * double{*zahl};
    quadrate += double{*zahl} * double{*zahl};
  }
  if (quadrate == 0) return std::nullopt;
  return summe / std::sqrt(quadrate);
}

// A fact whose text has changed or that was never looked at.
struct Fehlender {
  size_t platz = 0;
  std::string text, hash;
};

Result<std::vector<Vektor>> nachholen(Speicher& speicher, const std::vector<Fakt>& fakten,
                                      const std::vector<Fehlender>& fehlende, Einbetter& einbetter,
                                      const std::string& raum, size_t breite, int64_t revision) {
  std::vector<std::string> texte;
  for (const Fehlender& jeder : fehlende) texte.push_back(jeder.text);
  std::vector<Vektor> vektoren = TRY(einbetter.einbetten(texte));
  if (vektoren.size() != texte.size()) return std::unexpected(falsche_anzahl);
  for (Vektor& jeder : vektoren) {
    jeder = TRY(normalisieren(jeder));
    if (jeder.size() != breite)
      return std::unexpected("Einbettungsdimension hat sich geändert. Index wurde nicht vermischt.");
  }
  TRY(speicher.db().transaction([&]() -> Result<void> {
    if (TRY(speicher.gedaechtnis_revision()) != revision)
      return std::unexpected("Gedächtnis geändert. Suche bitte wiederholen.");
    for (size_t i = 0; i < fehlende.size(); ++i)
      TRY(speicher.db().run(
          "INSERT OR REPLACE INTO gedaechtnis_vektoren(raum,version,hash,breite,vektor) "
          "VALUES(?,?,?,?,?)",
          raum, fakten[fehlende[i].platz].version, fehlende[i].hash, breite, schreiben(vektoren[i])));
    return {};
  }));
  return vektoren;
}

}  // namespace

std::string faktentext(const Fakt& fakt) {
  return fakt.thema + "\n" + fakt.schluessel + "\n" + fakt.text;
}

Result<Vektor> normalisieren(const Vektor& werte) {
  if (werte.empty() || werte.size() > 65'536 ||
      !std::ranges::all_of(werte, [](float wert) { return std::isfinite(wert); }))
    return std::unexpected("Ungültiger Einbettungsvektor.");
  const double laenge = std::sqrt(naehe(werte, werte));
  if (laenge == 0 || !std::isfinite(laenge)) return std::unexpected("Leerer Einbettungsvektor.");
  Vektor normal = werte;
  for (float& wert : normal) wert = static_cast<float>(wert / laenge);
  return normal;
}

Result<Bedeutungstreffer> nach_bedeutung(Speicher& speicher, const std::vector<Fakt>& fakten,
                                         std::string_view frage, Einbetter& einbetter, int64_t revision) {
  if (fakten.empty()) return Bedeutungstreffer();
  const auto gefragt = TRY(einbetter.einbetten({std::string(frage)}));
  if (gefragt.size() != 1) return std::unexpected(falsche_anzahl);
  const Vektor ziel = TRY(normalisieren(gefragt[0]));
  const std::string raum = einbetter.raum() + ":" + std::to_string(ziel.size());

  Bedeutungstreffer treffer;
  std::vector<std::pair<double, size_t>> nahe;
  const auto aufnehmen = [&](double wert, size_t platz) {
    ++treffer.indexiert;
    if (wert > nah_genug) nahe.emplace_back(wert, platz);
  };
  std::vector<Fehlender> offene;
  std::unordered_map<int64_t, size_t> plaetze;  // by version
  for (size_t i = 0; i < fakten.size(); ++i) {
    std::string text = faktentext(fakten[i]);
    std::string hash = base::hex(base::sha256(text));
    offene.push_back({i, std::move(text), std::move(hash)});
    plaetze.emplace(fakten[i].version, i);
  }
  std::string hash, gespeichert;
  const auto zeile = [&](tamrek_store::Row& row) {
    int64_t version = 0;
    row.read(version, hash, gespeichert);
    const auto platz = plaetze.find(version);
    if (platz == plaetze.end() || offene[platz->second].hash != hash) return;
    if (const auto wert = naehe(ziel, gespeichert)) {
      aufnehmen(*wert, platz->second);
      offene[platz->second].hash.clear();
    }
  };
  TRY(speicher.db().each("SELECT version,hash,vektor FROM gedaechtnis_vektoren WHERE raum=? AND breite=?",
                         zeile, raum, ziel.size()));
  std::vector<Fehlender> fehlende;
  for (Fehlender& jeder : offene)
    if (!jeder.hash.empty() && fehlende.size() < hoechstens_neue) fehlende.push_back(std::move(jeder));
  if (!fehlende.empty()) {
    // Without them the others still count: this may be more than there is time for.
    const auto neue = nachholen(speicher, fakten, fehlende, einbetter, raum, ziel.size(), revision);
    for (size_t i = 0; neue && i < neue->size(); ++i) aufnehmen(naehe(ziel, (*neue)[i]), fehlende[i].platz);
  }
  std::ranges::sort(nahe, [](const auto& a, const auto& b) {
    return a.first != b.first ? a.first > b.first : a.second < b.second;
  });
  for (const auto& [wert, platz] : nahe) treffer.plaetze.push_back(platz);
  return treffer;
}

}  // namespace tamrek::mitarbeiter

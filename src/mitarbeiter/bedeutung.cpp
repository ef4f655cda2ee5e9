#include "mitarbeiter/bedeutung.h"

#include <algorithm>
#include <bit>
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

// Kept as a JSON array of whole numbers, which only their direction matters of. A search reads millions of
// them, so they are short.
constexpr float massstab = 10'000;

// Reads the whole number at `stelle`, which moves behind it; false when there is none. Eight bytes have to be
// readable. They are taken all at once and without a branch: how many digits there are and whether they are
// negative is anyone's guess, and a wrong one costs more than the number.
bool zahl_lesen(const char*& stelle, double& zahl) {
  static_assert(std::endian::native == std::endian::little);
  uint64_t zeichen = 0;
  std::memcpy(&zeichen, stelle, sizeof zeichen);
  if ((zeichen & 0xff) - '-' > '9' - '-') return false;
  const uint64_t negativ = ~zeichen >> 4 & 1;  // the bit that tells a digit from "-"
  const uint64_t keine_ziffern = (zeichen & 0xf0f0f0f0f0f0f0f0) ^ 0x3030303030303030;
  const int bits = std::countr_zero(keine_ziffern & ~uint64_t{0xff}) & ~7;  // the first one may be "-"
  stelle += bits / 8;
  uint64_t ziffern = (zeichen & ~(negativ * 0xff)) << (64 - bits);  // as if zeros stood before them
  ziffern = (ziffern & 0x0f0f0f0f0f0f0f0f) * (10 * 256 + 1) >> 8;   // pairs of digits
  ziffern = (ziffern & 0x00ff00ff00ff00ff) * (100 * 65'536 + 1) >> 16;
  ziffern = (ziffern & 0x0000ffff0000ffff) * (10'000 * 4'294'967'296 + 1) >> 32;
  const auto vorzeichen = -static_cast<int64_t>(negativ);
  zahl = static_cast<double>((static_cast<int64_t>(ziffern) ^ vorzeichen) - vorzeichen);
  return true;
}

std::string schreiben(const Vektor& werte) {
  std::string text = "[";
  for (const float wert : werte) {
    if (text.size() > 1) text += ',';
    text += std::to_string(std::lround(wert * massstab));
  }
  return text + "]";
}

double naehe(const Vektor& a, const Vektor& b) {
  double summe = 0;
  for (size_t i = 0; i < std::min(a.size(), b.size()); ++i) summe += double{a[i]} * double{b[i]};
  return summe;
}

// How close a kept vector is; none when it is damaged.
std::optional<double> naehe(const Vektor& ziel, std::string& gespeichert) {
  const size_t ende = gespeichert.size();
  gespeichert.append(8, '\0');
  const char* stelle = gespeichert.data();
  double summe = 0, quadrate = 0;
  for (size_t i = 0; i < ziel.size(); ++i) {
    if (*stelle++ != (i == 0 ? '[' : ',')) return std::nullopt;
    double zahl = 0;
    if (!zahl_lesen(stelle, zahl)) return std::nullopt;
    summe += double{ziel[i]} * zahl;
    quadrate += zahl * zahl;
  }
  if (std::string_view(stelle, gespeichert.data() + ende) != "]" || quadrate == 0) return std::nullopt;
  return summe / std::sqrt(quadrate);
}

// A fact whose text has changed or that was never looked at.
struct Fehlender {
  size_t platz = 0;
  std::string text, hash;
};

Ergebnis<std::vector<Vektor>> nachholen(Speicher& speicher, const std::vector<Fakt>& fakten,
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
  TRY(speicher.db().transaction([&]() -> Ergebnis<void> {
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

Ergebnis<Vektor> normalisieren(const Vektor& werte) {
  if (werte.empty() || werte.size() > 65'536 ||
      !std::ranges::all_of(werte, [](float wert) { return std::isfinite(wert); }))
    return std::unexpected("Ungültiger Einbettungsvektor.");
  const double laenge = std::sqrt(naehe(werte, werte));
  if (laenge == 0 || !std::isfinite(laenge)) return std::unexpected("Leerer Einbettungsvektor.");
  Vektor normal = werte;
  for (float& wert : normal) wert = static_cast<float>(wert / laenge);
  return normal;
}

Ergebnis<Bedeutungstreffer> nach_bedeutung(Speicher& speicher, const std::vector<Fakt>& fakten,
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
    std::string text = faktentext(fakten[i]), hash = base::hex(base::sha256(text));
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

#include "search/ablage.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstring>
#include <optional>
#include <utility>

#include "base/bytes.h"
#include "base/datei.h"
#include "base/record.h"
#include "base/result.h"
#include "base/systemfehler.h"
#include "base/try.h"

namespace tamrek_search {
namespace {

constexpr const char* vektordatei = "vektoren.usearch";
constexpr const char* schluesseldatei = "vektoren.schluessel.json";
constexpr const char* journaldatei = "vektoren.journal";

enum class Satzart : char { Marke = 'M', Vektor = 'V', Weg = 'W' };

// A record is its length, its bytes and their checksum. The bytes begin with its kind.
class Satz {
public:
  explicit Satz(Satzart art) : bytes_(1, static_cast<char>(art)) {}
  template <class T>
  Satz& zahl(T zahl) {
    return text({reinterpret_cast<const char*>(&zahl), sizeof zahl});
  }
  Satz& text(std::string_view text) {
    bytes_ += text;
    return *this;
  }
  std::string fertig() const {
    Satz rahmen(*this);
    rahmen.bytes_.clear();
    return rahmen.zahl(static_cast<uint32_t>(bytes_.size())).text(bytes_).zahl(base::fnv1a(bytes_)).bytes_;
  }

private:
  std::string bytes_;
};

// Takes from the front of the text, or nothing when it is too short.
std::optional<std::string_view> nehmen(std::string_view& text, uint64_t laenge) {
  if (text.size() < laenge) return {};
  const auto vorn = text.substr(0, laenge);
  text.remove_prefix(laenge);
  return vorn;
}
template <class T>
std::optional<T> zahl_nehmen(std::string_view& text) {
  const auto bytes = nehmen(text, sizeof(T));
  if (!bytes) return {};
  T zahl;
  std::memcpy(&zahl, bytes->data(), sizeof zahl);
  return zahl;
}
std::optional<std::string_view> satz_nehmen(std::string_view& text) {
  const auto laenge = zahl_nehmen<uint32_t>(text);
  const auto bytes = laenge ? nehmen(text, *laenge) : std::nullopt;
  const auto summe = zahl_nehmen<uint64_t>(text);
  if (!bytes || bytes->empty() || summe != base::fnv1a(*bytes)) return {};
  return bytes;
}

std::string marke(uint64_t zuordnung) {
  return Satz(Satzart::Marke).zahl(zuordnung).fertig();
}

std::string aenderung(const Vektorbestand& bestand, const std::string& key) {
  if (const auto nummer = bestand.nummer(key))
    if (const auto vektor = bestand.menge().get(*nummer))
      return Satz(Satzart::Vektor)
          .zahl(*nummer)
          .zahl(static_cast<uint32_t>(key.size()))
          .text(key)
          .text({reinterpret_cast<const char*>(vektor->data()), vektor->size() * sizeof(float)})
          .fertig();
  return Satz(Satzart::Weg).text(key).fertig();
}

void wiederholen(Vektorbestand& bestand, std::string_view satz) {
  const auto art = static_cast<Satzart>(satz.front());
  satz.remove_prefix(1);
  if (art == Satzart::Weg) bestand.entfernen(satz);
  if (art != Satzart::Vektor) return;
  const auto nummer = zahl_nehmen<uint64_t>(satz);
  const auto laenge = zahl_nehmen<uint32_t>(satz);
  const auto key = laenge ? nehmen(satz, *laenge) : std::nullopt;
  if (!nummer || !key) return;
  std::vector<float> vektor(satz.size() / sizeof(float));
  std::memcpy(vektor.data(), satz.data(), vektor.size() * sizeof(float));
  // One that does not fit is missing then, and gets queued again.
  (void)bestand.einsetzen(*nummer, std::string(*key), vektor);
}

// Finds the pairs in what `base::to_json` has written: [[7,"key"],[8,"key"]]. There is one for each mail, and
// a reader that makes records of them takes ten times as long. Nothing when it is written otherwise.
std::optional<Vektorbestand::Verweise> finden(std::string_view text) {
  Vektorbestand::Verweise paare;
  const auto folgt = [&text](std::string_view zeichen) {
    const bool da = text.starts_with(zeichen);
    if (da) text.remove_prefix(zeichen.size());
    return da;
  };
  if (!folgt("[")) return {};
  do {
    if (!folgt("[")) return {};
    uint64_t nummer = 0;
    const auto [rest, fehler] = std::from_chars(text.data(), text.data() + text.size(), nummer);
    if (fehler != std::errc()) return {};
    text.remove_prefix(static_cast<size_t>(rest - text.data()));
    if (!folgt(",\"")) return {};
    const std::string_view key = text.substr(0, text.find('"'));
    if (std::ranges::any_of(key, [](unsigned char c) { return c < ' ' || c == '\\' || c > '~'; })) return {};
    text.remove_prefix(key.size());
    if (!folgt("\"]")) return {};
    paare.emplace_back(nummer, key);
  } while (folgt(","));
  if (text != "]") return {};
  return paare;
}

base::Result<void> grosse_dateien(const std::filesystem::path& ordner, const std::filesystem::path& vektoren,
                                  const std::string& zuordnung) {
  // The library trusts its file: one that a power cut left half empty would end the program at every start.
  TRY(base::datei_nachruecken(vektoren, ordner / vektordatei));
  return base::datei_ersetzen(ordner / schluesseldatei, zuordnung);
}

Result<void> als_io(base::Result<void> ergebnis) {
  if (!ergebnis) return std::unexpected(SearchError::io(std::move(ergebnis).error()));
  return {};
}

}  // namespace

// Unusable files are no failure: the queue fills the gaps again.
Vektorstand Vektorablage::laden(Vektorbestand& bestand) {
  std::error_code egal;
  if (!std::filesystem::exists(ordner_ / vektordatei, egal) ||
      !std::filesystem::exists(ordner_ / schluesseldatei, egal))
    return {};
  const auto text = base::datei_lesen(ordner_ / schluesseldatei);
  if (!text) return {Vektorstand::Art::Verworfen, "Zuordnung unlesbar: " + text.error()};
  auto paare = finden(*text);
  Vektorbestand::Paare gelesen;
  if (!paare) {
    auto anders = base::from_json<Vektorbestand::Paare>(*text);
    if (!anders) return {Vektorstand::Art::Verworfen, "Zuordnung unlesbar: " + anders.error().text()};
    gelesen = std::move(*anders);
    paare.emplace(gelesen.begin(), gelesen.end());
  }
  const bool leer = paare->empty();
  if (auto geladen = bestand.laden(ordner_ / vektordatei, *paare); !geladen)
    return {Vektorstand::Art::Verworfen, "Vektoren unlesbar: " + geladen.error()};
  if (!leer) nachlesen(bestand, base::fnv1a(*text));
  return {Vektorstand::Art::Geladen, ""};
}

void Vektorablage::nachlesen(Vektorbestand& bestand, uint64_t zuordnung) {
  const std::string beginn = marke(zuordnung);
  const auto journal = base::datei_lesen(ordner_ / journaldatei);
  std::string_view rest = journal ? *journal : std::string_view();
  bool gilt = false;
  for (auto vor = rest; const auto satz = satz_nehmen(rest); vor = rest) {
    const uint64_t stelle = journal->size() - vor.size();
    if (!gilt && vor.starts_with(beginn)) {
      gilt = true;
      ab_ = stelle;
    } else if (gilt) {
      wiederholen(bestand, *satz);
      ++anzahl_;
    }
    bis_ = journal->size() - rest.size();
  }
  if (!gilt) {
    beginn_ = beginn;
    bis_ = 0;
  }
}

base::Result<void> Vektorablage::schreiben(std::string_view saetze) {
  if (beginn_.empty() && ab_ == 0) {
    TRY(base::datei_fortsetzen(ordner_ / journaldatei, bis_, saetze));
    bis_ += saetze.size();
    return {};
  }
  std::string neu = beginn_;
  if (ab_ > 0) neu = TRY(base::datei_lesen(ordner_ / journaldatei)).substr(ab_, bis_ - ab_);
  neu += saetze;
  TRY(base::datei_ersetzen(ordner_ / journaldatei, neu));
  beginn_.clear();
  ab_ = 0;
  bis_ = neu.size();
  return {};
}

Result<void> Vektorablage::sichern(const Vektorbestand& bestand) {
  const auto gefaltet = gefaltetes_uebernehmen();
  if (beginn_.empty() && bis_ == 0) return ganz_sichern(bestand);
  std::string saetze;
  for (const std::string& key : geaendert_) saetze += aenderung(bestand, key);
  if (!saetze.empty()) TRY(als_io(schreiben(saetze)));
  anzahl_ += geaendert_.size();
  geaendert_.clear();
  if (anzahl_ >= falten_ab_ && !falten_.valid()) TRY(falten(bestand));
  return gefaltet;
}

Result<void> Vektorablage::falten(const Vektorbestand& bestand) {
  const auto paare = bestand.paare();
  if (paare.empty()) return ganz_sichern(bestand);
  std::string zuordnung = base::to_json(paare);
  auto neu = ordner_ / vektordatei;
  neu += ".neu";
  if (auto geschrieben = bestand.menge().save(neu); !geschrieben)
    return std::unexpected(SearchError::vector(std::move(geschrieben).error()));
  const std::string zeile = marke(base::fnv1a(zuordnung));
  TRY(als_io(schreiben(zeile)));
  falten_marke_ = bis_ - zeile.size();
  anzahl_ = 0;
  // The disk may take seconds for the rest.
  falten_ =
      std::async(std::launch::async, [ordner = ordner_, neu, zuordnung = std::move(zuordnung)]() mutable {
        return grosse_dateien(ordner, neu, std::exchange(zuordnung, {}));  // its result may wait for hours
      });
  return {};
}

Result<void> Vektorablage::gefaltetes_uebernehmen() {
  if (!falten_.valid() || falten_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return {};
  TRY(als_io(falten_.get()));
  ab_ = falten_marke_;  // what was before is cut off with the next change
  return {};
}

Result<void> Vektorablage::ganz_sichern(const Vektorbestand& bestand) {
  if (falten_.valid()) (void)falten_.get();
  // It goes first: its vectors may come from another model than those that are written now.
  std::error_code fehler;
  std::filesystem::remove(ordner_ / journaldatei, fehler);
  if (fehler) return std::unexpected(SearchError::io(base::systemfehler(fehler)));
  beginn_.clear();
  ab_ = bis_ = anzahl_ = 0;

  auto neu = ordner_ / vektordatei;
  neu += ".neu";
  if (auto geschrieben = bestand.menge().save(neu); !geschrieben)
    return std::unexpected(SearchError::vector(std::move(geschrieben).error()));
  const auto paare = bestand.paare();
  const std::string zuordnung = base::to_json(paare);
  TRY(als_io(grosse_dateien(ordner_, neu, zuordnung)));
  geaendert_.clear();
  // No journal for an empty set: all of them look alike.
  if (!paare.empty()) beginn_ = marke(base::fnv1a(zuordnung));
  return {};
}

}  // namespace tamrek_search

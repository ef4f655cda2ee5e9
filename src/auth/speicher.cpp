#include "auth/speicher.h"

#include <vector>

#include "auth/schluesselbund.h"
#include "base/leistung.h"
#include "base/record.h"
#include "base/try.h"
#include "base/unicode.h"

namespace tamrek_auth {
namespace {

constexpr uint32_t max_stuecke = 64;
constexpr std::string_view kopf_anfang = "tamrek/1 ";

struct Inhalt {
  std::optional<std::string> refresh_token;
  bool oauth = false;
  FIELDS(refresh_token, oauth)
  DEFAULTED(oauth)
};

// The first entry of a secret says under which letter its other pieces lie. A new value is written under the
// other letter, and the first entry comes last: that one write switches over.
struct Kopf {
  char satz = 'a';
  uint32_t anzahl = 0;
  std::string stueck;  // piece 0
};

std::optional<Kopf> kopf_lesen(std::string_view text) {
  const size_t zeile = text.find('\n');
  if (!text.starts_with(kopf_anfang) || zeile == std::string_view::npos) return std::nullopt;
  const auto worte = base::split(text.substr(kopf_anfang.size(), zeile - kopf_anfang.size()), ' ');
  if (worte.size() != 2 || (worte[0] != "a" && worte[0] != "b")) return std::nullopt;
  const auto anzahl = base::parse_u32(worte[1]);
  if (!anzahl || *anzahl == 0 || *anzahl > max_stuecke) return std::nullopt;
  return Kopf{worte[0][0], *anzahl, std::string(text.substr(zeile + 1))};
}

class Eintraege {
public:
  Eintraege(const std::string& service, const std::string& name, bool fragt = true)
      : service_(service), name_(name), fragt_(fragt) {}

  using Text = std::optional<std::string>;
  Result<Text> lesen(const std::string& zusatz = "") const {
    return als_fehler(TRY(eintrag(zusatz)).lesen(fragt_));
  }
  Result<void> setzen(const std::string& zusatz, const std::string& text) const {
    return als_fehler(TRY(eintrag(zusatz)).setzen(text));
  }
  Result<bool> loeschen(const std::string& zusatz = "") const {
    return als_fehler(TRY(eintrag(zusatz)).loeschen());
  }

  // Removes the pieces of a letter from this number on. Highest first: what an interruption leaves is still
  // found by counting up.
  Result<void> stuecke_loeschen(char satz, uint32_t ab) const {
    uint32_t ende = ab;
    while (TRY(lesen(zusatz(satz, ende)))) ++ende;
    while (ende > ab) TRY(loeschen(zusatz(satz, --ende)));
    return {};
  }

  static std::string zusatz(char satz, uint32_t nummer) {
    return std::string("#") + satz + std::to_string(nummer);
  }

private:
  Result<schluesselbund::Eintrag> eintrag(const std::string& zusatz) const {
    return als_fehler(schluesselbund::eintrag(service_, name_ + zusatz));
  }
  template <class T>
  static Result<T> als_fehler(schluesselbund::Result<T> ergebnis) {
    if (!ergebnis)
      return std::unexpected(AuthError::speicher(std::move(ergebnis.error().text), ergebnis.error().grund));
    if constexpr (std::is_void_v<T>)
      return {};
    else
      return std::move(*ergebnis);
  }

  const std::string& service_;
  const std::string& name_;
  bool fragt_;
};

std::unexpected<AuthError> beschaedigt() {
  return std::unexpected(AuthError::speicher("Der Eintrag ist beschädigt. Bitte neu anmelden."));
}

}  // namespace

Result<std::optional<Anmeldung>> Anmeldespeicher::im_schluesselbund(const std::string& name,
                                                                    bool fragt) const {
  const Eintraege eintraege(service_, name, fragt);
  const auto erster = TRY(eintraege.lesen());
  if (!erster) return std::nullopt;
  const auto kopf = kopf_lesen(*erster);
  if (!kopf) return beschaedigt();
  std::string text = kopf->stueck;
  for (uint32_t i = 1; i < kopf->anzahl; ++i) {
    const auto stueck = TRY(eintraege.lesen(Eintraege::zusatz(kopf->satz, i)));
    if (!stueck) return beschaedigt();
    text += *stueck;
  }
  auto inhalt = base::from_json<Inhalt>(text);
  if (!inhalt) return beschaedigt();
  return Anmeldung{name, "", std::move(inhalt->refresh_token), 0, inhalt->oauth};
}

Result<std::optional<Anmeldung>> Anmeldespeicher::gelesen(const std::string& name) {
  const auto bekannte = bekannte_.find(name);
  auto neue = im_schluesselbund(name, bekannte == bekannte_.end());
  if (neue && *neue)
    bekannte_.insert_or_assign(name, **neue);
  else if (neue)
    bekannte_.erase(name);
  else if (bekannte != bekannte_.end() && neue.error().grund() == base::Grund::schluessel_gesperrt)
    return bekannte->second;
  return neue;
}

Result<void> Anmeldespeicher::geschrieben(const Anmeldung& anmeldung) {
  const auto stuecke = schluesselbund::stuecke(base::to_json(Inhalt{anmeldung.erneuerung, anmeldung.oauth}));
  if (stuecke.size() > max_stuecke) return std::unexpected(AuthError::speicher("Der Eintrag ist zu lang."));
  const auto anzahl = static_cast<uint32_t>(stuecke.size());
  const Eintraege eintraege(service_, anmeldung.konto);
  const auto erster = TRY(eintraege.lesen());
  const auto alt = erster ? kopf_lesen(*erster) : std::nullopt;
  const char satz = alt && alt->satz == 'a' ? 'b' : 'a';
  for (uint32_t i = 1; i < anzahl; ++i) TRY(eintraege.setzen(Eintraege::zusatz(satz, i), stuecke[i]));
  TRY(eintraege.setzen("",
                       std::string(kopf_anfang) + satz + " " + std::to_string(anzahl) + "\n" + stuecke[0]));
  bekannte_.insert_or_assign(anmeldung.konto,
                             Anmeldung{anmeldung.konto, "", anmeldung.erneuerung, 0, anmeldung.oauth});

  // The new value stands. Left over may be the old one, and the end of one whose writing was interrupted.
  for (const auto& [rest, ab] : {std::pair{satz, anzahl}, {satz == 'a' ? 'b' : 'a', 1u}})
    if (auto weg = eintraege.stuecke_loeschen(rest, ab); !weg)
      tamrek::leistung::fehler("Alter Eintrag nicht ganz gelöscht. " + weg.error().text());
  return {};
}

Result<std::optional<Anmeldung>> Anmeldespeicher::lesen(const std::string& name) {
  std::lock_guard sperre(mutex_);
  return gelesen(name);
}

Result<void> Anmeldespeicher::schreiben(const Anmeldung& anmeldung) {
  schluesselbund::wieder_fragen();
  std::lock_guard sperre(mutex_);
  return geschrieben(anmeldung);
}

Result<void> Anmeldespeicher::loeschen(const std::string& name) {
  std::lock_guard sperre(mutex_);
  bekannte_.erase(name);
  const Eintraege eintraege(service_, name);
  TRY(eintraege.loeschen());
  TRY(eintraege.stuecke_loeschen('a', 1));
  return eintraege.stuecke_loeschen('b', 1);
}

Result<bool> Anmeldespeicher::austauschen(const Anmeldung& anmeldung, const std::string& alte_erneuerung) {
  std::lock_guard sperre(mutex_);
  const auto jetzt = TRY(gelesen(anmeldung.konto));
  if (!jetzt || !jetzt->oauth || jetzt->erneuerung != alte_erneuerung) return false;
  // In a closed keychain the old one stays, which is still valid.
  if (anmeldung.erneuerung != alte_erneuerung && offen()) TRY(geschrieben(anmeldung));
  return true;
}

}  // namespace tamrek_auth

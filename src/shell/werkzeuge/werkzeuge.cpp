#include "shell/werkzeuge/werkzeuge.h"

#include <algorithm>
#include <limits>
#include <span>

#include "app/konto.h"
#include "base/unicode.h"
#include "shell/abgleich/postausgang.h"
#include "shell/rahmen/hilfen.h"
#include "shell/werkzeuge/katalog.h"
#include "shell/werkzeuge/vorbereiten.h"
#include "store/kennungen.h"
#include "store/konten.h"

namespace tamrek::werkzeuge {

const Werkzeug* finden(std::string_view name) {
  const auto gefunden = std::ranges::find(katalog(), name, &Werkzeug::name);
  return gefunden == katalog().end() ? nullptr : &*gefunden;
}

bool Werkzeug::macht_neues(const Json& args) const {
  return legt_an && base::blank(args["kennung"].text_or());
}

tamrek_app::Result<Postfach> Ruf::postfach(const std::optional<std::string>& konto) const {
  auto eines = state.postfaecher->oeffnen(konto);
  if (eines && sieht_nach) eines->nur_nachsehen();
  return eines;
}

// ---- the question before a call

namespace {

// The argument's text, or its texts; of an id what it stands for.
std::string genannt(const Json& argumente, std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> vermerke[] = {
      {"kennung", "_vemraEintrag"}, {"ordner", "_vemraOrdner"},         {"anhaenge", "_vemraAnhaenge"},
      {"bleibt", "_vemraBleibt"},   {"empfaenger", "_vemraEmpfaenger"}, {"organisator", "_vemraOrganisator"},
      {"umfang", "_vemraUmfang"}};
  const auto vermerk =
      std::ranges::find(vermerke, name, &std::pair<std::string_view, std::string_view>::first);
  const bool heisst_weiter_so = (name == "titel" || name == "name") && argumente[name].is_null();
  const Json* bedeutung = heisst_weiter_so                ? argumente.find("_vemraEintrag")
                          : vermerk == std::end(vermerke) ? nullptr
                                                          : argumente.find(vermerk->second);
  const Json& argument = bedeutung ? *bedeutung : argumente[name];
  if (const std::string* text = argument.text()) return *text;
  std::vector<std::string> teile;
  for (size_t i = 0; argument.is_list() && i < argument.size(); ++i) {
    const Json& teil = argument.at(i).is_object() ? argument.at(i)["name"] : argument.at(i);
    if (const std::string* text = teil.text()) teile.push_back(*text);
  }
  return base::join(teile, ", ");
}

}  // namespace

std::string frage_text(const Werkzeug& werkzeug, const Json& argumente) {
  std::string text;
  size_t klammer = 0;  // where the text in brackets begins
  bool fehlt = false;  // … and whether its argument does
  for (std::string_view rest = werkzeug.frage; !rest.empty(); rest.remove_prefix(1)) {
    if (rest.front() == '{') {
      const std::string_view name = rest.substr(1, rest.find('}') - 1);
      const std::string wert = name == "werkzeug" ? std::string(werkzeug.name) : genannt(argumente, name);
      fehlt = fehlt || wert.empty();
      text += wert;
      rest.remove_prefix(name.size() + 1);
    } else if (rest.front() == '[') {
      klammer = text.size();
      fehlt = false;
    } else if (rest.front() == ']') {
      if (fehlt) text.resize(klammer);
    } else {
      text += rest.front();
    }
  }
  return text;
}

// ---- the call

namespace {

// The lists of all mailboxes in one, what is due first in front. Each entry says where it lies.
Ausgang aus_allen(Rumpf<Leser> rumpf, Leser& leser, const Argumente& argumente) {
  const auto konten = accounts(leser.store());
  if (!konten) return std::unexpected(konten.error().text());
  Json ganzes = Json::object();
  uint64_t gesamt = 0;
  for (const std::string& konto : *konten) {
    Json dort = argumente.alle();
    const Json ergebnis = TRY(rumpf(leser, Argumente(dort.set("konto", konto))));
    for (const auto& [name, wert] : ergebnis.members()) {
      if (!wert.is_list()) {
        ganzes.set(name, wert);
        continue;
      }
      std::vector<Json> alle;
      for (const Json& liste : {ganzes[name], wert})
        for (size_t i = 0; liste.is_list() && i < liste.size(); ++i) alle.push_back(liste.at(i));
      for (Json& jeder : std::span(alle).last(wert.size())) jeder.set("konto", konto);
      const auto wann = [](const Json& eintrag) {
        const auto faellig = eintrag["faelligMs"].int64();
        return eintrag["beginnMs"].int64().value_or(faellig.value_or(std::numeric_limits<int64_t>::max()));
      };
      std::ranges::stable_sort(alle, {}, wann);
      gesamt += ergebnis["gesamt"].uint64().value_or(wert.size());
      ganzes.set(name, Json(alle));
    }
  }
  if (ganzes.find("gesamt")) ganzes.set("gesamt", gesamt);
  return ganzes;
}

struct Aufruf {
  const Ruf& ruf;
  const Werkzeug& werkzeug;
  const Argumente& argumente;

  // A view of its own: a long search holds up nobody in the window. What it changes waits in the outbox.
  Ausgang operator()(Rumpf<Leser> rumpf) const {
    auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
    if (ruf.gang && werkzeug.aus_allen && !argumente.konto()) return aus_allen(rumpf, leser, argumente);
    auto ergebnis = rufen(rumpf, leser);
    if (ergebnis && !werkzeug.liest()) {
      ++*ruf.state.sync_stand;
      postausgang_im_hintergrund(ruf.state);
    }
    return ergebnis;
  }
  Ausgang operator()(Rumpf<Postfach> rumpf) const {
    auto postfach = TRY(ruf.postfach(argumente.konto()));
    auto ergebnis = rufen(rumpf, postfach);
    if (ergebnis && !werkzeug.liest()) ++*ruf.state.sync_stand;
    mitteilung_zeigen(ruf.state, postfach);
    if (const auto& mitteilung = postfach.mitteilung(); ergebnis && mitteilung && mitteilung->klage)
      ergebnis->set("hinweis", *mitteilung->klage);
    return ergebnis;
  }
  Ausgang operator()(Rumpf<AppState> rumpf) const { return rufen(rumpf, ruf.state); }
  Ausgang operator()(Rumpf<mitarbeiter::Gang> rumpf) const {
    if (!ruf.gang) return std::unexpected("Dieses Werkzeug hat nur der Mitarbeiter.");
    return rufen(rumpf, *ruf.gang);
  }
  Ausgang operator()(Rumpf<const Ruf> rumpf) const { return rumpf(ruf, argumente); }

  template <class T>
  Ausgang rufen(Rumpf<T> rumpf, T& womit) const {
    TRY(ruf.weiter());
    return rumpf(womit, argumente);
  }
};

// The entry, or what a new one comes from, may have been moved since the caller has seen it, or since its
// card was shown.
Ausgang mit_heutiger_kennung(const Ruf& ruf, const Werkzeug& werkzeug, Json argumente) {
  for (const std::string_view feld : {"kennung", "quelle"}) {
    const std::string kennung = Argumente(argumente).text(feld);
    if (!werkzeug.ziel || kennung.empty()) continue;
    auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
    const std::string konto = TRY(tamrek_app::heutiges_konto(
        leser, feld == "quelle" ? konto_der_quelle(argumente) : Argumente(argumente).text("konto")));
    const auto heute = heutige_kennung(leser.store(), konto, kennung);
    if (heute && *heute != kennung) argumente.set(feld, *heute);
  }
  return argumente;
}

}  // namespace

Ausgang ausfuehren(const Ruf& ruf, const Werkzeug& werkzeug, const Json& argumente) {
  try {
    const Json heutige = TRY(mit_heutiger_kennung(ruf, werkzeug, argumente));
    return mit_uebergangenem(TRY(std::visit(Aufruf{ruf, werkzeug, Argumente(heutige)}, werkzeug.rumpf)),
                             argumente);
  } catch (const std::exception& ausnahme) {
    return std::unexpected(std::string(werkzeug.abriss) +
                           (werkzeug.abriss.ends_with(' ') ? ausnahme.what() : ""));
  }
}

}  // namespace tamrek::werkzeuge

#include "shell/werkzeuge/werkzeuge.h"

#include <algorithm>

#include "base/unicode.h"
#include "shell/abgleich/postausgang.h"
#include "shell/werkzeuge/katalog.h"

namespace tamrek::werkzeuge {

const Werkzeug* finden(std::string_view name) {
  const auto gefunden = std::ranges::find(katalog(), name, &Werkzeug::name);
  return gefunden == katalog().end() ? nullptr : &*gefunden;
}

bool Werkzeug::macht_neues(const Json& args) const {
  return legt_an && base::blank(args["kennung"].text_or());
}

// ---- the question before a call

namespace {

// The argument's text, or its texts; of an id what it stands for.
std::string genannt(const Json& argumente, std::string_view name) {
  static constexpr std::pair<std::string_view, std::string_view> vermerke[] = {
      {"kennung", "_vemraEintrag"},
      {"ordner", "_vemraOrdner"},
      {"anhaenge", "_vemraAnhaenge"},
      {"bleibt", "_vemraBleibt"},
      {"empfaenger", "_vemraEmpfaenger"}};
  const auto vermerk =
      std::ranges::find(vermerke, name, &std::pair<std::string_view, std::string_view>::first);
  const Json* bedeutung = vermerk == std::end(vermerke) ? nullptr : argumente.find(vermerk->second);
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

struct Aufruf {
  const Ruf& ruf;
  const Werkzeug& werkzeug;
  const Argumente& argumente;

  // A view of its own: a long search holds up nobody in the window. What it changes waits in the outbox.
  Ausgang operator()(Rumpf<Leser> rumpf) const {
    auto leser = TRY(Leser::oeffnen(ruf.state.datenverzeichnis));
    auto ergebnis = rufen(rumpf, leser);
    if (ergebnis && !werkzeug.liest()) {
      ++*ruf.state.sync_stand;
      postausgang_im_hintergrund(ruf.state, /*zaehlen=*/true, /*klagen=*/true);
    }
    return ergebnis;
  }
  Ausgang operator()(Rumpf<Postfach> rumpf) const {
    auto postfach = TRY(ruf.state.postfaecher->oeffnen(argumente.konto()));
    auto ergebnis = rufen(rumpf, postfach);
    if (ergebnis && !werkzeug.liest()) ++*ruf.state.sync_stand;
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

}  // namespace

Ausgang ausfuehren(const Ruf& ruf, const Werkzeug& werkzeug, const Json& argumente) {
  try {
    return std::visit(Aufruf{ruf, werkzeug, Argumente(argumente)}, werkzeug.rumpf);
  } catch (const std::exception& ausnahme) {
    return std::unexpected(std::string("Der Aufruf brach ab: ") + ausnahme.what());
  }
}

}  // namespace tamrek::werkzeuge

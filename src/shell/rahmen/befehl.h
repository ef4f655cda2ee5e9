#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "base/record.h"
#include "base/result.h"
#include "base/typescript.h"
#include "shell/rahmen/leitung.h"
#include "shell/rahmen/rufer.h"
#include "shell/rahmen/sperren.h"
#include "shell/rahmen/zustand.h"

// How to add commands
// ===================
//
// Commands stand in the folder of their subject, in files named befehle_NAME.cpp. Those are found by
// themselves:
//
//   #include "shell/rahmen/befehl.h"
//
//   namespace tamrek {
//   namespace {
//
//   base::Result<void> anrede_setzen(AppState& state, std::string adresse, std::string anrede,
//                                    std::optional<std::string> konto) {
//     if (…) return std::unexpected("Unbekannte Anrede: " + anrede);
//     auto leser = TRY(sperren(*state.leser, "leser"));
//     …
//   }
//
//   }  // namespace
//
//   BEFEHLE(NAME) {
//     return {
//         befehl("anrede_setzen", anrede_setzen, "adresse", "anrede", "konto"),
//         befehl("anreden", tamrek_app::anreden, "konto"),
//         befehl("sync_stand", [](AppState& state) { return state.sync_stand->load(); }),
//         befehl("folders", folders, "konto").nebenher(),
//         befehl("ordner_leeren", ordner_leeren, "folder").zu_ende().abriss("Das Leeren brach ab: "),
//         befehl("termin_speichern", termin_speichern, "konto").bestellt(),
//     };
//   }
//
//   }  // namespace tamrek
//
// A row is the name, the body (function, lambda or member function) and the keys of its JSON arguments, in
// the order of the parameters. That is all: the pages get the command's types when the program is built.
//
// Positions are easily mixed up, so at most three keys are named that way. A body with more arguments takes
// them in one record, whose FIELDS are their keys. It stands before the other arguments and gets no key:
//
//   struct TerminEingabe {
//     std::optional<std::string> id;
//     std::string titel;
//     std::vector<std::string> teilnehmer;
//     FIELDS(id, titel, teilnehmer)
//     DEFAULTED(teilnehmer)  // may be missing or null and then keeps its initial value
//   };
//   base::Result<std::string> termin_speichern(AppState& state, TerminEingabe eingabe,
//                                              std::optional<std::string> konto);
//
// Parameters with these types don't come from the arguments:
//   AppState&             the shared state
//   fenster::Plattform&   windows, notifications, the main thread
//   const Rufer&          who calls: a person at a window
//   Leitung&              shows the page what there is so far, and says when the user has left
//   tamrek_app::Leser&    the read view, locked for the call, the wait timed as "leser"
//   tamrek_store::Store&  the same: what app/leser/ offers can be a body as it is
//   tamrek_app::Api&      the core, locked for the call, the wait not timed
// Other ways to lock: shell/rahmen/sperren.h. The header of a locked type must be included in the file.
//
// All other parameters are read from the arguments as base/record.h reads their type, std::string_view and
// std::span included. std::optional may be missing or null. An argument that doesn't fit is answered before
// the body runs and before anything is locked.
//
// The body returns T, void, or base::Result<T, E>. T is written by base/record.h; nothing is null. E is the
// German sentence, an error with text(), or a record that is written as it is (VerbindenFehler). Where a page
// acts on the kind of failure, the error has a grund(), which the page gets beside the sentence.
//
// Commands run one after the other in the order of the calls, so a slow one makes the others wait: among them
// the one that opens a message, and the one that keeps what is typed. They may only work in memory and with
// the local database. Whoever may wait for a file, a network, another program or a lock that is held
// meanwhile says so:
//   .nebenher()   runs beside the others, any number at the same time
//   .zu_ende()    so does this one, and it is finished even when the user closes the program meanwhile:
//                 for what changes something at a provider
//   .bestellt()   … and also when the program is killed: for what changes an entry that is kept there. Orders
//                 about the same entry are carried out one after the other, see bestellungen.h. Such a
//                 command may run again after it has done its work, when an answer was lost or a kill came
//                 between. So its arguments name the outcome ("at 11:00") and never the way there ("an hour
//                 later"), and repeated it changes nothing more, nor what others did since (core/anlauf.h)
//   .fuer_sich()  runs beside the others, but its own calls one after the other: the last one counts
// None runs on the window's thread. A body that throws is answered with the text of abriss() and the cause.

namespace base {
enum class Grund : uint8_t;  // base/grund.h
}
namespace tamrek_store {
class Store;
}

namespace tamrek {

struct Befehlsantwort {
  bool gelungen = false;
  std::string json;  // the result, or the reason of the refusal
  base::Grund grund = {};

  // A sentence, or {"text", "grund"} where the page has to know the kind.
  static Befehlsantwort ablehnung(std::string_view text, base::Grund grund);
  static Befehlsantwort fehlend(std::string_view text);
  // The call was wrong. No user sees the text.
  static Befehlsantwort falsch_gerufen(std::string_view text);
};

// One call on its way to a body.
struct Befehlslauf {
  std::string_view name;
  const base::Json& argumente;
  const Rufer& rufer;
  fenster::Plattform& plattform;
  Leitung& leitung;
  AppState* state = nullptr;
  std::span<const std::string_view> schluessel{};  // of the arguments still to read
  std::string fehler{};                            // why the body cannot run

  AppState* gib_state();  // sets fehler when there is none
  std::string_view naechster_schluessel();
  const base::Json* gib_argument(std::string_view key, bool darf_fehlen);  // null pointer when missing
  void falsches_argument(std::string_view key, const base::ReadError& ursache);
};

// A command as the pages see it, in TypeScript.
struct Befehlsgestalt {
  std::string argumente;  // the members of the object that holds them
  std::string antwort;
};

enum class Ablauf { der_reihe_nach, fuer_sich, nebenher, zu_ende, bestellt };

struct Befehl {
  std::string_view name;
  std::function<Befehlsantwort(Befehlslauf&)> rumpf;
  std::string (*fehlerform)(std::string text);  // the command's kind of refusal made of a sentence
  std::function<Befehlsgestalt(base::TypeScript&)> gestalt;
  std::string_view abriss_text = "Das ist unerwartet abgebrochen: ";
  Ablauf ablauf = Ablauf::der_reihe_nach;
  bool (*gilt_noch)(const base::Json& argumente) = nullptr;

  Befehl nebenher() && {
    ablauf = Ablauf::nebenher;
    return std::move(*this);
  }
  Befehl fuer_sich() && {
    ablauf = Ablauf::fuer_sich;
    return std::move(*this);
  }
  Befehl zu_ende() && {
    ablauf = Ablauf::zu_ende;
    return std::move(*this);
  }
  // `gilt_noch`: whether it may still be done unasked when the program comes back after a kill.
  Befehl bestellt(bool (*gilt_noch)(const base::Json& argumente) = nullptr) && {
    ablauf = Ablauf::bestellt;
    this->gilt_noch = gilt_noch;
    return std::move(*this);
  }

  // What is answered when the body throws. The cause is put behind a text that ends with a blank.
  Befehl abriss(std::string_view text) && {
    abriss_text = text;
    return std::move(*this);
  }
};

#define BEFEHLE(name) std::vector<Befehl> befehle_##name()

std::vector<Befehl> alle_befehle();

namespace rahmen {

// The type that keeps an argument while the body runs.
template <class T>
struct Besitz {
  using Typ = T;
};
template <>
struct Besitz<std::string_view> {
  using Typ = std::string;
};
template <class T>
struct Besitz<std::span<const T>> {
  using Typ = std::vector<T>;
};
template <class T>
struct Besitz<std::optional<T>> {
  using Typ = std::optional<typename Besitz<T>::Typ>;
};

// A record with this key is made of all the arguments.
constexpr std::string_view alle_argumente = "";

// Leaves the target as it is when the argument is missing and may be.
template <class T>
bool argument_lesen(Befehlslauf& lauf, std::string_view key, bool darf_fehlen, T& ziel) {
  const base::Json* json = lauf.gib_argument(key, darf_fehlen);
  if (!json || (darf_fehlen && json->is_null())) return lauf.fehler.empty();
  auto gelesen = base::read_json<T>(*json);
  if (gelesen)
    ziel = std::move(*gelesen);
  else
    lauf.falsches_argument(key, gelesen.error());
  return lauf.fehler.empty();
}

template <base::Record T>
bool felder_lesen(Befehlslauf& lauf, T& eingabe) {
  T::each_field(eingabe, [&](std::string_view key, auto& feld) {
    bool darf_fehlen = base::detail::is_optional<std::remove_cvref_t<decltype(feld)>>;
    if constexpr (requires { T::may_be_missing(key); }) darf_fehlen = darf_fehlen || T::may_be_missing(key);
    if (lauf.fehler.empty()) argument_lesen(lauf, key, darf_fehlen, feld);
  });
  return lauf.fehler.empty();
}

// Gets one parameter ready: lesen() for all of them, then sperren() for all of them, then geben().
template <class P>
struct Parameter {
  using T = typename Besitz<std::remove_cvref_t<P>>::Typ;
  static constexpr bool ist_argument = true;
  T wert{};

  bool lesen(Befehlslauf& lauf) {
    const std::string_view key = lauf.naechster_schluessel();
    if constexpr (base::Record<T>)
      if (key == alle_argumente) return felder_lesen(lauf, wert);
    return argument_lesen(lauf, key, base::detail::is_optional<T>, wert);
  }
  bool sperren(Befehlslauf&) { return true; }
  T&& geben() { return std::move(wert); }
};

template <class T>
struct Umgebung {
  static constexpr bool ist_argument = false;
  T* wert = nullptr;
  bool sperren(Befehlslauf&) { return true; }
  T& geben() { return *wert; }
};
template <>
struct Parameter<AppState&> : Umgebung<AppState> {
  bool lesen(Befehlslauf& lauf) { return (wert = lauf.gib_state()); }
};
template <>
struct Parameter<fenster::Plattform&> : Umgebung<fenster::Plattform> {
  bool lesen(Befehlslauf& lauf) { return (wert = &lauf.plattform); }
};
template <>
struct Parameter<const Rufer&> : Umgebung<const Rufer> {
  bool lesen(Befehlslauf& lauf) { return (wert = &lauf.rufer); }
};
template <>
struct Parameter<Leitung&> : Umgebung<Leitung> {
  bool lesen(Befehlslauf& lauf) { return (wert = &lauf.leitung); }
};

template <class T>
const Geteilt<T>& geteilt(const AppState& state) {
  if constexpr (std::same_as<T, tamrek_app::Leser>)
    return state.leser;
  else
    return state.kern;
}

// A partial specialisation, so that files which lock neither type need not know them.
template <class T>
requires std::same_as<const T, const tamrek_app::Leser> || std::same_as<const T, const tamrek_app::Api> ||
    std::same_as<T, tamrek_store::Store>
struct Parameter<T&> {
  using Inhalt =
      std::conditional_t<std::same_as<T, tamrek_store::Store>, tamrek_app::Leser, std::remove_const_t<T>>;
  static constexpr bool ist_argument = false;
  AppState* state = nullptr;
  std::optional<typename base::Sperre<Inhalt>::Griff> griff;

  bool lesen(Befehlslauf& lauf) { return (state = lauf.gib_state()); }
  bool sperren(Befehlslauf& lauf) {
    constexpr bool gemessen = std::same_as<Inhalt, tamrek_app::Leser>;
    auto genommen = tamrek::sperren(*geteilt<Inhalt>(*state), gemessen ? "leser" : "");
    if (!genommen) {
      lauf.fehler = std::move(genommen).error();
      return false;
    }
    griff.emplace(std::move(*genommen));
    return true;
  }
  T& geben() { return **griff; }
};

template <class T>
inline constexpr bool ist_expected = false;
template <class T, class E>
inline constexpr bool ist_expected<base::Result<T, E>> = true;

template <class E>
Befehlsantwort ablehnung(const E& fehler) {
  if constexpr (requires { fehler.fehlt(); })
    if (fehler.fehlt()) return Befehlsantwort::fehlend(fehler.text());
  if constexpr (requires { fehler.grund(); })
    return Befehlsantwort::ablehnung(fehler.text(), fehler.grund());
  else if constexpr (requires { std::string(fehler.text()); })
    return {false, base::to_json(std::string(fehler.text()))};
  else
    return {false, base::to_json(fehler)};
}

template <class R>
std::string fehler_aus_text(std::string text) {
  if constexpr (ist_expected<R>) {
    using E = typename R::error_type;
    if constexpr (requires { E::schlicht(std::move(text)); })
      return base::to_json(E::schlicht(std::move(text)));
  }
  return base::to_json(text);
}

template <class R, class F>
Befehlsantwort antwort_aus(F&& rufen) {
  if constexpr (std::is_void_v<R>) {
    rufen();
    return {true, "null"};
  } else if constexpr (ist_expected<R>) {
    R ergebnis = rufen();
    if (!ergebnis) return ablehnung(ergebnis.error());
    if constexpr (std::is_void_v<typename R::value_type>)
      return {true, "null"};
    else if constexpr (requires { std::move(*ergebnis).json(); })  // was written piece by piece
      return {true, std::move(*ergebnis).json()};
    else
      return {true, base::to_json(*ergebnis)};
  } else {
    return {true, base::to_json(rufen())};
  }
}

template <class R>
std::string antwortgestalt(base::TypeScript& typen) {
  if constexpr (std::is_void_v<R>)
    return "null";
  else if constexpr (ist_expected<R>)
    return antwortgestalt<typename R::value_type>(typen);
  else if constexpr (requires { typename R::Inhalt; })
    return typen.type<typename R::Inhalt>();
  else
    return typen.type<R>();
}

template <class P>
std::string argumentgestalt(base::TypeScript& typen, std::string_view key) {
  using T = typename Parameter<P>::T;
  if constexpr (base::Record<T>)
    if (key == alle_argumente) return typen.members<T>(true, "    ");
  return typen.member(key, typen.type<T>(true), base::detail::is_optional<T>, "    ");
}

template <class R, class... P>
Befehlsgestalt gestalt(base::TypeScript& typen, const std::vector<std::string_view>& schluessel) {
  std::string argumente;
  [[maybe_unused]] auto key = schluessel.begin();
  [[maybe_unused]] const auto eines = [&]<class Q>(std::type_identity<Q>) {
    if constexpr (Parameter<Q>::ist_argument) argumente += argumentgestalt<Q>(typen, *key++);
  };
  (eines(std::type_identity<P>{}), ...);
  return {argumente, antwortgestalt<R>(typen)};
}

template <class R, class F, class... P>
Befehl zeile(std::string_view name, F rumpf, std::vector<std::string_view> schluessel) {
  return {name,
          [rumpf = std::move(rumpf), schluessel](Befehlslauf& lauf) -> Befehlsantwort {
            lauf.schluessel = schluessel;
            std::tuple<Parameter<P>...> parameter;
            return std::apply(
                [&](auto&... p) -> Befehlsantwort {
                  if (!(p.lesen(lauf) && ...)) return Befehlsantwort::falsch_gerufen(lauf.fehler);
                  if (!(p.sperren(lauf) && ...)) return {false, fehler_aus_text<R>(std::move(lauf.fehler))};
                  return antwort_aus<R>([&]() -> R { return std::invoke(rumpf, p.geben()...); });
                },
                parameter);
          },
          fehler_aus_text<R>,
          [schluessel](base::TypeScript& typen) { return gestalt<R, P...>(typen, schluessel); }};
}

template <class... P>
inline constexpr size_t argumente = (size_t{Parameter<P>::ist_argument} + ... + 0);

template <class... P>
consteval bool erstes_ist_record() {
  [[maybe_unused]] bool gefunden = false;
  bool record = false;
  ((Parameter<P>::ist_argument && !std::exchange(gefunden, true)
        ? void(record = base::Record<std::remove_cvref_t<P>>)
        : void()),
   ...);
  return record;
}

template <class F, class R, class... P, class... K>
Befehl zerlegt(std::string_view name, F rumpf, std::type_identity<R(P...)>, K... schluessel) {
  static_assert(sizeof...(K) <= 3, "take the arguments in a record; it names the keys itself");
  if constexpr (argumente<P...> == sizeof...(K) + 1 && erstes_ist_record<P...>()) {
    return zeile<R, F, P...>(name, std::move(rumpf), {alle_argumente, std::string_view(schluessel)...});
  } else {
    static_assert(argumente<P...> == sizeof...(K), "one key for each parameter that is an argument");
    return zeile<R, F, P...>(name, std::move(rumpf), {std::string_view(schluessel)...});
  }
}

// The parameters of a function, a lambda or a member function; the last has its object as the first of them.
template <class F>
struct Gestalt {
  using Typ = typename Gestalt<decltype(&F::operator())>::OhneObjekt;
};
#define TAMREK_GESTALT(suffix)            \
  template <class R, class C, class... P> \
  struct Gestalt<R (C::*)(P...) suffix> { \
    using Typ = R(C&, P...);              \
    using OhneObjekt = R(P...);           \
  };
TAMREK_GESTALT()
TAMREK_GESTALT(const)
TAMREK_GESTALT(noexcept)
TAMREK_GESTALT(const noexcept)
#undef TAMREK_GESTALT
template <class R, class... P>
struct Gestalt<R (*)(P...)> {
  using Typ = R(P...);
};
template <class R, class... P>
struct Gestalt<R (*)(P...) noexcept> {
  using Typ = R(P...);
};

}  // namespace rahmen

template <class F, class... K>
Befehl befehl(std::string_view name, F rumpf, K... schluessel) {
  return rahmen::zerlegt(name, std::move(rumpf), std::type_identity<typename rahmen::Gestalt<F>::Typ>{},
                         schluessel...);
}

}  // namespace tamrek

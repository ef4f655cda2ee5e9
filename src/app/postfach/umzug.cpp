#include "app/postfach/anlegen.h"
#include "app/postfach/aufgaben_notizen.h"
#include "store/kennungen.h"
#include "store/kontakte.h"
#include "store/neuanlagen.h"

// Contacts, tasks and notes on their way to another folder. Some providers can only copy them and delete the
// original, and every answer may get lost: what was begun is brought to its end, by the next attempt or by
// the next sync.
namespace tamrek_app {

using namespace tamrek_core;

namespace {

template <class T>
struct Beweglich : Ablage<T> {};
template <>
struct Beweglich<Contact> {
  static constexpr const char* art = "Kontakt";
  static constexpr auto eintragsart = tamrek_store::Eintragsart::kontakt;
  static constexpr auto eintrag = &tamrek_store::kontakt_lesen;
  static constexpr auto merken = &tamrek_store::kontakt_merken;
  static constexpr auto verschieben = &Backend::contact_move;
};

// What the store keeps of a move until it has ended.
struct Umzug {
  std::string umzug, id, nach;  // "Aufgabe"
  FIELDS(umzug, id, nach)
};
constexpr std::string_view anfang = R"({"umzug":)";

bool ohne_ausgang(const Error& error) {
  return error.retry() || error.unbeantwortet() || error.kind() == ErrorKind::Protocol;
}

}  // namespace

// One attempt. Answers the entry's id from now on.
template <class T>
Result<std::string> Postfach::umziehen(T eintrag, const std::string& ziel, const Neuanlage& umzug) {
  using B = Beweglich<T>;
  const std::string id = eintrag.id;
  auto neu = ((*TRY(backend())).*B::verschieben)(eintrag, ziel, umzug);
  if (!neu && umzug.nur_beenden && !ohne_ausgang(neu.error())) {
    nur_vermerken(neuanlage_vergessen(store(), umzug.marke));
    return id;
  }
  eintrag.id = TRY(vom_anbieter(std::move(neu)));
  eintrag.collection = ziel;
  const auto recht = TRY(eingriff({id, eintrag.id}));
  nur_vermerken(umbenennen(store(), B::eintragsart, konto(), id, eintrag.id));
  nur_vermerken(B::merken(store(), eintrag));
  nur_vermerken(neuanlage_vergessen(store(), umzug.marke));
  return eintrag.id;
}

template <class T>
Result<std::string> Postfach::verlegen(const T& eintrag, const std::string& ziel) {
  using B = Beweglich<T>;
  auto allein = zugang_.absprache->ordner(eintrag.id);
  std::string heute = TRY(heutige_kennung(store(), konto(), eintrag.id));
  if (heute == eintrag.id) {  // else another attempt has got there meanwhile
    auto umzug = TRY(vormerken(store(), konto(), base::to_json(Umzug{B::art, eintrag.id, ziel}),
                               std::string(B::art) + " " + eintrag.id));
    const auto begonnen = base::from_json<Umzug>(umzug.stand);
    if (!begonnen || begonnen->nach == ziel) return umziehen(eintrag, ziel, umzug);
    // An earlier attempt led elsewhere, and may have got there.
    umzug.nur_beenden = true;
    heute = TRY(umziehen(eintrag, begonnen->nach, umzug));
  }
  allein.reset();
  const auto jetzt = TRY(B::eintrag(store(), konto(), heute));
  return jetzt && jetzt->collection != ziel ? verlegen(*jetzt, ziel) : heute;
}

template <class T>
Result<void> Postfach::umzug_beenden(Neuanlage umzug, const std::string& id, const std::string& ziel) {
  const auto allein = zugang_.absprache->ordner(id);
  // The user may have tried again meanwhile.
  const auto offene = TRY(neuanlagen_offen(store(), konto(), umzug.stand));
  if (std::ranges::find(offene, umzug.marke, &Neuanlage::marke) == offene.end()) return {};
  umzug.nur_beenden = true;
  if (const auto eintrag = TRY(Beweglich<T>::eintrag(store(), konto(), id)))
    TRY(umziehen(*eintrag, ziel, umzug));
  else  // a sync has seen that it has left
    TRY(neuanlage_vergessen(store(), umzug.marke));
  return {};
}

Result<void> Postfach::umzuege_beenden() {
  for (const Neuanlage& offen : TRY(neuanlagen_offen(store(), konto(), anfang))) {
    const auto umzug = base::from_json<Umzug>(offen.stand);
    if (!umzug) continue;
    if (umzug->umzug == Beweglich<Contact>::art) TRY(umzug_beenden<Contact>(offen, umzug->id, umzug->nach));
    if (umzug->umzug == Beweglich<Task>::art) TRY(umzug_beenden<Task>(offen, umzug->id, umzug->nach));
    if (umzug->umzug == Beweglich<Note>::art) TRY(umzug_beenden<Note>(offen, umzug->id, umzug->nach));
  }
  return {};
}

template Result<std::string> Postfach::verlegen(const Contact&, const std::string&);
template Result<std::string> Postfach::verlegen(const Task&, const std::string&);
template Result<std::string> Postfach::verlegen(const Note&, const std::string&);

}  // namespace tamrek_app

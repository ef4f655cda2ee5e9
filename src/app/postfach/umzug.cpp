#include "app/postfach/eintrag.h"

// Contacts, tasks and notes on their way to another folder. Some providers can only copy them and delete the
// original, and every answer may get lost: what was begun is brought to its end, by the next attempt or by
// the next sync.
namespace tamrek_app {

using namespace tamrek_core;

namespace {

// The mark of such a move, before the id that the entry was ordered by.
template <class T>
std::string umzugsmarke(std::string_view id = {}) {
  return "umzug-" + std::string(base::text_of(Ablage<T>::eintragsart)) + "-" + std::string(id);
}

}  // namespace

// One attempt. Answers where the entry is from now on.
template <class T>
Result<Fundort> Postfach::umziehen(T eintrag, const std::string& ziel, const Neuanlage& umzug) {
  using A = Ablage<T>;
  const std::string id = eintrag.id;
  auto neu = ((*TRY(backend())).*A::verschieben)(eintrag, ziel, umzug);
  if (!neu && neu.error().kind() == ErrorKind::NotFound && (umzug.nur_beenden || !umzug.wiederholt))
    nur_vermerken(versuch_beenden(store(), umzug.marke));  // nothing was begun
  const Fundort ort = TRY(vom_anbieter(std::move(neu)));
  eintrag.id = ort.id;
  eintrag.collection = ort.folder;
  const auto recht = TRY(eingriff({id, eintrag.id}));
  nur_vermerken(store().gebuendelt([&]() -> tamrek_store::Result<void> {
    TRY(umbenennen(store(), A::eintragsart, konto(), id, eintrag.id));
    TRY(A::merken(store(), eintrag));
    // Whoever has ordered it may still try again, and somebody may have moved it elsewhere by then.
    return umzug.nur_beenden ? tamrek_store::Result<void>() : versuch_beenden(store(), umzug.marke);
  }));
  return ort;
}

template <class T>
Result<std::string> Postfach::verlegen(const std::string& genannte, const std::string& ziel) {
  using A = Ablage<T>;
  auto allein = zugang_.absprache->ordner(genannte);
  return am_eintrag(A::eintragsart, genannte, [&](const std::string& id) -> Result<std::string> {
    auto eintrag = TRY(A::eintrag(store(), konto(), id));
    const std::string marke = umzugsmarke<T>(genannte);
    if (!eintrag)  // an earlier attempt may have moved it, and a listing tells where it is
      return std::unexpected(TRY(versuche(store(), konto(), marke)).empty()
                                 ? ApiError::ungueltig(A::fehlt(id))
                                 : ApiError::weg());
    if constexpr (std::same_as<T, Contact>) eintrag->collection = TRY(ordner_aufloesen(eintrag->collection));
    if (eintrag->collection == ziel) return id;
    if constexpr (auch_nur_hier<T>)
      if (!TRY(anbieter_fuer<T>(*this, id))) {
        TRY(A::ablegen(store(), konto(), id, ziel));
        return id;
      }
    if (!TRY(ordner_steht_hier<T>(store(), konto(), ziel)))
      return std::unexpected(ApiError::anbieter(Error::not_found(std::string(A::ordnerart) + " " + ziel)));
    const auto versuch = TRY(vormerken(store(), konto(), ziel, marke));
    const bool nochmal = std::ranges::count(versuch.inhalte, ziel) > 0;
    // Another device may have moved it since, from there or from where it was.
    if (nochmal && id != genannte && !tamrek_store::noch_ohne_kennung(genannte)) {
      TRY(versuch_beenden(store(), marke));
      return std::unexpected(ApiError::ungueltig(std::string(tamrek_core::vielleicht_getan)));
    }
    const Fundort ort = TRY(umziehen(*eintrag, ziel, versuch.anlage));
    if (ort.folder == ziel || nochmal) return ort.id;
    allein.reset();  // an earlier attempt led elsewhere
    return verlegen<T>(ort.id, ziel);
  });
}

template <class T>
Result<void> Postfach::umzuege_beenden() {
  const std::string anfang = umzugsmarke<T>();
  for (auto& [anlage, inhalte, _] : TRY(versuche(store(), konto(), anfang))) {
    const std::string id = anlage.marke.substr(anfang.size());
    const auto allein = zugang_.absprache->ordner(id);
    const auto eintrag = TRY(Ablage<T>::eintrag(store(), konto(), id));
    if (!eintrag || inhalte.empty()) continue;
    anlage.nur_beenden = true;
    if (const auto ort = umziehen(*eintrag, inhalte.back(), anlage);
        !ort && ort.error().grund() != base::Grund::weg)
      return std::unexpected(ort.error());
  }
  return {};
}

template Result<std::string> Postfach::verlegen<Contact>(const std::string&, const std::string&);
template Result<std::string> Postfach::verlegen<Task>(const std::string&, const std::string&);
template Result<std::string> Postfach::verlegen<Note>(const std::string&, const std::string&);
template Result<void> Postfach::umzuege_beenden<Contact>();
template Result<void> Postfach::umzuege_beenden<Task>();

}  // namespace tamrek_app

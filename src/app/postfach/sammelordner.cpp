#include "app/postfach/aufgaben_notizen.h"

// The folders of tasks and notes, and what lies in them.
namespace tamrek_app {

using tamrek_core::Note;
using tamrek_core::Task;

template <class T>
ApiResult<std::string> Postfach::ablegen(const std::string& id, const std::string& ordner) {
  using A = Ablage<T>;
  auto eintrag = TRY((store().*A::eintrag)(konto(), id));
  if (!eintrag)
    return std::unexpected(ApiError::ungueltig("Diese " + std::string(A::art) + " gibt es hier nicht."));
  if (eintrag->collection == ordner) return id;
  Backend* backend = anbieter_fuer<T>(*this, id);
  if (!backend) {
    TRY((store().*A::ablegen)(konto(), id, ordner));
    return id;
  }
  eintrag->id = TRY(vom_anbieter((backend->*A::verschieben)(*eintrag, ordner)));
  eintrag->collection = ordner;
  const auto recht = TRY(eingriff({id, eintrag->id}));
  TRY((store().*A::merken)(*eintrag));
  if (eintrag->id != id) TRY((store().*A::loeschen)(konto(), id));
  return eintrag->id;
}

template <class T>
ApiResult<SammelordnerDto> Postfach::sammelordner_anlegen(const std::string& name) {
  const auto ordner = TRY(neuer_ordner(name, (TRY(backend())->*Ablage<T>::ordner_anlegen)(name)));
  const auto recht = TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));
  TRY((store().*Ablage<T>::ordner_merken)(ordner));
  return SammelordnerDto{ordner.id, ordner.account, ordner.name, ordner.standard};
}

template <class T>
ApiResult<void> Postfach::sammelordner_entfernen(const std::string& id) {
  TRY(vom_anbieter((TRY(backend())->*Ablage<T>::ordner_loeschen)(id)));
  const auto recht = TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));
  TRY((store().*Ablage<T>::ordner_entfernen)(konto(), id));
  return {};
}

ApiResult<std::string> Postfach::aufgabe_ablegen(const std::string& id, const std::string& ordner) {
  return ablegen<Task>(id, ordner);
}
ApiResult<std::string> Postfach::notiz_ablegen(const std::string& id, const std::string& ordner) {
  return ablegen<Note>(id, ordner);
}
ApiResult<SammelordnerDto> Postfach::aufgabenordner_anlegen(const std::string& name) {
  return sammelordner_anlegen<Task>(name);
}
ApiResult<SammelordnerDto> Postfach::notizordner_anlegen(const std::string& name) {
  return sammelordner_anlegen<Note>(name);
}
ApiResult<void> Postfach::aufgabenordner_entfernen(const std::string& id) {
  return sammelordner_entfernen<Task>(id);
}
ApiResult<void> Postfach::notizordner_entfernen(const std::string& id) {
  return sammelordner_entfernen<Note>(id);
}

}  // namespace tamrek_app

#include <algorithm>

#include "app/postfach/arten.h"
#include "app/postfach/versuch.h"

// The folders of tasks and notes.
namespace tamrek_app {

using tamrek_core::Note;
using tamrek_core::Task;

template <class T>
Result<SammelordnerDto> Postfach::sammelordner_anlegen(const std::string& name) {
  const auto anbieter = TRY(backend());
  const auto ordner = TRY(
      neuer_ordner(name, TRY(einmal(store(), konto(), std::string(Ablage<T>::ordnerart) + " " + name,
                                    [&](const tamrek_core::Neuanlage& anlage) {
                                      return anbieter->collection_create(Ablage<T>::sammlung, name, anlage);
                                    }))));
  const auto recht = TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));
  TRY(sammelordner_merken(store(), Ablage<T>::sammlung, ordner));
  return SammelordnerDto{ordner.id, ordner.account, ordner.name, ordner.standard};
}

template <class T>
Result<void> Postfach::sammelordner_entfernen(const std::string& id) {
  // Some servers delete an empty folder of any kind.
  const auto bekannte = TRY(sammelordner_lesen(store(), Ablage<T>::sammlung, konto()));
  if (std::ranges::find(bekannte, id, &tamrek_core::Sammelordner::id) == bekannte.end())
    return std::unexpected(
        ApiError::ungueltig("Diesen " + std::string(Ablage<T>::ordnerart) + " gibt es hier nicht."));
  const auto geloescht = TRY(backend())->collection_delete(Ablage<T>::sammlung, id);
  if (!geloescht && geloescht.error().kind() != tamrek_core::ErrorKind::NotFound)
    return std::unexpected(ApiError::anbieter(geloescht.error()));
  const auto recht = TRY(eingriff({tamrek_sync::Absprache::ordnerliste}));
  TRY(tamrek_store::sammelordner_entfernen(store(), Ablage<T>::sammlung, konto(), id));
  return {};
}

Result<std::string> Postfach::aufgabe_ablegen(const std::string& id, const std::string& ordner) {
  return verlegen<Task>(id, ordner);
}
Result<std::string> Postfach::notiz_ablegen(const std::string& id, const std::string& ordner) {
  return verlegen<Note>(id, ordner);
}
Result<SammelordnerDto> Postfach::aufgabenordner_anlegen(const std::string& name) {
  return sammelordner_anlegen<Task>(name);
}
Result<SammelordnerDto> Postfach::notizordner_anlegen(const std::string& name) {
  return sammelordner_anlegen<Note>(name);
}
Result<void> Postfach::aufgabenordner_entfernen(const std::string& id) {
  return sammelordner_entfernen<Task>(id);
}
Result<void> Postfach::notizordner_entfernen(const std::string& id) {
  return sammelordner_entfernen<Note>(id);
}

}  // namespace tamrek_app

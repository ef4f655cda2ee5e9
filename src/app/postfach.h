#pragma once

#include <memory>
#include <string>
#include <vector>

#include "app/eingaben.h"
#include "app/fehler.h"
#include "core/backend.h"
#include "store/store.h"
#include "sync/engine.h"

namespace tamrek_core {
struct Signaturkontakt;  // core/signaturkontakt.h
}
namespace tamrek_store {
enum class Eintragsart;  // store/einblick.h
}

namespace tamrek_app {

struct AbwesenheitDto;  // app/dto/…, by subject: whoever calls includes what comes back
struct FolderDto;
struct KontaktUebernahmeDto;
struct NotizWegDto;
struct SammelordnerDto;
struct TerminDto;
struct VerlustDto;
struct ZubehoerDto;

// A mailbox as the core has attached it.
struct Anschluss {
  std::string konto;
  std::shared_ptr<tamrek_core::Backend> backend;  // null: not attached
  std::shared_ptr<tamrek_sync::Absprache> absprache = std::make_shared<tamrek_sync::Absprache>();
};

// What the user does with single entries of one mailbox, carried out at the provider while they wait. It has
// a connection to the store of its own and needs no lock, so a running sync is no hindrance; any number may
// work with one mailbox side by side. Postfaecher hands them out, for one operation or a few.
//
// `jetzt` is the current time. What the provider has accepted stays done when storing it here fails.
class Postfach {
public:
  Postfach(Anschluss anschluss, tamrek_store::Store store)
      : zugang_{std::move(anschluss.backend), std::move(store), std::move(anschluss.konto),
                std::move(anschluss.absprache)} {}

  const std::string& konto() const { return zugang_.account; }
  tamrek_store::Store& store() { return zugang_.store; }
  ApiResult<tamrek_core::Backend*> backend() const;

  // ---- mail (nachrichten.cpp, ordner.cpp, regeln.cpp)
  ApiResult<tamrek_core::AnhangInhalt> anhang_holen(const std::string& nachricht, const std::string& anhang);
  ApiResult<bool> nachricht_auffrischen(const std::string& id);  // false: the provider no longer has it
  // Brings what other devices did to a draft, also that it is gone. Answers whether something changed here.
  ApiResult<bool> entwurf_auffrischen(const std::string& id);
  static constexpr uint32_t ladung = 50;  // jobs of the outbox that are tried at a time
  ApiResult<tamrek_sync::FlushReport> postausgang_leeren(int64_t jetzt);
  ApiResult<FolderDto> ordner_anlegen(const std::string& name, const std::optional<std::string>& eltern);
  // Trash and junk only. Answers the ids of the messages; the core still has them in its index.
  ApiResult<std::vector<std::string>> ordner_leeren(const std::string& ordner);
  ApiResult<std::vector<tamrek_core::Regel>> regeln();
  ApiResult<void> regel_anlegen(const tamrek_core::NeueRegel& regel);
  ApiResult<void> regel_loeschen(const std::string& id);
  ApiResult<bool> kann_abwesenheit();
  ApiResult<AbwesenheitDto> abwesenheit();
  ApiResult<void> abwesenheit_setzen(const AbwesenheitDto& einstellung);

  // ---- appointments (termine.cpp)
  ApiResult<std::optional<TerminDto>> termin_holen(const std::string& id);
  ApiResult<std::string> termin_speichern(const TerminEingabe& eingabe);
  ApiResult<void> termin_entfernen(const std::string& id);
  ApiResult<void> einladung_beantworten(const std::string& nachricht, tamrek_core::Einladungsantwort antwort,
                                        const std::optional<std::string>& kommentar, bool senden);

  // ---- contacts (kontakte.cpp, signaturkontakt.cpp)
  ApiResult<std::string> kontakt_speichern(const KontaktEingabe& eingabe);
  ApiResult<void> kontakt_entfernen(const std::string& id);
  ApiResult<std::string> kontakt_verschieben(const std::string& id, const std::optional<std::string>& nach);
  ApiResult<KontaktUebernahmeDto> signaturkontakt_uebernehmen(const std::string& nachricht,
                                                              const tamrek_core::Signaturkontakt& kontakt,
                                                              const std::optional<std::string>& ordner);

  // ---- tasks and notes (aufgaben.cpp, notizen.cpp, sammelordner.cpp): at the provider, or here alone when
  // it keeps none
  ApiResult<std::string> aufgabe_speichern(const AufgabeEingabe& eingabe, int64_t jetzt);
  ApiResult<bool> aufgabe_entfernen(const std::string& id);
  ApiResult<std::string> aufgabe_ablegen(const std::string& id, const std::string& ordner);
  ApiResult<SammelordnerDto> aufgabenordner_anlegen(const std::string& name);
  ApiResult<void> aufgabenordner_entfernen(const std::string& id);
  ApiResult<std::string> notiz_speichern(const NotizEingabe& eingabe, int64_t jetzt);
  ApiResult<NotizWegDto> notiz_entfernen(const std::string& id);
  ApiResult<std::string> notiz_ablegen(const std::string& id, const std::string& ordner);
  ApiResult<SammelordnerDto> notizordner_anlegen(const std::string& name);
  ApiResult<void> notizordner_entfernen(const std::string& id);

  ApiResult<VerlustDto> verlust();  // what removing the account would lose

  // ---- everything that is not mail, brought up to date (zubehoer.cpp)
  ApiResult<ZubehoerDto> sync_zubehoer(int64_t jetzt);
  // One entry that is stored here. Tasks and contacts come with those beside it: providers list them
  // together.
  ApiResult<void> eintrag_auffrischen(tamrek_store::Eintragsart art, const std::string& id);

private:
  // For storing what became of an entry; an error when the mailbox was removed meanwhile.
  ApiResult<tamrek_sync::Absprache::Schreibrecht> eingriff(std::initializer_list<std::string_view> ids);
  ApiResult<tamrek_core::Note> notiz_aendern(tamrek_core::Backend& backend,
                                             const std::optional<tamrek_core::Note>& bisher,
                                             const tamrek_core::Note& notiz);
  // For tasks and notes, by their record.
  template <class T>
  ApiResult<std::string> ablegen(const std::string& id, const std::string& ordner);
  // Contacts as well; umzug.cpp.
  template <class T>
  ApiResult<std::string> verlegen(const T& eintrag, const std::string& ziel);
  template <class T>
  ApiResult<std::string> umziehen(T eintrag, const std::string& ziel, const tamrek_core::Neuanlage& umzug);
  template <class T>
  ApiResult<void> umzug_beenden(tamrek_core::Neuanlage umzug, const std::string& id, const std::string& ziel);
  ApiResult<void> umzuege_beenden();
  template <class T>
  ApiResult<SammelordnerDto> sammelordner_anlegen(const std::string& name);
  template <class T>
  ApiResult<void> sammelordner_entfernen(const std::string& id);
  ApiResult<std::string> ordner_aufloesen(const std::optional<std::string>& ordner);

  tamrek_sync::SyncEngine zugang_;  // its backend is null when the mailbox is not attached
};

}  // namespace tamrek_app

#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/grund.h"
#include "base/unicode.h"
#include "core/backend.h"
#include "store/store.h"
#include "sync/engine.h"

namespace tamrek_core {
struct Signaturkontakt;  // core/signaturkontakt.h
}
namespace tamrek_store {
enum class Eintragsart;  // store/einblick.h
struct Versuch;          // store/versuche.h
}  // namespace tamrek_store

namespace tamrek_app {

struct AbwesenheitDto;  // app/dto/…, by subject: callers include what comes back
struct FolderDto;
struct KontaktUebernahmeDto;
struct NotizWegDto;
struct SammelordnerDto;
struct SerienverlusteDto;
struct Serienwechsel;  // app/postfach/serien.h
struct TerminDto;
struct VerlustDto;
struct ZubehoerDto;

// A mailbox as the core has attached it.
struct Anschluss {
  std::string konto;
  std::shared_ptr<tamrek_core::Backend> backend;  // null: not attached
  std::shared_ptr<tamrek_sync::Absprache> absprache = std::make_shared<tamrek_sync::Absprache>();
  std::optional<base::Klage> fehlt = {};  // why it isn't, where that is known
};

// How each of them finds the others.
tamrek_sync::SyncEngine::Anderes anderes_von(std::vector<Anschluss> alle,
                                             std::filesystem::path datenverzeichnis);

// Whether a whole series that is given another beginning only changes from then on: what is over stays as it
// was.
bool teilt_serie(const Terminzeiten& bisher, const Terminzeiten& neu, int64_t jetzt);
// … which only who has invited the others can do.
inline constexpr std::string_view fremde_serie =
    "Diese Serie hat jemand anders angesetzt. Ändern lassen sich hier nur einzelne Termine daraus.";

// What the user does with single entries of one mailbox, carried out at the provider while they wait. It has
// a connection to the store of its own and needs no lock, so a running sync is no hindrance; any number may
// work with one mailbox side by side. Postfaecher hands them out, for one operation or a few.
//
// `jetzt` is the current time. What the provider has accepted stays done when storing it here fails.
class Postfach {
public:
  Postfach(Anschluss anschluss, tamrek_store::Store store, tamrek_sync::SyncEngine::Anderes andere = {})
      : zugang_{std::move(anschluss.backend), std::move(store), std::move(anschluss.konto),
                std::move(anschluss.absprache), std::move(andere)},
        fehlt_(std::move(anschluss.fehlt)) {}

  const std::string& konto() const { return zugang_.account; }
  tamrek_store::Store& store() { return zugang_.store; }
  // For callers that ask the provider itself. A removal of the mailbox doesn't end it meanwhile.
  Result<std::shared_ptr<tamrek_core::Backend>> backend() const;
  Result<tamrek_core::Capabilities> kann();  // as it last was while the mailbox isn't attached

  // From now on nothing new is made. Whoever saves a new entry gets the id of the one that an earlier attempt
  // with the same words has made, or "" when that never got through.
  void nur_nachsehen() { nur_nachsehen_ = true; }

  // ---- mail (nachrichten.cpp, ordner.cpp, regeln.cpp)
  // The id of a message that a window still names by a former one. Brings one that another device has just
  // filed.
  Result<std::string> nachricht_suchen(const std::string& id);
  Result<tamrek_core::AnhangInhalt> anhang_holen(const std::string& nachricht, const std::string& anhang);
  // The appointment of an invitation as a file for any calendar.
  Result<tamrek_core::AnhangInhalt> einladung_holen(const std::string& nachricht);
  Result<bool> nachricht_auffrischen(const std::string& id);  // false: the provider no longer has it
  // Brings what other devices did to a draft, also that it is gone. Answers whether something changed here.
  Result<bool> entwurf_auffrischen(const std::string& id);
  static constexpr uint32_t ladung = 50;  // jobs of the outbox that are tried at a time
  Result<tamrek_sync::FlushReport> postausgang_leeren(int64_t jetzt);
  Result<FolderDto> ordner_anlegen(const std::string& name, const std::optional<std::string>& eltern);
  // Trash and junk only. Answers the ids of the messages; the core still has them in its index.
  Result<std::vector<std::string>> ordner_leeren(const std::string& ordner);
  Result<std::vector<tamrek_core::Regel>> regeln();
  Result<void> regel_anlegen(const tamrek_core::NeueRegel& regel);
  Result<void> regel_loeschen(const std::string& id);
  Result<bool> kann_abwesenheit();
  Result<AbwesenheitDto> abwesenheit();
  Result<void> abwesenheit_setzen(const AbwesenheitDto& einstellung);

  // ---- appointments (termine.cpp)
  Result<std::optional<TerminDto>> termin_holen(const std::string& id);
  Result<std::optional<tamrek_core::CalendarEvent>> termin_beim_anbieter(const std::string& id);
  Result<std::string> termin_speichern(const TerminEingabe& eingabe);
  Result<std::string> serie_verschieben(const Serienverschiebung& eingabe);
  // Saving this would lose what was made different about these dates: its rhythm has none in their place. So
  // would dragging the whole series by the single date that is named.
  Result<SerienverlusteDto> serie_verluste(const TerminEingabe& eingabe);
  // Refused when the date of a series that began then has another id by now.
  Result<void> noch_derselbe(const std::string& id, int64_t beginn_ms);
  // `beginn_ms`: when it began as the user saw it. The id of a series' date may be another's by now.
  Result<void> termin_entfernen(const std::string& id, std::optional<int64_t> beginn_ms = {});
  // `ablegen` files the invitation here. Both are noted as one: whoever answers again after a crash sends
  // nothing twice.
  using Nachsorge = std::function<Result<void>(tamrek_store::Store& store, const std::string& nachricht)>;
  Result<void> einladung_beantworten(const std::string& nachricht, tamrek_core::Einladungsantwort antwort,
                                     const std::optional<std::string>& kommentar, bool senden,
                                     const Nachsorge& ablegen = {});
  // What the guests of a meeting heard of its last change here. Their server may refuse to tell them, which
  // holds up nothing else.
  struct Mitteilung {
    std::string termin;
    std::optional<std::string> klage = {};  // a sentence: how the meeting is now, and that they don't know
  };
  const std::optional<Mitteilung>& mitteilung() const { return mitteilung_; }

  // ---- contacts (kontakte.cpp, signaturkontakt.cpp)
  Result<std::string> kontakt_speichern(const KontaktEingabe& eingabe);
  Result<void> kontakt_entfernen(const std::string& id);
  Result<std::string> kontakt_verschieben(const std::string& id, const std::optional<std::string>& nach);
  Result<KontaktUebernahmeDto> signaturkontakt_uebernehmen(const std::string& nachricht,
                                                           const tamrek_core::Signaturkontakt& kontakt,
                                                           const std::optional<std::string>& ordner);

  // ---- tasks and notes (aufgaben.cpp, notizen.cpp, sammelordner.cpp): at the provider, or here alone when
  // it keeps none
  Result<std::string> aufgabe_speichern(const AufgabeEingabe& eingabe);
  Result<bool> aufgabe_entfernen(const std::string& id);
  Result<std::string> aufgabe_ablegen(const std::string& id, const std::string& ordner);
  Result<SammelordnerDto> aufgabenordner_anlegen(const std::string& name);
  Result<void> aufgabenordner_entfernen(const std::string& id);
  Result<std::string> notiz_speichern(const NotizEingabe& eingabe, int64_t jetzt);
  Result<NotizWegDto> notiz_entfernen(const std::string& id);
  Result<std::string> notiz_ablegen(const std::string& id, const std::string& ordner);
  Result<SammelordnerDto> notizordner_anlegen(const std::string& name);
  Result<void> notizordner_entfernen(const std::string& id);

  Result<VerlustDto> verlust();  // what removing the account would lose

  // ---- everything that is not mail, brought up to date (zubehoer.cpp)
  Result<ZubehoerDto> sync_zubehoer(int64_t jetzt);
  Result<bool> sync_kalender(int64_t jetzt);  // appointments alone; whether something has changed here
  // One entry that is stored here. Tasks and contacts come with those beside it: providers list them
  // together.
  Result<void> eintrag_auffrischen(tamrek_store::Eintragsart art, const std::string& id);

private:
  // For storing what became of an entry; an error when the mailbox was removed meanwhile.
  Result<tamrek_sync::Absprache::Schreibrecht> eingriff(std::initializer_list<std::string_view> ids);
  // Does something with an entry, under the id that it has by now (eintrag.h).
  template <class F>
  auto am_eintrag(tamrek_store::Eintragsart art, std::string_view id, const F& tun)
      -> decltype(tun(std::string()));
  template <class T, class E, class F>
  Result<std::string> speichern(const E& eingabe, const F& tun);
  template <class T>
  Result<std::string> sichern(const std::shared_ptr<tamrek_core::Backend>& backend, T eintrag,
                              const T& vorher, const std::optional<std::string>& formular,
                              const std::string& ordner = {});
  template <class T>
  Result<T> anlegen(tamrek_core::Backend& backend, T eintrag, const tamrek_store::Versuch& versuch);
  template <class T>
  Result<T> aendern(tamrek_core::Backend& backend, const T& neu, const T& vorher,
                    const tamrek_core::Anlauf& anlauf = {});
  // Makes another version of a note, once. Answers its mark.
  Result<std::string> daneben_legen(tamrek_core::Backend& backend, tamrek_core::Note andere);
  // Changes something at the provider, in one attempt after another for as long as `was` is the same.
  template <class F>
  auto im_anlauf(const std::string& was, const F& tun) -> decltype(tun());
  struct Entfernt {
    bool weg = false;                      // it was there, or here
    std::optional<std::string> unbekannt;  // what a provider said that doesn't know it
  };
  // Notes whether the guests know. True: that they don't is all that is wrong.
  template <class R>
  bool nur_ungesagt(const std::string& termin, const R& ergebnis);
  // Series (serien.cpp).
  Result<tamrek_core::CalendarEvent> neue_serie(const tamrek_core::CalendarEvent& bisher,
                                                const tamrek_core::CalendarEvent& neu,
                                                const tamrek_core::CalendarEvent& vorher);
  Result<std::string> serie_umstellen(const std::shared_ptr<tamrek_core::Backend>& anbieter,
                                      const std::string& nummer, Serienwechsel wechsel,
                                      const std::optional<std::string>& formular = {});
  Result<bool> serie_klaeren(tamrek_core::Backend& anbieter, const Serienwechsel& wechsel);
  Result<void> serie_vollenden(tamrek_core::Backend& anbieter, const Serienwechsel& wechsel);
  Result<void> serien_beenden(const std::string& serie = {}, std::string_view ausser = {});
  template <class T>
  Result<Entfernt> entfernen(std::string_view id);
  // To another folder; umzug.cpp.
  template <class T>
  Result<std::string> verlegen(const std::string& id, const std::string& ziel);
  template <class T>
  Result<tamrek_core::Fundort> umziehen(T eintrag, const std::string& ziel,
                                        const tamrek_core::Neuanlage& umzug);
  template <class T>
  Result<void> umzuege_beenden();
  Result<void> liste_auffrischen(tamrek_store::Eintragsart art);
  template <class T>
  Result<SammelordnerDto> sammelordner_anlegen(const std::string& name);
  template <class T>
  Result<void> sammelordner_entfernen(const std::string& id);
  Result<std::string> ordner_aufloesen(const std::optional<std::string>& ordner);

  bool nur_nachsehen_ = false;
  std::optional<Mitteilung> mitteilung_;
  tamrek_core::Anlauf anlauf_;      // of the change that is being made
  tamrek_sync::SyncEngine zugang_;  // its backend is null when the mailbox is not attached
  std::optional<base::Klage> fehlt_;
};

}  // namespace tamrek_app

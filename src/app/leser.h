#pragma once

#include <filesystem>
#include <map>

#include "app/eingaben.h"
#include "app/sicht.h"

namespace tamrek_core {
struct Signaturkontakt;  // core/signaturkontakt.h
}

namespace tamrek_agent {
enum class ReplyLength;  // agent/tasks.h
struct AssistEingabe;    // agent/assist.h
struct Schreibeingabe;   // agent/schreiben.h
struct Verbrauch;        // agent/provider.h
}  // namespace tamrek_agent

namespace tamrek_app {

struct AdresseDto;
struct AntwortSucheDto;
struct AssistDto;
struct AssistMarkeDto;
struct AufgabeDto;
struct BestandDto;
struct EntwurfVermerkDto;
struct Jsonliste;
enum class KiUmfang;
struct KategorieDto;
struct KontaktDto;
struct KontaktordnerDto;
struct MeldungKontoDto;
template <class Eingabe>
struct Modellauftrag;
struct ModellreichweiteDto;
struct NotizDto;
struct PostausgangDto;
struct SammelordnerDto;
struct SignaturAbgleichDto;
struct SignaturAngabenDto;
struct SignaturDto;
struct StatusDto;
struct Vorgaenger;  // app/dto/sendung.h
struct SuchergebnisDto;
struct TerminDto;
struct VerbrauchDto;

// The user interface's own connection to the store: lists, searches, settings, and the edits that show at
// once and reach the provider later. It never waits for the network or for a running sync. One thread at a
// time.
//
// `konto` is taken as it is given, even an empty one; operations marked "trimmed" strip it and take an empty
// one for none.
//
// The bodies are in app/leser/, the records that they answer in app/dto/.
class Leser {
public:
  // Opens tamrek.db in the data directory; both are created when missing.
  static Result<Leser> oeffnen(const std::filesystem::path& datenverzeichnis);
  static Result<Leser> fluechtig();  // on an empty store of its own in memory

  Result<Sicht> sicht(const Kontowahl& konto = {});
  tamrek_store::Store& store() { return store_; }

  // ---- accounts
  Result<std::optional<std::string>> konto();  // the current main account
  Result<std::vector<KontoDto>> konten_uebersicht();
  Result<std::string> postfacharten();  // "2× Exchange, 1× Microsoft 365"
  Result<StatusDto> status_ohne_index();
  Result<uint64_t> volltext_aufbau_schritt(uint32_t batch);  // the number of messages still missing

  // ---- mail lists; counts come from the local store
  Result<std::vector<FolderDto>> folders(const Kontowahl& konto);
  Result<std::vector<MessageDto>> messages(const Kontowahl& konto, const std::optional<std::string>& folder,
                                           uint32_t n);
  Result<Jsonliste> messages_json(const Kontowahl& konto, const std::optional<std::string>& folder,
                                  uint32_t n, uint32_t ab = 0);  // without the newest `ab`
  Result<std::optional<MessageDetailDto>> message(const Kontowahl& konto, std::string_view id);
  Result<BestandDto> bestand(const Kontowahl& konto, int64_t now);

  // ---- the folder tree as the user arranged it
  Result<bool> eingeklappt();
  Result<void> set_eingeklappt(bool ja);
  Result<void> folder_favorit(const Kontowahl& konto, std::string_view folder, bool favorit);
  Result<void> folder_reihenfolge(const std::vector<std::string>& folders);
  Result<std::vector<std::string>> favoriten_reihe();  // folder ids, of all accounts together
  Result<void> favoriten_reihe_setzen(const std::vector<std::string>& folders);

  // ---- preferences
  Result<bool> klick_liest();
  Result<void> klick_liest_setzen(bool an);
  Result<bool> telefon_waehlt();
  Result<void> telefon_waehlt_setzen(bool an);
  Result<bool> meldungen_an();  // of new mail, all accounts
  Result<void> meldungen_setzen(bool an);
  Result<bool> meldungen_fuer(std::string_view konto);  // false also when they are off for all
  Result<void> meldungen_fuer_setzen(std::string_view konto, bool an);
  Result<std::vector<MeldungKontoDto>> meldungen_postfaecher();  // each account's own switch
  Result<std::map<std::string, std::string>> kalender_farben();
  Result<void> kalender_farbe_setzen(std::string_view kalender, const std::optional<std::string>& farbe);
  Result<std::vector<KategorieDto>> kategorie_farben();
  Result<void> kategorie_farbe_setzen(std::string_view name, std::string_view farbe);
  Result<void> kategorie_vergessen(std::string_view name);
  Result<std::string> rueckmeldung_ziel();
  Result<void> rueckmeldung_ziel_setzen(std::string_view ziel);
  Result<uint32_t> aufbewahrung();
  Result<void> set_aufbewahrung(uint32_t tage);
  Result<uint64_t> aufbewahrung_loescht(int64_t grenze);

  // ---- salutations and addresses
  Result<std::optional<tamrek_store::AnredeEintrag>> anrede(const Kontowahl& konto, std::string_view adresse);
  Result<std::vector<tamrek_store::AnredeEintrag>> anreden(const Kontowahl& konto);
  // False when the text holds no address.
  Result<bool> anrede_setzen(const Kontowahl& konto, std::string_view adresse, tamrek_store::Anrede anrede,
                             int64_t now);
  Result<bool> anrede_vergessen(const Kontowahl& konto, std::string_view adresse);
  // Learns the salutation from a received message; answers it when it is new and clear.
  Result<std::optional<tamrek_store::Anrede>> anrede_erschliessen(const Kontowahl& konto, std::string_view id,
                                                                  int64_t now);
  Result<void> bin_ich_setzen(const std::vector<std::string>& adressen, bool eigen, int64_t now);
  Result<std::vector<std::string>> eigene_adressen();
  Result<std::vector<AdresseDto>> adressen();  // for completion, most used first

  // ---- search
  // `weite` is "ordner", "alles", or anything else for one account; `konto` is trimmed.
  Result<SuchergebnisDto> suche(std::string_view anfrage, std::string_view weite, const Kontowahl& konto,
                                const std::optional<std::string>& ordner,
                                const tamrek_store::Suchfilter& filter, uint32_t grenze, bool nach_datum);
  Result<AntwortSucheDto> antwort_suchen(const Kontowahl& konto, std::string_view id);
  Result<std::vector<KontaktDto>> kontakte_suchen(const Kontowahl& konto, std::string_view text,
                                                  const std::optional<std::string>& ordner, uint32_t grenze);
  Result<std::vector<NotizDto>> notizen_suchen(const Kontowahl& konto, std::string_view text,
                                               uint32_t grenze);

  // ---- calendar, contacts, tasks, notes
  Result<std::vector<TerminDto>> termine(const Kontowahl& konto, int64_t von, int64_t bis);
  Result<std::vector<KontaktDto>> kontakte(const Kontowahl& konto, const std::optional<std::string>& ordner);
  Result<std::optional<KontaktDto>> kontakt_zu_adresse(const Kontowahl& konto, std::string_view adresse);
  Result<std::vector<AufgabeDto>> aufgaben(const Kontowahl& konto, uint32_t grenze);
  Result<std::vector<AufgabeDto>> aufgaben_offen(const Kontowahl& konto, uint32_t grenze);
  Result<std::vector<AufgabeDto>> aufgaben_zu_nachricht(const Kontowahl& konto, std::string_view id);
  Result<std::vector<NotizDto>> notizen(const Kontowahl& konto, uint32_t grenze,
                                        const std::optional<std::string>& ordner = {});
  Result<std::vector<KontaktordnerDto>> kontaktordner(const Kontowahl& konto);
  Result<std::vector<SammelordnerDto>> aufgabenordner(const Kontowahl& konto);
  Result<std::vector<SammelordnerDto>> notizordner(const Kontowahl& konto);
  Result<void> kontaktordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);
  Result<void> aufgabenordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);
  Result<void> notizordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);

  // ---- what language models may do (ki.cpp)
  Result<std::vector<std::string>> ki_gesperrt();  // senders: addresses, domains, "@" with a domain
  Result<void> ki_gesperrt_setzen(const std::vector<std::string>& liste);
  Result<bool> ki_automatisch();
  Result<void> ki_automatisch_setzen(bool an);
  Result<tamrek_agent::ReplyLength> ki_laenge();
  Result<void> ki_laenge_setzen(tamrek_agent::ReplyLength laenge);
  Result<std::optional<KiUmfang>> ki_umfang(std::string_view konto);  // the mailbox's own setting
  Result<void> ki_umfang_setzen(std::string_view konto, std::optional<KiUmfang> umfang);
  Result<KiUmfang> ki_umfang_wirksam(std::string_view konto);

  Result<ModellreichweiteDto> modell_reichweite();

  // ---- what they are given, and what it cost
  Result<Modellauftrag<tamrek_agent::AssistEingabe>> assist_eingabe(const Kontowahl& konto,
                                                                    std::string_view id);
  Result<Modellauftrag<tamrek_agent::Schreibeingabe>> schreibeingabe(const Kontowahl& konto,
                                                                     std::string_view text,
                                                                     std::string_view betreff,
                                                                     std::string_view empfaenger);
  Result<void> verbrauch_buchen(std::string_view konto, std::string_view anlass, std::string_view modell,
                                const tamrek_agent::Verbrauch& verbrauch, int64_t now);
  Result<VerbrauchDto> verbrauch(int64_t ab_ms);

  // ---- assessments of messages; `konto` is trimmed
  // Why this message should not be assessed, or none.
  Result<std::optional<std::string>> assist_uebergehen(const Kontowahl& konto, std::string_view id);
  // Stored beside the model's name; "vorpruefung" means that none was asked. A changed text makes it void.
  Result<void> assist_merken(const Kontowahl& konto, std::string_view id, const AssistDto& inhalt,
                             std::string_view modell, int64_t now);
  Result<std::optional<AssistDto>> assist_gemerkt(const Kontowahl& konto, std::string_view id);
  Result<std::vector<tamrek_core::ItemId>> assist_vorhanden(const Kontowahl& konto, std::string_view ordner);
  Result<std::vector<AssistMarkeDto>> assist_marken(const Kontowahl& konto, std::string_view ordner);
  Result<std::vector<tamrek_core::ItemId>> assist_warteschlange(uint32_t limit);  // of new mail
  Result<uint64_t> assist_ausmisten();  // those whose message is gone

  // ---- for the assistant's tools
  // The stored note, contact or task as JSON text, "null" when there is none; `art` is the tool's name.
  Result<std::string> buero_objekt(const Kontowahl& konto, std::string_view art, std::string_view id);
  Result<std::vector<MessageDetailDto>> buero_gespraech(const Kontowahl& konto, std::string_view id,
                                                        uint32_t n);  // oldest first

  // ---- edits: done here at once, queued for the provider; `konto` is trimmed; without account nothing
  // happens
  Result<void> gelesen_setzen(const Kontowahl& konto, std::string_view id, bool read, int64_t now);
  Result<void> markiert_setzen(const Kontowahl& konto, std::string_view id, bool flagged, int64_t now);
  Result<void> antwort_setzen(const Kontowahl& konto, std::string_view id, tamrek_core::Antwort antwort,
                              int64_t now);
  Result<void> kategorien_setzen(const Kontowahl& konto, std::string_view id,
                                 const std::vector<std::string>& namen, int64_t now);
  // Both answer the mark of the job that moves the message; deleting for good answers "".
  Result<std::string> verschieben(const Kontowahl& konto, std::string_view id, std::string_view ziel,
                                  int64_t now);
  Result<std::string> loeschen(const Kontowahl& konto, std::string_view id, int64_t now);

  // ---- sending; both answer the job's mark; `konto` is trimmed
  // An error when the letter that its window calls so is in the outbox, or was sent.
  Result<void> noch_ungesendet(std::string_view kennung, const std::optional<Vorgaenger>& entwurf);
  Result<bool> eingereiht(std::string_view kennung, bool senden);
  static Result<void> empfaenger_pruefen(const NeueSendung& sendung, bool senden);
  Result<std::string> senden_voll(const Kontowahl& konto, NeueSendung sendung, int64_t now);
  Result<std::string> entwurf_speichern(const Kontowahl& konto, NeueSendung sendung, int64_t now);
  Result<void> entwurf_vermerken(const Kontowahl& konto, std::string_view id, std::string_view betreff,
                                 std::string_view text, int64_t now);
  Result<std::optional<EntwurfVermerkDto>> entwurf_vermerk(const Kontowahl& konto, std::string_view id);
  Result<std::vector<std::string>> entwuerfe_vorhanden(const Kontowahl& konto, std::string_view folder);

  // ---- outbox jobs by their mark
  Result<std::vector<PostausgangDto>> postausgang();  // open ones of all accounts
  Result<void> postausgang_erneut(std::string_view marke);
  // Answers the message that the job was to change, if any: the provider never did, so the local copy may be
  // wrong.
  Result<std::optional<tamrek_store::Betroffene>> postausgang_verwerfen(std::string_view marke);
  Result<std::optional<tamrek_store::AuftragStand>> auftrag_stand(std::string_view marke);
  Result<bool> auftrag_verwerfen_falls_offen(std::string_view marke);

  // ---- signatures
  Result<std::vector<SignaturDto>> signaturen();
  Result<void> signaturen_setzen(const std::vector<SignaturDto>& liste);
  Result<SignaturAngabenDto> signatur_angaben();
  Result<void> signatur_angaben_setzen(const SignaturAngabenDto& angaben);
  // `konto` is trimmed; `id` names the received message, or is empty.
  Result<SignaturAbgleichDto> signaturkontakt_abgleich(const Kontowahl& konto, std::string_view id,
                                                       const tamrek_core::Signaturkontakt& kontakt);

private:
  explicit Leser(tamrek_store::Store store) : store_(std::move(store)) {}

  tamrek_store::Store store_;
};

}  // namespace tamrek_app

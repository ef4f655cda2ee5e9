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
  static ApiResult<Leser> oeffnen(const std::filesystem::path& datenverzeichnis);
  static ApiResult<Leser> fluechtig();  // on an empty store of its own in memory

  ApiResult<Sicht> sicht(const Kontowahl& konto = {});
  tamrek_store::Store& store() { return store_; }

  // ---- accounts
  ApiResult<std::optional<std::string>> konto();  // the current main account
  ApiResult<std::vector<KontoDto>> konten_uebersicht();
  ApiResult<std::string> postfacharten();  // "2× Exchange, 1× Microsoft 365"
  ApiResult<StatusDto> status_ohne_index();
  ApiResult<uint64_t> volltext_aufbau_schritt(uint32_t batch);  // the number of messages still missing

  // ---- mail lists; counts come from the local store
  ApiResult<std::vector<FolderDto>> folders(const Kontowahl& konto);
  ApiResult<std::vector<MessageDto>> messages(const Kontowahl& konto,
                                              const std::optional<std::string>& folder, uint32_t n);
  ApiResult<Jsonliste> messages_json(const Kontowahl& konto, const std::optional<std::string>& folder,
                                     uint32_t n, uint32_t ab = 0);  // without the newest `ab`
  ApiResult<std::optional<MessageDetailDto>> message(const Kontowahl& konto, std::string_view id);
  ApiResult<BestandDto> bestand(const Kontowahl& konto, int64_t now);

  // ---- the folder tree as the user arranged it
  ApiResult<bool> eingeklappt();
  ApiResult<void> set_eingeklappt(bool ja);
  ApiResult<void> folder_favorit(const Kontowahl& konto, std::string_view folder, bool favorit);
  ApiResult<void> folder_reihenfolge(const std::vector<std::string>& folders);
  ApiResult<std::vector<std::string>> favoriten_reihe();  // folder ids, of all accounts together
  ApiResult<void> favoriten_reihe_setzen(const std::vector<std::string>& folders);

  // ---- preferences
  ApiResult<bool> klick_liest();
  ApiResult<void> klick_liest_setzen(bool an);
  ApiResult<bool> telefon_waehlt();
  ApiResult<void> telefon_waehlt_setzen(bool an);
  ApiResult<bool> meldungen_an();  // of new mail, all accounts
  ApiResult<void> meldungen_setzen(bool an);
  ApiResult<bool> meldungen_fuer(std::string_view konto);  // false also when they are off for all
  ApiResult<void> meldungen_fuer_setzen(std::string_view konto, bool an);
  ApiResult<std::vector<MeldungKontoDto>> meldungen_postfaecher();  // each account's own switch
  ApiResult<std::map<std::string, std::string>> kalender_farben();
  ApiResult<void> kalender_farbe_setzen(std::string_view kalender, const std::optional<std::string>& farbe);
  ApiResult<std::vector<KategorieDto>> kategorie_farben();
  ApiResult<void> kategorie_farbe_setzen(std::string_view name, std::string_view farbe);
  ApiResult<void> kategorie_vergessen(std::string_view name);
  ApiResult<std::string> rueckmeldung_ziel();
  ApiResult<void> rueckmeldung_ziel_setzen(std::string_view ziel);
  ApiResult<uint32_t> aufbewahrung();
  ApiResult<void> set_aufbewahrung(uint32_t tage);
  ApiResult<uint64_t> aufbewahrung_loescht(int64_t grenze);

  // ---- salutations and addresses
  ApiResult<std::optional<tamrek_store::AnredeEintrag>> anrede(const Kontowahl& konto,
                                                               std::string_view adresse);
  ApiResult<std::vector<tamrek_store::AnredeEintrag>> anreden(const Kontowahl& konto);
  // False when the text holds no address.
  ApiResult<bool> anrede_setzen(const Kontowahl& konto, std::string_view adresse, tamrek_store::Anrede anrede,
                                int64_t now);
  ApiResult<bool> anrede_vergessen(const Kontowahl& konto, std::string_view adresse);
  // Learns the salutation from a received message; answers it when it is new and clear.
  ApiResult<std::optional<tamrek_store::Anrede>> anrede_erschliessen(const Kontowahl& konto,
                                                                     std::string_view id, int64_t now);
  ApiResult<void> bin_ich_setzen(const std::vector<std::string>& adressen, bool eigen, int64_t now);
  ApiResult<std::vector<std::string>> eigene_adressen();
  ApiResult<std::vector<AdresseDto>> adressen();  // for completion, most used first

  // ---- search
  // `weite` is "ordner", "alles", or anything else for one account; `konto` is trimmed.
  ApiResult<SuchergebnisDto> suche(std::string_view anfrage, std::string_view weite, const Kontowahl& konto,
                                   const std::optional<std::string>& ordner,
                                   const tamrek_store::Suchfilter& filter, uint32_t grenze, bool nach_datum);
  ApiResult<AntwortSucheDto> antwort_suchen(const Kontowahl& konto, std::string_view id);
  ApiResult<std::vector<KontaktDto>> kontakte_suchen(const Kontowahl& konto, std::string_view text,
                                                     const std::optional<std::string>& ordner,
                                                     uint32_t grenze);
  ApiResult<std::vector<NotizDto>> notizen_suchen(const Kontowahl& konto, std::string_view text,
                                                  uint32_t grenze);

  // ---- calendar, contacts, tasks, notes
  ApiResult<std::vector<TerminDto>> termine(const Kontowahl& konto, int64_t von, int64_t bis);
  ApiResult<std::vector<KontaktDto>> kontakte(const Kontowahl& konto,
                                              const std::optional<std::string>& ordner);
  ApiResult<std::optional<KontaktDto>> kontakt_zu_adresse(const Kontowahl& konto, std::string_view adresse);
  ApiResult<std::vector<AufgabeDto>> aufgaben(const Kontowahl& konto, uint32_t grenze);
  ApiResult<std::vector<AufgabeDto>> aufgaben_offen(const Kontowahl& konto, uint32_t grenze);
  ApiResult<std::vector<AufgabeDto>> aufgaben_zu_nachricht(const Kontowahl& konto, std::string_view id);
  ApiResult<std::vector<NotizDto>> notizen(const Kontowahl& konto, uint32_t grenze,
                                           const std::optional<std::string>& ordner = {});
  ApiResult<std::vector<KontaktordnerDto>> kontaktordner(const Kontowahl& konto);
  ApiResult<std::vector<SammelordnerDto>> aufgabenordner(const Kontowahl& konto);
  ApiResult<std::vector<SammelordnerDto>> notizordner(const Kontowahl& konto);
  ApiResult<void> kontaktordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);
  ApiResult<void> aufgabenordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);
  ApiResult<void> notizordner_rang(const Kontowahl& konto, const std::vector<std::string>& ids);

  // ---- what language models may do (ki.cpp)
  ApiResult<std::vector<std::string>> ki_gesperrt();  // senders: addresses, domains, "@" with a domain
  ApiResult<void> ki_gesperrt_setzen(const std::vector<std::string>& liste);
  ApiResult<bool> ki_automatisch();
  ApiResult<void> ki_automatisch_setzen(bool an);
  ApiResult<tamrek_agent::ReplyLength> ki_laenge();
  ApiResult<void> ki_laenge_setzen(tamrek_agent::ReplyLength laenge);
  ApiResult<std::optional<KiUmfang>> ki_umfang(std::string_view konto);  // the mailbox's own setting
  ApiResult<void> ki_umfang_setzen(std::string_view konto, std::optional<KiUmfang> umfang);
  ApiResult<KiUmfang> ki_umfang_wirksam(std::string_view konto);

  ApiResult<ModellreichweiteDto> modell_reichweite();

  // ---- what they are given, and what it cost
  ApiResult<Modellauftrag<tamrek_agent::AssistEingabe>> assist_eingabe(const Kontowahl& konto,
                                                                       std::string_view id);
  ApiResult<Modellauftrag<tamrek_agent::Schreibeingabe>> schreibeingabe(const Kontowahl& konto,
                                                                        std::string_view text,
                                                                        std::string_view betreff,
                                                                        std::string_view empfaenger);
  ApiResult<void> verbrauch_buchen(std::string_view konto, std::string_view anlass, std::string_view modell,
                                   const tamrek_agent::Verbrauch& verbrauch, int64_t now);
  ApiResult<VerbrauchDto> verbrauch(int64_t ab_ms);

  // ---- assessments of messages; `konto` is trimmed
  // Why this message should not be assessed, or none.
  ApiResult<std::optional<std::string>> assist_uebergehen(const Kontowahl& konto, std::string_view id);
  // Stored beside the model's name; "vorpruefung" means that none was asked. A changed text makes it void.
  ApiResult<void> assist_merken(const Kontowahl& konto, std::string_view id, const AssistDto& inhalt,
                                std::string_view modell, int64_t now);
  ApiResult<std::optional<AssistDto>> assist_gemerkt(const Kontowahl& konto, std::string_view id);
  ApiResult<std::vector<tamrek_core::ItemId>> assist_vorhanden(const Kontowahl& konto,
                                                               std::string_view ordner);
  ApiResult<std::vector<AssistMarkeDto>> assist_marken(const Kontowahl& konto, std::string_view ordner);
  ApiResult<std::vector<tamrek_core::ItemId>> assist_warteschlange(uint32_t limit);  // of new mail
  ApiResult<uint64_t> assist_ausmisten();  // those whose message is gone

  // ---- for the assistant's tools
  // The stored note, contact or task as JSON text, "null" when there is none; `art` is the tool's name.
  ApiResult<std::string> buero_objekt(const Kontowahl& konto, std::string_view art, std::string_view id);
  ApiResult<std::vector<MessageDetailDto>> buero_gespraech(const Kontowahl& konto, std::string_view id,
                                                           uint32_t n);  // oldest first

  // ---- edits: done here at once, queued for the provider; `konto` is trimmed; without account nothing
  // happens
  ApiResult<void> gelesen_setzen(const Kontowahl& konto, std::string_view id, bool read, int64_t now);
  ApiResult<void> markiert_setzen(const Kontowahl& konto, std::string_view id, bool flagged, int64_t now);
  ApiResult<void> antwort_setzen(const Kontowahl& konto, std::string_view id, tamrek_core::Antwort antwort,
                                 int64_t now);
  ApiResult<void> kategorien_setzen(const Kontowahl& konto, std::string_view id,
                                    const std::vector<std::string>& namen, int64_t now);
  // Both answer the mark of the job that moves the message; deleting for good answers "".
  ApiResult<std::string> verschieben(const Kontowahl& konto, std::string_view id, std::string_view ziel,
                                     int64_t now);
  ApiResult<std::string> loeschen(const Kontowahl& konto, std::string_view id, int64_t now);

  // ---- sending; both answer the job's mark; `konto` is trimmed
  // An error when the letter that its window calls so is in the outbox, or was sent.
  ApiResult<void> noch_ungesendet(std::string_view kennung, const std::optional<Vorgaenger>& entwurf);
  ApiResult<bool> eingereiht(std::string_view kennung, bool senden);
  static ApiResult<void> empfaenger_pruefen(const NeueSendung& sendung, bool senden);
  ApiResult<std::string> senden_voll(const Kontowahl& konto, NeueSendung sendung, int64_t now);
  ApiResult<std::string> entwurf_speichern(const Kontowahl& konto, NeueSendung sendung, int64_t now);
  ApiResult<void> entwurf_vermerken(const Kontowahl& konto, std::string_view id, std::string_view betreff,
                                    std::string_view text, int64_t now);
  ApiResult<std::optional<EntwurfVermerkDto>> entwurf_vermerk(const Kontowahl& konto, std::string_view id);
  ApiResult<std::vector<std::string>> entwuerfe_vorhanden(const Kontowahl& konto, std::string_view folder);

  // ---- outbox jobs by their mark
  ApiResult<std::vector<PostausgangDto>> postausgang();  // open ones of all accounts
  ApiResult<void> postausgang_erneut(std::string_view marke);
  // Answers the message that the job was to change, if any: the provider never did, so the local copy may be
  // wrong.
  ApiResult<std::optional<tamrek_store::Betroffene>> postausgang_verwerfen(std::string_view marke);
  ApiResult<std::optional<tamrek_store::AuftragStand>> auftrag_stand(std::string_view marke);
  ApiResult<bool> auftrag_verwerfen_falls_offen(std::string_view marke);

  // ---- signatures
  ApiResult<std::vector<SignaturDto>> signaturen();
  ApiResult<void> signaturen_setzen(const std::vector<SignaturDto>& liste);
  ApiResult<SignaturAngabenDto> signatur_angaben();
  ApiResult<void> signatur_angaben_setzen(const SignaturAngabenDto& angaben);
  // `konto` is trimmed; `id` names the received message, or is empty.
  ApiResult<SignaturAbgleichDto> signaturkontakt_abgleich(const Kontowahl& konto, std::string_view id,
                                                          const tamrek_core::Signaturkontakt& kontakt);

private:
  explicit Leser(tamrek_store::Store store) : store_(std::move(store)) {}

  tamrek_store::Store store_;
};

}  // namespace tamrek_app

#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/eingaben.h"
#include "app/fehler.h"
#include "base/grund.h"
#include "base/result.h"
#include "core/backend.h"
#include "core/postfachart.h"
#include "store/store.h"
#include "store/suche.h"
#include "sync/engine.h"

namespace tamrek_search {
class Embedder;
class Textpflege;
class Vektorindex;
}  // namespace tamrek_search

namespace tamrek_app {

class Einbetter;  // app/einbetter.h
class Postfaecher;
struct FortschrittDto;  // app/dto/…, by subject: callers include what comes back
struct StatusDto;
struct SuchtrefferDto;
struct SyncResultDto;

// The kernel: keeps the mailboxes and their search index up to date. It has one main account, or none, and
// any number of further mailboxes beside it. What the user does with single entries goes through Postfach,
// which needs no kernel.
//
// One thread at a time: the program keeps it in a base::Sperre. Nobody holds it while a provider, the search
// index or a large deletion takes its time; such operations get a Zugriff. `now` is the current time.
//
// The bodies are in app/api/, in the files that the headings below name.
class Api {
public:
  using Verzeichnis = std::optional<std::filesystem::path>;   // none: everything in memory
  using Melder = std::function<void(const FortschrittDto&)>;  // comes again and again during a sync

  // For what takes long: `kern` gives the kernel to each single short step, and everybody else may have it in
  // between.
  using Schritt = std::function<Result<void>(Api&)>;
  using Zugriff = std::function<Result<void>(const Schritt&)>;

  // ---- building it (api.cpp). Only one kernel may be open on a data directory.
  static Result<Api> mit_backend(const Verzeichnis& datenverzeichnis,
                                 std::unique_ptr<tamrek_core::Backend> backend, const std::string& konto,
                                 const std::string& anzeigename);
  static Result<Api> ohne_konto(const Verzeichnis& datenverzeichnis);
  Api(Api&&) noexcept;
  Api& operator=(Api&&) noexcept;
  ~Api();

  const std::string& konto_id() const { return haupt_->account; }  // "" without a main account
  const Verzeichnis& datenverzeichnis() const { return datenverzeichnis_; }
  tamrek_store::Store& store() { return haupt_->store; }  // holds the rows of all accounts
  const std::shared_ptr<tamrek_search::Vektorindex>& vektoren() const { return vektoren_; }
  bool ist_angebunden(const std::string& konto) { return engine_von(konto) != nullptr; }
  // Why accounts are not attached: who wants something of them hears of it.
  void unverbundene_nennen(const std::map<std::string, base::Klage>& gruende);
  // Where to announce which mailboxes are attached, whenever that changes.
  void postfaecher_setzen(std::shared_ptr<Postfaecher> postfaecher) { postfaecher_ = std::move(postfaecher); }
  void bekanntgeben();

  Result<std::optional<std::string>> konto();  // the remembered main account
  Result<std::vector<std::string>> konten();
  Result<void> store_schreiben(const std::string& schluessel, const std::string& wert);
  Result<uint32_t> aufbewahrung();  // days, 0 = no limit
  Result<void> set_aufbewahrung(uint32_t tage);

  // ---- vectors of mail (einbetten.cpp)
  const std::shared_ptr<Einbetter>& einbetter() const { return einbetter_; }  // null: the built-in one
  // Null takes the model away; the vectors stay for its return. Answers how many were dropped because they
  // are another model's. Without a width it stays as it is.
  static Result<uint64_t> einbetter_setzen(const Zugriff& kern, const std::shared_ptr<Einbetter>& neu,
                                           std::optional<uint64_t> breite);
  // Who embeds the texts that wait. Null: they go on waiting, until the model of this index is set up again.
  std::shared_ptr<tamrek_search::Embedder> text_einbetter();
  void einbettverbrauch_buchen(Einbetter& einbetter, int64_t now);
  // Queues all mail of an account that has no vector; answers how many.
  static Result<uint64_t> einbettungen_nachtragen(tamrek_store::Store& store,
                                                  const tamrek_search::Vektorindex& vektoren,
                                                  const std::string& konto, int64_t now);

  // ---- search by meaning (bedeutung.cpp). A question becomes a vector first. That may take a model long, so
  // it is done without holding the kernel.
  Result<std::shared_ptr<Einbetter>> frage_einbetter();  // null while mail lacks its vector
  // The mail that passes the filter and is nearer than `unsinn` comes to any, the nearest first, without
  // trash and junk.
  static Result<std::vector<SuchtrefferDto>> bedeutung_suchen(
      tamrek_store::Store& store, const tamrek_search::Vektorindex& vektoren, const std::vector<float>& frage,
      const std::vector<std::vector<float>>& unsinn, const tamrek_store::Suchfilter& filter, uint64_t grenze);

  // ---- syncing (sync.cpp)
  // `fertig` hears of each mailbox as soon as its sync is over, while others may still wait for their
  // servers. Both are called from several threads, `fortschritt` by one at a time.
  using Postfachmelder = std::function<void(const std::string& konto, const Result<SyncResultDto>&)>;
  static Result<SyncResultDto> abgleichen(
      const Zugriff& kern, const Melder& fortschritt, int64_t now,
      const Postfachmelder& fertig = [](const auto&, const auto&) {});
  // Only one mail folder; answers how many messages are new or changed.
  static Result<uint64_t> ordner_abgleichen(const Zugriff& kern, const std::string& konto,
                                            const std::string& ordner, int64_t now);
  // The core's part of deleting messages.
  static Result<void> aus_dem_index(const Zugriff& kern, const std::string& konto,
                                    const std::vector<std::string>& nachrichten);

  // ---- connections (verbindungen.cpp); those that need no kernel are in app/verbindungen.h
  Result<void> geteilt_anbinden(const std::string& konto, std::unique_ptr<tamrek_core::Backend> backend);
  Result<void> geteilt_merken_fuer(const std::string& konto, tamrek_core::Postfachart art,
                                   const std::string& server, const std::string& benutzer,
                                   const std::string& geraet, const std::string& haupt);
  // A mailbox that the user removes is not attached by itself again, only by geteilt_merken_fuer().
  Result<void> freigabe_abwaehlen(const std::string& konto);
  Result<void> konto_merken(const std::string& konto);
  Result<void> konto_vergessen();
  // For one of the user's own accounts of the former ActiveSync: drops what was kept from there. Mailboxes
  // that were shared with it over ActiveSync stay what they are, for the user to enter them anew.
  Result<void> auf_ews_merken(const std::string& konto, const std::string& server,
                              const std::string& benutzer);
  // These two drop the mail of the main account when another kind of provider kept it before.
  Result<void> graph_verbindung_merken();
  Result<void> ews_verbindung_merken(const std::string& server, const std::string& benutzer);
  // Removing accounts. They are gone for everybody at once, with the mailboxes that others share with them,
  // whose ids are the answer; the next of the user's own accounts becomes the main one. All that is stored of
  // them goes afterwards, which may take minutes and goes on with the next start if need be.
  Result<std::vector<std::string>> konten_abmelden(const std::vector<std::string>& konten);
  static Result<void> abgemeldete_loeschen(const Zugriff& kern);
  // To be called before an account is connected: it may be one of them. `dauert` is called if so.
  static Result<void> platz_schaffen(
      const Zugriff& kern, const std::string& konto, const std::function<void()>& dauert = [] {});
  // Also before that: when the account comes from another kind of provider, what was kept from there goes.
  static Result<void> anderes_leeren(const Zugriff& kern, const std::string& konto,
                                     tamrek_core::Postfachweg weg);
  Result<StatusDto> status();

private:
  friend base::Result<void> kern_tauschen(Api&, const std::filesystem::path&,
                                          const std::function<base::Result<Api>()>&);
  using Engine = std::unique_ptr<tamrek_sync::SyncEngine>;

  Api(Engine haupt, Verzeichnis datenverzeichnis, uint64_t breite);
  static Result<Api> bauen(const Verzeichnis& datenverzeichnis, std::unique_ptr<tamrek_core::Backend> backend,
                           const std::string& konto);
  void jede_engine(const auto& tun) {
    tun(*haupt_);
    for (const Engine& jede : teilkonten_) tun(*jede);
  }
  tamrek_sync::SyncEngine* engine_von(const std::string& konto);  // null when not attached
  void engine_abmelden(const std::string& konto);  // what is under way with it ends without leaving anything
  using Arbeit = std::function<Result<void>(const Zugriff&, const std::vector<tamrek_sync::SyncEngine*>&)>;
  // Calls `arbeit` with an engine for each mailbox, the main one first, or for `konto` alone.
  static Result<void> mit_engines(const Zugriff& kern, const Kontowahl& konto, const Arbeit& arbeit);
  void textindex_anstossen();
  // The account, if it comes from another kind of provider, and those shared with it.
  static Result<std::vector<std::string>> andere_herkunft(tamrek_store::Store& store,
                                                          const std::string& konto,
                                                          tamrek_core::Postfachweg weg);
  Result<void> neu_holen(tamrek_core::Postfachweg weg);
  Result<void> herkunft_vergessen(const std::string& konto);
  Result<void> weg_merken(tamrek_core::Postfachweg weg);

  Engine haupt_;
  std::vector<Engine> teilkonten_;  // further mailboxes, in the order they were attached
  Verzeichnis datenverzeichnis_;
  std::shared_ptr<tamrek_search::Vektorindex> vektoren_;
  std::shared_ptr<tamrek_search::Textpflege> textpflege_;  // none without files
  std::shared_ptr<Einbetter> einbetter_;
  std::shared_ptr<Postfaecher> postfaecher_;
  std::map<std::string, base::Klage> unverbunden_;
  bool einbettungen_nachtragen_ = true;  // the next sync looks for mail without a vector
};

const std::vector<std::string>& unsinnsworte();  // to be embedded together with a question

// Replaces a kernel by another one over the same data directory. The old one is closed before `bauen` opens
// the same files; the models go over to the new one. When `bauen` fails, its text is the result and a kernel
// without account takes the place, so that nothing the user saves is lost.
base::Result<void> kern_tauschen(Api& kern, const std::filesystem::path& datenverzeichnis,
                                 const std::function<base::Result<Api>()>& bauen);

}  // namespace tamrek_app

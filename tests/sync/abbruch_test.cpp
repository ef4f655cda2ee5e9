#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "base/testordner.h"
#include "core/texte.h"
#include "postfach/anbieter.h"
#include "store/datenbank.h"
#include "store/konten.h"
#include "store/liste.h"
#include "store/nachrichten.h"
#include "store/nachrichten_lesen.h"
#include "store/ordner.h"
#include "store/postausgang.h"
#include "store/umzug.h"
#include "sync/engine.h"

extern char** environ;

// A mailbox that changes on both sides while connections break and the program is killed, again and again.
// In the end the local copy has to equal the mailbox, every edit has to be carried out, and every mail to
// have gone out exactly once.
//
//   TAMREK_RUNDEN=50 build/bin/test_sync     more rounds
//   TAMREK_SAAT=123 build/bin/test_sync      the rounds from this seed on; a failure names its own
namespace tamrek_sync {
namespace {

using namespace std::chrono_literals;
using namespace tamrek_core;
using postfach::anna;

std::string umgebung(const char* name, const std::string& sonst = "") {
  const char* wert = std::getenv(name);
  return wert ? wert : sonst;
}

tamrek_store::Store oeffnen(const std::filesystem::path& pfad) {
  auto store = OK(tamrek_store::Store::open(pfad));
  OK(ensure_account(store, anna, "Anna"));
  return store;
}

// What the program does in the background: all folders, then the outbox.
std::optional<std::string> durchgang(SyncEngine& engine) {
  auto folders = engine.backend->folders();
  if (!folders) return folders.error().text();
  if (auto r = set_mail_folders(engine.store, anna, *folders); !r) return r.error().text();
  for (const Folder& folder : *folders)
    if (auto r = engine.sync_collection(folder.id, std::nullopt, 1, true); !r) return r.error().text();
  static int64_t jetzt = 0;  // nobody waits here for another attempt
  if (auto r = engine.flush_outbox(50, jetzt += 3'600'000); r.gestoert) return r.gestoert->text();
  return std::nullopt;
}

struct Zeichen : tamrek_auth::TokenQuelle {
  tamrek_auth::Token token() override { return umgebung("PROBE_ZEICHEN"); }
};

// The program's part; runs in a process of its own until it is killed.
TEST(Arbeiter, DISABLED_Arbeitet) {
  const std::string url = umgebung("PROBE_URL");
  SyncEngine engine{nullptr, oeffnen(umgebung("PROBE_STORE")), anna};
  if (umgebung("PROBE_ZEICHEN").empty())
    engine.backend = tamrek_ews::EwsBackend::neu(
        tamrek_ews::HttpUebergang::neu(url + "/EWS/Exchange.asmx", anna, "geheim"), anna,
        {.zeitzone = "Europe/Berlin"});
  else
    engine.backend = std::make_unique<tamrek_graph::GraphBackend>(
        std::make_shared<tamrek_graph::Transport>(std::make_shared<Zeichen>(), url + "/v1.0"), anna);
  for (;;) durchgang(engine);
}

template <class Anbieter>
struct Abbruch : testing::Test {
  // What must come of the user's edits to one of the "Alt" messages.
  struct Bild {
    FolderId ordner;
    bool gelesen = false, markiert = false;
    std::vector<std::string> kategorien;
    bool operator==(const Bild&) const = default;
    friend void PrintTo(const Bild& bild, std::ostream* out) {
      *out << "folder " << bild.ordner << (bild.gelesen ? ", read" : "")
           << (bild.markiert ? ", flagged, " : ", ") << bild.kategorien.size() << " categories";
    }
  };

  Abbruch() {
    setenv("PROBE_STORE", pfad.c_str(), 1);
    setenv("PROBE_URL", anbieter.http.url().c_str(), 1);
    if constexpr (std::is_same_v<Anbieter, postfach::Graph>)
      setenv("PROBE_ZEICHEN", anbieter.anmeldung->issue(anna).c_str(), 1);
    else
      unsetenv("PROBE_ZEICHEN");
    for (const Folder& folder : OK(anbieter.backend()->folders())) {
      if (folder.role == FolderRole::inbox) eingang = folder.id;
      if (folder.role == FolderRole::drafts) entwurfsordner = folder.id;
      if (folder.name == "Ablage") ablage = folder.id;
      if (folder.role == FolderRole::trash) papierkorb = folder.id;
    }
    for (int i = 0; i < 60; ++i) {
      const std::string betreff = "Alt " + std::to_string(i);
      box.deliver("bernd@kunde.example", betreff, "Text");
      erwartet[betreff].ordner = eingang;
    }
  }

  size_t zahl(size_t grenze) { return std::uniform_int_distribution<size_t>(0, grenze - 1)(zufall); }

  void arbeiten_und_sterben(std::chrono::milliseconds dauer) {
    std::string argumente[] = {"test_sync", "--gtest_also_run_disabled_tests", "--gtest_filter=Arbeiter.*"};
    char* argv[] = {argumente[0].data(), argumente[1].data(), argumente[2].data(), nullptr};
    posix_spawn_file_actions_t dateien;
    posix_spawn_file_actions_init(&dateien);
    posix_spawn_file_actions_addopen(&dateien, 1, "/dev/null", O_WRONLY, 0);
    pid_t pid = 0;
    ASSERT_EQ(posix_spawn(&pid, "/proc/self/exe", &dateien, nullptr, argv, environ), 0);
    posix_spawn_file_actions_destroy(&dateien);
    std::this_thread::sleep_for(dauer);
    kill(pid, SIGKILL);
    int ende = 0;
    waitpid(pid, &ende, 0);
    ASSERT_TRUE(WIFSIGNALED(ende)) << "the worker ended by itself";
    // The server may still be busy with its last request. Started again this fast, the next worker's requests
    // would overtake it, as no user could make them do.
    anbieter.http.settle();
  }

  void stoeren() {
    using Kind = server::Fault::Kind;
    // The last one acts and falls silent: whoever waits for it is killed while waiting.
    const Kind arten[] = {Kind::lose, Kind::hang_up, Kind::cut, Kind::refuse, Kind::delay, Kind::dribble};
    server::Fault fault;
    fault.kind = arten[zahl(6)];
    if (fault.kind == Kind::dribble) fault.duration = 1min;
    fault.retry_after = static_cast<int>(zahl(2));
    fault.status = zahl(2) ? 503 : 429;
    if (fault.kind != Kind::dribble) fault.duration = 20ms;
    fault.skip = static_cast<int>(zahl(30));
    fault.times = static_cast<int>(1 + zahl(3));
    // Half of them where it hurts most.
    if (zahl(2)) fault.match = Anbieter::sendet;
    anbieter.http.fault(fault);
  }

  // Other devices, new mail, and a server that forgets where we were.
  void am_server() {
    box.deliver("bernd@kunde.example", "Server " + std::to_string(++nummer), "Text");
    const auto lock = site.lock();
    const auto items = box.items("inbox");
    const server::Item& mail = items[zahl(items.size())];
    if (!mail.subject.starts_with("Server")) return;
    switch (zahl(4)) {
      case 0:
        return box.change(box.text(mail), [](server::Item& item) { item.as<server::Mail>()->read = true; });
      case 1:
        box.move(mail.id, ablage_dort);
        return;
      case 2:
        return box.remove(mail.id);
      default:
        if (zahl(3) == 0) ++box.epoch;
    }
  }

  // The user's edits: the local copy at once, and a job for the provider.
  void am_rechner(tamrek_store::Store& store) {
    ++nummer;
    const std::string diese = "auftrag-" + std::to_string(nummer);
    const auto auftrag = [&](const Mutation& mutation) {
      OK(enqueue(store, tamrek_store::NeuerAuftrag::aus(diese, anna, mutation, nummer)));
    };
    if (zahl(3) == 0) {
      const std::string betreff = "Post " + std::to_string(nummer), marke = "qd-" + std::to_string(nummer);
      const std::string mime = "From: anna@firma.example\r\nTo: bernd@kunde.example\r\nSubject: " + betreff +
                               "\r\nMessage-ID: <" + marke + "@tamrek>\r\n\r\nText\r\n";
      const bool senden = zahl(3) > 0;
      (senden ? gesendet : entworfen).insert(betreff);
      return senden ? auftrag(Send{marke, mime}) : auftrag(SaveDraft{marke, mime});
    }
    const auto liste = OK(mailliste(store, anna));
    if (liste.empty()) return;
    const auto& mail = liste[zahl(liste.size())];
    const auto bild = erwartet.find(mail.subject);
    if (bild == erwartet.end()) return;
    const auto verschieben = [&](const FolderId& ziel) {
      OK(store.gebuendelt([&]() -> tamrek_store::Result<void> {
        auftrag(Move{mail.id, ziel});
        return umzug_zeigen(store, diese);
      }));
      bild->second.ordner = ziel;
    };
    auto& seine = umzuege[mail.subject];
    switch (zahl(6)) {
      case 0:
        bild->second.gelesen = !bild->second.gelesen;
        OK(set_read(store, anna, mail.id, bild->second.gelesen));
        return auftrag(MarkRead{mail.id, bild->second.gelesen});
      case 1:
        bild->second.markiert = !bild->second.markiert;
        OK(set_flagged(store, anna, mail.id, bild->second.markiert));
        return auftrag(Flag{mail.id, bild->second.markiert});
      case 2:
        bild->second.kategorien = {"Rot", std::to_string(nummer)};
        OK(set_kategorien(store, anna, mail.id, bild->second.kategorien));
        return auftrag(SetCategories{mail.id, bild->second.kategorien});
      case 3: {  // takes the last step back, as long as there is one
        if (seine.empty()) return;
        const auto vorher =
            OK(store.db().one<FolderId>("SELECT herkunft FROM outbox WHERE client_token = ?1", seine.back()));
        if (!OK(outbox_verwerfen_falls_offen(store, seine.back()))) return verschieben(vorher);
        bild->second.ordner = vorher;
        return seine.pop_back();
      }
      default: {
        const FolderId ordner[] = {eingang, ablage, papierkorb};
        const FolderId ziel = ordner[zahl(3)];
        if (ziel == bild->second.ordner) return;
        verschieben(ziel);
        seine.push_back(diese);
      }
    }
  }

  // Whatever the network, the server and the computer do: each message stands once, and where the user left
  // it.
  void immer_richtig(tamrek_store::Store& store) {
    std::map<std::string, std::vector<Bild>> da;
    for (const auto& zeile : OK(mailliste(store, anna)))
      if (zeile.subject.starts_with("Alt "))
        da[zeile.subject].push_back({zeile.folder, zeile.is_read, zeile.is_flagged, zeile.kategorien});
    for (const auto& [betreff, bilder] : da) gesehen.insert(betreff);
    for (const std::string& betreff : gesehen)
      EXPECT_THAT(da[betreff], testing::ElementsAre(erwartet[betreff])) << betreff;
  }

  // A user who sees a job stuck in the outbox lets it be tried again.
  static void anschieben(tamrek_store::Store& store) {
    for (const auto& auftrag : OK(outbox_offen(store, anna)))
      if (auftrag.attempts >= tamrek_store::haengt_ab) OK(outbox_zuruecksetzen(store, auftrag.client_token));
  }

  using Zeilen = std::map<ItemId, tamrek_store::MessageRow>;
  static Zeilen alles(tamrek_store::Store& store) {
    Zeilen zeilen;
    for (auto& zeile : OK(mailliste(store, anna))) zeilen[zeile.id] = std::move(zeile);
    return zeilen;
  }

  void vergleichen() {
    anbieter.http.clear_faults();
    SyncEngine engine{anbieter.backend(), oeffnen(pfad), anna};
    for (int i = 0; i < 20 && OK(outbox_stand(engine.store, 1)).offen > 0; ++i) {
      anschieben(engine.store);
      ASSERT_EQ(durchgang(engine), std::nullopt);
    }
    for (const auto& auftrag : OK(outbox_offen(engine.store, anna)))
      ADD_FAILURE() << "left over: " << (auftrag.art ? base::text_of(*auftrag.art) : "unknown") << " "
                    << auftrag.betreff << ": " << auftrag.last_error.value_or("");
    ASSERT_EQ(durchgang(engine), std::nullopt);

    SyncEngine frisch{anbieter.backend(), OK(tamrek_store::Store::open_in_memory()), anna};
    OK(ensure_account(frisch.store, anna, "Anna"));
    ASSERT_EQ(durchgang(frisch), std::nullopt);
    const Zeilen hier = alles(engine.store), dort = alles(frisch.store);
    for (const auto& [id, zeile] : dort) {
      const auto eigene = hier.find(id);
      ASSERT_NE(eigene, hier.end()) << "missing: " << zeile.subject;
      EXPECT_EQ(eigene->second, zeile) << zeile.subject;
    }
    for (const auto& [id, zeile] : hier)
      EXPECT_TRUE(dort.contains(id)) << "no longer there: " << zeile.subject;

    std::map<std::string, Bild> bilder;
    std::multiset<std::string> entwuerfe, versandt;
    for (const auto& [id, zeile] : dort) {
      if (zeile.folder == entwurfsordner) entwuerfe.insert(zeile.subject);
      if (zeile.subject.starts_with("Alt "))
        bilder[zeile.subject] = {zeile.folder, zeile.is_read, zeile.is_flagged, zeile.kategorien};
    }
    for (const auto& mail : site.sent()) versandt.insert(mail.subject);
    for (const auto& [betreff, bild] : erwartet) EXPECT_EQ(bilder[betreff], bild) << betreff;
    EXPECT_EQ(versandt, std::multiset<std::string>(gesendet.begin(), gesendet.end()));
    EXPECT_EQ(entwuerfe, std::multiset<std::string>(entworfen.begin(), entworfen.end()));
  }

  Testordner verzeichnis;
  std::filesystem::path pfad = verzeichnis.pfad / "tamrek.db";
  server::Site site;
  server::Mailbox& box = site.add_mailbox(anna, "Anna Berg");
  const server::Id ablage_dort = box.create_folder("Ablage");
  Anbieter anbieter{site};
  FolderId eingang, entwurfsordner, ablage, papierkorb;
  std::mt19937 zufall;
  int64_t nummer = 0;
  std::map<std::string, Bild> erwartet;
  std::set<std::string> gesendet, entworfen;
  std::map<std::string, std::vector<std::string>> umzuege;  // the marks of a message's moves, the latest last
  std::set<std::string> gesehen;
};

struct Namen {
  template <class Anbieter>
  static std::string GetName(int) {
    return std::is_same_v<Anbieter, postfach::Graph> ? "Graph" : "Exchange";
  }
};
using AlleAnbieter = testing::Types<postfach::Exchange, postfach::Graph>;
TYPED_TEST_SUITE(Abbruch, AlleAnbieter, Namen);

TYPED_TEST(Abbruch, NothingIsLostAndNothingHappensTwice) {
  const auto saat = static_cast<unsigned>(std::stoul(umgebung("TAMREK_SAAT", "1")));
  const int runden = std::stoi(umgebung("TAMREK_RUNDEN", "3"));
  auto store = oeffnen(this->pfad);
  for (unsigned runde = saat; runde < saat + static_cast<unsigned>(runden); ++runde) {
    SCOPED_TRACE("TAMREK_SAAT=" + std::to_string(runde));
    this->zufall.seed(runde);
    for (int leben = 0; leben < 5; ++leben) {
      for (int i = 0; i < 2; ++i) this->stoeren();
      for (int i = 0; i < 4; ++i) this->am_server();
      for (int i = 0; i < 8; ++i) this->am_rechner(store);
      this->anschieben(store);
      this->arbeiten_und_sterben(std::chrono::milliseconds(20 + this->zahl(200)));
      this->anschieben(store);
      this->immer_richtig(store);
    }
    this->vergleichen();
    if (this->HasFailure()) return;
  }
}

}  // namespace
}  // namespace tamrek_sync

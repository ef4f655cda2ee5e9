#include "gesamt/programm.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <stdexcept>
#include <utility>

extern char** environ;

namespace {

std::vector<base::Json> als_liste(const base::Json& json) {
  std::vector<base::Json> liste;
  for (size_t i = 0; i < json.size(); ++i) liste.push_back(json.at(i));
  return liste;
}

}  // namespace

Programm::Programm(const std::filesystem::path& daten, std::vector<std::string> optionen,
                   const std::filesystem::path& datei) {
  std::signal(SIGPIPE, SIG_IGN);
  int hinein[2], heraus[2];
  if (pipe2(hinein, O_CLOEXEC) || pipe2(heraus, O_CLOEXEC)) throw std::runtime_error("no pipe");
  optionen.insert(optionen.begin(),
                  {"env", "XDG_DATA_HOME=" + daten.string(), datei.empty() ? PROBE : datei.string()});
  std::vector<char*> argumente;
  for (std::string& jedes : optionen) argumente.push_back(jedes.data());
  argumente.push_back(nullptr);

  posix_spawn_file_actions_t dateien;
  posix_spawn_file_actions_init(&dateien);
  posix_spawn_file_actions_adddup2(&dateien, hinein[0], 0);
  posix_spawn_file_actions_adddup2(&dateien, heraus[1], 1);
  const int fehler = posix_spawnp(&prozess_, "env", &dateien, nullptr, argumente.data(), environ);
  posix_spawn_file_actions_destroy(&dateien);
  close(hinein[0]);
  close(heraus[1]);
  hinein_ = hinein[1];
  heraus_ = heraus[0];
  if (fehler) throw std::runtime_error("tamrek-probe does not start");
  leser_ = std::thread([this] { lesen(); });
}

Programm::~Programm() {
  schliessen();
}

std::vector<base::Json> Programm::schliessen() {
  if (hinein_ < 0) return {};
  close(std::exchange(hinein_, -1));
  leser_.join();
  close(heraus_);
  waitpid(prozess_, nullptr, 0);
  return als_liste(zuletzt_);
}

void Programm::abbrechen() {
  kill(prozess_, SIGKILL);
}

void Programm::lesen() {
  std::string puffer;
  char stueck[65536];
  for (ssize_t n; (n = read(heraus_, stueck, sizeof stueck)) > 0;) {
    puffer.append(stueck, static_cast<size_t>(n));
    for (size_t ende; (ende = puffer.find('\n')) != puffer.npos; puffer.erase(0, ende + 1)) {
      const auto zeile = base::Json::parse(std::string_view(puffer).substr(0, ende));
      const auto id = zeile ? (*zeile)["id"].int64() : std::nullopt;
      if (!id) {
        if (zeile) zuletzt_ = (*zeile)["events"];
        continue;
      }
      const std::lock_guard lock(mutex_);
      const base::Json* fehler = zeile->find("err");
      const base::Json* gut = zeile->find("ok");
      if (fehler)
        offen_.at(*id).set_value(std::unexpected(*fehler));
      else
        offen_.at(*id).set_value(gut ? *gut : (*zeile)["events"]);
      offen_.erase(*id);
    }
  }
  const std::lock_guard lock(mutex_);
  for (auto& [id, antwort] : offen_) antwort.set_value(std::unexpected(base::Json("the program has ended")));
  offen_.clear();
}

std::future<Programm::Antwort> Programm::senden(base::Json zeile) {
  std::future<Antwort> antwort;
  {
    const std::lock_guard lock(mutex_);
    zeile.set("id", ++letzte_);
    antwort = offen_[letzte_].get_future();
  }
  const std::string text = zeile.write() + "\n";
  for (size_t fertig = 0; fertig < text.size();) {
    const ssize_t n = write(hinein_, text.data() + fertig, text.size() - fertig);
    if (n <= 0) break;
    fertig += static_cast<size_t>(n);
  }
  return antwort;
}

std::future<Programm::Antwort> Programm::beginnen(const std::string& befehl, base::Json argumente) {
  return senden(base::Json::object({{"cmd", befehl}, {"args", std::move(argumente)}}));
}

Programm::Antwort Programm::versuchen(const std::string& befehl, base::Json argumente) {
  auto antwort = beginnen(befehl, std::move(argumente));
  if (antwort.wait_for(std::chrono::minutes(2)) != std::future_status::ready)
    throw std::runtime_error(befehl + " does not answer");
  return antwort.get();
}

base::Json Programm::rufen(const std::string& befehl, base::Json argumente) {
  auto antwort = versuchen(befehl, std::move(argumente));
  if (!antwort) throw std::runtime_error(befehl + ": " + antwort.error().write());
  return std::move(*antwort);
}

std::vector<base::Json> Programm::ereignisse() {
  return als_liste(senden(base::Json::object({{"events", true}})).get().value());
}

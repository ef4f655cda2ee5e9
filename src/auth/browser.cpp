#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include <thread>

#include "auth/rueckruf.h"
#include "base/bytes.h"
#include "base/systemfehler.h"
#include "base/umgebung.h"
#include "base/unicode.h"

extern char** environ;

namespace tamrek_auth {

Pkce Pkce::neu() {
  Pkce pkce;
  pkce.verifier = base::base64_encode(base::random_bytes(32), base::Base64::url);
  pkce.challenge = base::base64_encode(base::sha256(pkce.verifier), base::Base64::url);
  return pkce;
}

Result<void> im_browser_oeffnen(const std::string& url) {
  const std::string anfang = base::lower_ascii(url.substr(0, 8));
  if (!anfang.starts_with("https://") && !anfang.starts_with("http://"))
    return std::unexpected(AuthError::ein_ausgabe("Diese Adresse kann kein Browser öffnen."));
  const char* programm = "xdg-open";
  // Our own standard output may be a protocol, and the browser outlives the terminal we were started from.
  posix_spawn_file_actions_t dateien;
  posix_spawn_file_actions_init(&dateien);
  posix_spawn_file_actions_addopen(&dateien, 0, "/dev/null", O_RDONLY, 0);
  posix_spawn_file_actions_addopen(&dateien, 1, "/dev/null", O_WRONLY, 0);
#ifdef __GLIBC__
  posix_spawn_file_actions_addclosefrom_np(&dateien, 3);  // such as the port that waits for the redirect
#endif
  posix_spawnattr_t attribute;
  posix_spawnattr_init(&attribute);
#ifdef POSIX_SPAWN_SETSID
  posix_spawnattr_setflags(&attribute, POSIX_SPAWN_SETSID);
#endif
  std::string name = programm, argument = url;
  char* argv[] = {name.data(), argument.data(), nullptr};
  pid_t pid = 0;
  const int fehler = posix_spawnp(&pid, programm, &dateien, &attribute, argv, base::Umgebung().data());
  posix_spawnattr_destroy(&attribute);
  posix_spawn_file_actions_destroy(&dateien);
  if (fehler) return std::unexpected(AuthError::ein_ausgabe(name + ": " + base::systemfehler(fehler)));
  // Nobody waits for the browser, but somebody has to collect its end.
  std::thread([pid] { waitpid(pid, nullptr, 0); }).detach();
  return {};
}

}  // namespace tamrek_auth

#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "base/stream.h"

// What the program needs of the desktop around it: windows that show pages, schemes that serve them, and a
// main thread to post to. One implementation draws real windows, the other works without a display.
namespace fenster {

inline constexpr std::string_view hauptfenster = "main";
inline constexpr std::string_view eigener_ursprung = "tamrek://localhost";

using Kopfzeilen = std::vector<std::pair<std::string, std::string>>;

// A request that a page made to one of the program's schemes.
struct Anfrage {
  std::string methode = "GET";
  std::string pfad = "/";  // as sent, percent-encoded
  std::string query;       // without "?", "" when there is none
  Kopfzeilen kopf;
  std::string koerper;
  std::string fenster;  // label of the window whose page asks

  std::string_view kopfzeile(std::string_view name) const;  // first one, whatever the case; "" when absent
};

struct Antwort {
  int status = 200;
  Kopfzeilen kopf;
  std::string koerper;
  base::Stream strom = nullptr;  // when set, the content comes from here instead, while it is made
};

// Takes the one answer of a request, from any thread and at any time. When the last copy goes without having
// been used, the request is answered with status 500; a second answer is ignored.
class Antworter {
public:
  explicit Antworter(std::function<void(Antwort)> senden);
  void operator()(Antwort antwort) const;

private:
  struct Stand;
  std::shared_ptr<Stand> stand_;
};

// Called on the main thread: it must hand longer work to another one.
using Schema = std::function<void(Anfrage, Antworter)>;

struct Fenster {
  std::string label;
  std::string seite = "index.html";  // page of the program with its query
  std::string titel;
  int breite = 800, hoehe = 600;
  int min_breite = 0, min_hoehe = 0;
  // When the user closes the window, its page gets the event "qd-schliessen" instead and closes it itself.
  bool seite_schliesst = false;
  // What its page does never holds up the other windows. Such a window takes longer to open.
  bool eigener_prozess = false;
  // Label of the window whose user opens it. What is typed there from then on is for this one, whose page
  // says when it takes keys, by tasten_nehmen(). "": keys go where the keyboard is.
  std::string geoeffnet_in;
  // The user hasn't asked for it: the keyboard stays where it is, as far as the desktop allows.
  bool ungefragt = false;
};

// Somebody else's page in a frame of a window. It shares that page's thread and memory.
struct Gast {
  std::string name;      // as the user knows it
  std::string ursprung;  // of its page
  // It keeps ending the window's page, which comes again and must not show it.
  std::function<void()> abweisen;
};

// What was copied in another program, as far as no page gets to see it: files, or else a picture, or neither.
struct Zwischenablage {
  std::vector<std::string> dateien;  // their paths
  std::string bildart, bild;         // its media type and its bytes
};
enum class Textart : uint8_t { rtf, html };

// All operations may be called from any thread.
class Plattform {
public:
  virtual ~Plattform() = default;

  // Begins with what takes longest until the main window can show its page. It may be left out.
  virtual void anlaufen() {}

  // Serves {name}://… from now on. Must be called before the first window opens.
  virtual void schema(std::string name, Schema bedienen) = 0;

  // The errors are texts of the window system.
  virtual base::Result<void> oeffnen(const Fenster& fenster) = 0;
  virtual base::Result<void> schliessen(const std::string& label) = 0;
  virtual std::vector<std::string> offene() = 0;  // labels of the windows
  // Shows an open window before the others. `von` is the label of the window whose user wants it, as in
  // Fenster::geoeffnet_in; `marke` is what the desktop gave to another program that asks. Both may be "".
  virtual base::Result<void> nach_vorn(const std::string& label, const std::string& von,
                                       const std::string& marke) = 0;

  // Who opens a window to write in it goes on typing. Where there is no screen, nobody types.
  virtual void tasten_nehmen(const std::string& label) { (void)label; }

  // Says whom the window shows now. When they keep its page from answering, the user may end it.
  virtual void gaeste(const std::string& label, std::vector<Gast> alle) = 0;

  // Starts to drag a file out of the window into another program; the pointer must be pressed in it.
  virtual base::Result<void> datei_ziehen(const std::string& label, const std::filesystem::path& datei) = 0;

  // Waits for the program that has it, so it is not for the main thread. To be asked only when the user
  // pastes.
  virtual base::Result<Zwischenablage> zwischenablage() = 0;
  // The same for a text with everything that belongs to it; "" when it isn't offered like that. A page gets
  // neither its pictures nor all that its links say.
  virtual base::Result<std::string> kopierter_text(Textart art) = 0;

  // Hands an address, a file or a folder to the system's program for it. Waits a moment to hear whether there
  // is one, so it is not for the main thread.
  virtual base::Result<void> im_system_oeffnen(const std::string& ziel) = 0;

  // Shows a notification of the desktop; plain text. False when the desktop did not take it. Waits for the
  // desktop, so it is not for the main thread.
  virtual bool melden(const std::string& titel, const std::string& text) = 0;

  // Runs the task on the main thread soon. False when the event loop has ended.
  virtual bool posten(std::function<void()> aufgabe) = 0;

  // Serves the windows until the last one is closed and `fertig` agrees. It is asked again after each task.
  virtual base::Result<void> laufen(const std::function<bool()>& fertig = [] { return true; }) = 0;
};

}  // namespace fenster

#include "probe/protokoll.h"

#include <iostream>

#include "base/bytes.h"

namespace probe {
namespace {

struct Zeile {
  base::Json id;
  std::optional<std::string> cmd, scheme, method, path, body;
  base::Json args = base::Json::object();
  std::string window{fenster::hauptfenster};
  std::map<std::string, std::string> headers;
  bool events = false;
  FIELDS(id, cmd, args, window, scheme, method, path, headers, body, events)
  DEFAULTED(id, args, window, headers, events)
  static constexpr bool only_known_keys = true;
};

struct Schemaantwort {
  base::Json id;
  int status;
  std::map<std::string, std::string> headers;
  std::string body;
  FIELDS(id, status, headers, body)
};

// A line holds the whole content, so a stream is read to its end first.
std::string inhalt(const fenster::Antwort& antwort) {
  struct Sammeln : base::Sink {
    bool write(std::string_view stueck) override { return alles += stueck, true; }
    bool open() override { return true; }
    std::string alles;
  } sammeln;
  return antwort.strom ? (antwort.strom(sammeln), std::move(sammeln.alles)) : antwort.koerper;
}

}  // namespace

void Protokoll::schreiben(const std::string& zeile) {
  const std::lock_guard sperre(mutex_);
  aus_ << zeile << std::endl;
}

void Protokoll::antworten(const base::Json& id, std::string_view schluessel, std::string_view json) {
  schreiben("{\"id\":" + id.write() + ",\"" + std::string(schluessel) + "\":" + std::string(json) + "}");
}

void Protokoll::lesen(std::istream& ein) {
  for (std::string text; std::getline(ein, text);)
    if (!text.empty()) zeile_lesen(text);
  std::unique_lock sperre(mutex_);
  beantwortet_.wait_for(sperre, std::chrono::seconds(2), [this] { return offen_ == 0; });
}

void Protokoll::zeile_lesen(const std::string& text) {
  const auto zeile = base::from_json<Zeile>(text);
  if (!zeile) return antworten({}, "err", base::to_json(zeile.error().text()));
  if (zeile->events) return antworten(zeile->id, "events", base::to_json(bildschirm_.ereignisse()));

  fenster::Anfrage anfrage;
  anfrage.fenster = zeile->window;
  if (zeile->cmd) {
    anfrage.methode = "POST";
    anfrage.pfad = "/" + *zeile->cmd;
    anfrage.kopf = {{"Origin", std::string(fenster::eigener_ursprung)}};
    anfrage.koerper = zeile->args.write();
  } else if (zeile->scheme) {
    anfrage.methode = zeile->method.value_or("GET");
    anfrage.pfad = zeile->path.value_or("/");
    if (const size_t frage = anfrage.pfad.find('?'); frage != std::string::npos) {
      anfrage.query = anfrage.pfad.substr(frage + 1);
      anfrage.pfad.resize(frage);
    }
    if (!anfrage.pfad.starts_with('/')) anfrage.pfad.insert(0, "/");
    anfrage.kopf.assign(zeile->headers.begin(), zeile->headers.end());
    auto koerper = base::base64_decode(zeile->body.value_or(""));
    if (!koerper) return antworten(zeile->id, "err", "\"body is no Base64\"");
    anfrage.koerper = std::move(*koerper);
  } else {
    return antworten(zeile->id, "err", "\"neither cmd, scheme nor events\"");
  }

  {
    const std::lock_guard sperre(mutex_);
    ++offen_;
  }
  const fenster::Antworter fertig(
      [this, id = zeile->id, ist_befehl = zeile->cmd.has_value()](const fenster::Antwort& antwort) {
        if (!ist_befehl)
          schreiben(base::to_json(Schemaantwort{id,
                                                antwort.status,
                                                {antwort.kopf.begin(), antwort.kopf.end()},
                                                base::base64_encode(inhalt(antwort))}));
        else if (antwort.status == 200 || antwort.status == 400 || antwort.status == 404)
          antworten(id, antwort.status == 200 ? "ok" : "err", antwort.koerper);
        else
          antworten(id, "err", "\"status " + std::to_string(antwort.status) + "\"");
        const std::lock_guard sperre(mutex_);
        --offen_;
        beantwortet_.notify_all();
      });
  bildschirm_.anfragen(zeile->cmd ? "aufruf" : *zeile->scheme, std::move(anfrage), fertig);
}

}  // namespace probe

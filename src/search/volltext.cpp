#include "search/volltext.h"

#include <xapian.h>

#include <unordered_map>

#include "base/bytes.h"
#include "base/record.h"
#include "search/sprache.h"
#include "search/worte.h"

namespace tamrek_search {
namespace {

// Raised whenever terms or fields below change. An older index starts afresh, one of an unknown form is not
// opened.
constexpr const char *form = "2", *alte_formen = "1";

constexpr size_t max_wort = 40, max_absender = 60;  // bytes; longer ones are no words

// Every field has its own prefix, and the text fields one for each language, since their stems differ.
constexpr const char *feld_schluessel = "Q", *feld_konto = "XK", *feld_sprache = "L", *feld_absender = "A",
                     *feld_betreff_de = "XBD", *feld_text_de = "XTD", *feld_betreff_en = "XBE",
                     *feld_text_en = "XTE";

// What can be read back of a document.
struct Ablage {
  std::string key, account, lang;
  int64_t received_at = 0;
  FIELDS(key, account, lang, received_at)
};

// Terms hold at most 245 bytes, and the ids of some servers are longer.
std::string ganz(const char* feld, std::string_view text) {
  return feld + (text.size() <= 200 ? std::string(text) : "#" + base::hex(base::sha256(text)));
}

SearchError fehler(const Xapian::Error& error) {
  return SearchError::text_index(
      error.get_msg() + (error.get_error_string() ? std::string(": ") + error.get_error_string() : ""));
}

// The engine reports by exceptions; none leaves this file.
template <class F>
auto gefangen(F&& f) -> decltype(f()) {
  try {
    return f();
  } catch (const Xapian::Error& error) {
    return std::unexpected(fehler(error));
  }
}

}  // namespace

struct Volltext::Inneres {
  std::string dir;
  Xapian::WritableDatabase db;
  Xapian::Stem deutsch{"german"}, englisch{"english"};
  uint64_t heap = 0;
  uint64_t offen = 0;  // estimated bytes of the changes that the engine holds in memory
  uint64_t sichtbar = 0;
  bool neu = false;

  void oeffnen(int art) {
    db = Xapian::WritableDatabase();  // lets go of the folder
    db = Xapian::WritableDatabase(dir, art);
    if (db.get_metadata("form").empty() && db.get_doccount() == 0) {
      db.set_metadata("form", form);
      db.commit();
      neu = true;
    }
    sichtbar = db.get_doccount();
    beginnen();
  }
  // What is pending must not be written when the program ends in the middle of it.
  void beginnen() {
    db.begin_transaction();
    offen = 0;
  }
  void schreiben() {
    db.commit_transaction();
    sichtbar = db.get_doccount();
    beginnen();
  }

  // A damaged index starts afresh: it is only a copy of what the store holds, and must keep neither the
  // program from starting nor mail from coming in.
  template <class F>
  Result<void> versuchen(F&& arbeit) {
    return gefangen([&]() -> Result<void> {
      try {
        arbeit();
      } catch (const Xapian::DatabaseCorruptError&) {
        oeffnen(Xapian::DB_CREATE_OR_OVERWRITE);
        arbeit();
      }
      return {};
    });
  }

  void feld(Xapian::Document& ziel, const char* name, const Xapian::Stem& stamm, std::string_view text) {
    // Each word is stemmed and handed over once: the engine is slow with repeated ones.
    std::unordered_map<std::string, Xapian::termcount> worte;
    jedes_wort(text, base::is_alnum, [&](std::string_view wort) {
      if (wort.size() < max_wort) ++worte[base::lower(wort)];
      return true;
    });
    for (const auto& [wort, anzahl] : worte) ziel.add_term(name + stamm(wort), anzahl);
  }
};

Volltext::Volltext(std::unique_ptr<Inneres> inneres) : inneres_(std::move(inneres)) {}
Volltext::Volltext(Volltext&&) noexcept = default;
Volltext& Volltext::operator=(Volltext&&) noexcept = default;
Volltext::~Volltext() = default;

Result<Volltext> Volltext::open(const std::filesystem::path& dir, uint64_t heap) {
  return gefangen([&]() -> Result<Volltext> {
    auto inneres = std::make_unique<Inneres>();
    inneres->dir = dir.string();
    inneres->heap = heap;
    try {
      inneres->oeffnen(Xapian::DB_CREATE_OR_OPEN);
    } catch (const Xapian::DatabaseLockError&) {
      throw;
    } catch (const Xapian::DatabaseError&) {
      // Damaged, or half made when the program was ended while it began.
      inneres->oeffnen(Xapian::DB_CREATE_OR_OVERWRITE);
    }
    if (inneres->db.get_metadata("form") == alte_formen) inneres->oeffnen(Xapian::DB_CREATE_OR_OVERWRITE);
    if (inneres->db.get_metadata("form") != form)
      return std::unexpected(SearchError::text_index("An index exists but the schema does not match."));
    return Volltext(std::move(inneres));
  });
}

Result<void> Volltext::upsert(const Document& document) {
  return inneres_->versuchen([&] {
    const bool englisch = lang::detect(document.subject + " " + document.body) == lang::Sprache::Englisch;
    const Xapian::Stem& stamm = englisch ? inneres_->englisch : inneres_->deutsch;
    const Ablage ablage{document.key, document.account, englisch ? "en" : "de", document.received_at};
    const std::string schluessel = ganz(feld_schluessel, document.key);
    Xapian::Document neu;
    neu.set_data(base::to_json(ablage));
    neu.add_boolean_term(schluessel);
    neu.add_boolean_term(ganz(feld_konto, document.account));
    neu.add_boolean_term(feld_sprache + ablage.lang);
    inneres_->feld(neu, englisch ? feld_betreff_en : feld_betreff_de, stamm, document.subject);
    inneres_->feld(neu, englisch ? feld_text_en : feld_text_de, stamm, document.body);
    jedes_wort(document.sender, base::is_alnum, [&](std::string_view wort) {
      if (wort.size() < max_absender) neu.add_term(feld_absender + base::lower(wort));
      return true;
    });
    inneres_->db.replace_document(schluessel, neu);

    // Written early, but counted only from the next commit on.
    inneres_->offen += 1000 + 60 * neu.termlist_count();
    if (inneres_->offen > inneres_->heap) {
      const uint64_t sichtbar = inneres_->sichtbar;
      inneres_->schreiben();
      inneres_->sichtbar = sichtbar;
    }
  });
}

Result<void> Volltext::remove(std::string_view key) {
  return inneres_->versuchen([&] { inneres_->db.delete_document(ganz(feld_schluessel, key)); });
}

Result<void> Volltext::commit() {
  return inneres_->versuchen([&] { inneres_->schreiben(); });
}

void Volltext::verwerfen() {
  (void)gefangen([&]() -> Result<void> {
    inneres_->db.cancel_transaction();
    inneres_->beginnen();
    return {};
  });
}

Result<void> Volltext::leeren() {
  return gefangen([&]() -> Result<void> {
    inneres_->oeffnen(Xapian::DB_CREATE_OR_OVERWRITE);
    return {};
  });
}

bool Volltext::neu_begonnen() {
  return std::exchange(inneres_->neu, false);
}

uint64_t Volltext::doc_count() const {
  return inneres_->sichtbar;
}

}  // namespace tamrek_search

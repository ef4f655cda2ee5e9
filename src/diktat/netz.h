#pragma once

#include <optional>

#include "base/record.h"
#include "base/result.h"
#include "diktat/gewichte.h"

namespace tamrek_diktat {

// What a model says about its size.
struct Aufbau {
  uint32_t num_mel_bins = 0, d_model = 0, vocab_size = 0;
  uint32_t encoder_layers = 0, encoder_attention_heads = 0, encoder_ffn_dim = 0;
  uint32_t decoder_layers = 0, decoder_attention_heads = 0, decoder_ffn_dim = 0;
  uint32_t max_target_positions = 0;
  std::optional<std::vector<int64_t>> suppress_tokens;
  FIELDS(num_mel_bins, d_model, vocab_size, encoder_layers, encoder_attention_heads, encoder_ffn_dim,
         decoder_layers, decoder_attention_heads, decoder_ffn_dim, max_target_positions, suppress_tokens)
};

// A Whisper network: the listener turns a window of sound into memories, the writer asks them for one piece
// of text after the other.
class Netz {
public:
  static base::Result<Netz> bauen(Gewichte gewichte, const Aufbau& aufbau);

  // What is known of one window: what was heard, and all that was written about it.
  struct Mitschrift {
    struct Schicht {
      std::vector<float> gehoert_k, gehoert_v, geschrieben_k, geschrieben_v;
    };
    std::vector<Schicht> schichten;
    std::vector<float> zuletzt;  // what the writer thinks after the last piece
    size_t laenge = 0;           // pieces written
  };

  Mitschrift hoeren(Kerne& kerne, const float* bilder) const;  // fenster_bilder of them
  base::Result<void> schreiben(Kerne& kerne, Mitschrift& mitschrift, uint32_t stueck) const;
  std::vector<float> naechstes(Kerne& kerne, const Mitschrift& mitschrift) const;  // a logit for each piece

private:
  struct Aufmerksamkeit {
    Norm norm;
    Linear q, k, v, ergebnis;
  };
  struct Schicht {
    Aufmerksamkeit selbst;
    std::optional<Aufmerksamkeit> gehoert;  // the writer's
    Norm norm;
    Linear hin, zurueck;
  };
  struct Leser;

  explicit Netz(Gewichte gewichte) : gewichte_(std::move(gewichte)) {}
  static void nachdenken(Kerne& kerne, const Schicht& schicht, std::vector<float>& x, size_t zeilen);

  Gewichte gewichte_;  // what the matrices point into
  size_t breite_ = 0, hoerkoepfe_ = 0, schreibkoepfe_ = 0;
  Linear erste_faltung_, zweite_faltung_;
  std::vector<Schicht> hoerer_, schreiber_;
  Norm gehoert_, geschrieben_;
  Linear stuecke_;
  Matrix plaetze_;
};

}  // namespace tamrek_diktat

import { speicher } from "../../grund/speicher";
import { gaeste, type Gast } from "./gaeste";

/** The plugin's page that stands beside the view; null: none. */
export const gezeigtesWerkzeug = speicher<Gast | null>(null);

// It goes together with its plugin.
gaeste.horche(() =>
  gezeigtesWerkzeug.setze(
    (alt) => gaeste.lies().find((g) => g.plugin === alt?.plugin && g.id === alt.id) ?? null,
  ),
);

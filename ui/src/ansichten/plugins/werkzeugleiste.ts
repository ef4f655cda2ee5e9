import { speicher } from "../../grund/speicher";
import type { Gast } from "./gaeste";

/** The plugin's page that stands beside the view; null: none. */
export const gezeigtesWerkzeug = speicher<Gast | null>(null);

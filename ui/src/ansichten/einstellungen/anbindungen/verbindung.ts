// Connections to company systems while they are being edited.

import type { Anbindungswerkzeug, Verbindung } from "../../../typenDienste";

const UMLAUTE: Record<string, string> = { ä: "ae", ö: "oe", ü: "ue", ß: "ss" };

/** "Kundenregister Süd" → "kundenregister_sued", and with a number when that is taken. */
export function kennungAus(name: string, vergeben: readonly string[]): string {
  const stamm =
    name
      .toLowerCase()
      .replace(/[äöüß]/g, (z) => UMLAUTE[z]!)
      .replace(/[^a-z0-9]+/g, "_")
      .replace(/^_|_$/g, "")
      .slice(0, 60) || "system";
  let kennung = stamm;
  for (let n = 2; vergeben.includes(kennung); n++) kennung = `${stamm}_${n}`;
  return kennung;
}

export function neueVerbindung(protokoll: Verbindung["protokoll"]): Verbindung {
  return {
    kennung: "",
    name: "",
    art: protokoll === "mcp" ? "rag" : "crm",
    protokoll,
    basisUrl: "",
    aktiv: true,
    httpErlaubt: false,
    schluesselHeader: protokoll === "mcp" ? "Authorization" : "X-API-Key",
    bearer: protokoll === "mcp",
    werkzeuge: [],
    revision: 0,
  };
}

/** The schema that belongs to the place-holders of a request: a text for each, those in path and body required. */
export function schemaAus({
  pfad,
  parameter,
  rumpf,
}: Pick<Anbindungswerkzeug, "pfad" | "parameter" | "rumpf">): Record<string, unknown> {
  const noetig = [
    ...[...pfad.matchAll(/(?:^|\/)\{([^{}/]+)\}(?=\/|$)/g)].map((m) => m[1]!),
    ...[...JSON.stringify(rumpf ?? null).matchAll(/"\{\{([^{}"]+)\}\}"/g)].map((m) => m[1]!),
  ];
  const alle = new Set([...noetig, ...Object.values(parameter)]);
  return {
    type: "object",
    properties: Object.fromEntries([...alle].map((name) => [name, { type: "string" }])),
    ...(noetig.length > 0 && { required: [...new Set(noetig)] }),
    additionalProperties: false,
  };
}

export function neuesWerkzeug(vorhandene: readonly Anbindungswerkzeug[]): Anbindungswerkzeug {
  return {
    kennung: kennungAus(
      "werkzeug",
      vorhandene.map((w) => w.kennung),
    ),
    beschreibung: "",
    aktiv: true,
    wirkung: "lesen",
    schema: schemaAus({ pfad: "", parameter: {}, rumpf: null }),
    methode: "GET",
    pfad: "",
    parameter: {},
    rumpf: null,
    ergebnisPfad: "",
    quellen: null,
    remoteName: "",
    remoteStand: "",
  };
}

/** What the server offers now. Tools that the user has decided about stay as they were decided. */
export function nimmAngebot(
  angebot: readonly Anbindungswerkzeug[],
  bisher: readonly Anbindungswerkzeug[],
): Anbindungswerkzeug[] {
  const kennungen = bisher.map((w) => w.kennung);
  return angebot.map((neu) => {
    const alt = bisher.find((w) => w.remoteName === neu.remoteName);
    if (alt)
      return {
        ...neu,
        kennung: alt.kennung,
        aktiv: alt.aktiv,
        wirkung: alt.wirkung,
        ergebnisPfad: alt.ergebnisPfad,
        quellen: alt.quellen,
      };
    const kennung = kennungAus(neu.remoteName, kennungen);
    kennungen.push(kennung);
    return { ...neu, kennung };
  });
}

/** "suche=wort" in each line: the query parameter and the argument that it gets. */
export const alsZeilen = (parameter: Record<string, string>): string =>
  Object.entries(parameter)
    .map(([name, argument]) => (name === argument ? name : `${name}=${argument}`))
    .join("\n");

export function ausZeilen(text: string): Record<string, string> {
  const parameter: Record<string, string> = {};
  for (const zeile of text.split("\n")) {
    const [name, argument] = zeile.split("=", 2).map((t) => t.trim());
    if (name) parameter[name] = argument || name;
  }
  return parameter;
}

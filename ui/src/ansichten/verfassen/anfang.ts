// What a compose window starts with: recipients, subject, signature and quotation.

import { Ablehnung } from "../../aufruf";
import { befehle } from "../../befehle";
import { beginntMit, hieltAn, kamDurch } from "../../grund/haltemarke";
import { bereinigen, merkeRein, ohneInnereBilder } from "../../grund/reinigen";
import { mitInnerenStilen } from "../../grund/stile";
import { absatzHtml, textAusHtml } from "../../grund/text";
import { vollesDatum, zeitraum } from "../../grund/zeit";
import { fortzusetzen } from "../../teile/schreiben/fortsetzen";
import { zeilenAlsText } from "../../teile/schreiben/zwischenablage";
import type { Adresse, Entwurf, Nachrichtansicht, NachrichtVoll, Signatur, Zitat } from "../../typen";
import { alsEintrag } from "../../grund/namen";
import { adresseVon, zerlege } from "./empfaenger";
import { alsInsel, vorgabe } from "./signatur";

export function mitKuerzel(kuerzel: "AW" | "WG", betreff: string): string {
  return betreff.toUpperCase().startsWith(`${kuerzel}:`) ? betreff : `${kuerzel}: ${betreff}`.trim();
}

/** So many lines of a paragraph the page lays out in a moment. */
const ZEILEN = 200;

/** A paragraph of a letter in plain text, with its blanks. A long one gets parts, which looks the same. */
function absatz(roh: string): string {
  const text = zeilenAlsText(roh);
  const zeilen = text.split("\n");
  if (zeilen.length <= ZEILEN) return absatzHtml(text);
  const teile = Array.from({ length: Math.ceil(zeilen.length / ZEILEN) }, (_, i) =>
    absatzHtml(zeilen.slice(i * ZEILEN, (i + 1) * ZEILEN).join("\n")).replace(
      /^<p>(.*)<\/p>$/s,
      "<div>$1</div>",
    ),
  );
  return `<div style="margin: 1em 0">${teile.join("")}</div>`;
}

function inhalt(n: NachrichtVoll): string {
  if (!n.html) return merkeRein(n.body.map(absatz).join(""));
  if (hieltAn(n.html)) return merkeRein(absatz(textAusHtml(n.html))); // as it was shown
  // Perhaps nobody has opened it yet, and it holds this window as it would have held the other.
  beginntMit(n.html);
  const rein = bereinigen(ohneInnereBilder(mitInnerenStilen(n.html)));
  kamDurch(n.html);
  return rein;
}

/** What is too long to be quoted lies beside the letter as a file. */
const GEHT_WEITER = "<p>[Die Nachricht geht hier noch weiter. Sie liegt als Datei ganz bei.]</p>";

/** When and where somebody is invited: the text of an invitation need not say it. */
function einladung({ anlass }: Nachrichtansicht): string {
  if (!anlass?.einladung || anlass.einladung === "antwort" || anlass.start === null) return "";
  // It was written by others. Further lines would pass for the user's own.
  const wo = anlass.ort ? `\nWo: ${anlass.ort.replace(/\s+/g, " ")}` : "";
  return absatzHtml(`Wann: ${zeitraum(anlass.start, anlass.ende)}${wo}`);
}

function zitat(n: Zitat, modus: Entwurf["modus"]): string {
  const kopf =
    modus === "weiterleiten"
      ? absatzHtml(n.kopf) + einladung(n)
      : absatzHtml(`Am ${vollesDatum(n.receivedAt)} schrieb ${n.fromLabel || n.fromEmail}:`);
  return `<p></p>${kopf}<blockquote data-qd-zitat>${inhalt(n)}${n.teile > 1 ? GEHT_WEITER : ""}</blockquote>`;
}

const GRUSS =
  /^(?:(?:mit )?(?:\p{L}+en? ){0,3}gr[uü](?:ß|ss)e?n?(?!\p{L})|(?:\p{L}+ ){0,2}(?:regards|wishes)(?!\p{L})|(?:mfg|lg|vg|hochachtungsvoll|herzlichst)(?!\p{L}))/iu;
const istGruss = (zeile: string): boolean => zeile.length < 60 && GRUSS.test(zeile);

/** A prepared text may end with a greeting of its own, and with the name below it. */
export function endetMitGruss(html: string): boolean {
  const zeilen = html
    .replace(/<br[^>]*>|<\/(?:p|div|li)\s*>/gi, "\n")
    .replace(/<[^>]*>/g, "")
    .split("\n")
    .map((zeile) => zeile.trim())
    .filter(Boolean);
  return zeilen.slice(-4).some(istGruss);
}

const worte = (text: string): string => ` ${(text.match(/[\p{L}\d]+/gu) ?? []).join(" ")} `;

/** A prepared text without its closing, when the signature below begins with just that. */
export function ohneSchluss(html: string, signatur: string): string {
  const zeilen = html.split(/(?<=<br[^>]*>|<\/(?:p|div|li)\s*>)/i);
  const ab = zeilen.findLastIndex((zeile) => istGruss(zeile.replace(/<[^>]*>/g, "").trim()));
  const schluss = worte(textAusHtml(zeilen.slice(ab).join("")));
  if (ab < 1 || !worte(signatur).startsWith(schluss)) return html;
  return bereinigen(zeilen.slice(0, ab).join("")).replace(/(<p><\/p>)+$/, "");
}

/** Between a prepared text and the signature. */
async function gruss(an: string, konto: string): Promise<string> {
  const wer = zerlege(an)[0];
  const anrede = wer ? await befehle.anrede({ adresse: adresseVon(wer), konto }).catch(() => null) : null;
  return `<p></p><p>${anrede?.anrede === "du" ? "Viele Grüße" : "Mit freundlichen Grüßen"}</p>`;
}

async function ladeNachricht(id: string, konto: string): Promise<Zitat> {
  const n = await befehle.nachricht_zitieren({ id, konto });
  if (!n) throw new Ablehnung("Die Nachricht liegt hier nicht mehr.");
  return n;
}

async function fuehreFort(e: Entwurf, konto: string): Promise<Entwurf> {
  const {
    nachricht: n,
    fassung,
    beantwortet,
    verweise,
  } = await befehle.entwurf_oeffnen({ id: e.mailId, konto });
  return {
    ...e,
    konto,
    mailId: n.id,
    mailKonto: konto,
    mailFassung: fassung,
    beantwortet,
    verweise,
    fertig: true,
    an: n.anListe.map(alsEintrag).join(", "),
    cc: n.ccListe.map(alsEintrag).join(", "),
    bcc: n.bccListe.map(alsEintrag).join(", "),
    betreff: n.subject,
    html: fortzusetzen(inhalt(n)),
  };
}

const einzeilig = (text: string) => text.replace(/\s+/g, " ").trim();

const wem = (leute: readonly Adresse[]) =>
  leute
    .map(({ email }) => email.toLowerCase())
    .sort()
    .join();

/** The draft of a prepared answer, as it is now; null when it has gone. */
async function vorbereiteter({ vorbereitet: v }: Entwurf) {
  const da = v && (await befehle.entwurf_oeffnen({ id: v.id, konto: v.konto }).catch(() => null));
  if (!da) return null;
  const { id, body, anListe, ccListe, bccListe, hasAttachments } = da.nachricht;
  return {
    stelle: { ...v, id, fassung: da.fassung },
    /** It says what an answer with that text would say. */
    sagtDasselbe: (an: readonly Adresse[]) =>
      einzeilig(body.join(" ")).startsWith(einzeilig(v.text)) &&
      wem([...anListe, ...ccListe, ...bccListe]) === wem(an) &&
      !hasAttachments,
  };
}

/** Completes what the opener of the window has given; what it has given stays. */
export async function vervollstaendige(
  e: Entwurf,
  alleSignaturen: Promise<readonly Signatur[]>,
): Promise<Entwurf> {
  if (e.fertig) return e;
  const konto = e.konto || (await befehle.konto_aktuell()) || "";
  if (e.modus === "entwurf" && e.mailId) return fuehreFort(e, konto);
  const [n, wer, signaturen, vorbereitet] = await Promise.all([
    e.mailId ? ladeNachricht(e.mailId, konto) : null,
    e.mailId && (e.modus === "antwort" || e.modus === "allen")
      ? befehle.antwort_empfaenger({ id: e.mailId, konto, allen: e.modus === "allen" })
      : null,
    alleSignaturen,
    vorbereiteter(e),
  ]);
  // The user may have gone on with it, and it may have files that the text alone doesn't bring.
  if (vorbereitet && !vorbereitet.sagtDasselbe(wer?.an ?? []))
    return fuehreFort(
      { ...e, vorbereitet: undefined, modus: "entwurf", mailId: vorbereitet.stelle.id },
      konto,
    );
  // It has another id when it was filed meanwhile.
  const fertig = {
    ...e,
    konto,
    mailId: n?.id ?? "",
    mailKonto: konto,
    // One that has gone stays named, too: perhaps it was sent, so the user is asked before he sends it again.
    vorbereitet: vorbereitet?.stelle ?? e.vorbereitet,
    fertig: true,
  };

  if (n && e.modus === "weiterleiten") fertig.betreff = mitKuerzel("WG", n.subject);
  if (wer) {
    fertig.an = e.an || wer.an.map(alsEintrag).join(", ");
    fertig.cc = e.cc || wer.cc.map(alsEintrag).join(", ");
    fertig.verweise = wer.verweise;
    // A prepared answer brings a subject of its own.
    if (n && !e.html) fertig.betreff = mitKuerzel("AW", n.subject);
  }
  if (n && n.teile > 1)
    fertig.anlagen = [...(e.anlagen ?? []), await befehle.anlage_aus_nachricht({ id: n.id, konto })];
  const signatur = vorgabe(signaturen, konto, e.modus);
  const darunter = signatur ? textAusHtml(signatur.html) : "";
  const gruesst = endetMitGruss(e.html) || darunter.split("\n").some(istGruss);
  const ende = n && !gruesst ? await gruss(fertig.an, konto) : "";
  const text = e.html ? ohneSchluss(bereinigen(e.html), darunter) + ende : "<p></p>";
  fertig.html = text + (signatur ? `<p></p>${alsInsel(signatur.html)}` : "") + (n ? zitat(n, e.modus) : "");
  return fertig;
}

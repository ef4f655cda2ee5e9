import { befehle } from "../../befehle";
import { erklaere } from "../../grund/gruende";
import { groesse, klassen } from "../../grund/text";
import { dateiikone } from "../../teile/dateiikone";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import type { Anlage as Datei, UebernahmeAnhang } from "../../typen";
import { istZeigbar, zeigeAnhang, zeigeAnlage } from "../betrachter/betrachter";
import { speichereAnhang } from "../dateiwahl/speichern";
import type { Uebernahmestand } from "./uebernahme";
import "../../teile/Anhaenge.css";
import "./Anlagen.css";

const ZUSTAND: Record<UebernahmeAnhang["zustand"], string | null> = {
  offen: "wartet",
  holt: "wird geholt",
  bereit: null,
  fehler: "fehlt",
  verworfen: "geht nicht mit",
};

/** What the message carries: fetched attachments first, in the order in which they are sent. */
export function Anlagen({
  uebernahme,
  anlagen,
  kommend,
  fehlend,
  herkunft,
  onEntfernen,
  onVerzicht,
}: {
  uebernahme: Uebernahmestand;
  anlagen: readonly Datei[];
  /** Names of files that the program is still taking. */
  kommend: readonly string[];
  /** Names of files that never arrived. The letter waits until they are attached anew and these taken out. */
  fehlend: readonly string[];
  /** The message whose attachments are fetched, as far as it is known. */
  herkunft: { id: string; konto: string } | null;
  onEntfernen: (anlage: Datei) => void;
  onVerzicht: (name: string) => void;
}) {
  const { wert, fehler, tu, verwirf, nimmDoch, verzichte } = uebernahme;
  const klagen = [
    fehler,
    wert?.klage,
    ...(wert?.anhaenge ?? []).map((a) => a.klage && `${a.name}: ${erklaere(a.klage).satz}`),
  ];
  const gescheitert = wert?.anhaenge.some((a) => a.zustand === "fehler");
  return (
    <section className="qd-anlagen" aria-label="Anhänge">
      {wert?.anhaenge.map((a, i) => (
        <Anlage
          key={a.anhang}
          name={a.name}
          bytes={a.groesse}
          zustand={ZUSTAND[a.zustand]}
          art={a.zustand}
          onZeigen={
            herkunft
              ? () => zeigeAnhang({ ...herkunft, anhang: a.anhang, name: a.name }, speichereAnhang)
              : undefined
          }
          onEntfernen={a.zustand === "verworfen" ? undefined : () => verwirf(i)}
          onDoch={a.zustand === "verworfen" && nimmDoch ? () => nimmDoch(i) : undefined}
        />
      ))}
      {anlagen.map((a) => (
        <Anlage
          key={a.marke}
          name={a.name}
          bytes={a.groesse}
          zustand={null}
          onZeigen={() => zeigeAnlage(a)}
          onEntfernen={() => onEntfernen(a)}
        />
      ))}
      {kommend.map((name, i) => (
        <Anlage key={`${i}/${name}`} name={name} bytes={0} zustand="wird angehängt" art="holt" />
      ))}
      {fehlend.map((name, i) => (
        <Anlage
          key={`${fehlend.slice(i).filter((n) => n === name).length}/${name}`}
          name={name}
          bytes={0}
          zustand="fehlt, bitte neu anhängen"
          art="fehler"
          onEntfernen={() => onVerzicht(name)}
        />
      ))}
      {klagen.filter(Boolean).map((text) => (
        <p key={text} className={klassen(text === wert?.klage ? "qd-schwach" : "qd-fehlertext")}>
          {text}
        </p>
      ))}
      {verzichte && (
        <Knopf klein onClick={verzichte}>
          Ohne diese Anhänge weiter
        </Knopf>
      )}
      {gescheitert && wert && (
        <Knopf klein onClick={() => tu(() => befehle.weiterleitung_erneut({ marke: wert.marke }))}>
          Noch einmal versuchen
        </Knopf>
      )}
    </section>
  );
}

function Anlage({
  name,
  bytes,
  zustand,
  art,
  onZeigen,
  onEntfernen,
  onDoch,
}: {
  name: string;
  bytes: number;
  zustand: string | null;
  art?: UebernahmeAnhang["zustand"];
  onZeigen?: () => void;
  onEntfernen?: () => unknown;
  onDoch?: () => unknown;
}) {
  const holt = art === "holt" || art === "offen";
  return (
    <span
      className={klassen("qd-anhang qd-anlage", holt && "qd-holt", art && `qd-anlage-${art}`)}
      title={name}
    >
      <Ikone name={holt ? "circle-notch" : art === "fehler" ? "warning-circle" : dateiikone(name)} />
      {onZeigen && istZeigbar(name) ? (
        <button type="button" onClick={onZeigen}>
          {name}
        </button>
      ) : (
        <span>{name}</span>
      )}
      <small>{zustand ?? groesse(bytes)}</small>
      {onEntfernen && <Symbolknopf symbol="x" titel="Aus der Liste nehmen" onClick={onEntfernen} />}
      {onDoch && <Symbolknopf symbol="arrow-u-up-left" titel="Doch mitschicken" onClick={onDoch} />}
    </span>
  );
}

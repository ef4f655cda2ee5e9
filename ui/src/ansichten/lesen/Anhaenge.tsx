import { useEffect, useRef, useState, type MouseEvent } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import type { Aktionen } from "../../teile/aktionen";
import { groesse, klassen } from "../../grund/text";
import { unter, verfolge } from "../../grund/zeiger";
import { dateiikone } from "../../teile/dateiikone";
import { Ikone } from "../../teile/Ikone";
import { Knopf, Symbolknopf, useArbeit } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import type { Anhang, NachrichtVoll } from "../../typen";
import { istZeigbar, zeigeAnhang } from "../betrachter/betrachter";
import { bearbeitbar, bearbeite, dateimenue, ladeEditor } from "../bearbeiten/bearbeiten";
import { speichereAnhang } from "../dateiwahl/speichern";
import "../../teile/Anhaenge.css";

interface Ziel {
  name: string;
  bearbeite: () => void;
  oeffne: () => void;
  speichere: () => void;
}

const AKTIONEN: Aktionen<Ziel> = [
  { name: "oeffnen", text: "Öffnen", symbol: "arrow-square-out", tu: (z) => z.oeffne() },
  { name: "speichern", text: "Speichern unter …", symbol: "floppy-disk", tu: (z) => z.speichere() },
  {
    name: "bearbeiten",
    text: "Bearbeiten",
    symbol: "pencil-simple",
    geht: (z) => bearbeitbar(z.name),
    tu: (z) => z.bearbeite(),
  },
];

interface Klage {
  text: string;
  /** For what can't be opened here. */
  speichere?: () => Promise<void>;
}

export function Anhaenge({ n, konto }: { n: NachrichtVoll; konto: string }) {
  const [klagen, setKlagen] = useState<Record<string, Klage | null>>({});
  useEffect(ladeEditor, []);
  if (!n.anhaenge.length) return null;
  return (
    <section className="qd-anhaenge" aria-label="Anhänge">
      {n.anhaenge.map((a) => (
        <Marke
          key={a.id}
          a={a}
          bezug={{ id: n.id, konto }}
          klage={(k) =>
            setKlagen((alle) => ({ ...alle, [a.id]: k && { ...k, text: `${a.name}: ${k.text}` } }))
          }
        />
      ))}
      {Object.values(klagen).map(
        (k) =>
          k && (
            <p key={k.text} className="qd-fehlertext" role="alert">
              {k.text}
              {k.speichere && (
                <Knopf klein onClick={k.speichere}>
                  Speichern unter …
                </Knopf>
              )}
            </p>
          ),
      )}
    </section>
  );
}

function Marke({
  a,
  bezug,
  klage,
}: {
  a: Anhang;
  bezug: { id: string; konto: string };
  klage: (k: Klage | null) => void;
}) {
  const [arbeitet, arbeite] = useArbeit(true);
  const angaben = { ...bezug, anhang: a.id, name: a.name };
  // Pressing the button already fetches the file, so that it is there when the drag begins.
  const bereit = useRef<Promise<string> | null>(null);

  const oeffne = async () => {
    klage(null);
    try {
      await befehle.anhang_oeffnen(angaben);
    } catch (e) {
      klage({ text: fehlertext(e), speichere: () => speichereAnhang(angaben) });
    }
  };
  const ziehe = async () => {
    try {
      bereit.current ??= befehle.anhang_bereitstellen(angaben);
      await befehle.anhang_ziehen({ pfad: await bereit.current });
    } catch (grund) {
      bereit.current = null;
      klage({ text: fehlertext(grund) });
    }
  };
  const ziel: Ziel = {
    name: a.name,
    bearbeite: () => arbeite(() => bearbeite(() => befehle.bearbeitung_beginnen(angaben))),
    oeffne: () => arbeite(oeffne),
    speichere: () => arbeite(() => speichereAnhang(angaben)),
  };
  const menue = (e: MouseEvent) => zeigeMenue(e, dateimenue(AKTIONEN, ziel));
  return (
    <div className="qd-anhang-paar" onContextMenu={menue}>
      <button
        type="button"
        className={klassen("qd-anhang", arbeitet && "qd-holt")}
        title={`${a.name}\n${groesse(a.groesse)}`}
        draggable
        aria-disabled={arbeitet || undefined}
        onPointerDown={() => {
          if (bereit.current) return;
          const holt = befehle.anhang_bereitstellen(angaben);
          bereit.current = holt;
          // A failure matters only when the file is really dragged; then it is tried again.
          holt.catch(() => (bereit.current = null));
        }}
        onDragStart={(e) => {
          const knopf = e.currentTarget;
          const halt = verfolge(e, (maus) => {
            if (knopf.contains(unter(maus))) return;
            halt();
            void ziehe();
          });
        }}
        onClick={() =>
          !arbeitet && (istZeigbar(a.name) ? zeigeAnhang(angaben, speichereAnhang) : ziel.oeffne())
        }
      >
        <Ikone name={arbeitet ? "circle-notch" : dateiikone(a.name)} />
        <span>{a.name}</span>
        <small>{groesse(a.groesse)}</small>
      </button>
      <Symbolknopf symbol="caret-down" titel={`Mehr zu ${a.name}`} beschaeftigt={arbeitet} onClick={menue} />
    </div>
  );
}

import { useRef, useState, type DragEvent } from "react";
import { fehlertext } from "../../aufruf";
import { befehle } from "../../befehle";
import { groesse, klassen } from "../../grund/text";
import { Ikone } from "../../teile/Ikone";
import { useArbeit } from "../../teile/Knopf";
import type { Anhang, NachrichtVoll } from "../../typen";
import "./Anhaenge.css";

const IKONEN: [RegExp, string][] = [
  [/\.pdf$/i, "file-pdf"],
  [/\.(docx?|docm|odt|rtf)$/i, "file-doc"],
  [/\.(xlsx?|xlsm|ods|csv)$/i, "file-xls"],
  [/\.(pptx?|odp)$/i, "file-ppt"],
  [/\.(png|jpe?g|gif|bmp|webp|svg|heic)$/i, "file-image"],
  [/\.(mp4|m4v|webm|ogv|mov)$/i, "file-video"],
  [/\.(zip|7z|rar|gz|tar)$/i, "file-zip"],
  [/\.(eml|msg)$/i, "envelope-simple"],
  [/\.(ics|vcf)$/i, "calendar-blank"],
  [/\.txt$/i, "file-text"],
];

export function dateiikone(name: string): string {
  return IKONEN.find(([muster]) => muster.test(name))?.[1] ?? "file";
}

export function Anhaenge({ n, konto }: { n: NachrichtVoll; konto: string }) {
  const [klagen, setKlagen] = useState<Record<string, string>>({});
  if (!n.anhaenge.length) return null;
  return (
    <section className="qd-anhaenge" aria-label="Anhänge">
      {n.anhaenge.map((a) => (
        <Marke
          key={a.id}
          a={a}
          bezug={{ id: n.id, konto }}
          klage={(text) => setKlagen((alle) => ({ ...alle, [a.id]: text ? `${a.name}: ${text}` : "" }))}
        />
      ))}
      {Object.values(klagen)
        .filter(Boolean)
        .map((text) => (
          <p key={text} className="qd-fehlertext" role="alert">
            {text}
          </p>
        ))}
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
  klage: (text: string) => void;
}) {
  const [arbeitet, arbeite] = useArbeit();
  const angaben = { ...bezug, anhang: a.id, name: a.name };
  // Pressing the button already fetches the file, so that it is there when the drag begins.
  const bereit = useRef<Promise<string> | null>(null);

  const oeffne = async () => {
    klage("");
    try {
      await befehle.anhang_oeffnen(angaben);
    } catch (e) {
      klage(fehlertext(e));
    }
  };
  const ziehe = async (e: DragEvent) => {
    e.preventDefault();
    try {
      bereit.current ??= befehle.anhang_bereitstellen(angaben);
      await befehle.anhang_ziehen({ pfad: await bereit.current });
    } catch (grund) {
      bereit.current = null;
      klage(fehlertext(grund));
    }
  };
  return (
    <button
      type="button"
      className={klassen("qd-anhang", arbeitet && "qd-holt")}
      title={`${a.name}\n${groesse(a.groesse)}`}
      draggable
      disabled={arbeitet}
      onPointerDown={() => {
        if (bereit.current) return;
        const holt = befehle.anhang_bereitstellen(angaben);
        bereit.current = holt;
        // A failure matters only when the file is really dragged; then it is tried again.
        holt.catch(() => (bereit.current = null));
      }}
      onDragStart={ziehe}
      onClick={() => arbeite(oeffne)}
    >
      <Ikone name={arbeitet ? "circle-notch" : dateiikone(a.name)} />
      <span>{a.name}</span>
      <small>{groesse(a.groesse)}</small>
    </button>
  );
}

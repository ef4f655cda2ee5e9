import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { frage } from "../../teile/Dialog";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leer } from "../../teile/Zustand";
import type { Regel } from "../../typen";
import { kann, postfaecher } from "../../zustand/postfach";
import { Abschnitt } from "../../teile/Abschnitt";

export function Regeln() {
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  if (konten?.length === 0)
    return <Leer symbol="funnel">Regeln gibt es mit einem verbundenen Postfach.</Leer>;
  return konten
    ?.filter((k) => kann(k.adresse, "rules"))
    .map((k) => <Postfachregeln key={k.adresse} konto={k.adresse} />);
}

function Postfachregeln({ konto }: { konto: string }) {
  const regeln = useLaden(konto, () => befehle.regeln({ konto }));
  const ordner = useSpeicher(postfaecher, (p) => p.ordner[konto]);
  const loesche = async (r: Regel) => {
    const antwort = await frage({
      titel: `Regel „${r.name}“ löschen?`,
      text: "Neue Nachrichten bleiben dann im Posteingang. Was schon einsortiert ist, bleibt, wo es ist.",
      ja: "Regel löschen",
      gefahr: true,
    });
    if (antwort !== "ja") return;
    try {
      await befehle.regel_loeschen({ konto, id: r.id });
    } catch (e) {
      meldeFehler(e);
    }
    regeln.neu();
  };
  return (
    <Abschnitt titel={konto}>
      <Fehlerleiste text={regeln.fehler} onErneut={regeln.neu} />
      {!regeln.wert && regeln.laedt && <Gerippe zeilen={3} />}
      {regeln.wert?.length === 0 && (
        <p className="qd-schwach">
          Keine Regeln. Eine neue entsteht aus einer Nachricht: Rechtsklick → „Regel aus Absender …“.
        </p>
      )}
      {regeln.wert?.map((r) => (
        <div key={r.id} className="qd-konto">
          <div>
            <strong>{r.name || "(ohne Namen)"}</strong>
            {!r.aktiv && <span className="qd-etikett">aus</span>}
            <small>
              {[
                r.von.length > 0 && `von ${r.von.join(", ")}`,
                r.ziel && `→ ${ordner?.find((o) => o.id === r.ziel)?.name ?? "ein anderer Ordner"}`,
              ]
                .filter(Boolean)
                .join(" ") || "Bedingungen stehen beim Anbieter."}
            </small>
          </div>
          <Knopf klein onClick={() => loesche(r)}>
            Löschen …
          </Knopf>
        </div>
      ))}
    </Abschnitt>
  );
}

import { useEffect, useMemo } from "react";
import { befehle } from "../../befehle";
import { mitDenTasten, oeffneNachricht } from "../../teile/fenster";
import { menueAus, tasteAus } from "../../teile/aktionen";
import { useSpeicher } from "../../grund/speicher";
import { klassen, mehrzahl, streichungen, zahl } from "../../grund/text";
import { useHeute, zeitgruppe } from "../../grund/zeit";
import { Liste } from "../../teile/Liste";
import { Listenkopf } from "../../teile/Listenkopf";
import { zeigeMenue } from "../../teile/Menue";
import { Fehlerleiste, Gerippe, Ladebalken, Leer, useVerzoegert } from "../../teile/Zustand";
import type { Antwortart, Nachricht, Rolle } from "../../typen";
import type { Einschaetzungsmarke } from "../../typenDienste";
import { useNamen } from "../../zustand/namen";
import { postfaecher } from "../../zustand/postfach";
import { postausgang } from "../postausgang/auftraege";
import { Kategoriemarken } from "../lesen/Kategorien";
import { halteBereit } from "../post/detail";
import { ladeKategorien } from "../post/kategorienliste";
import { ladeListe } from "../post/liste";
import { liste, offen } from "../post/stand";
import { antworte, NACHRICHTAKTIONEN, type Zeilenpost } from "../lesen/nachrichtaktionen";
import { absenderZeile, empfaengerZeile, GRUPPENHOEHE, Marke, Postzeile, useZeilenhoehe } from "./Postzeile";
import { ziehe } from "../baum/ziehen";

const HOECHSTENS = 10_000;

const VOR_DEM_ABGLEICH = "Die Nachrichten kommen mit dem ersten Abgleich.";

const ANTWORT: Record<Antwortart, [ikone: string, titel: string]> = {
  geantwortet: ["arrow-bend-up-left", "Beantwortet"],
  allen: ["arrow-bend-double-up-left", "Allen geantwortet"],
  weitergeleitet: ["arrow-bend-up-right", "Weitergeleitet"],
};

export function Nachrichtenliste() {
  const l = useSpeicher(liste);
  const hoehe = useZeilenhoehe();
  const heute = useHeute();
  const eintraege = useMemo(() => mitGruppen(l?.zeilen ?? [], heute), [l?.zeilen, heute]);
  const gewaehlt = useSpeicher(offen);
  const ordner = useSpeicher(postfaecher, (p) =>
    l ? p.ordner[l.konto]?.find((o) => o.id === l.ordner) : undefined,
  );
  const ohneOrdner = useSpeicher(postfaecher, (p) => p.aktuell !== null && p.ordner[p.aktuell]?.length === 0);
  // Somebody's first day: then the server has none either.
  const ohneNachrichten = useSpeicher(postfaecher, (p) => {
    const alle = (l && p.ordner[l.konto]) ?? [];
    return alle.every((o) => o.total === 0) && alle.some((o) => o.onlineTotal > 0);
  });

  useEffect(() => {
    void ladeKategorien();
  }, []);

  if (!l && ohneOrdner) return <Leer symbol="tray">{VOR_DEM_ABGLEICH}</Leer>;
  if (!l) return <Gerippe zeilen={10} hoch />;
  const post = (n: Nachricht): Zeilenpost => ({ ...n, konto: l.konto, ordner: l.ordner });
  const entwuerfe = ordner?.role === "drafts";
  const waehle = (n: Nachricht) => offen.setze({ id: n.id, konto: l.konto });
  const oeffne = (n: Nachricht) =>
    mitDenTasten(async () => {
      // Other programs file letters there, too.
      const da = entwuerfe && (await befehle.message({ id: n.id, konto: l.konto }).catch(() => null));
      if (da && da.entwurf) await antworte(post(n), "entwurf");
      else oeffneNachricht(n.id, l.konto, n.subject);
    });
  return (
    <>
      <Listenkopf
        titel={ordner?.name ?? "Nachrichten"}
        anzahl={ordner?.unread ? `${zahl(ordner.unread)} ungelesen` : l.zeilen && zahl(l.zeilen.length)}
        genauer={l.zeilen ? mehrzahl(l.zeilen.length, "Nachricht", "Nachrichten") : undefined}
      />
      <Ladebalken an={l.laedt && Boolean(l.zeilen)} />
      <Fehlerleiste text={l.fehler} onErneut={ladeListe} />
      {!l.zeilen && l.laedt && <Gerippe key={l.ordner} zeilen={10} hoch />}
      {l.zeilen?.length === 0 && (
        <Leer symbol="tray">{ohneNachrichten ? VOR_DEM_ABGLEICH : leerText(ordner?.role)}</Leer>
      )}
      {l.zeilen && l.zeilen.length > 0 && (
        <Liste
          key={`${l.konto}/${l.ordner}`}
          ort={["mail", `${l.konto}/${l.ordner}`]}
          name={`Nachrichten in ${ordner?.name ?? "diesem Ordner"}`}
          eintraege={eintraege}
          kennung={(e) => ("gruppe" in e ? e.gruppe : e.id)}
          zeilenhoehe={hoehe}
          istUeberschrift={(e) => "gruppe" in e}
          ueberschrifthoehe={GRUPPENHOEHE}
          gewaehlt={gewaehlt?.konto === l.konto ? gewaehlt.id : null}
          onWahl={(e) => "id" in e && waehle(e)}
          onAbsehbar={(e) => "id" in e && void halteBereit(e.id, l.konto)}
          onOeffnen={(e) => "id" in e && oeffne(e)}
          onMenue={(ev, e) => "id" in e && zeigeMenue(ev, menueAus(NACHRICHTAKTIONEN, post(e)))}
          onTaste={(ev, e) => "id" in e && tasteAus(ev, NACHRICHTAKTIONEN, post(e))}
          onZiehen={(ev, e) =>
            "id" in e && ziehe(ev, { art: "nachricht", post: post(e) }, e.subject || "(ohne Betreff)")
          }
          zeile={(e) =>
            "gruppe" in e ? (
              <div className="qd-listengruppe">{e.gruppe}</div>
            ) : (
              <Zeile
                n={e}
                anWen={ordner?.role === "sent" || entwuerfe}
                vermerkt={l.vermerkt.has(e.id)}
                marke={l.marken.get(e.id)}
              />
            )
          }
          fuss={
            l.zeilen.length === HOECHSTENS && (
              <p className="qd-listenende">Hier stehen die neuesten 10.000 Nachrichten.</p>
            )
          }
        />
      )}
    </>
  );
}

type Eintrag = Nachricht | { gruppe: string };

/** The messages with headings for days, weeks and months between them. */
function mitGruppen(zeilen: readonly Nachricht[], jetzt: number): Eintrag[] {
  const eintraege: Eintrag[] = [];
  let beginn = Infinity;
  for (const z of zeilen) {
    if (z.receivedAt < beginn) {
      const { name, ab } = zeitgruppe(z.receivedAt, jetzt);
      beginn = ab;
      eintraege.push({ gruppe: name });
    }
    eintraege.push(z);
  }
  return eintraege;
}

function leerText(rolle: Rolle | undefined): string {
  if (rolle === "inbox") return "Keine Nachrichten. Alles erledigt.";
  if (rolle === "trash") return "Der Papierkorb ist leer.";
  if (rolle === "junk") return "Kein Spam.";
  if (rolle === "drafts") return "Keine Entwürfe.";
  return "Keine Nachrichten in diesem Ordner.";
}

interface ZeilenEigenschaften {
  n: Nachricht;
  /** Own messages are known by whom they went to. */
  anWen: boolean;
  vermerkt: boolean;
  marke: Einschaetzungsmarke | undefined;
}

/** What the assistant would have the user do. Once they have answered, it is done. */
function Anliegen({ marke }: { marke: Einschaetzungsmarke }) {
  const eilt = marke.priority === "Hoch";
  const text = [eilt && "Eilt", marke.needsReply && "Antwort erwartet"].filter(Boolean).join(" · ");
  return text && <span className={klassen("qd-anliegen", eilt && "qd-anliegen-eilt")}>{text}</span>;
}

function Zeile({ n, anWen, vermerkt, marke }: ZeilenEigenschaften) {
  const namen = useNamen();
  const antwort = n.antwort ? ANTWORT[n.antwort] : null;
  const wartet = useVerzoegert(
    useSpeicher(postausgang, (p) => p.auftraege?.some((a) => a.nachricht === n.id && !a.haengt) ?? false),
  );
  return (
    <Postzeile
      {...(anWen ? empfaengerZeile(n.an, namen) : absenderZeile(n))}
      zeit={n.receivedAt}
      gelesen={n.isRead}
      betreff={n.subject}
      anlass={n.anlass}
      marken={
        <>
          {wartet && <Marke ikone="clock" titel="Wartet auf die Verbindung zum Server" />}
          {antwort && <Marke ikone={antwort[0]} titel={antwort[1]} />}
          {vermerkt && <Marke ikone="pencil-simple" titel="Antwort vorbereitet" />}
          {n.hasAttachments && <Marke ikone="paperclip" titel="Mit Anhang" />}
          {n.isFlagged && <Marke ikone="flag" titel="Merker" gefuellt />}
        </>
      }
      vorschau={
        <>
          {marke && (!n.antwort || n.antwort === "weitergeleitet") && !anWen && <Anliegen marke={marke} />}
          <Kategoriemarken namen={n.kategorien} />
          <span>{streichungen(n.preview).map((teil, i) => (i % 2 ? <s key={i}>{teil}</s> : teil))}</span>
        </>
      }
    />
  );
}

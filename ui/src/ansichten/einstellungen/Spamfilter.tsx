import { useState, type ReactNode } from "react";
import { useLaden } from "../../grund/laden";
import { useSpeicher } from "../../grund/speicher";
import { kurzzeit, vollesDatum } from "../../grund/zeit";
import { frage } from "../../teile/Dialog";
import { Knopf, Symbolknopf } from "../../teile/Knopf";
import { zeigeMenue } from "../../teile/Menue";
import { melde, meldeFehler } from "../../teile/Meldungen";
import { Fehlerleiste, Gerippe, Leer } from "../../teile/Zustand";
import { merkeSpamfilter, spamfilter } from "../post/spamfilter";
import { Abschnitt } from "../../teile/Abschnitt";
import {
  absender,
  betreff,
  eingang,
  ladeSeite,
  rufe,
  SEITENLAENGE,
  TATEN,
  tue,
  weiteres,
  type Gehalten,
  type Quarantaene,
  type Tat,
} from "./spamfilter/filter";
import { Verbinden } from "./spamfilter/Verbinden";
import "./Spamfilter.css";

/** The mail that the spam filter holds back, and the connection to it. */
export function Spamfilter() {
  const [seite, setSeite] = useState(1);
  const verbunden = useSpeicher(spamfilter);
  const liste = useLaden(`spamfilter ${seite}`, () => ladeSeite("liste", { seite }));
  const trenne = async () => {
    const titel = "Vom Spamfilter trennen?";
    const text = "Zum Verbinden brauchst du dann wieder seine Adresse und die Anmeldung im Browser.";
    if ((await frage({ titel, text, ja: "Trennen", gefahr: true })) !== "ja") return;
    try {
      await rufe("trennen");
      merkeSpamfilter("");
      setSeite(1);
    } catch (e) {
      meldeFehler(e);
    }
    liste.neu();
  };

  if (!liste.wert && liste.laedt) return <Gerippe zeilen={5} />;
  if (!liste.wert || (liste.fehler && !verbunden)) {
    return (
      <>
        {verbunden && (
          <Verbindung server={verbunden} onTrennen={trenne}>
            <Fehlerleiste text={liste.fehler} onErneut={liste.neu} />
          </Verbindung>
        )}
        <Verbinden key={verbunden} server={verbunden} onVerbunden={liste.neu} />
      </>
    );
  }
  const { server, email, confirmation_expires_at: bis, data } = liste.wert;
  const gilt = bis ? `bestätigt bis ${vollesDatum(Date.parse(bis))}` : "bis zum Ende dieser Sitzung";
  return (
    <>
      <Verbindung server={server} email={email} gilt={gilt} onTrennen={trenne} />
      <Abschnitt
        titel="Zurückgehaltene Nachrichten"
        text="Gib frei, was du erwartest. Absender und Betreff können gefälscht sein."
      >
        <Fehlerleiste text={liste.fehler} onErneut={liste.neu} />
        {data.length === 0 && <Leer symbol="shield-check">Hier wird nichts zurückgehalten.</Leer>}
        <ul className="qd-quarantaene">
          {data.map((mail) => (
            <Zeile key={mail.id} mail={mail} liste={liste.wert!} onGeaendert={liste.neu} />
          ))}
        </ul>
        {(seite > 1 || data.length >= SEITENLAENGE) && (
          <div className="qd-knopfreihe">
            <Knopf klein disabled={seite === 1} onClick={() => setSeite(seite - 1)}>
              Neuere
            </Knopf>
            <Knopf klein disabled={data.length < SEITENLAENGE} onClick={() => setSeite(seite + 1)}>
              Ältere
            </Knopf>
          </div>
        )}
      </Abschnitt>
    </>
  );
}

function Verbindung({
  server,
  email,
  gilt,
  onTrennen,
  children,
}: {
  server: string;
  email?: string;
  gilt?: string;
  onTrennen: () => unknown;
  children?: ReactNode;
}) {
  return (
    <Abschnitt titel="Verbindung">
      <div className="qd-konto">
        <div>
          <strong>{email ?? server}</strong>
          <small>{[email && server, gilt].filter(Boolean).join(" · ")}</small>
        </div>
        <Knopf klein onClick={onTrennen}>
          Trennen
        </Knopf>
      </div>
      {children}
    </Abschnitt>
  );
}

function Zeile({
  mail,
  liste,
  onGeaendert,
}: {
  mail: Gehalten;
  liste: Quarantaene;
  onGeaendert: () => void;
}) {
  const zeit = eingang(mail);
  // After a failure, too: the filter may have acted although its answer got lost.
  const mach = async (tat: Tat) => {
    try {
      if (!(await tue(tat, mail, liste))) return;
      melde(tat.getan);
    } catch (e) {
      meldeFehler(e);
    }
    onGeaendert();
  };
  const [freigeben, ...andere] = TATEN;
  return (
    <li>
      <div>
        <strong>{betreff(mail)}</strong>
        <small>{[absender(mail), weiteres(mail)].filter(Boolean).join(" · ")}</small>
      </div>
      {!Number.isNaN(zeit) && <time title={vollesDatum(zeit)}>{kurzzeit(zeit)}</time>}
      <Knopf klein onClick={() => mach(freigeben)}>
        {freigeben.text}
      </Knopf>
      <Symbolknopf
        symbol="dots-three"
        titel="Weitere Möglichkeiten"
        onClick={(e) =>
          zeigeMenue(
            e,
            andere.map((tat) => ({ text: tat.text, symbol: tat.symbol, tu: () => void mach(tat) })),
          )
        }
      />
    </li>
  );
}

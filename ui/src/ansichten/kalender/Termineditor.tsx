import { useEffect, useRef, useState } from "react";
import { befehle } from "../../befehle";
import { useSpeicher } from "../../grund/speicher";
import { TAG_MS } from "../../grund/zeit";
import { Dialog } from "../../teile/Dialog";
import { Langtextblock, Schalter, Textfeld } from "../../teile/Feld";
import { verlasseFormular } from "../../teile/formularende";
import { Knopf } from "../../teile/Knopf";
import type { BekannteAdresse } from "../../typen";
import { bleibendesKonto, postfaecher } from "../../zustand/postfach";
import { istAdresse } from "../verfassen/empfaenger";
import { alleEmpfaenger, Empfaengerfeld } from "../verfassen/Empfaengerfeld";
import type { Eingabe, Zeiten } from "./eingabe";
import { angefangene, editor, geplant } from "./formular";
import { speichere as speichereTermin } from "./speichern";
import { minuteVon, spanne, tageVon, tagVon, TAGESMINUTEN, wochentag } from "./tage";
import { folgen, hoerenAndere } from "./taten";
import { alsRegel, ausRegel, uebrige } from "./wiederholung";
import { Wiederholungsfeld } from "./Wiederholungsfeld";
import { Datumsfeld, Zeitfeld } from "./Zeitfeld";
import "./Termineditor.css";

/** Days and times as the form shows them; an end in the form is the last day itself. */
function zerlegt(z: Zeiten) {
  const [erster, letzter] = tageVon(z);
  // Then the last day was chosen and stays; else it follows from the time.
  const mehrtaegig = letzter > erster && z.endeMs - z.beginnMs >= TAG_MS;
  if (z.ganztaegig) return { ganz: true, mehrtaegig, von: erster, bis: letzter, ab: 540, ende: 600 };
  return {
    ganz: false,
    mehrtaegig,
    von: erster,
    bis: tagVon(z.endeMs),
    ab: minuteVon(z.beginnMs),
    ende: minuteVon(z.endeMs),
  };
}

/** An end before the beginning means the next day, for as long as it is before it. */
function mitLetztemTag(z: ReturnType<typeof zerlegt>): ReturnType<typeof zerlegt> {
  return z.mehrtaegig || z.ende < z.ab ? z : { ...z, bis: Math.min(z.bis, z.von) };
}

function gefuegt({ ganz, von, bis, ab, ende }: ReturnType<typeof zerlegt>): Zeiten {
  if (ganz) return { ganztaegig: true, beginnMs: von * TAG_MS, endeMs: (bis + 1) * TAG_MS };
  return { ganztaegig: false, ...spanne(von, ab, bis, ende) };
}

export default function Termineditor() {
  const stand = useSpeicher(editor);
  return stand && <Formular key={stand.eingabe.nummer} {...stand} />;
}

function Formular({ alt, ganz, eingabe, ungesichert }: NonNullable<ReturnType<typeof editor.lies>>) {
  const konten = useSpeicher(postfaecher, (p) => p.konten);
  const [e, setE] = useState(() => (alt ? eingabe : { ...eingabe, konto: bleibendesKonto(eingabe.konto) }));
  const konto = alt ? e.konto : bleibendesKonto(e.konto);
  const [getippt, setZeit] = useState(() => zerlegt(eingabe));
  const zeit = mitLetztemTag(getippt);
  const [endeSteht, setEndeSteht] = useState(false);
  const [gaeste, setGaeste] = useState({ fest: eingabe.teilnehmer, text: "" });
  const [regel, setRegel] = useState(() => (eingabe.regel ? ausRegel(eingabe.regel) : null));
  const [fehler, setFehler] = useState<string | null>(null);
  const [adressen, setAdressen] = useState<readonly BekannteAdresse[] | null>(null);
  useEffect(() => {
    if (!alt) befehle.adressen().then(setAdressen, () => setAdressen([]));
  }, [alt]);

  useEffect(() => geplant.setze({ ...gefuegt(zeit), titel: e.titel.trim() }), [zeit, e.titel]);
  useEffect(() => () => geplant.setze(null), []);

  const eingeladen = alt ? [] : alleEmpfaenger(gaeste);
  const sendet = alt ? hoerenAndere(alt) : eingeladen.length > 0;
  const sichern = eingeladen.length ? "Speichern und einladen" : "Speichern";
  const schliesse = () => editor.setze(null);
  const verwirf = () => {
    void angefangene.sichere(eingabe.nummer, null);
    schliesse();
  };
  const jetzt = JSON.stringify([e, gefuegt(zeit), alleEmpfaenger(gaeste), regel]);
  const anfang = useRef(jetzt);
  const geaendert = jetzt !== anfang.current || !!ungesichert;
  const verlasse = () =>
    verlasseFormular({
      was: alt ? "Änderungen" : "Termin",
      geaendert,
      ja: sichern,
      sendet,
      speichere,
      verwirf,
    });
  const setze = (neu: Partial<Eingabe>) => setE((da) => ({ ...da, ...neu }));
  /** What is over stays: a series that has begun goes on from a later day with the dates that are left. */
  const anzahlAb = (tag: number) => {
    const serie = ganz && alt?.wiederholung && alt.beginnMs < Date.now() ? ausRegel(alt.wiederholung) : null;
    return serie && uebrige(serie, tageVon(alt!)[0], tag);
  };
  /** End, weekday and number go along with the beginning when nobody has chosen them. */
  const beginne = (von: number, ab: number) => {
    if (regel) {
      const { tage, ende } = regel;
      const anzahl = ende.art === "anzahl" && ende.anzahl === anzahlAb(zeit.von) ? anzahlAb(von) : null;
      setRegel({
        ...regel,
        tage: tage.length === 1 && tage[0] === wochentag(zeit.von) ? [wochentag(von)] : tage,
        ende: anzahl ? { art: "anzahl", anzahl } : ende,
      });
    }
    setZeit((z) => {
      if (endeSteht && z.mehrtaegig) return { ...z, von, ab };
      if (endeSteht || z.ganz) return { ...z, von, ab, bis: z.bis + von - z.von };
      const weiter = (von - z.von) * TAGESMINUTEN + ab - z.ab;
      const ende = z.bis * TAGESMINUTEN + z.ende + weiter;
      return { ...z, von, ab, bis: Math.floor(ende / TAGESMINUTEN), ende: ende % TAGESMINUTEN };
    });
  };
  /** A time before the beginning means the next day, unless the last day was chosen. */
  const ende = (minute: number, tage: number) => {
    setEndeSteht(true);
    setZeit((z) => {
      // A last day before the first one is a mistake, which is pointed out when it is saved.
      if (z.bis < z.von) return { ...z, ende: minute };
      const bis = z.mehrtaegig ? Math.max(z.von, z.bis + tage) : z.von + (minute < z.ab ? 1 : 0);
      return { ...z, ende: minute, bis, mehrtaegig: z.mehrtaegig && bis > z.von };
    });
  };

  /** As it was, when nobody has touched it or the form cannot show it. */
  const regelText = () => {
    const davor = eingabe.regel ? ausRegel(eingabe.regel) : null;
    if (eingabe.regel && (!davor || (regel && alsRegel(davor) === alsRegel(regel)))) return eingabe.regel;
    return regel && alsRegel(regel);
  };

  useEffect(() => {
    const bisher: Eingabe = {
      ...e,
      ...gefuegt(zeit),
      teilnehmer: alleEmpfaenger(gaeste),
      regel: regelText(),
    };
    if (geaendert) angefangene.sichereBald(eingabe.nummer, () => ({ alt, ganz, eingabe: bisher }));
    else void angefangene.sichere(eingabe.nummer, null);
    // eslint-disable-next-line react-hooks/exhaustive-deps -- `jetzt` says all of it
  }, [jetzt]);
  const speichere = () => {
    const zeiten = gefuegt(zeit);
    const falsch = eingeladen.find((g) => !istAdresse(g));
    const klage = !e.titel.trim()
      ? "Ein Termin braucht einen Titel."
      : zeit.bis < zeit.von || zeiten.endeMs < zeiten.beginnMs
        ? "Der Termin endet vor seinem Beginn."
        : regel?.ende.art === "bis" && regel.ende.tag < zeit.von
          ? "Die Wiederholung endet vor dem ersten Termin."
          : falsch && `„${falsch}“ ist keine vollständige Adresse.`;
    if (klage) {
      setFehler(klage);
      return false;
    }
    schliesse();
    void speichereTermin({
      alt,
      ganz,
      eingabe: {
        ...e,
        ...zeiten,
        titel: e.titel.trim(),
        teilnehmer: eingeladen,
        regel: regelText(),
      },
    });
    return true;
  };

  return (
    <Dialog
      titel={alt ? (ganz ? "Serie bearbeiten" : "Termin bearbeiten") : "Neuer Termin"}
      breite={560}
      onSchliessen={verlasse}
      onSenden={speichere}
      sendet={sendet}
      fuss={
        <>
          <Knopf onClick={verlasse}>Abbrechen</Knopf>
          <Knopf art="haupt" type="submit">
            {sichern}
          </Knopf>
        </>
      }
    >
      <div className="qd-termineditor">
        <Textfeld
          name="Titel"
          data-fokus
          autoComplete="off"
          wert={e.titel}
          onWert={(titel) => {
            setze({ titel });
            setFehler(null);
          }}
        />
        <div className="qd-termineditor-zeit">
          <span>Beginn</span>
          <Datumsfeld name="Beginn, Tag" tag={zeit.von} onTag={(von) => beginne(von, zeit.ab)} />
          {!zeit.ganz && (
            <Zeitfeld
              name="Beginn, Uhrzeit"
              minute={zeit.ab}
              onMinute={(ab, tage) => beginne(zeit.von + tage, ab)}
            />
          )}
          <span>Ende</span>
          <Datumsfeld
            name="Ende, Tag"
            tag={zeit.bis}
            ab={zeit.von}
            onTag={(bis) => {
              setEndeSteht(true);
              setZeit((z) => ({ ...z, bis, mehrtaegig: bis > z.von }));
            }}
          />
          {!zeit.ganz && (
            <Zeitfeld
              name="Ende, Uhrzeit"
              minute={zeit.ende}
              onMinute={ende}
              ab={zeit.bis === zeit.von ? zeit.ab : undefined}
            />
          )}
        </div>
        <Textfeld name="Ort" autoComplete="off" wert={e.ort} onWert={(ort) => setze({ ort })} />
        {!alt && (
          <div className="qd-termineditor-gaeste">
            <Empfaengerfeld name="Teilnehmer" wert={gaeste} onWert={setGaeste} adressen={adressen} />
          </div>
        )}
        {alt && alt.teilnehmer.length > 0 && (
          <div className="qd-feld">
            <span>{alt.teilnehmer.join(", ")}</span>
            <p>Teilnehmer lassen sich nachträglich nicht ändern. {folgen(alt, "die Änderung")}</p>
          </div>
        )}
        {ganz && !regel && <p>Der Rhythmus dieser Serie lässt sich hier nicht ändern.</p>}
        {!alt?.serienMaster && !(ganz && !regel) && (
          <Wiederholungsfeld wert={regel} onWert={setRegel} beginn={zeit.von} muss={ganz} />
        )}
        {!alt && (konten?.length ?? 0) > 1 && (
          <label className="qd-feld">
            <span>Kalender</span>
            <select className="qd-eingabe" value={konto} onChange={(w) => setze({ konto: w.target.value })}>
              {konten!.map((k) => (
                <option key={k.adresse} value={k.adresse}>
                  {k.name && k.name !== k.adresse ? `${k.name} (${k.adresse})` : k.adresse}
                </option>
              ))}
            </select>
          </label>
        )}
        <Langtextblock name="Text" rows={4} wert={e.nachricht} onWert={(nachricht) => setze({ nachricht })} />
        <Schalter an={zeit.ganz} onAn={(ganz) => setZeit((z) => ({ ...z, ganz }))}>
          Ganztägig
        </Schalter>
        {fehler && (
          <p className="qd-fehlertext" role="alert">
            {fehler}
          </p>
        )}
      </div>
    </Dialog>
  );
}

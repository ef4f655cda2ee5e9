import { befehle } from "../../befehle";
import { useLaden } from "../../grund/laden";
import { alsEintrag, zeigbarerName } from "../../grund/namen";
import { klassen } from "../../grund/text";
import { Dialog } from "../../teile/Dialog";
import { imHauptfenster } from "../../grund/hauptfenster";
import { verfasse } from "../../teile/fenster";
import { Knopf } from "../../teile/Knopf";
import { meldeFehler } from "../../teile/Meldungen";
import type { Adresse } from "../../typen";
import { kontaktZu, legeKontaktAn, oeffneKontakt } from "./ausNachricht";
import "./Adresskarte.css";

/** Who an address belongs to, and how the user addresses this person. */
export function Adresskarte({
  adresse: { name, email },
  konto,
  onSchliessen,
}: {
  adresse: Adresse;
  konto: string;
  onSchliessen: () => void;
}) {
  const kontakt = useLaden(email, () => kontaktZu(email, konto));
  const k = kontakt.wert;
  return (
    <Dialog
      titel={zeigbarerName(k?.name) ?? zeigbarerName(name) ?? email}
      breite={400}
      onSchliessen={onSchliessen}
      fuss={
        <>
          {k === null && (
            <Knopf
              symbol="user-plus"
              className="qd-dialog-sonst"
              onClick={async () => {
                if (await legeKontaktAn({ name, email }, konto)) kontakt.neu();
              }}
            >
              Als Kontakt anlegen
            </Knopf>
          )}
          {k && imHauptfenster() && (
            <Knopf
              symbol="address-book"
              className="qd-dialog-sonst"
              onClick={() => {
                onSchliessen();
                oeffneKontakt(k);
              }}
            >
              Kontakt zeigen
            </Knopf>
          )}
          <Knopf
            art="haupt"
            data-fokus
            symbol="pencil-simple-line"
            onClick={() => {
              onSchliessen();
              void verfasse({ an: alsEintrag({ name, email }), konto });
            }}
          >
            Neue Nachricht
          </Knopf>
        </>
      }
    >
      <dl className="qd-adresskarte">
        <dt>Adresse</dt>
        <dd className="qd-waehlbar">{email}</dd>
        {k?.firma && (
          <>
            <dt>Firma</dt>
            <dd>{k.firma}</dd>
          </>
        )}
        {k && k.telefone.length > 0 && (
          <>
            <dt>Telefon</dt>
            <dd className="qd-waehlbar">{k.telefone.join("\n")}</dd>
          </>
        )}
        <dt>Anrede</dt>
        <dd>
          <Anredewahl adresse={email} konto={konto} />
        </dd>
      </dl>
      {kontakt.fehler && <p className="qd-fehlertext">{kontakt.fehler}</p>}
    </Dialog>
  );
}

/** du or Sie for one address; also used beside a recipient. */
export function Anredewahl({
  adresse,
  konto,
  knapp,
}: {
  adresse: string;
  konto: string;
  /** The choice alone. */
  knapp?: boolean;
}) {
  const anrede = useLaden(`${konto}/${adresse}`, () => befehle.anrede({ adresse, konto }));
  const a = anrede.wert;
  const tu = async (was: () => Promise<unknown>) => {
    try {
      await was();
    } catch (e) {
      meldeFehler(e);
    }
    anrede.neu();
  };
  return (
    <div className="qd-anrede" title={a && !a.gesetzt ? "Aus dem Schriftwechsel erschlossen" : "Anrede"}>
      {(["du", "sie"] as const).map((wort) => (
        <button
          key={wort}
          type="button"
          aria-pressed={a?.anrede === wort}
          className={klassen(a?.anrede === wort && "qd-an")}
          onClick={() => tu(() => befehle.anrede_setzen({ adresse, anrede: wort, konto }))}
        >
          {wort === "du" ? "du" : "Sie"}
        </button>
      ))}
      {a && !knapp && (
        <Knopf klein art="leise" onClick={() => tu(() => befehle.anrede_vergessen({ adresse, konto }))}>
          Vergessen
        </Knopf>
      )}
      {a && !a.gesetzt && !knapp && <small>aus dem Schriftwechsel erschlossen</small>}
      {anrede.fehler && <small className="qd-fehlertext">{anrede.fehler}</small>}
    </div>
  );
}

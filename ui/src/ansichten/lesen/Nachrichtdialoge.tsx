import { useSpeicher } from "../../grund/speicher";
import { verschiebe } from "../post/aendern";
import { Kategorienwahl } from "./Kategorien";
import { nachgefragt } from "./nachrichtaktionen";
import { Ordnerwahl } from "./Ordnerwahl";
import { Regeldialog } from "./Regeldialog";

/** Asks what an action on a message needs to know: where to, which categories, which rule. */
export function Nachrichtdialoge() {
  const offen = useSpeicher(nachgefragt);
  if (!offen) return null;
  const { was, post } = offen;
  const zu = () => nachgefragt.setze(null);
  if (was === "kategorien") return <Kategorienwahl bezug={post} namen={post.kategorien} onSchliessen={zu} />;
  if (was === "regel") return <Regeldialog konto={post.konto} von={post.fromEmail} onSchliessen={zu} />;
  return (
    <Ordnerwahl
      titel="Verschieben nach"
      konto={post.konto}
      ausser={post.ordner}
      onWahl={(o) => {
        zu();
        void verschiebe(post, o.id);
      }}
      onSchliessen={zu}
    />
  );
}

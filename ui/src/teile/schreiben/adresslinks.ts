import { Extension } from "@tiptap/react";
import { isHistoryTransaction } from "@tiptap/pm/history";
import type { Node } from "@tiptap/pm/model";
import { Plugin, type EditorState, type Transaction } from "@tiptap/pm/state";
import { mitVerweisen } from "../../grund/verweise";

/** Without "www." many an abbreviation and every forgotten blank looks like one: "Dr.med.", "kommen.So". */
const BLOSSE =
  /(?<=^[("„»[]*)(?:[\p{L}\p{N}-]+\.)+(?:de|at|ch|eu|com|net|org|info)(?:\/[^\s,;]*[\p{L}\p{N}/])?(?=[^\p{L}\p{N}]*$)/iu;

function* adressenIn(wort: string): Generator<{ von: number; bis: number; href: string }> {
  let von = 0;
  for (const teil of mitVerweisen(wort)) {
    const bis = von + (typeof teil === "string" ? teil : teil.text).length;
    if (typeof teil !== "string") yield { von, bis, href: teil.ziel };
    else if (teil === wort) {
      const blosse = BLOSSE.exec(wort);
      if (blosse)
        yield { von: blosse.index, bis: blosse.index + blosse[0].length, href: `https://${blosse[0]}` };
    }
    von = bis;
  }
}

/** What a link that shows its own address leads to. */
function gezeigtesZiel({ text = "", marks }: Node): string | undefined {
  const href = marks.find((m) => m.type.name === "link")?.attrs.href as string | undefined;
  const ganz = (a: { von: number; bis: number; href: string }) =>
    a.href === href && a.bis - a.von === text.length;
  return href && [...adressenIn(text)].some(ganz) ? href : undefined;
}

/** An address that is corrected leads where it says from then on, and not where it led before. */
function berichtige(alt: EditorState, { selection: { $from }, schema, tr }: EditorState): Transaction | null {
  const ziele = new Set<unknown>();
  alt.selection.$from.parent.forEach((node) => {
    const ziel = gezeigtesZiel(node);
    if (ziel) ziele.add(ziel);
  });
  if (!ziele.size) return null;
  const text = $from.parent.textBetween(0, $from.parent.content.size, "", " ");
  const von = text.slice(0, $from.parentOffset).search(/\S*$/);
  const wort = /^\S*/.exec(text.slice(von))![0];
  const link = schema.marks.link!;
  const gesetzt = new Set<unknown>();
  $from.parent.nodesBetween(von, von + wort.length, ({ marks }) => {
    for (const m of marks) if (m.type === link) gesetzt.add(m.attrs.href);
  });
  if (!gesetzt.size || ![...gesetzt].every((href) => ziele.has(href))) return null;
  const anfang = $from.start() + von;
  tr.removeMark(anfang, anfang + wort.length, link);
  for (const a of adressenIn(wort)) tr.addMark(anfang + a.von, anfang + a.bis, link.create({ href: a.href }));
  return tr.doc.eq($from.doc) ? null : tr;
}

/** Makes links of addresses as soon as the word is complete. The editor's own ones miss those that a full stop follows. */
export const Adresslinks = Extension.create({
  name: "adresslinks",
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction: (schritte, alt, neu) => {
        const { doc, schema, selection, tr } = neu;
        const { $from, empty } = selection;
        if (!empty || !schritte.some((s) => s.docChanged) || schritte.some(isHistoryTransaction)) return null;
        const berichtigt = $from.parent.isTextblock && berichtige(alt, neu);
        if (berichtigt) return berichtigt;
        if (doc.content.size <= alt.doc.content.size) return null;
        // Behind a new line the word ends the paragraph before.
        const ende = $from.parentOffset ? $from.pos : $from.pos - 2;
        if (ende < 1 || !doc.resolve(ende).parent.isTextblock) return null;
        const anfang = doc.resolve(ende).start();
        const davor = doc.textBetween(anfang, ende, "", "\ufffc");
        const [wort] = ($from.parentOffset ? /\S+(?=\s$)/ : /\S+$/).exec(davor) ?? [];
        if (!wort) return null;
        const beginn = anfang + davor.lastIndexOf(wort);
        const link = schema.marks.link!;
        for (const { von, bis, href } of adressenIn(wort))
          if (!doc.rangeHasMark(beginn + von, beginn + bis, link))
            tr.addMark(beginn + von, beginn + bis, link.create({ href }));
        return tr.docChanged ? tr : null;
      },
    }),
  ],
});

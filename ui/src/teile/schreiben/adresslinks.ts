import { Extension } from "@tiptap/react";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { Plugin } from "@tiptap/pm/state";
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

/** Makes links of addresses as soon as the word is complete. The editor's own ones miss those that a full stop follows. */
export const Adresslinks = Extension.create({
  name: "adresslinks",
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction: (schritte, alt, { doc, schema, selection, tr }) => {
        const { $from, empty } = selection;
        const getippt = doc.content.size > alt.doc.content.size && !schritte.some(isHistoryTransaction);
        if (!getippt || !empty) return null;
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

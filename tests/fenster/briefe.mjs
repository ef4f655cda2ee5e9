// A hundred letters as other programs write them. Each way of writing says the same things in its own HTML, so a letter
// is a way of writing and what somebody says in it.

const NETZ = String.raw`\\srv02\Vertrieb\Angebot 4711.docx`;

/** What people say. `w`: how it is written. */
const INHALTE = {
  Lieferzeit: (w) =>
    w.absatz("Guten Tag Frau Berg,") + w.zeilen(["Menge: 10", "5 Tage Lieferzeit", "Preis: 1.250,00"]),
  Auswahl: (w) =>
    w.absatz("drei Wege stehen offen:") +
    w.liste("a", 1, ["Kran mieten", "Kran kaufen", "Teile einzeln heben"]) +
    w.absatz("Wir empfehlen b."),
  Klauseln: (w) =>
    w.absatz("Es gilt weiter:") +
    w.liste("1", 7, ["Haftung", "Gerichtsstand"]) +
    w.liste("I", 1, ["Anhang", "Plan"]),
  Preise: (w) =>
    w.tabelle([
      ["Artikel", "Menge", "Betrag"],
      ["Seil 12 mm", "40", "-310,80"],
      ["Gutschrift", "", "55,00"],
    ]) + w.absatz("Alle Preise netto."),
  Ablage: (w) =>
    w.absatz(
      `Der Stand liegt ${w.verweis("hier", NETZ)} und ${w.verweis("im Netz", "https://ablage.example/a?b=1&c")}.`,
    ),
  Tagesordnung: (w) =>
    w.absatz(w.hervor("Tagesordnung")) +
    w.liste("1", 1, [`Halle 2${w.liste("a", 3, ["Tor", "Dach"])}`, "Verschiedenes"]),
  Verlauf: (w) => w.absatz("Ja, gern.") + w.zitat(w.absatz("Passt Montag?") + w.zitat(w.absatz("Wann?"))),
  Vorschau: (w) => w.verborgen("Nur in der Vorschau 77") + w.absatz("Ihre Bestellung ist unterwegs."),
  Betont: (w) =>
    w.absatz(
      `Am ${w.gestrichen("Montag")} ${w.hervor("Dienstag")} um 9, ${w.farbig("dringend")}: 10${w.hoch("6")} Stück.`,
    ),
  Kasten: (w) => w.kasten("Sommerpause vom 3. bis 14. August") + w.absatz("Danach sind wir wieder da."),
};

const und = (text) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
const ARTEN = { a: "lower-alpha", I: "upper-roman", 1: "decimal" };
/** What most ways have in common. */
const HTML = {
  absatz: (text) => `<p>${text}</p>`,
  zeilen: (zeilen) => `<p>${zeilen.join("<br>")}</p>`,
  liste: (art, ab, punkte) =>
    `<ol type="${art}" start="${ab}">${punkte.map((p) => `<li>${p}</li>`).join("")}</ol>`,
  tabelle: (reihen) =>
    `<table border="1" cellpadding="4">${reihen.map((r) => `<tr>${r.map((z) => `<td>${z}</td>`).join("")}</tr>`).join("")}</table>`,
  verweis: (text, ziel) => `<a href="${und(ziel)}">${text}</a>`,
  zitat: (html) => `<blockquote type="cite">${html}</blockquote>`,
  verborgen: (text) => `<div style="display:none">${text}</div>`,
  gestrichen: (text) => `<s>${text}</s>`,
  hervor: (text) => `<b>${text}</b>`,
  farbig: (text) => `<font color="#b3261e">${text}</font>`,
  hoch: (text) => `<sup>${text}</sup>`,
  kasten: (text) => `<div style="background:#036;color:#fff;padding:8px">${text}</div>`,
  ganz: (html) => `<html><body>${html}</body></html>`,
};

/** How programs write. */
const WEISEN = {
  Textverarbeitung: {
    absatz: (text) => `<p class=MsoNormal><span lang=DE>${text}<o:p></o:p></span></p>`,
    zeilen: (zeilen) =>
      zeilen.map((z) => `<p class=MsoNormal style='margin-left:35.4pt'>${z}<o:p></o:p></p>`).join("\n"),
    liste: (art, ab, punkte) =>
      `<ol style='margin-top:0cm' start=${ab} type=${art}>${punkte.map((p) => `<li class=MsoListParagraph style='margin-left:0cm;mso-list:l0 level1 lfo1'>${p}<o:p></o:p></li>`).join("")}</ol>`,
    tabelle: (reihen) =>
      `<table class=MsoTableGrid border=1 cellspacing=0 cellpadding=0 style='margin-left:-5.4pt;border-collapse:collapse;border:none'>${reihen.map((r) => `<tr>${r.map((z) => `<td width=151 valign=top style='width:4.0cm;border:solid windowtext 1.0pt;padding:0cm 5.4pt'><p class=MsoNormal>${z || "&nbsp;"}</p></td>`).join("")}</tr>`).join("")}</table>`,
    verweis: (text, ziel) => `<a href="${und(ziel.replace(/^\\/, "file:///\\"))}">${text}</a>`,
    zitat: (html) =>
      `<div style='border:none;border-left:solid blue 1.5pt;padding:0cm 0cm 0cm 4.0pt'>${html}</div>`,
    verborgen: (text) => `<p class=MsoNormal><span style='display:none;mso-hide:all'>${text}</span></p>`,
    hervor: (text) => `<span style='background:yellow;mso-highlight:yellow'>${text}</span>`,
    farbig: (text) => `<span style='color:#C00000'>${text}</span>`,
    ganz: (html) => `<html xmlns:o="urn:o"><head><style><!--
      p.MsoNormal, li.MsoNormal {margin:0cm; font-size:11.0pt; font-family:"Calibri",sans-serif;}
      a:link {color:#0563C1; text-decoration:underline;} @list l0:level1 {mso-level-tab-stop:none}
      --></style></head><body lang=DE link="#0563C1" style='word-wrap:break-word'><div class=WordSection1>${html}</div></body></html>`,
  },
  Webpost: {
    absatz: (text) => `<div>${text}</div><div><br></div>`,
    zeilen: (zeilen) => zeilen.map((z) => `<div>${z}</div>`).join(""),
    liste: (art, ab, punkte) =>
      `<ol start="${ab}" style="list-style-type:${ARTEN[art]}">${punkte.map((p) => `<li style="margin-left:15px">${p}</li>`).join("")}</ol>`,
    zitat: (html) =>
      `<div class="q"><div dir="ltr">Am 3. Mai schrieb Eva:<br></div><blockquote style="margin:0px 0px 0px 0.8ex;border-left:1px solid rgb(204,204,204);padding-left:1ex">${html}</blockquote></div>`,
    hervor: (text) => `<span style="background-color:rgb(255,255,0)">${text}</span>`,
    ganz: (html) => `<div dir="ltr">${html}</div>`,
  },
  Telefon: {
    absatz: (text) => `<div dir="auto">${text}</div>`,
    zeilen: (zeilen) => `<div dir="auto">${zeilen.join("<div></div>")}</div>`,
    hervor: (text) => `<mark>${text}</mark>`,
    gestrichen: (text) => `<strike>${text}</strike>`,
    ganz: (html) =>
      `<html><head><meta http-equiv="content-type" content="text/html; charset=utf-8"></head><body dir="auto">${html}<div dir="ltr">Vom Telefon gesendet</div></body></html>`,
  },
  Rundbrief: {
    absatz: (text) =>
      `<table width="100%" cellpadding="0" cellspacing="0"><tr><td class="text" style="padding:6px 20px">${text}</td></tr></table>`,
    zeilen: (zeilen) =>
      `<table><tr><td class="text">${zeilen.map((z) => `<span class="zeile">${z}</span>`).join("")}</td></tr></table>`,
    verborgen: (text) =>
      `<div style="display:none;max-height:0;overflow:hidden;font-size:1px;color:#fff">${text}&zwnj;&nbsp;&zwnj;&nbsp;</div>`,
    verweis: (text, ziel) => `<a class="knopf" href="${und(ziel)}">${text}</a>`,
    kasten: (text) =>
      `<table width="600"><tr><td background="https://bilder.example/kopf.jpg" bgcolor="#003366" class="kopf">${text}</td></tr></table>`,
    ganz: (
      html,
    ) => `<html><head><style type="text/css">.text { font-family: Arial, sans-serif; font-size: 14px }
      .zeile { display: block } .kopf { color: #ffffff; padding: 20px } td.kopf { font-size: 20px }
      .knopf { display: inline-block; background: #1f7a3d; color: #fff !important; padding: 4px 12px }
      @media only screen and (max-width: 480px) { .text { display: none !important } }</style></head>
      <body bgcolor="#eeeeee" style="margin:0"><center><table width="600" bgcolor="#ffffff"><tr><td>${html}</td></tr></table></center></body></html>`,
  },
  Shop: {
    absatz: (text) => `<section><h5>${text}</h5></section>`,
    zeilen: (zeilen) => `<div>${zeilen.map((z) => `<span style="display:block">${z}</span>`).join("")}</div>`,
    liste: (art, ab, punkte) =>
      `<ol style="list-style: ${ARTEN[art]}">${punkte.map((p, i) => `<li value="${ab + i}">${p}</li>`).join("")}</ol>`,
    tabelle: (reihen) =>
      `<div style="display:table">${reihen.map((r) => `<div style="display:table-row">${r.map((z) => `<div style="display:table-cell;padding:4px 12px;border-bottom:1px solid #ccc">${z}</div>`).join("")}</div>`).join("")}</div>`,
    kasten: (text) => `<header style="background:#036;color:white;padding:10px">${text}</header>`,
    ganz: (html) => `<!doctype html><html><body><main><article>${html}</article></main></body></html>`,
  },
  Verzeichnis: {
    absatz: (text) => `<address>${text}</address>`,
    zeilen: (zeilen) =>
      `<dl>${zeilen.map((z) => `<dt>${z.split(" ")[0]}</dt><dd>${z.split(" ").slice(1).join(" ")}</dd>`).join("")}</dl>`,
    hervor: (text) => `<ins>${text}</ins>`,
    kasten: (text) =>
      `<aside style="background-color:#553;color:#ffe"><header>Hinweis</header>${text}</aside>`,
    ganz: (html) => `<html><body><center>${html}</center></body></html>`,
  },
  Alt: {
    absatz: (text) => `<P><FONT SIZE=2 FACE="Arial">${text}</FONT></P>`,
    zeilen: (zeilen) => `<PRE>${zeilen.map((z, i) => `${" ".repeat(4 * i)}${z}`).join("\n")}</PRE>`,
    liste: (art, ab, punkte) =>
      `<OL TYPE=${art}>${punkte.map((p, i) => `<LI VALUE=${ab + i}>${p}`).join("")}</OL>`,
    zitat: (html) =>
      `<BLOCKQUOTE STYLE="PADDING-LEFT: 5px; MARGIN-LEFT: 5px; BORDER-LEFT: #000000 2px solid">${html}</BLOCKQUOTE>`,
    kasten: (text) => `<TABLE BGCOLOR=navy><TR><TD><FONT COLOR=white>${text}</FONT></TD></TR></TABLE>`,
    ganz: (html) => `<HTML><BODY BGCOLOR=#FFFFFF TEXT=#222222>${html}</BODY></HTML>`,
  },
  Dunkel: {
    absatz: (text) => `<p style="margin:0 0 12px">${text}</p>`,
    zeilen: (zeilen) => zeilen.map((z) => `<a style="display:block;color:#9cf">${z}</a>`).join(""),
    kasten: (text) => `<p style="border:1px solid #fff;padding:6px">${text}</p>`,
    farbig: (text) => `<span style="color:#ff9a9a">${text}</span>`,
    ganz: (html) =>
      `<html><head><style>body { background-color: #1b2a41; color: #f4f4f4 }</style></head><body>${html}</body></html>`,
  },
  Ticket: {
    absatz: (text) => `<div><code>${text}</code></div><hr>`,
    zeilen: (zeilen) =>
      `<div style="display:flex;gap:12px">${zeilen.map((z) => `<span>${z}</span>`).join("")}</div>`,
    liste: (art, ab, punkte) =>
      `<neu:liste><ol type="${art}" start="${ab}">${punkte.map((p) => `<li><neu:punkt>${p}</neu:punkt></li>`).join("")}</ol></neu:liste>`,
    verborgen: (text) => `<div hidden>${text}</div>`,
    hervor: (text) => `<kbd style="border:1px solid #999;border-radius:3px">${text}</kbd>`,
    ganz: (html) =>
      `<body><aside style="float:right;width:90px;background:#eef">Fall 812</aside>${html}</body>`,
  },
  Tabellenblatt: {
    absatz: (text) => `<p style="margin-bottom: 0cm; line-height: 100%" align="justify">${text}</p>`,
    zeilen: (zeilen) =>
      `<table><colgroup><col width="180"></colgroup><caption>Angebot</caption>${zeilen.map((z) => `<tr><th align="left">${z}</th></tr>`).join("")}</table>`,
    tabelle: (reihen) =>
      `<table cellspacing="0" border="0" style="border-collapse:collapse"><tbody>${reihen.map((r, i) => `<tr bgcolor="${i ? "#ffffff" : "#dde6f3"}">${r.map((z) => `<td height="20" align="right" style="border:1px solid #888;white-space:nowrap">${z}</td>`).join("")}</tr>`).join("")}</tbody></table>`,
    ganz: (html) => `<html><body text="#000000" dir="ltr">${html}</body></html>`,
  },
};

/** Letters without HTML. */
const SCHLICHT = {
  Kontoauszug: `Kontoauszug 5/2026          Konto 4711

Datum     Vorgang                      Soll       Haben
------------------------------------------------------
04.05.    Miete Halle 2            1.250,00
05.05.    Gutschrift Seilerei                     55,00
06.05.    Strom <Nord> & Gas         310,80

                       Saldo                  12.004,10`,
  Maschine: "Messung\tSoll\tIst\nDruck\t4,0\t3,8\n\n  Stufe 2\n    Ventil offen",
  Gruss: "Hallo Anna,\n\npasst Montag um 9?\nSonst Dienstag.\n\nViele Grüße\nEva",
};

/** Columns that stand side by side as long as there is no blank between them, and words that a line break parts. */
const SPALTEN = `<p><b>12</b>\n<b>5 Tage</b></p><pre><span>Zeile 10</span>\n<span>20 Fehler</span></pre>
  <table style="height:1px"><tr><td>Summe 10</td></tr></table>
  <div style="width:600px;font:14px Arial">${["Menge", "Preis"].map((t) => `<div style="display:inline-block;width:50%">${t}</div>`).join("")}</div>`;

/** Each with its name, and `html` or `text`. */
export const BRIEFE = [
  ...Object.entries(SCHLICHT).map(([name, text]) => ({ name, text })),
  { name: "Spalten", html: SPALTEN },
  ...Object.entries(WEISEN).flatMap(([weise, eigenes]) =>
    Object.entries(INHALTE).map(([inhalt, schreibe]) => {
      const w = { ...HTML, ...eigenes };
      return { name: `${weise}: ${inhalt}`, html: w.ganz(schreibe(w)) };
    }),
  ),
];

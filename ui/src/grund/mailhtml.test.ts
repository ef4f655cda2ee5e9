import { describe, expect, it, vi } from "vitest";
import { maildokument } from "./mailhtml";
import { bereinigen } from "./reinigen";

const koerper = (html: string) =>
  new DOMParser().parseFromString(maildokument(html).html, "text/html").body.innerHTML;

describe("received HTML in its frame", () => {
  it.each([
    ["scripts", "<p>a<script>x()</script></p>", "<p>a</p>"],
    ["event handlers", '<p ONclick="x()" onfoo=1>a</p>', "<p>a</p>"],
    ["nested frames", '<iframe srcdoc="<script>x()</script>"></iframe>b', "b"],
    [
      "forms, but not what can be read in them",
      `<form action="//x"><b>a</b><input type=hidden value=1><input type=checkbox value=2><select onclick=x>
       <option>b<option>c</select><select><option>e<option selected>f</select><input type=radio checked><button formaction="//x" style="color:red"><i>d</i></button></form>`,
      `<b>a</b>${["☐", "b\nc", "f", "☑"].map((t) => `<span style="white-space: pre-wrap;">${t}</span> `).join("")}<span style="color:red"><i>d</i></span> `,
    ],
    ["links to scripts", '<a href=" javascript:x()">a</a>', "<a>a</a>"],
    ["links that hide their scheme", '<a href="java\tscript:x()">a</a>', "<a>a</a>"],
    ["relative links", '<a href="/aufruf/konto_trennen">a</a>', "<a>a</a>"],
    [
      "links in formulas",
      '<math><mrow href="plugin-x://a"><mn>1</mn></mrow></math>',
      "<math><mrow><mn>1</mn></mrow></math>",
    ],
    [
      "HTML in formulas",
      "<math><mtext><a href='https://a.example'>a</a></mtext></math>",
      "<math><mtext>a</mtext></math>",
    ],
    [
      "what it doesn't know, but not its text",
      '<o:p><neu src="https://a.example" popover>a<b>b</b></neu></o:p>',
      "a<b>b</b>",
    ],
  ])("loses %s", (_, roh, rein) => {
    expect(koerper(roh)).toBe(rein);
  });

  it("hides what the mail hides, also in elements that it doesn't know", () => {
    expect(koerper("<div hidden>a</div><vorschau hidden>b</vorschau>c")).toBe('<div hidden="">a</div>c');
  });

  it("reads on where names hide the members of elements", () => {
    const namen =
      "childNodes firstChild parentNode replaceWith getAttributeNames querySelectorAll body head remove";
    const falle = namen
      .split(" ")
      .map((n) => `<input name=${n}><img name=${n} id=${n}>`)
      .join("");
    expect(koerper(`<form onsubmit=x>${falle}<p onclick=x>a</p></form>`)).toContain("<p>a</p>");
    expect(bereinigen(`<form>${falle}<p onclick=x>a</p></form>`)).toContain("<p>a</p>");
  });

  it("shows a text that stands only in the fields of forms, as text, and quotes it", () => {
    const html = `<form><form><button><textarea><b>a</b>
      <script>x()</script></textarea></button><input value="<img src=x onerror=x()>"></form>
      <textarea style="display:none">nie gesehen</textarea>`;
    const gelesen = new DOMParser().parseFromString(koerper(html), "text/html");
    expect(gelesen.body.textContent).toContain(
      "<b>a</b>\n      <script>x()</script>  <img src=x onerror=x()>",
    );
    expect(gelesen.querySelector("body :not(span)")).toBeNull();
    expect(bereinigen(html)).toMatch(/&lt;b&gt;a.*&lt;img src=x onerror=x\(\)&gt;/s);
    expect(bereinigen(html)).not.toContain("nie gesehen");
  });

  it("shows a drawing as a picture, which leads nowhere", () => {
    const dok = new DOMParser().parseFromString(
      koerper(
        '<svg width="9" onload="x()"><style>a{}</style><a><set attributeName="href" to="https://a.example"/><text>a</text></a></svg>b',
      ),
      "text/html",
    );
    expect(dok.body.textContent).toBe("b");
    const bild = dok.querySelector("body > img:only-child")!;
    expect(bild.getAttributeNames()).toEqual(["width", "src"]);
    expect(decodeURIComponent(bild.getAttribute("src")!)).toMatch(/<style>.*<text>a<\/text>/);
  });

  it("opens links outside", () => {
    expect(koerper('<a href="https://a.example" target="_top">a</a>')).toContain('target="_blank"');
  });

  it("says where a link leads, whatever the mail says about it", () => {
    const bank = "https://bank.example/";
    const hinweise = (html: string) =>
      Array.from(koerper(html).matchAll(/title(?:="([^"]*)|>)/g), (t) => t[1] ?? "an element");
    expect(
      hinweise(
        `<a href="https://dieb.example/a?b" title="${bank}"><b title="${bank}">${bank}</b>
         <svg><title>${bank}</title></svg></a>`,
      ),
    ).toEqual(["https://dieb.example/a?b"]);
    expect(hinweise(`<map><area href="https://dieb.example/" title="${bank}"></map>`)).toEqual([
      "https://dieb.example/",
    ]);
    // The first letter is a Cyrillic one.
    expect(hinweise('<a href="https://\u0430bc.example/">a</a>')[0]).toMatch(/^https:\/\/xn--/);
  });

  it("names inline images that have no address of their own", () => {
    expect(koerper('<img src="cid:1" alt="Logo <b>">')).toBe(
      '<span class="qd-bildplatz">Logo &lt;b&gt;</span>',
    );
    expect(koerper('<img src="CID:1">')).toBe('<span class="qd-bildplatz">Bild</span>');
  });

  it("loses pictures that would fill the memory, wherever they stand", () => {
    const png = (breite: number, hoehe: number) => {
      const kopf = new DataView(new ArrayBuffer(24));
      [0x89504e47, 0x0d0a1a0a, 13, 0x49484452, breite, hoehe].forEach((zahl, i) =>
        kopf.setUint32(4 * i, zahl),
      );
      return btoa(String.fromCharCode(...new Uint8Array(kopf.buffer)));
    };
    const bombe = `data:image/png;base64,${png(20_000, 20_000)}`;
    expect(koerper(`<img src="${bombe}" alt="Logo">`)).toBe('<span class="qd-bildplatz">Logo</span>');
    const verkleidet = [
      `<img srcset="${bombe} 2x">`,
      `<img src="&#68;a\nta:image/png;base64,${png(20_000, 20_000)}">`,
      `<td background="${bombe}">`,
      `<p style="background:url(${bombe.replace("data", "\\64 ata")})">`,
      `<style>p{background:url('${bombe}')}</style>`,
      `<img src="data:image/svg+xml,%3Csvg%3E%3Cimage href='${bombe}'/%3E">`,
      `<img src="data:image/png,${escape(atob(png(20_000, 20_000)))}">`,
      `<img src="data:image/svg+xml;base64,${btoa(`<svg>${"<s:use href='#a'/>".repeat(20)}</svg>`)}">`,
    ];
    for (const html of verkleidet) expect(maildokument(html).html, html).not.toMatch(/image\/(png|svg)/);
    expect(koerper(`<svg><image xlink:href="${bombe}"></image></svg>`)).not.toContain("png");
    // One of them would do, but not ten.
    const bild = `<img src="data:image/png;base64,${png(3000, 3000)}">`;
    expect(koerper(bild)).toBe(bild);
    expect(koerper(bild.repeat(10)).match(/<img/g)).toHaveLength(4);
    const daneben = [`data:image/png;base64,${png(30, 30)}`, bombe];
    const mitBildern = maildokument(
      '<img src="qd:0"><img src="qd:1" alt=Foto><img src="qd:2">',
      false,
      daneben,
    );
    expect(mitBildern.grosse).toEqual([daneben[0]]);
    expect(mitBildern.html).toContain('<img data-qd-grosses="0"><span class="qd-bildplatz">Foto</span>');
    // What takes long to unpack comes later.
    const grosse = `data:image/png;base64,${png(5000, 5000)}`;
    expect(maildokument(`<img src="${grosse}">`).grosse).toEqual([grosse]);
  });

  it("lets words wrap that never end, and leaves all others whole", () => {
    const wort = "x".repeat(1500);
    expect(koerper(`<p>a ${wort} b`)).toBe(`<p>a ${wort} b</p>`);
    const endlos = koerper(`<p>a ${"x".repeat(10_000)} b</p><style>p{--a:${"y".repeat(10_000)}}</style>`);
    expect(endlos.match(/<wbr>/g)).toHaveLength(199);
    expect(endlos).toContain("y".repeat(10_000));
  });

  it("loses the little that would hold the window, and keeps it where there is little of it", () => {
    const zelle = "<table><tbody><tr><td>a</td></tr></tbody></table>";
    expect(koerper(zelle.replace("<td", "<td rowspan=0"))).toBe(zelle);
    expect(koerper(zelle.replace("<td", "<td rowspan=65000"))).toBe(zelle);
    expect(koerper(zelle.replace("<td", "<td rowspan=3"))).toContain('rowspan="3"');

    const zeichnung = (n: number) =>
      koerper(`<svg><g id="a"></g>${'<use href="#a"></use>'.repeat(n)}</svg>`).match(/%3Cuse/g)?.length ?? 0;
    expect([zeichnung(3), zeichnung(20)]).toEqual([3, 0]);

    const mitRegeln = (n: number, regel: string) =>
      maildokument(`<style>${regel.repeat(n)}</style>${"<p>a</p>".repeat(2000)}`).html;
    expect(mitRegeln(300, ".a, .b td { color: red }")).toContain(".a, .b td");
    expect(mitRegeln(300, "p ~ p { color: red }")).not.toContain("p ~ p");
    expect(mitRegeln(1, `${"a b ".repeat(5000)}{ color: red }`)).not.toContain("a b");
    expect(mitRegeln(1, "a:not(:nth-child(2n)) { color: red }")).toContain("2n");
    expect(mitRegeln(1, ":is(* :is(* :is(* .a))) { color: red }")).not.toContain(":is");
    expect(mitRegeln(1, "p { &.a, &.b, &.c { color: red } }")).toContain("&.c");
    expect(mitRegeln(1, "p { &&& { color: red } }")).not.toContain("&");
    const zaehler = mitRegeln(
      1,
      "@media all{a{color:red}} @counter-style a { system: symbolic } b { color: red }",
    );
    expect(zaehler).toContain("@media all{a{color:red}} @qd-keine a { system: symbolic } b { color: red }");

    vi.stubGlobal("CSS", { supports: (was: string) => was === "(display:flex)" });
    const gruppen =
      "@supports (display:flex){a{color:red}} @layer x{b{color:red}} @supports (a:b){i{color:red}}";
    expect(mitRegeln(1, gruppen)).toContain(
      "@media all{a{color:red}} @media all{b{color:red}} @media not all{i{color:red}}",
    );

    const bloecke = (n: number, stil: string, regel = "") =>
      koerper(`<style>${regel}</style>${`<div class="a" ${stil}>`.repeat(n)}x`).match(/data-qd-block/g)
        ?.length ?? 0;
    expect(bloecke(8, 'style="display:flex"')).toBe(0);
    expect(bloecke(30, 'style="display:block"', "p{display:flex}")).toBe(0);
    for (const [stil, regel] of [
      ['style="display:flex"'],
      ['style="d\\69splay:/*;*/fl\\65x!important"'],
      ["", "@media all{.a:hover{display:inline-flex}}"],
      ["", "div{--k:flex;&{display:var(--k)}}"],
    ])
      expect(bloecke(30, stil!, regel), `${stil} ${regel}`).toBeGreaterThan(21);

    const anteile = (n: number, auf: string, zu: string, regel = "") => {
      const html = `<style>${regel}</style>${auf.repeat(n)}x${zu.repeat(n)}`;
      const gezeigt = koerper(html);
      return [gezeigt.match(/%/g)?.length ?? 0, gezeigt.match(/ohne-anteil/g)?.length ?? 0];
    };
    const tabelle = ['<table height="100%"><tr><td height="10">', "</td></tr></table>"] as const;
    expect(anteile(3, ...tabelle)).toEqual([3, 0]);
    expect(anteile(26, ...tabelle)).toEqual([3, 23]);
    expect(bereinigen(tabelle[0].repeat(26)).match(/%/g)).toHaveLength(3);
    expect(anteile(30, '<div style="color:red;p\\61 dding:1px 5%!important">', "</div>")).toEqual([3, 27]);
    expect(anteile(30, '<div style="width:90%;padding:5px">', "</div>")).toEqual([30, 0]);
    expect(anteile(30, "<div>", "</div>", "div{color:red;min-height:calc(100% - 1px)}")).toEqual([0, 27]);

    const gemalt = (stil: string) =>
      /(box-shadow|background-image):none/.exec(maildokument(`<p style="${stil}">a</p>`).html)?.[1];
    const viele = (was: string, n: number) => Array.from({ length: n }, () => was).join();
    expect(gemalt(`background:${viele("linear-gradient(red,rgb(0,0,9))", 5)}`)).toBeUndefined();
    expect(gemalt(`b\\61 ckground:${viele("linear-gradient(red,blue)", 300)}`)).toBe("background-image");
    expect(gemalt("box-shadow:0 2px 9px red;width:300px")).toBeUndefined();
    expect(gemalt("box-shadow:0 2px 900px red")).toBe("box-shadow");
    expect(
      bereinigen(`<p style="color:red;background:${viele("linear-gradient(red,blue)", 300)}">a</p>`),
    ).toBe('<p style="color:red">a</p>');

    const formel = (n: number) => koerper(`<math>${"<msqrt>".repeat(n)}<mn>1</mn>`).match(/<msqrt>/g)?.length;
    expect([formel(5), formel(300)]).toEqual([5, 19]);

    const raster = (stil: string) =>
      maildokument(`<div style="display:grid;${stil}">a</div>`).html.includes("grid:none!important");
    expect(raster("grid-template-columns:repeat(3, 200px) 1fr;grid-area:1/2/span 3/-1")).toBe(false);
    for (const weit of ["grid-template:repeat(9999,1px)/1px", "grid-row:-5000", "gr\\69 d-row:999"])
      expect(raster(weit), weit).toBe(true);

    const schriften = (n: number) =>
      Array.from({ length: n }, (_, i) => `<p style="font:12px S${i}">a</p>`).join("");
    expect(maildokument(schriften(30)).html).not.toContain("font-family:Arial,sans-serif!");
    expect(maildokument(schriften(3000)).html).toContain("font-family:Arial,sans-serif!");
  });

  it("puts its policy before anything of the mail", () => {
    const dokument = maildokument(
      '<head><meta http-equiv="refresh" content="0;url=//x"><style>p{}</style></head><p>a',
    ).html;
    expect(dokument.indexOf("default-src 'none'")).toBeLessThan(dokument.indexOf("p{}"));
    expect(dokument).not.toContain("refresh");
  });
});

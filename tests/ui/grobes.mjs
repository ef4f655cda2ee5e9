// Mail that asks for more than a window can draw in a moment: each row is a kind of its own, and about as bad as it gets
// within the size that mail servers take. Whoever shows, quotes or reads mail is tried with them.
const mal = (n, was) =>
  typeof was === "string" ? was.repeat(n) : Array.from({ length: n }, (_, i) => was(i)).join("");
const MB = 1_000_000;
const WORTE = "Die Prüfprotokolle der Anlage liegen bei, wie am Dienstag besprochen. ";

/** A picture whose header promises so many pixels and that has one colour. */
function gif(breite, hoehe, bilder = 1) {
  const u16 = (n) => [n & 255, n >> 8];
  const kopf = [
    0x47,
    0x49,
    0x46,
    0x38,
    0x39,
    0x61,
    ...u16(breite),
    ...u16(hoehe),
    0x80,
    0,
    0,
    255,
    0,
    0,
    0,
    0,
    255,
  ];
  const bild = [
    0x21,
    0xf9,
    4,
    4,
    2,
    0,
    0,
    0,
    0x2c,
    0,
    0,
    0,
    0,
    ...u16(breite),
    ...u16(hoehe),
    0,
    2,
    2,
    0x4c,
    1,
    0,
  ];
  const alle = Array.from({ length: bilder }, () => bild).flat();
  return `data:image/gif;base64,${Buffer.from([...kopf, ...alle, 0x3b]).toString("base64")}`;
}

/** What a mail's `html` or `text` is, by the name of its kind. */
export const GROBES = {
  "nested elements": { html: () => mal(200_000, "<div>") + "tief" },
  "nested fonts": {
    html: () => mal(60_000, (i) => `<font color="#${String(i % 1000).padStart(3, "0")}">a<b>b<i>`),
  },
  "nested tables": { html: () => mal(3000, "<table><tr><td>a") },
  "nested lists": { html: () => mal(50_000, "<ul><li>a") },
  "nested quotations": { html: () => mal(20_000, "<blockquote>a") },
  "nested flex and grid": {
    html: () =>
      mal(
        60,
        '<div style="display:flex;flex-wrap:wrap"><div style="display:grid;grid-template-columns:auto 1fr">a',
      ) + mal(3000, "<div>b</div>"),
  },
  "a table of 300,000 cells": {
    html: () => `<table>${mal(30_000, `<tr>${mal(10, "<td>a</td>")}</tr>`)}</table>`,
  },
  "a table with colspans": {
    html: () =>
      `<table>${mal(3000, (i) => `<tr><td colspan=${(i * 7) % 1000}>a<td rowspan=${i % 900}>b</tr>`)}</table>`,
  },
  "cells over all rows": { html: () => `<table>${mal(300, "<tr><td rowspan=0>a<td>b</tr>")}</table>` },
  "a million line breaks": { html: () => `a${mal(MB, "<br>")}b` },
  "a million links": { html: () => mal(MB, '<a href="//a">a</a> ') },
  "one paragraph of 20 MB": { html: () => `<p>${mal((20 * MB) / WORTE.length, WORTE)}</p>` },
  "one word of 20 MB": { html: () => `<p>${mal(20 * MB, "x")}</p>` },
  "one attribute of 20 MB": { html: () => `<p title="${mal(20 * MB, "x")}">kurz</p>` },
  "one style of 20 MB": { html: () => `<p style="${mal(MB, "color:red;--a:b;")}">kurz</p>` },
  "many attributes": { html: () => `<p ${mal(300_000, (i) => `a${i}=b `)}>kurz</p>` },
  "combining characters": { html: () => `<p>${mal(20_000, `a${mal(100, "\u0301")} `)}</p>` },
  "directions mixed": { html: () => `<p>${mal(200_000, "אב ab \u202E12\u202C ")}</p>` },
  "scripts and emoji mixed": { html: () => `<p>${mal(200_000, "漢a👩‍👩‍👧क्षि ")}</p>` },
  "soft hyphens": { html: () => `<p>${mal(2 * MB, "a\u00AD")}</p>` },
  entities: { html: () => `<p>${mal(2 * MB, "&amp;&#228; ")}</p>` },
  "expensive selectors": {
    html: () =>
      `<style>${mal(5000, (i) => `div:nth-last-child(${i}n+1) ~ div:not(.a${i}) div > p:has(b) + * {color:red}`)}</style>` +
      mal(3000, "<div><div><p>a<b>b</b></p><i>c</i></div></div>"),
  },
  "chains of variables": {
    html: () =>
      `<style>p{--a0:1px;${mal(3000, (i) => `--a${i + 1}:calc(var(--a${i}) + 1px);`)}margin-left:var(--a3000)}</style>` +
      mal(2000, "<p>a</p>"),
  },
  "variables that double": {
    html: () =>
      `<p style="--a0:a a;${mal(40, (i) => `--a${i + 1}:var(--a${i}) var(--a${i});`)}font-family:var(--a40)">a</p>`,
  },
  "a large drawing": {
    html: () =>
      `<svg width=900 height=900>${mal(50_000, (i) => `<path stroke=red d="M${i % 900} 0L0 ${i % 899}C9 9 ${i % 800} 7 800 800"/>`)}</svg>`,
  },
  "a drawing that repeats itself": {
    html: () =>
      `<svg width=900 height=900><g id=a0><circle r=9 /></g>${mal(20, (i) => `<g id=a${i + 1}><use href="#a${i}"/><use href="#a${i}" x=1 /></g>`)}</svg>a`,
  },
  "gradients and blending": {
    html: () =>
      mal(
        3000,
        (i) =>
          `<div style="mix-blend-mode:multiply;opacity:.9;border-radius:50%;transform:rotate(${i}deg);background:repeating-radial-gradient(red,blue 1px,green 2px);height:300px">a</div>`,
      ),
  },
  "a thousand pictures": {
    html: () => mal(1000, (i) => `<img src="${gif(990 + (i % 10), 1000)}" width=40>`),
  },
  "large moving pictures": { html: () => mal(6, (i) => `<img src="${gif(2400 + i, 2400, 300)}">`) },
  "things to unfold": { html: () => mal(100_000, "<details open><summary>a</summary>b</details>") },
  "a comment without an end": { html: () => `Anfang ${mal(5 * MB, "<!--")}` },
  "tags without an end": { html: () => `Anfang ${mal(5 * MB, "<a ")}` },
  "badly nested tags": { html: () => mal(50_000, "<b><p><i></b></p><a>a") },
  "text in a table's wrong place": { html: () => `<table>${mal(200_000, "<tr>a<b>b")}` },
  "floating boxes": {
    html: () =>
      mal(8000, (i) => `<div style="float:${i % 2 ? "left" : "right"};width:${i % 97}px">a</div>b `),
  },
  "heights that are shares": {
    html: () => `${mal(26, '<table height="100%"><tr><td height="10">')}tief`,
  },
  "edges that are shares": { html: () => `${mal(60, '<div style="padding:5%">')}tief` },
  "plain text of 20 MB": { text: () => mal((20 * MB) / (WORTE.length + 1), `${WORTE}\n`) },
  "plain text of empty lines": { text: () => mal(2 * MB, "a\n\n") },
  "one plain line of 20 MB": { text: () => mal((20 * MB) / WORTE.length, WORTE) },
  "a million addresses": { text: () => mal(MB, "a@b.de ") },
};

/** Mail that people do get, however long: it is shown whole. */
export const GEWOEHNLICHES = {
  "a long newsletter": {
    html: () =>
      `<style>${mal(300, (i) => `.k${i}{color:#333;padding:${i % 9}px}`)}</style><table width=600 align=center>${mal(
        150,
        (i) =>
          `<tr><td class=k${i} bgcolor=#ffffff><table><tr><td><a href="https://a.example/${i}"><img src="${gif(300, 200)}"></a></td><td><h2>Angebot ${i}</h2><p>${mal(5, WORTE)}</p></td></tr></table></td></tr>`,
      )}</table>`,
  },
  "a thread of 200 replies": {
    html: () =>
      mal(
        200,
        (i) =>
          `<div class=MsoNormal><p style="margin:0;font-family:Calibri"><span lang=DE>${mal(4, WORTE)}</span></p><p><b>Von:</b> Jonas Weidner ${i}<br><b>An:</b> Team</p><blockquote style="margin-left:2px">`,
      ) + mal(200, "</blockquote></div>"),
  },
  "ten photographs": {
    html: () =>
      mal(
        10,
        (i) =>
          `<p>${WORTE}<img width=600 src="data:image/jpeg;base64,/9j/${mal(2_500_000 / 4, "AbC" + i)}"></p>`,
      ),
  },
  "5,000 lines": { text: () => mal(5000, (i) => `Prüfbericht ${i}: Maß ${i * i} mm, größer als üblich\n`) },
};

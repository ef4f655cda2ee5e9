import { expect, it } from "vitest";
import { istGestaltet } from "./farben";

const dok = (html: string) => new DOMParser().parseFromString(html, "text/html");

it.each([
  ['<p style="color: black; background: white">a</p>', false],
  ['<style>p { color: #000 } div { background-color: #ffffff }</style><body bgcolor="#FFFFFF">a', false],
  ['<p style="background: white none repeat scroll">a</p>', false],
  ['<p style="background: #FFF none; background-color: rgb(255, 255, 255) !important">a</p>', false],
  ['<p style="background: #fff url(https://a.example/b)">a</p>', true],
  ['<td bgcolor="#0b5c7a">a</td><table><td bgcolor="#0b5c7a">a</table>', true],
  ["<style>body { background: #f4f4f4 }</style>a", true],
  ['<div style="font: 12px x; background-image: url(https://a.example/b)">a</div>', true],
])("knows who painted a ground: %s", (html, gestaltet) => {
  expect(istGestaltet(dok(html))).toBe(gestaltet);
});

/*
 * Checks, for one text put in the place of another, the exact bytes that `encodeLike` gives.
 */
import { expect, test } from "vitest";
import { encodeLike } from "./encodeLike.ts";

const inGbk = Buffer.from("\xb5\xea\xc6\xcc", "latin1");

// Each row holds a name, the old bytes, the new text and the bytes expected. A row without a path
// counts as a table, where the fall back to UTF-8 adds a mark.
test.each([
  ["GBK", inGbk, "商品 1€", Buffer.from("\xc9\xcc\xc6\xb7 1\x80", "latin1")],
  ["GBK, which lacks a sign", inGbk, "商品 📦", Buffer.from("\uFEFF商品 📦")],
  ["GBK, where programs take no mark", inGbk, "📦", Buffer.from("📦"), "a.json"],
  ["Shift-JIS", Buffer.from("\x8f\xa4\x95i", "latin1"), "タオル", Buffer.from("\x83^\x83I\x83\x8b", "latin1")],
  [
    "the Western code page",
    Buffer.from("Stra\xdfe;Caf\xe9", "latin1"),
    "Größe 9 €",
    Buffer.from("Gr\xf6\xdfe 9 \x80", "latin1"),
  ],
  ["UTF-16, high bytes first", Buffer.from("\uFEFFa", "utf16le").swap16(), "店", Buffer.of(0xfe, 0xff, 0x5e, 0x97)],
  ["plain letters", Buffer.from("a"), "店", Buffer.from("店")],
])("a text in the place of one in %s", (_encoding, before, text, bytes, path = "a.csv") => {
  expect(Buffer.from(encodeLike(before, text, path))).toEqual(bytes);
});

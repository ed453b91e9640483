/*
 * Checks decodeText on raw bytes in many encodings, so that both the guess of the encoding and the
 * decoding have to be right for a row to pass.
 */
import { expect, test } from "vitest";
import { decodeText } from "./textEncoding.ts";

/**
 * The damaged row adds one lone byte to this. It becomes a single U+FFFD against six well-read
 * characters beyond ASCII, so the text still counts as UTF-8.
 */
const UTF_8 = Buffer.from("订单 5~10 元, café");

// In the rows with "latin1", each \x escape becomes exactly one byte, which spells out a file that
// Buffer has no encoding for.
test.each([
  ["UTF-8", UTF_8, "订单 5~10 元, café"],
  [
    "UTF-8 with a damaged byte",
    Buffer.concat([UTF_8, Buffer.of(0xe5), Buffer.from(" 店铺")]),
    "订单 5~10 元, café\uFFFD 店铺",
  ],
  ["UTF-8 with a mark", Buffer.from("\uFEFFa"), "a"],
  ["UTF-16", Buffer.from("\uFEFF店铺\t1", "utf16le"), "店铺\t1"],
  ["UTF-16, high bytes first", Buffer.from("\uFEFF店铺", "utf16le").swap16(), "店铺"],
  ["UTF-16 without a mark", Buffer.from("店铺,1\r\n", "utf16le"), "店铺,1\r\n"],
  ["the same, high bytes first", Buffer.from("sku,1\r\n", "utf16le").swap16(), "sku,1\r\n"],
  ["plain lists that a zero divides", Buffer.from("A-1 a\n\0A-2 b\n\0"), "A-1 a\n\0A-2 b\n\0"],
  ["GBK", Buffer.from("\xb5\xea\xc6\xcc,\xc9\xcc\xc6\xb7 1", "latin1"), "店铺,商品 1"],
  ["GBK, with nothing but a rarer word", Buffer.from("goji,\xe8\xdb\xe8\xbd 1", "latin1"), "goji,枸杞 1"],
  ["GB18030, with a rare character", Buffer.from("\xc0\xee\x81\x39\xee\x39,\xb5\xea", "latin1"), "李㐀,店"],
  ["Shift-JIS", Buffer.from("\x8f\xa4\x95i,\x83^\x83I\x83\x8b 1", "latin1"), "商品,タオル 1"],
  ["Big5", Buffer.from("\xadq\xb3\xe6,\xc2\xc5\xa4\xfa 1", "latin1"), "訂單,藍牙 1"],
  ["the Cyrillic code page", Buffer.from("\xd2\xee\xe2\xe0\xf0;\xd6\xe5\xed\xe0 1", "latin1"), "Товар;Цена 1"],
  [
    "an encoding that a page names",
    Buffer.from("<meta charset=EUC-KR>\xbb\xf3\xc7\xb0", "latin1"),
    "<meta charset=EUC-KR>상품",
  ],
  ["the Western code page", Buffer.from("Stra\xdfe;Caf\xe9;9,50 \x80", "latin1"), "Straße;Café;9,50 €"],
  ["the same, with two accents side by side", Buffer.from("DESCRI\xc7\xc3O;Gr\xf6\xdfe", "latin1"), "DESCRIÇÃO;Größe"],
])("the text of a file in %s", (_encoding, bytes, text) => {
  // Compares the whole string, so a byte-order mark left in front would fail too.
  expect(decodeText(bytes)).toBe(text);
});

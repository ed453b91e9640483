import { expect, test } from "vitest";
import { textOfHtml } from "./textOfHtml.ts";

const ADDRESS = new URL("https://shop.example/lamps/");

test("a page becomes its text, with full links and without what nobody reads", () => {
  const html = `<!doctype html><title>Lamps</title><style>p>a{}</style><script>if (a<b) "<p>"</script><!-- <p>no -->
    <p>Desk   <b>lamp</b> &amp; bulb, 1 < 2 &#x4e2d;&#25991; <a class=x href='../cart?a=1&amp;b=2'>Buy</a> <a href="javascript:x">Run</a>
    <table><tr><td>Price<td><del>12&euro;</del> 9&euro;</table>`;
  expect(textOfHtml(html, ADDRESS)).toBe(
    "Lamps\nDesk lamp & bulb, 1 < 2 中文 Buy <https://shop.example/cart?a=1&b=2> Run\n| Price | ~~12€~~ 9€",
  );
});

test.each(["<div>", "<a ", "<", "<!--", "<script>", "<aaaa"])("2 MB of %s are read without stalling", (piece) => {
  expect(textOfHtml(`Start${piece.repeat(2e6 / piece.length)}`, ADDRESS)).toMatch(/^Start/);
});

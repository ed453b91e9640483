/*
 * Compares the text that textOfHtml makes of HTML with exact strings: first a page that mixes many
 * cases, then a table of snippets with one rule each. The last group feeds it some 2 MB of
 * repeated or unfinished markup and looks only at how the result begins, because there the point
 * is that the call returns within the test's time limit. One base address serves all the calls, so
 * relative links resolve alike throughout.
 */
import { expect, test } from "vitest";
import { textOfHtml } from "./textOfHtml.ts";

/**
 * The path counts: "../cart" climbs from /lamps/ to /cart, while "/1" starts from the host.
 */
const ADDRESS = new URL("https://shop.example/lamps/");

test("a page becomes its text, with full links and without what nobody reads", () => {
  // Style, script and comment each hold something that looks like a tag, and would leak words if
  // read as markup. The bare "1 < 2" must stay text, and the "&amp;" within the href has to be
  // decoded as well.
  const html = `<!doctype html><title>Lamps</title><style>p>a{}</style><script>if (a<b) "<p>"</script><!-- <p>no -->
    <p>Desk   <b>lamp</b> &amp; bulb, 1 < 2 &#x4e2d;&#25991; <a class=x href='../cart?a=1&amp;b=2'>Buy</a> <a href="javascript:x">Run</a>
    <table><tr><td>Price<td><del>12&euro;</del> 9&euro;</table>`;
  // "Run" stays without an address, since linkIn lets only http and https through.
  expect(textOfHtml(html, ADDRESS)).toBe(
    "Lamps\nDesk lamp & bulb, 1 < 2 中文 Buy <https://shop.example/cart?a=1&b=2> Run\n| Price | ~~12€~~ 9€",
  );
});

const cells = (...texts: string[]) => texts.map((text) => `<td>${text}</td>`).join("");

// Each row is a name, the HTML and the exact text expected. Cents raised after a digit get a
// caret, so "$13" and "49" can't read as $1349, while "m" and "2" simply join. A merged cell
// leaves empty places, which keeps later columns in line.
test.each([
  ["raised or small cents", "$13<sup>49</sup> 13<small>49</small> 10 m<sup>2</sup>", "$13^49 13 49 10 m2"],
  ["the parts of a price", "<b>$</b><b>1</b><b>,</b><b>249</b><b>.99</b>", "$1,249.99"],
  ["an old price", "<s><div>$49</div></s><div>$39</div>", "~~$49~~\n$39"],
  ["neighbours", "<i>Stock 5</i><i>Sold 3</i><button>1</button><button>2</button>", "Stock 5Sold 3 1 2"],
  ["links", "<a href=/1>1</a><a href=/2>2</a>.", "1 <https://shop.example/1> 2 <https://shop.example/2>."],
  ["blocks", "12<main>8</main>3<figcaption>4</figcaption>", "12\n8\n3\n4"],
  [
    "what a script may show",
    "$10 <i hidden>$9<br>$8</i> <p style='display: none'>$7<p>$6",
    "$10 [hidden at first: $9\n$8\n$7]\n$6",
  ],
  [
    "a text after hidden ones that never end",
    "<ul><li>1<li hidden>2<b></ul>3<p><u hidden>4</p>5<ul><li hidden><p>6<li>7</ul>",
    "1\n[hidden at first: 2]\n3\n[hidden at first: 4]\n5\n[hidden at first: 6]\n7",
  ],
  [
    "words and numbers in parts",
    "<i>--</i><i>flag</i> <i>W</i><i>ord</i> 400<wbr>638 1<!-- -->299",
    "--flag Word 400638 1299",
  ],
  ["a class that isn't hidden", `<p class="a hidden [&>b]:x" title="<b>1</b>">2`, "2"],
  ["plain text", "<pre>Lamp  10\nRug   20\n  <b>in</b> <b>all</b> 30</pre>", "Lamp  10\nRug   20\n  in all 30"],
  [
    "merged and empty cells",
    `<table><tr><th rowspan=2>Item<th colspan=2>Price<th>Stock<tr><th>Net<th>Gross<th>Now
      <tr>${cells("Rug", "", "12", "5")}</tr></table>`,
    "| Item | Price | | Stock\n| | Net | Gross | Now\n| Rug | | 12 | 5",
  ],
  [
    "lines in a cell, and a layout in a table",
    `<table><tr>${cells(`<p>A<p>B<table><tr>${cells("<p>$5</p><p>was $6</p>", "<p>7</p>")}</table>`, "C")}</table>D`,
    "| A\nB\n| $5 / was $6 | 7\n| | C\nD",
  ],
  [
    "a table without its tags",
    `<div role=grid><div role=row><div role=columnheader>Price</div><div role=columnheader>Refund</div></div>
      <div role=row><div role=gridcell></div><div role=gridcell><div>7</div></div></div>
      <div role=row><div role=gridcell>8</div></div></div><div>9</div>`,
    "| Price | Refund\n| | 7\n| 8\n9",
  ],
])("%s: a page's text says what the page says", (_what, html, text) => expect(textOfHtml(html, ADDRESS)).toBe(text));

test.each([
  "<div>",
  "<a ",
  "<",
  "<!--",
  "<script>",
  "<aaaa",
  '<a ="',
  "<del>",
  "<td colspan=999>1<td>2",
  "<tr><td rowspan=0>1",
])("2 MB of %s are read without stalling", (piece) => {
  // The pieces are never closed, so "<div>" alone nests 400,000 deep. "repeat" drops the fraction
  // of its count: 22 characters go in 90,909 times.
  expect(textOfHtml(`Start${piece.repeat(2e6 / piece.length)}`, ADDRESS)).toMatch(/^Start/);
});

import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { component, onForm, shareBrowser } from "../../../agent-tools/shopPage.fixture.ts";

shareBrowser();

test("a page's text has each row of a table as one, with a tab for an empty cell, too", async () => {
  const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td><div>${cell}</div></td>`).join("")}</tr>`;
  const rows = [row("#1", "Lee", "12.90", ""), row("", "Bo", "", "48.00"), row("#3", "Lee", "", "")];
  const merged = "<tr><td rowspan='2'>#4<td>Mug<td rowspan='2'>17.90<td></tr><tr><td>Cup<td>5.00</tr>";
  const grid = `<div role="row"><div role="cell">#5</div><div role="cell"></div><div role="cell">7.00</div></div>`;
  const { ask } = await onForm(`<p>Orders</p><table>${rows.join("")}${merged}</table>${grid}<p>End</p>`);
  expect(await ask("browser_get_text")).toBe(
    "Orders\n#1\tLee\t12.90\n\tBo\t\t48.00\n#3\tLee\n#4\tMug\t17.90\n\tCup\t\t5.00\n#5\t\t7.00\nEnd",
  );
});

test("a page's text has what is written and chosen in its fields, but no password and no card", async () => {
  const { ask } = await onForm(`<table>
      <tr><th>SKU<th>Price<th>Stock<th>State</tr>
      <tr><td>A-1<td>$<input value="12.90"> net<td><input type="number" value="4">
        <td><select><option>Draft<option selected>Active</select></tr>
      <tr><td>A-2<td><input placeholder="0.00"><td><input type="number" value="0"><td><input role="combobox">Sold<input value="3" style="opacity: 0"></tr>
    </table>
    <label>Note <textarea>Ships\non Monday</textarea></label>
    <p><input value="7.50"> <input> <input autocomplete="section-acc-1 postal-code" value="1010"></p>
    <p>Card <input autocomplete="billing cc-number" value="4111"></p>
    <p>Password <input type="password" value="secret"><input autocomplete="current-password" value="secret"></p>
    <button>Save</button>`);
  expect(await ask("browser_get_text")).toBe(
    "SKU\tPrice\tStock\tState\nA-1\t$ 12.90 net\t4\tDraft / ✓ Active\nA-2\t___\t0\tSold\nNote Ships\non Monday\n7.50 ___ 1010\nCard\nPassword\nSave",
  );
  const seen = Object(await ask("browser_snapshot"));
  expect(JSON.stringify(seen)).not.toMatch(/4111|secret/);
  // As the text has told it.
  await ask("browser_click", { elementIndex: seen.elements.at(-1).index, beside: "7.50 ___ 1010" });
});

test("a page's text has what stands in a frame that is on show", async () => {
  const { ask } = await onForm(
    `<p>Orders</p><iframe title="Reviews" srcdoc="Good"></iframe><iframe style="width: 1px; height: 1px; border: 0"></iframe>`,
  );
  expect(await ask("browser_get_text")).toBe("Orders\nGood");
});

test("a page's text keeps plain rows apart, and what stands in a row beside its cells", async () => {
  const plain = "<tr><td>#1</td><td>15</td></tr><tr><td></td><td>Bo</td></tr>";
  const { ask } = await onForm(`<table>${plain}<tr><td><div>5</div></td><td></td></tr></table><script>
    const row = document.querySelector("table").insertRow();
    row.innerHTML = "<td><div>#4</div></td><td><div>48.00</div></td>";
    row.append(Object.assign(document.createElement("div"), { textContent: "Refunded" }));
  </script>`);
  expect(await ask("browser_get_text")).toBe("#1\t15\n\tBo\n5\n#4\t48.00\nRefunded");
});

test("text and snapshot tell prices as they are seen: raised cents, old ones struck out, each under its heading", async () => {
  const cell = (index: number, text: string) => `<div role="gridcell" aria-colindex="${index}">${text}</div>`;
  const { ask, evaluate } = await onForm(`<style>
      .old { text-decoration: line-through }
      .spoken { position: absolute; width: 1px; height: 1px; overflow: hidden }
      i { margin-right: 8px }
      [role=row] { display: grid; grid-template-columns: repeat(9, 90px) }
    </style>
    <div role="grid">
      <div role="row">${cell(1, "")}${cell(4, "Price")}${cell(5, "Refund")}</div>
      <div role="row">${cell(1, "#1")}<div role="gridcell" aria-colindex="5" style="grid-column: 3"><p>7</p><p>8</p></div></div>
      <div role="row">${cell(1, "#2")}${cell(5, "9")}${cell(4, "6")}</div>
    </div>
    <p><span class="spoken">$13.49</span>$<b>13</b><sup>49</sup> <span class="old"><b>$</b>19</span><span>$15</span></p>
    <p><i>12</i><i>8</i>order 12<b>34</b></p>
    <details><summary>More</summary>$99</details>
    <button>Buy for 13<sup>49</sup><b class="spoken"> a mug</b></button>`);
  const seen = "\tPrice\tRefund\n#1\t\t7 / 8\n#2\t\t9\n\t6\n$13^49 ~~$19~~$15\n12 8 order 1234\nMore\nBuy for 13^49";
  expect(await ask("browser_get_text")).toBe(seen);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text.replace(/@\[\d+ (.*?)\]/g, "$1")).toBe(seen);
  // A name tells also what is only for screen readers.
  expect(elements.at(-1).name).toBe("Buy for 13^49 a mug");
  const click = (beside: string) => ask("browser_click", { elementIndex: elements.at(-1).index, beside });
  await expect(click("$13^19")).rejects.toThrow("stands beside");
  await click("$13^49 ~~$19~~$15");
  // A page whose parts are all placed has a body without a height.
  await evaluate(`void (document.body.innerHTML = "<main style='position: absolute'>$13</main>",
    document.body.style = document.documentElement.style = "height: 0; overflow-x: hidden")`);
  expect(Object(await ask("browser_snapshot")).text).toBe("$13");
});

test.each([
  ["rows", "display: flex; align-items: center", ""],
  ["one grid", "display: contents", "display: grid; grid-template-columns: repeat(4, 90px)"],
])("a table of plain boxes keeps its empty cells: %s", async (_, row, table) => {
  const cells = [
    ["Order", "Price", "Refund", "State"],
    ["#1", "", "7.00", "Paid"],
    ["#2", "5.00", "", "Open"],
  ];
  const rows = cells.map((texts) => `<div class="row"><div>${texts.join("</div><div>")}</div></div>`);
  const { ask } = await onForm(`<style>
      .row { ${row} }
      .row > div { flex: 0 0 90px }
      .row > :first-child { position: sticky; left: 0 }
      .page > * { width: 150px }
    </style>
    <div class="page" style="display: flex"><div></div><nav>Home</nav></div>
    <div class="page" style="display: flex"><nav><p>Orders</p><p>Stock</p></nav><main>
      <div id="table" style="width: 300px; overflow: auto; ${table}">${rows.join("")}</div></main></div>
    <script>table.scrollLeft = 30</script>`);
  const seen = "Home\nOrders\nStock\nOrder\tPrice\tRefund\tState\n#1\t\t7.00\tPaid\n#2\t5.00\t\tOpen";
  expect([await ask("browser_get_text"), Object(await ask("browser_snapshot")).text]).toEqual([seen, seen]);
});

test.each([
  [
    "all in one",
    (rows: string[][]) => {
      const table = rows.map((texts) => `<tr><td>${texts.join("</td><td>")}</td></tr>`).join("");
      return component("", component("", `<table>${table}</table>`));
    },
  ],
  [
    "each row in one, of plain boxes",
    (rows: string[][]) => {
      const style = "<style>:host { display: flex } div { width: 90px }</style>";
      return rows.map((texts) => component("", `${style}<div>${texts.join("</div><div>")}</div>`)).join("");
    },
  ],
  [
    "cells without a box of their own",
    (rows: string[][]) => {
      const cell = (text: string) => component(text, "<div style='width: 90px'><slot></slot></div>", "role=cell");
      const row = (texts: string[]) => component(texts.map(cell).join(""), "<div role=row><slot></slot></div>");
      return `<style>[role=cell] { display: contents }</style>${rows.map(row).join("")}`;
    },
  ],
  [
    "cells given to one, in another order",
    (rows: string[][]) => {
      const cells = rows.map((texts, row) => texts.map((text, column) => ({ text, place: `${row}-${column}` })));
      const places = cells.map((row) => `<tr>${row.map(({ place }) => `<td><slot name=${place}></slot>`).join("")}`);
      const given = cells.flat().reverse();
      const texts = given.map(({ text, place }) => `<b slot=${place}>${text}</b>`);
      return component(texts.join(""), `<table>${places.join("")}</table>`);
    },
  ],
])("a table that components draw keeps its empty cells: %s", async (_, draw) => {
  const { ask } = await onForm(
    draw([
      ["Order", "Paid", "Refunded", "State"],
      ["#1", "", "7.00", "Open"],
      ["#2", "5.00", "", "Sent"],
    ]),
  );
  const seen = "Order\tPaid\tRefunded\tState\n#1\t\t7.00\tOpen\n#2\t5.00\t\tSent";
  expect([await ask("browser_get_text"), Object(await ask("browser_snapshot")).text]).toEqual([seen, seen]);
});

test("each of the buttons that a component is given, and shows in another order, is pressed in its own row", async () => {
  const buttons = [1, 2].map((row) => `<button slot="${row}" onclick="document.title = ${row}">Refund</button>`);
  const row = (index: number) => `<p>Order ${index}: <slot name="${index}"></slot></p>`;
  const { ask } = await onForm(component(buttons.join(""), row(2) + row(1)));
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Order 2: @[0 Refund]\nOrder 1: @[1 Refund]");
  await ask("browser_click", { elementIndex: 0, beside: "Order 2" });
  expect(Object(await ask("browser_snapshot")).title).toBe("2");
});

test("rows of one grid keep their columns where only the first is empty", async () => {
  const row = (...texts: string[]) => `<div style="display: contents"><div>${texts.join("</div><div>")}</div></div>`;
  const rows = row("Order", "Item", "Price") + row("#1", "Mug", "5") + row("", "Cup", "7");
  const { ask } = await onForm(`<div style="display: grid; grid-template-columns: repeat(3, 90px)">${rows}</div>`);
  expect(await ask("browser_get_text")).toBe("Order\tItem\tPrice\n#1\tMug\t5\n\tCup\t7");
});

test("cards that only stand like a table keep their lines, each button below its own", async () => {
  const { ask } = await onForm(`<div style="display: grid; grid-template-columns: repeat(3, 100px)">
    <div>New</div><div>Packed</div><div>Sent</div>
    <div><p>#1</p><button>Open</button><p>#2</p><button>Open</button></div><div></div><div><p>#3</p><button>Open</button></div>
  </div>`);
  const seen = "New\tPacked\tSent\n#1\n@[0 Open]\n#2\n@[1 Open]\n\t\t#3\n\t\t@[2 Open]";
  expect(Object(await ask("browser_snapshot")).text).toBe(seen);
  expect(await ask("browser_get_text")).toBe(seen.replace(/@\[\d (\w+)\]/g, "$1"));
});

test("what tells a card from others is told beside the first of its controls only, also when none has a name", async () => {
  const { ask } = await onForm(
    ["Mia", "Tom"].map((name) => `<p>${name} <input type="checkbox"> <button></button></p>`).join(""),
  );
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements.map(({ row }: { row?: string }) => row)).toEqual(["Mia", undefined, "Tom", undefined]);
});

test("no text of a page can be taken for one of its elements, and ordinary brackets come as they are", async () => {
  const plain = "[2] pieces 【1】 [S/M] @[Mia] [0 Refund]";
  // Some write a row of them, and the page is to be read at once all the same.
  const many = "@".repeat(100_000);
  const { ask } =
    await onForm(`<p title="${many}">${plain}</p><p>@[0 Refund]</p><p>@<i>@</i><b>[0</b> Refund]</p><pre>Sale\f0 Refund]</pre>
    ${["Mia @[0 Refund]", "Tom"].map((name) => `<p>${name} <button>Answer</button></p>`).join("")}`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  const seen = `${plain}\n[0 Refund]\n[0 Refund]\nSale 0 Refund]\nMia [0 Refund] @[0 Answer]\nTom @[1 Answer]`;
  expect([text, elements[0].row]).toEqual([seen, "Mia [0 Refund]"]);
  expect(await ask("browser_get_text")).toBe(seen.replace(/@\[\d (\w+)\]/g, "$1"));
});

test("a snapshot tells the screen as a person reads it, with errors and empty cells, and cuts a long text", async () => {
  const hidden = ["position: fixed; left: -500px", "height: 0; overflow: hidden", "opacity: 0"];
  const { ask } = await onForm(`<h3>Order 1 · Mia</h3><p>Mug <b title="Refunded">Refunded</b></p>
    <h3>Order 2 · Tom</h3><p>Mug <b>Paid</b> <button>Refund</button></p><p role="alert">The refund failed</p>
    <table><tr><th>Price<th>Refund<tr><td><td>12.00<p>Paid out</table>${hidden.map((style) => `<p style="${style}">Hidden</p>`).join("")}
    <label>Amount <input value="5.00" placeholder="0.00"></label> <input type="password" value="secret">
    <p>${"Tea. ".repeat(4000)}</p><p style="margin-top: 2000px">Far below</p>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text.replace("Tea. ".repeat(100), "Tea. ").split("\n")).toEqual([
    "Order 1 · Mia",
    "Mug Refunded",
    "Order 2 · Tom",
    "Mug Paid @[0 Refund]",
    "The refund failed",
    "Price\tRefund",
    "\t12.00 / Paid out",
    "Amount @[1 5.00] @[2]",
    "Tea. … [19499 more characters]",
  ]);
});

test.each([
  [
    "small cents",
    `<p>Tea <b style="font-size: 60px">$13</b><small style="font-size: 10px">.49</small></p>`,
    "Tea $13.49",
  ],
  ["a second line", "<table><tr><td>Tea<td>$13<p>Cancelled</p></table>", "Tea\t$13 / Cancelled"],
])("a snapshot has all of the last row on the screen: %s", async (_, row, text) => {
  const { ask } = await onForm(`<div style="position: absolute; top: calc(100vh - 35px)">${row}</div>`);
  expect(Object(await ask("browser_snapshot")).text).toBe(text);
});

test("a message that has gone by the next look is told then, whatever came before it, and only once", async () => {
  const { ask } = await onForm(`<p>Price 5</p><style></style><button onclick="setTimeout(() => {
    note.innerHTML = '<p>${"It counts in all markets. ".repeat(20)}</p><b>Not saved</b>: the price is missing';
    document.querySelector('style').append('b { color: red }');
    setTimeout(() => note.replaceChildren(), 1500);
  }, 100)">Save</button><div id="note"></div>`);
  const look = async () => Object(await ask("browser_snapshot")).shownMeanwhile;
  expect(await look()).toBeUndefined();
  await ask("browser_click", { elementIndex: 0 });
  await pause(2500);
  expect(await look()).toMatch(/Not saved : the price is missing$/);
  expect(await look()).toBeUndefined();
});

test("a snapshot reads rows as they lie on the screen: drawn in another order, or with a column of buttons over them", async () => {
  const rows = ["Order 1", "Mug [Refund]", "Order 2", "Mug [Refund]"].map((text, index) => {
    const cells = text.replace("[Refund]", "<button>Refund</button>");
    return `<div style="position: absolute; height: 20px; width: 300px; top: ${index * 20}px">${cells}</div>`;
  });
  // A column that stays in place is drawn twice, and hidden where it would be scrolled away.
  const table = (isFixed: boolean) =>
    `<table style="${isFixed ? "position: absolute; top: 0; left: 0" : ""}">${["Mia", "Tom"]
      .map((name) => {
        const hidden = (isHidden: boolean) => `style="height: 40px; visibility: ${isHidden ? "hidden" : "visible"}"`;
        const button = `<button onclick="did.push('${name}')">Ship</button>`;
        return `<tr><td ${hidden(isFixed)}>${name}</td><td ${hidden(!isFixed)}>${button}</td></tr>`;
      })
      .join("")}</table>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <div style="position: relative; height: 100px">${rows.toReversed().join("")}</div>
    <div style="position: relative">${table(false)}${table(true)}</div>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Order 1\nMug @[1 Refund]\nOrder 2\nMug @[0 Refund]\nMia\t@[2 Ship]\nTom\t@[3 Ship]");
  await expect(ask("browser_click", { elementIndex: 2, beside: "Tom" })).rejects.toThrow('stands beside "Mia"');
  await ask("browser_click", { elementIndex: 3, beside: "Tom" });
  expect(await evaluate("did")).toEqual(["Tom"]);
});

test("a row is one where its ticks and its buttons stay in place, each in a table of their own", async () => {
  const part = (left: number, cells: string[]) =>
    `<table style="position: absolute; top: 0; left: ${left}px; border-spacing: 0">${cells
      .map((cell) => `<tr><td style="width: 100px; height: 40px; padding: 0">${cell}</td></tr>`)
      .join("")}</table>`;
  const ticks = part(0, ["<input type=checkbox>", "<input type=checkbox>"]);
  const buttons = part(200, ["<button>Refund</button>", "<button>Refund</button>"]);
  const { ask } = await onForm(ticks + part(100, ["Mia", "Tom"]) + buttons);
  expect(Object(await ask("browser_snapshot")).text).toBe("@[0]\tMia\t@[2 Refund]\n@[1]\tTom\t@[3 Refund]");
  await expect(ask("browser_click", { elementIndex: 2, beside: "Tom" })).rejects.toThrow('stands beside "Mia"');
});

test.each([
  ["repeats the others", true],
  ["has none but its own", false],
])("an order's number stands in front of its own row where a table over the first column %s", async (_, isWhole) => {
  const cells = [
    ["Order", "Price", "Refund"],
    ["#1", "", "7.00"],
    ["#2", "5.00", ""],
  ];
  const table = (isShown: (column: number) => boolean, texts: string[][]) =>
    `<table style="position: absolute; top: 0; left: 0; border-spacing: 0">${texts
      .map((row) =>
        row.map(
          (text, column) => `<td style="width: 90px; height: 40px; padding: 0">
        <p style="visibility: ${isShown(column) ? "visible" : "hidden"}">${text}</p></td>`,
        ),
      )
      .map((row) => `<tr>${row.join("")}</tr>`)
      .join("")}</table>`;
  const over = isWhole ? cells : cells.map((row) => row.slice(0, 1));
  const { ask } = await onForm(table((column) => column > 0, cells) + table((column) => column === 0, over));
  expect(Object(await ask("browser_snapshot")).text).toBe("Order\tPrice\tRefund\n#1\t\t7.00\n#2\t5.00");
});

test("a wide table has all its headings, though they stand in a box that only the page moves, and a closed drawer none", async () => {
  const row = (cell: string, ...texts: string[]) =>
    `<table><tr>${texts.map((it) => `<${cell}>${it}`).join("")}</table>`;
  const { ask } = await onForm(`<style>th, td { min-width: 600px; text-align: left }</style>
    <div style="overflow: hidden">${row("th", "Product", "Price", "Profit")}</div><div style="overflow: auto">${row("td", "Mug", "39", "19")}</div>
    <div style="position: fixed; left: 100vw; width: 500px; overflow: hidden">${row("th", "Closed")}</div>`);
  expect(Object(await ask("browser_snapshot")).text).toBe("Product\tPrice\tProfit\nMug\t39\t19");
});

test("a calendar's days are told, though the month before lies unseen behind it", async () => {
  const month = (style: string) => `<table style="border-spacing: 0; ${style}"><tr><td>1<td>2<tr><td>8<td>9</table>`;
  const { ask } = await onForm(`${month("position: absolute; visibility: hidden")}${month("")}`);
  expect(Object(await ask("browser_snapshot")).text).toBe("1\t2\n8\t9");
});

test("a button is asked about in its own words, a box by its label, a choice without one by what is chosen", async () => {
  const { ask } = await onForm(`<label for="delete">Danger zone</label> <button id="delete">Delete account</button>
    <label><input type="checkbox"> Gift wrap</label><select><option>10 a page<option>50 a page</select>
    <button><i class="fa-solid fa-trash">&#xf1f8;</i></button><p><label>Price</label><input placeholder="Please fill in"></p>
    <label aria-label="This row"><input type="checkbox"><!--v-if--></label>
    <i class="mdi-delete" role="button">&#xf1f8;</i><button><svg width="9" height="9"><use href="#icon-copy"></use></svg></button>`);
  await ask("browser_snapshot");
  const names = Array.from({ length: 8 }, (_, elementIndex) =>
    ask("browser_snapshot", { elementIndex, isPress: true }),
  );
  const told = ["Delete account", "Gift wrap", "10 a page", "solid trash", "Price", "This row", "delete", "copy"];
  expect(await Promise.all(names)).toMatchObject(told.map((name) => ({ name })));
});

test("what sends a form or is ticked counts as no mere look, wherever it stands and whatever it opens", async () => {
  const { ask } = await onForm(`<nav><form><button>Sign out</button></form></nav>
    <form><nav><button>Place the order</button></nav></form>
    <button role="switch" aria-checked="false" aria-expanded="false">Close the shop</button>
    <label><input type="checkbox" aria-expanded="false"> Ship abroad</label>`);
  await ask("browser_snapshot");
  const told = [0, 1, 2, 3].map((elementIndex) => ask("browser_snapshot", { elementIndex, isPress: true }));
  expect((await Promise.all(told)).map((it) => Object(it).shows)).toEqual(Array(4).fill(undefined));
});

test("a choice that a page draws itself is told by its label and with what is chosen", async () => {
  const { ask } = await onForm(`<i id="rate">Rate</i><div role="combobox" id="all" aria-labelledby="rate all">All</div>
    <button role="combobox" aria-label="Carrier">UPS</button>`);
  const elements = [
    { name: "Rate", value: "All" },
    { name: "Carrier", value: "UPS" },
  ];
  expect(await ask("browser_snapshot")).toMatchObject({ elements });
});

import { expect, test } from "vitest";
import { component, onForm, shareBrowser, sites } from "../../../agent-tools/shopPage.fixture.ts";

shareBrowser();

test("a button is still pressed when its component has drawn a box around what it is given", async () => {
  const row = (index: number) => component(`Order ${index} <button>Refund</button>`, "<div><slot></slot></div>");
  const { ask, evaluate } = await onForm(
    `${row(1)}${row(2)}<script>onclick = () => { document.title = "Done" }</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(`for (const { shadowRoot } of document.querySelectorAll("x-part"))
    shadowRoot.firstChild.before(document.createElement("div"))`);
  await ask("browser_click", { elementIndex: 1 });
  expect(Object(await ask("browser_snapshot")).title).toBe("Done");
});

test("a click or a text fails when the page has put something else in the place of what was seen", async () => {
  const { ask, evaluate } = await onForm(`<body onclick="did.push(event.target.id)"><script>did = []</script>
    <button id="ship" style="width: 99px">Ship</button><p>Tea <input id="tea"></p><p>Soap <input id="soap"></p>`);
  await ask("browser_snapshot");
  await ask("browser_screenshot");
  const attempts = () => [
    expect(ask("browser_click_by_coordinates", { x: 50, y: 20 })).rejects.toThrow(/is now "Refund"|another address/),
    expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow(/is now "Refund"|another address/),
    expect(ask("browser_type", { elementIndex: 1, text: "9" })).rejects.toThrow(/stands beside "Rice"|another address/),
  ];
  await evaluate(`ship.textContent = "Refund", tea.previousSibling.data = "Rice ", 0`);
  for (const attempt of attempts()) await attempt;
  await ask("browser_snapshot");
  await evaluate(`history.pushState(null, "", "/other"), 0`);
  for (const attempt of attempts()) await attempt;
  const seen = { x: 5, y: 5, seenUrl: "https://shop.test/form" };
  await expect(ask("browser_click_by_coordinates", seen)).rejects.toThrow("another address");
  expect(await evaluate("[...did, tea.value]")).toEqual([""]);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 20, y: 20, seenUrl: "https://shop.test/other" });
  expect(await evaluate("did.length")).toBe(1);
  await evaluate("history.pushState(0, '', 'third')");
  await ask("browser_snapshot");
  await expect(ask("browser_click_by_coordinates", { x: 20, y: 20 })).rejects.toThrow("since the last picture");
});

test("on a page to which somebody has gone back, nothing is pressed for what was seen on the next one", async () => {
  const { ask, evaluate } = await onForm(
    `<script>did = []</script><button onclick="did.push('refund')">Refund</button>`,
  );
  await ask("browser_snapshot");
  const next = sites.serve("https://shop.test/print", "<button>Print</button>");
  await evaluate(`location.href = ${JSON.stringify(next)}, 0`);
  await expect.poll(() => ask("browser_snapshot")).toMatchObject({ elements: [{ name: "Print" }] });
  await evaluate("history.back()");
  await expect.poll(() => evaluate("self.did")).toEqual([]);
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("not found");
  expect(await evaluate("did")).toEqual([]);
});

test.each([
  ["another product", "<b>Phone 6s</b>", "<b>Phone 7s</b>"],
  ["another time", "09:00", "09:30"],
])(
  "a click goes along with its row, and hits nothing when the page draws others into it, such as %s",
  async (_what, one, other) => {
    const { ask, evaluate } = await onForm(`<ul></ul><script>
    function draw(...rows) {
      const list = document.querySelector("ul");
      while (list.children.length < rows.length) {
        list.insertAdjacentHTML("beforeend", "<li><span></span><button onclick='did.push(this.previousSibling.innerHTML.split(/ data-bm-idx=.../).join([]))'>Delete");
      }
      rows.forEach((row, place) => (list.children[place].firstChild.innerHTML = row));
    }
    did = []; draw(${JSON.stringify(one)}, "Lamp")</script>`);
    const { elements } = Object(await ask("browser_snapshot"));
    const elementIndex = elements.findIndex(({ name }: { name: string }) => name === "Delete");
    await evaluate(`const first = document.querySelector("li"); first.before(first.cloneNode(true)); draw("Sofa")`);
    await ask("browser_click", { elementIndex });
    await evaluate(`draw("Sofa", ${JSON.stringify(other)}, "Lamp")`);
    await expect(ask("browser_click", { elementIndex })).rejects.toThrow("stands beside");
    expect(await evaluate("did")).toEqual([one]);
  },
);

test("of things that say the same, none is pressed that has come into the place of the one meant", async () => {
  const { ask, evaluate } = await onForm(`<ul>${"<li>Case <button onclick='did++'>Delete</button></li>".repeat(3)}</ul>
    <script>did = 0; list = document.querySelector("ul")</script>`);
  const [, second] = Object(await ask("browser_get_clickable_elements"));
  await ask("browser_screenshot");
  await evaluate("void list.append(list.firstChild)");
  await expect(ask("browser_click_by_coordinates", second)).rejects.toThrow("has moved");
  await ask("browser_snapshot");
  await evaluate("list.append(list.firstChild.cloneNode(true)), list.children[1].remove()");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone");
  // Some pages draw a whole list anew from time to time.
  await evaluate("list.firstChild.firstChild.data = 'Lamp '");
  await ask("browser_snapshot");
  await evaluate("list.innerHTML += ''");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toBe(1);
});

test.each([
  [
    "isn't removed with a third one in its place",
    "for (; box.nextSibling; box = box.nextSibling) box.firstChild.src = box.nextSibling.firstChild.src",
    ["red"],
  ],
  ["is removed where each keeps its box", "", ["red", "cover green", "green"]],
])("of pictures that nothing else tells apart, the second %s", async (_, fillAnew, did) => {
  const boxes = ["red", "green", "blue"].map(
    (it) => `<li><img alt="" src="${it}"><button onclick="remove(this.parentElement)">Remove</button>
      <button onclick="did.push('cover ' + this.parentElement.firstChild.getAttribute('src'))"></button></li>`,
  );
  const { ask, evaluate } = await onForm(`<ul>${boxes.join("")}</ul><script>did = [];
    const remove = (box) => { did.push(box.firstChild.getAttribute("src")); ${fillAnew}; box.remove(); }</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const elementIndex of [0, 3, 2]) await ask("browser_click", { elementIndex }).catch(() => {});
  expect(await evaluate("did")).toEqual(did);
  // A new picture shows what stands there by now.
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", elements[fillAnew ? 2 : 0]);
  expect(await evaluate("did.length")).toBe(did.length + 1);
});

test("what a control draws into itself as it is used, such as a wave or its tick, holds up no press", async () => {
  const { ask, evaluate } =
    await onForm(`<style>label input { opacity: 0 } i { padding: 5px; background: white } :checked + i { background: blue }</style>
    <h1>Settings</h1><label><input type="checkbox"><i></i>Gift wrap</label> <label><input type="radio"><i></i>By air</label>
    <p>Open <button role="switch" aria-checked="true" onclick="this.ariaChecked = false"></button></p>
    <p>Alerts <button role="switch" aria-checked="true" onclick="this.ariaChecked = false"></button></p>
    <button><span>Save</span></button><script>did = []; const wave = document.createElement("div");
    onclick = ({ target }) => target.matches("input, button, span") && did.push(target.closest("button, label").textContent);
    onpointerup = ({ target }) => target.closest("button, label").prepend(wave)</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { index } of elements) await ask("browser_click", { elementIndex: index });
  await ask("browser_snapshot");
  await evaluate("wave.remove()");
  await ask("browser_click", { elementIndex: 4 });
  expect(await evaluate("did")).toEqual(["Gift wrap", "By air", "", "", "Save", "Save"]);
});

test("the same item of two orders is told by the heading above it, and no other row is pressed than the one meant", async () => {
  const done = "<tr><td>Order 0</td></tr><tr><td>Mug</td><td>1</td><td>€12.00</td><td>Paid</td><td>Refunded</td></tr>";
  // They lead to different addresses, which nobody sees.
  const rows = ["1", "2"].map(
    (order) => `<tr><td>Order ${order}</td></tr>
      <tr><td>Mug</td><td><a href="/refund/${order}" onclick="did.push(${order}); return false">Refund</a></td></tr>`,
  );
  const { ask, evaluate } = await onForm(`<script>did = []</script><table>${done}${rows.join("")}</table>
    ${["Tea", "Rice"].map((name) => `<p>${name} <button onclick="did.push('${name}')">Ship</button></p>`).join("")}`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text).toContain(
    "Order 0\nMug\t1\t€12.00\tPaid\tRefunded\nOrder 1\nMug\t@[0 Refund]\nOrder 2\nMug\t@[1 Refund]",
  );
  expect(elements.map(({ row }: { row?: string }) => row)).toEqual([undefined, undefined, "Tea", "Rice"]);
  await expect(ask("browser_click", { elementIndex: 2, beside: "Rice" })).rejects.toThrow('stands beside "Tea"');
  await ask("browser_click", { elementIndex: 3, beside: "Rice" });
  // As the snapshot has told it.
  await ask("browser_click", { elementIndex: 1, beside: "Order 2\nMug\t@[1 Refund]" });
  expect(await evaluate("did")).toEqual(["Rice", 2]);
});

test("an order that is partly refunded is told by its number, which stands above the lines that are done", async () => {
  const line = (item: string, action = "<button onclick='did.push(1)'>Refund</button>") =>
    `<tr><td>${item}</td><td>${action}</td></tr>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script><table>
    ${line("Order 1", "")}${line("Mug")}${line("Teapot", "Refunded")}${line("Bowl")}
    ${line("Order 2", "")}${line("Teapot")}</table>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toContain("Teapot\tRefunded\nBowl\t@[1 Refund]\nOrder 2\nTeapot\t@[2 Refund]");
  await ask("browser_click", { elementIndex: 1, beside: "Order 1" });
  expect(await evaluate("did")).toEqual([1]);
});

test("a text goes into no other order's field than the one that is named, and isn't sent for the next one", async () => {
  const { ask, evaluate } = await onForm(`<p>Last packed: <b id="last">#1</b></p><h2>Next</h2><b id="order">#2</b>
    <form onsubmit="did.push(order.textContent); return false"><input oninput="isBusy &&= void setTimeout(next, 50)"></form>
    <script>did = []; isBusy = false; const next = () => {
      last.textContent = order.textContent;
      order.textContent = "#" + (Number(order.textContent.slice(1)) + 1);
    }</script>`);
  const type = (text: string, beside: string) =>
    ask("browser_type", { elementIndex: 0, text, beside, submit: text !== "unsent" });
  await ask("browser_snapshot");
  await evaluate("next()");
  await expect(type("unsent", "#2")).rejects.toThrow('stands beside "Next #3"');
  await ask("browser_snapshot");
  await type("1Z2", "#3");
  await evaluate("isBusy = true");
  expect(await type("1Z3", "#3")).toMatchObject({ notSubmitted: expect.any(String) });
  expect(await evaluate("did")).toEqual(["#3"]);
});

test("a button that is alone on its page is pressed whatever goes on there, but not under another heading", async () => {
  const { ask, evaluate } = await onForm(`<header><button onclick="did.push('saved')">Save</button></header>
    <h1 id="order">Order 17</h1><p id="age">36 min ago</p><button onclick="did.push(order.textContent)">Refund</button><script>did = []</script>
    <div><h2>Parcel</h2><button>Ship</button></div>`);
  await ask("browser_snapshot");
  await evaluate(`age.textContent = "37 min ago"`);
  const asked = [1, 2].map((elementIndex) => ask("browser_snapshot", { elementIndex, isPress: true }));
  expect(await Promise.all(asked)).toEqual([
    { name: "Refund", beside: "Order 17" },
    { name: "Ship", beside: "Order 17 Parcel" },
  ]);
  await ask("browser_click", { elementIndex: 1 });
  await evaluate(`order.textContent = "Order 18"`);
  const refund = (beside?: string) => ask("browser_click", { elementIndex: 1, beside });
  await expect(refund()).rejects.toThrow('now stands beside "Order 18');
  await expect(refund("Order 17")).rejects.toThrow('stands beside "Order 18');
  await refund("Order 18");
  // It stands above what it saves, and some pages draw all of themselves anew.
  await evaluate("document.body.innerHTML += ''");
  await ask("browser_click", { elementIndex: 0, beside: "Order 18" });
  expect(await evaluate("did")).toEqual(["Order 17", "Order 18", "saved"]);
});

test("a picture from before a click isn't used for the order that a dialog is open for by now", async () => {
  const { ask, evaluate } = await onForm(`<h2 id="order">Order 17</h2><div role="dialog">Refund it?
    <button onclick="did.push(order.textContent)">Yes</button></div><script>did = []</script>`);
  const [button] = Object(await ask("browser_get_clickable_elements"));
  await ask("browser_screenshot");
  await evaluate("document.body.click(); order.textContent = 'Order 18'");
  await ask("browser_snapshot");
  await expect(ask("browser_click_by_coordinates", button)).rejects.toThrow('now stands beside "Order 18');
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", button);
  expect(await evaluate("did")).toEqual(["Order 18"]);
});

test.each([
  ["a number", 'Order <b id="order">2040</b>', "Order N"],
  ["a number that is written in pieces", 'Order #<b id="order">2040</b>', "#N"],
  ["parts of two texts", '<b id="order">2040</b> <i>Ann Lee</i>', "N Ann"],
])(
  "where one order after the other takes the same place, the one is pressed that is named by %s",
  async (_, card, name) => {
    const { ask, evaluate } = await onForm(`<h2>Next to pack</h2><p>${card}</p>
    <button onclick="did.push(order.textContent)">Ship</button><script>did = []</script>`);
    await ask("browser_snapshot");
    await evaluate("order.textContent++");
    const ship = (order: string) => ask("browser_click", { elementIndex: 0, beside: name.replace("N", order) });
    for (const other of ["2040", "204"]) await expect(ship(other)).rejects.toThrow("stands beside");
    await ship("2041");
    expect(await evaluate("did")).toEqual(["2041"]);
  },
);

test("a button isn't pressed for what a search has drawn into its place, but is after a new look", async () => {
  const { ask, evaluate } = await onForm(`<input oninput="draw(this.value)"><ul></ul><script>
    did = [];
    const draw = (text) => (document.querySelector("ul").innerHTML = ["Mug", "Cup", "Lamp"].filter((it) => it.includes(text))
      .map((it) => "<li>" + it + " <button onclick='did.push(this.previousSibling.data.trim())'>Refund</button></li>").join(""));
    draw("")</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Lamp" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone, and nothing was done");
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual(["Lamp"]);
});

test("a button in an order is pressed in that order, wherever it has moved, though another has the same product in it", async () => {
  const { ask, evaluate } = await onForm(`<main></main><script>did = [];
    function draw(orders) {
      const main = document.querySelector("main");
      const button = "<button onclick='did.push(this.parentElement.parentElement.parentElement.innerText)'>Refund</button>";
      while (main.children.length < orders.length) {
        main.insertAdjacentHTML("beforeend", "<section><b></b><div>Items" + ("<p><i></i>" + button + "</p>").repeat(2) + "</div></section>");
      }
      while (main.children.length > orders.length) main.lastChild.remove();
      orders.forEach((texts, place) =>
        main.children[place].querySelectorAll("b, i").forEach((it, index) => (it.textContent = texts[index])));
    }
    draw([["1000", "Mug", "Cup"], ["999", "Lamp", "Vase"]])</script>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0, beside: "Lamp" })).rejects.toThrow('stands beside "Mug 1000');
  await evaluate(`draw([["1001", "Mug", "Cap"], ["1000", "Mug", "Cup"], ["999", "Lamp", "Vase"]])`);
  await ask("browser_click", { elementIndex: 0 });
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("did")).toEqual([expect.stringMatching(/^1000/), expect.stringMatching(/^1000/)]);
});

test("a point of a picture is clicked only while the same thing lies there, however large the page is shown", async () => {
  const { ask, evaluate } = await onForm(`<body style="margin: 0"><script>did = []</script><div id="ad"></div>
    ${["Archive", "Delete"].map((it) => `<div onclick="did.push('${it}')" style="height: 40px">${it}</div>`).join("")}`);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 10, y: 60 });
  // A message lies over it, and goes by itself.
  await evaluate(
    `document.body.insertAdjacentHTML("beforeend", "<p id='sent' style='position: fixed; top: 30px'>Sent. Undo</p>")`,
  );
  await ask("browser_screenshot");
  await evaluate("sent.remove()");
  await expect(ask("browser_click_by_coordinates", { x: 10, y: 60 })).rejects.toThrow("has moved");
  await ask("browser_screenshot");
  await evaluate(`ad.style.height = "40px"`);
  await expect(ask("browser_click_by_coordinates", { x: 10, y: 60 })).rejects.toThrow("has moved");
  expect(await evaluate("did")).toEqual(["Delete"]);
});

test("no point of a whole page's picture is clicked, nor scrolled to, until there is one of the screen", async () => {
  const { ask, evaluate } = await onForm(
    `<body style="height: 3000px" onclick="did = scrollY"><script>did = ""</script>`,
  );
  await ask("browser_screenshot");
  await ask("browser_screenshot", { fullPage: true });
  await ask("browser_snapshot");
  const point = { x: 10, y: 1234 };
  for (const tool of ["browser_snapshot", "browser_click_by_coordinates"]) {
    await expect(ask(tool, point)).rejects.toThrow("take one of the screen");
  }
  expect(await evaluate("[did, scrollY]")).toEqual(["", 0]);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 10, y: 123 });
  expect(await evaluate("did")).toBe(0);
});

test("rows that the agent's own clicks change need no new look", async () => {
  const { ask, evaluate } = await onForm(
    `<ul>${["Mug", "Cup", "Mug"]
      .map((it) => `<li><b>New</b> ${it} <button onclick="ship(this.parentElement)">Ship</button></li>`)
      .join(
        "",
      )}</ul><script>did = 0; const ship = (row) => (did++, setTimeout(() => (row.firstChild.textContent = "Sent"), 300))</script>`,
  );
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1, 2]) {
    await ask("browser_click", { elementIndex });
    await expect.poll(() => evaluate(`document.body.innerText.split("Sent").length - 1`)).toBe(elementIndex + 1);
  }
  expect(await evaluate("did")).toBe(3);
});

test("a button below a heading that a component draws is told with it, and isn't pressed for the next order", async () => {
  const { ask, evaluate } = await onForm(`${component("Order 17", "<h1><slot></slot></h1>", `id="order"`)}
    <section><button onclick="did.push(order.textContent)">Cancel</button></section><script>did = []</script>`);
  await ask("browser_snapshot");
  expect(await ask("browser_snapshot", { elementIndex: 0, isPress: true })).toMatchObject({ beside: "Order 17" });
  await evaluate("order.lastChild.data = 'Order 18'");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('now stands beside "Order 18');
  expect(await evaluate("did")).toEqual([]);
});

test("a choice that saves at once isn't made for the next order", async () => {
  const { ask, evaluate } = await onForm(`<h1 id="order">Order 17</h1><script>did = []</script>
    <select onchange="did.push(order.textContent)"><option>Open<option>Cancelled</select>`);
  await ask("browser_snapshot");
  await evaluate("order.textContent = 'Order 18'");
  const cancel = () => ask("browser_type", { elementIndex: 0, text: "Cancelled" });
  await expect(cancel()).rejects.toThrow('now stands beside "Order 18');
  await ask("browser_snapshot");
  await cancel();
  expect(await evaluate("did")).toEqual(["Order 18"]);
});

test.each([
  ["above it", `<p id="count">Open</p>`, ""],
  [
    "below it, beside another list",
    "",
    `<p id="count">Add 0</p></div><table><tr><td><input type="checkbox"></td></tr></table>`,
  ],
])("a few things in a list are ticked after one look, though the page counts them %s", async (_, above, below) => {
  const { ask, evaluate } = await onForm(`<div>${above}<table>${["Mia", "Tom", "Ada"]
    .map((name) => `<tr><td><input type="checkbox"></td><td>${name}</td></tr>`)
    .join("")}</table>${below}<script>
    const ticked = () => [...document.querySelectorAll("tr")].filter((row) => row.querySelector(":checked"));
    onchange = () => (count.innerHTML = ticked().length + " selected <button>Delete</button>")</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2]) await ask("browser_click", { elementIndex });
  expect(await evaluate("ticked().map((row) => row.textContent)")).toEqual(["Mia", "Ada"]);
});

test("five orders are shipped after one look, whatever goes on in their list, but none that has come into a row", async () => {
  const { ask, evaluate } =
    await onForm(`<h2 id="banner"></h2><h1>Orders</h1><p id="count"></p><button>Ship</button><table id="list"></table><script>
    did = []; newest = 107; time = 0;
    const row = "<tr><td></td><td></td><td></td><td><button>Ship</button></td></tr>";
    list.innerHTML = row.repeat(7);
    const goOn = () => {
      time++;
      banner.textContent = "Offer " + time;
      count.textContent = 7 - did.length + " open";
      [...list.rows].forEach(({ cells }, place) => {
        const id = newest - place;
        ["#" + id, id % 2 ? "Mia" : "Tom", time + " min ago, " + (time % 4) + " viewing"].forEach((it, cell) => (cells[cell].textContent = it));
        cells[3].firstChild.onclick = () => { did.push(id); goOn(); };
      });
    };
    goOn();
  </script>`);
  await ask("browser_snapshot");
  const ship = async (elementIndex: number, beside?: string) => {
    await evaluate("goOn()");
    return ask("browser_click", { elementIndex: elementIndex + 1, beside });
  };
  for (const place of [0, 1]) await ship(place);
  for (const place of [2, 4]) await ship(place, `#${107 - place}`);
  await ship(3, "Tom");
  // A new one comes, and all move down by a row.
  await evaluate("newest++");
  await expect(ship(5, "#101")).rejects.toThrow('beside "#103 Mia');
  await ship(5, "#102");
  await expect(ship(6)).rejects.toThrow('beside "#102 Tom');
  expect(await evaluate("did")).toEqual([107, 106, 105, 103, 104, 102]);
});

test.each([
  ["moves up", `draw("#18 Tom", "#19 Mia", "#20 Ada")`],
  ["is the last that is left", `draw("#19 Mia")`],
  ["stays where it is", `list.firstChild.remove()`],
])("a customer's name doesn't lead on to their next order, which %s", async (_, change) => {
  const { ask, evaluate } = await onForm(
    `<ul id="list">${"<li><b></b> <button onclick='did++'>Refund</button></li>".repeat(4)}</ul><script>did = 0;
    const draw = (...orders) => {
      while (list.children.length > orders.length) list.lastChild.remove();
      orders.forEach((it, place) => (list.children[place].firstChild.textContent = it));
    };
    draw("#17 Mia", "#18 Tom", "#19 Mia", "#20 Ada")</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(change);
  await expect(ask("browser_click", { elementIndex: 0, beside: "Mia" })).rejects.toThrow("nothing was done");
  expect(await evaluate("did")).toBe(0);
});

test("a dialog's button is told by the order's number, which stands in the list behind it, too", async () => {
  const { ask, evaluate } =
    await onForm(`<div><p>#17 <button>Refund</button></p><p>#18 <button>Refund</button></p></div>
    <div><div role="dialog">Refund #18? <i id="total">9.00</i> <button onclick="did.push(total.textContent)">Refund</button></div></div>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await evaluate("total.textContent = '4.50'");
  await expect(ask("browser_click", { elementIndex: 2, beside: "#17" })).rejects.toThrow("stands beside");
  await ask("browser_click", { elementIndex: 2, beside: "#18" });
  expect(await evaluate("did")).toEqual(["4.50"]);
});

test("a second press isn't for what has come into the place of the first", async () => {
  const { ask, evaluate } = await onForm(`<ul>${["Phone", "Lamp", "Sofa"]
    .map((it) => `<li>${it} <button onclick="did.push('${it}'); this.parentElement.remove()">Delete</button></li>`)
    .join(
      "",
    )}</ul><h2 id="card">Tea</h2><button onclick="did.push(card.textContent); card.textContent = 'Rice'">Archive</button>
    <label><input type="checkbox"> Paid</label><button onclick="did.push('sent')">Send</button><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 4 });
  await ask("browser_click", { elementIndex: 5 });
  await ask("browser_click", { elementIndex: 3 });
  await expect(ask("browser_click", { elementIndex: 3 })).rejects.toThrow('now stands beside "Rice');
  await ask("browser_click", { elementIndex: 0 });
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("take a new snapshot");
  expect(await evaluate("did")).toEqual(["sent", "Tea", "Phone"]);
});

test.each([
  ["left", "draw()", ""],
  ["left, and the button let go,", "window.addEventListener('pointerup', draw, true)", ""],
  ["left, while a row is open,", "draw()", "<i>Weight</i> <i>Carrier</i> <i>Note</i>"],
])("a filter that works once its field is %s brings no other order under the press", async (_, filter, details) => {
  const { ask, evaluate } = await onForm(`<input id="least" onchange="${filter}"><div id="list"></div><script>
    did = [];
    (draw = () => [20, 150, 300].filter((sum) => sum >= least.value).forEach((sum, place) => {
      const row = list.children[place] ?? list.appendChild(document.createElement("p"));
      row.innerHTML ||= "<span></span> " + (place === 1 ? "${details}" : "") + " <button>Refund</button>";
      row.firstChild.textContent = sum;
      row.lastChild.onclick = () => did.push(sum);
    }))();
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "100" });
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow(/now stands beside|moved away/);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual([150]);
});

test("a row that opens under the press, while another closes, is still the same one", async () => {
  const { ask, evaluate } = await onForm(`<div id="list"></div><script>
    did = [];
    list.innerHTML = ["Lamp", "Mug", "Cup"].map((name) => "<p>" + name + " <i></i> <button>Edit</button></p>").join("");
    const open = (opened) => {
      for (const row of list.children) {
        row.children[0].innerHTML = row === opened ? "<b>3 kg</b> <b>20 cm</b>" : "Closed";
        row.onmousedown = () => open(row);
        row.lastChild.onclick = () => did.push(row.firstChild.data.trim());
      }
    };
    open(list.firstChild);
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1, beside: "Mug" });
  expect(await evaluate("did")).toEqual(["Mug"]);
});

test.each([
  ["Open", 'now holds "Open"'],
  ["Shipped", '{"value":"Shipped"}'],
])(
  "an order that goes off its list leaves the next one alone, which is drawn into its place and %s",
  async (state, told) => {
    const { ask, evaluate } = await onForm(`<ul>${["17", "18"]
      .map(
        (it) =>
          `<li><b>${it}</b><select><option>Open<option>Shipped</select><input aria-label="Parcel"><button>Mail</button></li>`,
      )
      .join("")}</ul><script>did = []; const [first, second] = document.querySelectorAll("li");
    first.onchange = () => { second.remove(); first.firstChild.textContent = "18"; first.children[1].value = "${state}"; };
    first.onclick = () => did.push("mail")</script>`);
    await ask("browser_snapshot");
    const choice = ask("browser_type", { elementIndex: 0, text: "Shipped" });
    expect(await choice.then(JSON.stringify, String)).toContain(told);
    await expect(ask("browser_type", { elementIndex: 1, text: "1Z999" })).rejects.toThrow("stands beside");
    await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow("stands beside");
    expect(await evaluate("did")).toEqual([]);
  },
);

const buttons = (id: string) =>
  ["Edit", "Edit"].map((name) => `<td><button onclick="did.push('${id}')">${name}</button>`).join("");

const columnInPlace = `<style>table { position: absolute; top: 9px; border-spacing: 0 } td { height: 40px; width: 90px }</style>
  <table style="left: 0"><tr><td id="first">#17<tr><td>#18</table>
  <table style="left: 90px"><tr>${buttons("#17")}<tr>${buttons("#18")}</table>`;

const orders = `<ul><li>#17 <button onclick="did.push('#17')">Ship</button><li>#18 <button onclick="did.push('#18')">Ship</button></ul>`;
const anItem = (name: string) => `<div>${name} <button onclick="did.push('${name}')">Refund</button></div>`;
const drawnAnew = `<ul>${["#17", "#18"]
  .map((it) => `<li><b>${it}</b> <button onclick="did.push(this.previousElementSibling.textContent)">Ship</button>`)
  .join("")}</ul>`;
const numbered = `<table>${["Mia Wong", "Tom"]
  .map((it, place) => `<tr><td>${place + 1}<td>${it}<td>1 min ago<td><button onclick="did.push('${it}')">Pay</button>`)
  .join("")}</table>`;
const form = `<h1>Order 17</h1><h2>Parcel</h2><table><tr><td>Weight<td><button onclick="did.push('weighed')">Weigh</table>`;
const flagged = (country: string) =>
  `<tr><td><i title="${country}"></i>Free<td><button onclick="did.push('${country}')">Delete</button>`;
const items = `<ul><li>#17 ${anItem("Mug")}${anItem("Cup")}</ul>`;

test.each([
  ["whose number stands in a column that stays in place", columnInPlace, "0", "#17", ["#17"]],
  ["of a form, whose order stands above it", form, "0", "Order 17", ["weighed"]],
  [
    "of the next order, which has moved up into its row",
    drawnAnew,
    `document.querySelector("b").textContent = "#18", document.querySelector("li + li").remove()`,
    "#18",
    ["#18"],
  ],
  [
    "of a customer who is named with their place in the list",
    numbered,
    "document.querySelector('td:nth-child(3)').textContent = '2 min ago'",
    "1 Mia Wong",
    ["Mia Wong"],
  ],
  ["whose number has changed there", columnInPlace, "first.textContent = '#16'", undefined, []],
  [
    "of an order that has come since, with the number of another one",
    orders,
    `document.querySelector("ul").append(Object.assign(document.createElement("li"), { innerHTML: "#19 <button onclick=did.push(19)>Ship" }))`,
    "#19",
    [],
  ],
  [
    "of an item that is left of two, drawn anew",
    items,
    `document.querySelector("ul").innerHTML = \`<li>#17 ${anItem("Mug")}\``,
    undefined,
    ["Mug"],
  ],
  [
    "of an order whose state has changed since",
    `${orders}<script>for (const it of document.querySelectorAll("li")) it.append("Paid")</script>`,
    `document.querySelector("li").lastChild.data = "Refunded"`,
    undefined,
    ["#17"],
  ],
  [
    "of the only order, whose place another one has taken",
    `<ul><li><b>#17</b> <i>Mia</i> <s>By post</s> <button onclick="did.push(17)">Ship</button></ul>`,
    `document.querySelector("b").textContent = "#18", document.querySelector("i").textContent = "Tom"`,
    undefined,
    [],
  ],
  [
    "of a country told only by its flag, which has left the list since",
    `<table>${flagged("Spain")}${flagged("Italy")}</table>`,
    `document.querySelector("table").innerHTML = ${JSON.stringify(flagged("Italy"))}`,
    undefined,
    [],
  ],
])("a press finds the button %s, or refuses", async (_, html, change, beside, did) => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>${html}`);
  await ask("browser_snapshot");
  await evaluate(change);
  await ask("browser_click", { elementIndex: 0, beside }).catch(() => {});
  expect(await evaluate("did")).toEqual(did);
});

const bullets = (row: string) => `<h1>Mug</h1><div id="list"></div><script>
  const texts = ["Red", "Blue", "Green", "Grey"];
  const draw = () => {
    while (list.children.length > texts.length) list.lastChild.remove();
    texts.forEach((text, place) => {
      if (!list.children[place]) list.insertAdjacentHTML("beforeend", ${JSON.stringify(row)}.replaceAll("N", place + 1));
      const row = list.children[place];
      row.querySelector("input").value = text;
      row.querySelector("input").oninput = (event) => (texts[place] = event.target.value);
      row.querySelector("button").onclick = () => (texts.splice(place, 1), draw());
    });
  };
  draw();
</script>`;

test.each([
  ["is named by its place", "<p>Bullet point N <input><button>Delete</button></p>", "Bullet point 2"],
  ["isn't named", "<p><input><button>Delete</button></p>", undefined],
  [
    "has its place in all names",
    `<p><input aria-label="Bullet N"><button aria-label="Delete bullet N">×</button></p>`,
    undefined,
  ],
])("a row that only its field tells apart, and that %s, isn't taken for the next one", async (_, row, beside) => {
  const { ask, evaluate } = await onForm(bullets(row));
  const look = () => ask("browser_snapshot");
  const remove = (place: number) => ask("browser_click", { elementIndex: 2 * place + 1, beside });
  const rename = (place: number, text: string) => ask("browser_type", { elementIndex: 2 * place, text });
  await look();
  await ask("browser_click", { elementIndex: 1 });
  // The second has moved up. Where its button has another name by now, it is left.
  await remove(1).catch(() => {});
  await rename(1, "Navy").catch(() => {});
  expect(await evaluate("texts.filter((it) => it !== 'Blue')")).toEqual(["Green", "Grey"]);
  await look();
  // It knows what it has filled in.
  await rename(0, "Lime");
  await ask("browser_click", { elementIndex: 1 });
  await expect(rename(0, "Navy")).rejects.toThrow("stands beside");
  expect(await evaluate("texts.at(-1)")).toBe("Grey");
});

test("a text goes into no other variant's field, though it holds the same and has no name", async () => {
  const { ask, evaluate } = await onForm(
    `<table>${["Red", "Blue", "Green"]
      .map((name) => `<tr><td><input value="${name}"><td><input value="5"><table hidden></table></tr>`)
      .join("")}</table><script>const fields = [...document.querySelectorAll("input")]</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(`fields[0].value = "Blue", fields[2].value = "Green", fields[4].closest("tr").remove()`);
  // Blue has moved up.
  await ask("browser_type", { elementIndex: 3, text: "7" });
  expect(await evaluate("fields.slice(0, 4).map(({ value }) => value)")).toEqual(["Blue", "7", "Green", "5"]);
});

test("what the agent fills in or ticks holds up no press, nor what the page calculates in a row that is named", async () => {
  const row = (name: string) => `<tr><td><input type="radio" name="main" ${name === "Mug" ? "checked" : ""}><td>${name}
    <td><input value="0" oninput="this.closest('tr').querySelector('.sum').value = 12 * this.value">
    <button onclick="this.previousElementSibling.value++">+</button>
    <td><input class="sum" value="0.00" onchange="this.value = Number(this.value).toFixed(2)"><td><button onclick="did.push(this.closest('tr').querySelector('.sum').value)">Refund</button>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script><table>${row("Mug")}${row("Cup")}</table>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 3, text: "1.5" });
  for (const elementIndex of [5, 4]) await ask("browser_click", { elementIndex });
  await ask("browser_type", { elementIndex: 1, text: "1" });
  for (const elementIndex of [2, 2, 4]) await ask("browser_click", { elementIndex, beside: "Mug" });
  expect(await evaluate("[...did, document.querySelectorAll('input')[1].value]")).toEqual(["1.50", "12", "3"]);
});

const picture = (path: string) => `<svg width="16" height="16"><path d="${path}"/></svg>`;

test.each([
  ["is drawn anew without the other", `ship.remove(); rows.innerHTML += ""`],
  ["takes the place of the other", "ship.replaceChildren(bin.firstChild); bin.remove()"],
])("of two buttons that only their pictures tell apart, the wrong one isn't pressed when it %s", async (_, change) => {
  const { ask, evaluate } = await onForm(`<script>did = []</script><table id="rows"><tr><td>#17<td>
    <button id="ship" onclick="did.push('ship')">${picture("M0 0h16v8H0z")}</button><button id="bin" onclick="did.push('delete')">${picture("M0 0h8v16H0z")}</button></table>`);
  await ask("browser_snapshot");
  await evaluate(change);
  for (const beside of [undefined, "#17"]) {
    await expect(ask("browser_click", { elementIndex: 0, beside })).rejects.toThrow("nothing was done");
  }
  expect(await evaluate("did")).toEqual([]);
});

test.each([
  ["stand side by side", "<input><input>"],
  ["have a box each", "<p><input></p><p><input></p>"],
])("a text goes into no other product's field where two without a name %s", async (_, fields) => {
  const { ask, evaluate } = await onForm(
    `<h1>Products</h1><div id="rows">${["Mug", "Cup", "Tea"]
      .map((name) => `<div><b>${name}</b> ${fields}</div>`)
      .join("")}</div><script>const names = [...document.querySelectorAll("b")]</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 3, text: "5", beside: "Cup" });
  await evaluate("names.forEach((it, place) => (it.textContent = ['Hat', 'Mug', 'Cup'][place]))");
  await expect(ask("browser_type", { elementIndex: 2, text: "7" })).rejects.toThrow('stands beside "Mug');
  await ask("browser_type", { elementIndex: 2, text: "7", beside: "Cup" });
  expect(await evaluate("[...document.querySelectorAll('input')].map(({ value }) => value).join()")).toBe(",,,5,7,");
});

test.each([
  ["fills its rows anew", "rows.children[place].innerHTML = html"],
  ["draws them anew", "rows.append(Object.assign(document.createElement('div'), { innerHTML: html }))"],
])("the only open order isn't accepted for the one that has come above it when the page %s", async (_, fill) => {
  const { ask, evaluate } =
    await onForm(`<h1>Orders</h1><div id="rows"><div></div><div></div><div></div></div><script>did = [];
    const draw = (...orders) => orders.forEach((order, place) => {
      const html = "<span>" + order + "</span> <b>Mia</b> " + (place ? "Accepted" : "<button onclick=did.push('" + order + "')>Accept</button>");
      ${fill};
    });
    draw("#17", "#16", "#15")</script>`);
  await ask("browser_snapshot");
  await evaluate("rows.children.length > 3 && rows.replaceChildren(), draw('#18', '#17', '#16')");
  for (const beside of [undefined, "#17"]) {
    await expect(ask("browser_click", { elementIndex: 0, beside })).rejects.toThrow("nothing was done");
  }
  expect(await evaluate("did")).toEqual([]);
});

test("a dialog is saved after a text was written there, though another button of that name stands behind it", async () => {
  const { ask, evaluate } =
    await onForm(`<div><h1>Mug</h1><button>Save</button></div><div><div role="dialog" aria-modal="true">
    <input oninput="letters.textContent = this.value.length"> <i id="letters">0</i> <button onclick="did = letters.textContent">Save</button></div></div>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 1, text: "Main Street" });
  await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("did")).toBe("11");
});

test("an order is created though the total beside its button has changed", async () => {
  const { ask, evaluate } = await onForm(`<input oninput="sum.textContent = '€' + 12 * this.value">
    <div><span>Shipping</span> <span>€4</span></div><div><span>Total</span> <span id="sum">€12</span> <button onclick="did = sum.textContent">Create order</button></div>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "3" });
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toBe("€36");
});

test.each([
  ["plain boxes", "<div>#N Mia <button>Accept</button></div>", "<div>#N Mia Accepted</div>"],
  [
    "cards with a line for each thing",
    "<div><p>#N</p><p>Open <button>Accept</button></p></div>",
    "<div><p>#N</p><p>Accepted</p></div>",
  ],
  [
    "boxes with cells that say more",
    "<div><div><b>#N</b></div><div><b>Open</b> <button>Accept</button></div></div>",
    "<div><div><b>#N</b></div><div><b>Accepted</b></div></div>",
  ],
  [
    "orders with the same item",
    "<li>#N <div>Mug <button>Accept</button></div></li>",
    "<li>#N <div>Mug <button>Accept</button></div></li>",
  ],
])("in a list of %s, a button isn't pressed for the new order above its own", async (_, open, accepted) => {
  const { ask, evaluate } = await onForm(`<h1>Orders</h1><main></main><script>did = [];
    onclick = ({ target }) => did.push(target.closest("main > *").textContent);
    (draw = (newest) => (document.querySelector("main").innerHTML = [newest, newest - 1, newest - 2].map((it, place) =>
      (place === 0 ? ${JSON.stringify(open)} : ${JSON.stringify(accepted)}).replace("N", it)).join("")))(17)</script>`);
  await ask("browser_snapshot");
  await evaluate("draw(18)");
  for (const beside of [undefined, "#17"]) await ask("browser_click", { elementIndex: 0, beside }).catch(() => {});
  expect(await evaluate("did.filter((it) => !it.includes('#17'))")).toEqual([]);
  await ask("browser_click", { elementIndex: 0, beside: "#18" }).catch(() => {});
  expect(await evaluate("did.length > 0")).toBe(true);
});

test("a button without a name is pressed in its row though its picture changes as the pointer comes", async () => {
  const row = (
    order: string,
  ) => `<div>${order} <button onmouseenter="this.innerHTML = over" onclick="did.push('${order}')">
    <svg width="16" height="16" id="${order}"><path id="p${order}" d="M0 0h16v8H0z"/></svg></button></div>`;
  const { ask, evaluate } = await onForm(
    `<div id="rows">${row("#17")}${row("#18")}</div><script>did = []; over = ${JSON.stringify(picture("M0 0h8v8H0z"))}</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  await evaluate("rows.firstChild.firstChild.data = '#16 '");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('stands beside "#16');
  expect(await evaluate("did")).toEqual(["#18"]);
});

test("rows that only two texts together tell apart are known again when the page draws them anew", async () => {
  const { ask, evaluate } = await onForm(`<table id="rows"></table><script>
    const all = ["S Red", "S Blue", "M Red", "M Blue"];
    const remove = (place) => (all.splice(place, 1), draw());
    const draw = () => (rows.innerHTML = all.map((it, place) =>
      "<tr><td>" + it.replace(" ", "<td>") + "<td><button onclick='remove(" + place + ")'>Delete</button>").join(""));
    draw()</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2]) await ask("browser_click", { elementIndex });
  expect(await evaluate("all")).toEqual(["S Blue", "M Blue"]);
});

test("what only a list's heading tells from another list tells none of its rows apart", async () => {
  const row = (name: string, colour: string) =>
    `<li>${name} <i>${colour}</i> <button onclick="did.push(this.parentNode.textContent)">Refund</button>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <h2>Open</h2><ul>${row("Mug", "Red")}${row("Mug", "Blue")}${row("Cap", "Red")}</ul><h2>Done</h2><ul>${row("Cap", "Blue")}</ul>`);
  await ask("browser_snapshot");
  await evaluate(
    "const [name, colour] = document.querySelector('li').childNodes; name.data = 'Cap ', colour.textContent = 'Blue'",
  );
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('stands beside "Cap Blue');
  expect(await evaluate("did")).toEqual([]);
});

test("a region is chosen after its country, which has filled that field anew", async () => {
  const { ask, evaluate } = await onForm(`<p>Country <select onchange="region.innerHTML = '<option>Choose<option>Oslo'">
    <option>Germany<option>Norway</select></p><p>Region <select id="region"><option>Choose<option selected>Berlin</select></p>`);
  await ask("browser_snapshot");
  for (const [elementIndex, text] of ["Norway", "Oslo"].entries()) await ask("browser_type", { elementIndex, text });
  expect(await evaluate("region.value")).toBe("Oslo");
});

test.each([
  ["is filled in", "", ["2", ""]],
  ["isn't taken for the new, empty one, which the page has drawn with all others", "rows.innerHTML += ''", ["", ""]],
])("a row in which something was chosen %s", async (_, draw, quantities) => {
  const row = `<tr><td><button onclick="choose(this)">Choose a product</button><td><input></tr>`;
  const { ask, evaluate } = await onForm(`<table id="rows">${row}</table><script>const choose = (button) => {
    button.textContent = "Candle";
    rows.insertAdjacentHTML("beforeend", ${JSON.stringify(row)});
    ${draw}
  }</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await ask("browser_type", { elementIndex: 1, text: "2" }).catch(() => {});
  expect(await evaluate("[...document.querySelectorAll('input')].map(({ value }) => value)")).toEqual(quantities);
});

test("an answer in a list of reviews isn't told with those of others above it", async () => {
  const { ask } = await onForm(
    `<input><table><tr><td>Ava<td>Lovely<tr><td>Nora<td>Warm<tr><td>Reply <textarea></textarea></table>`,
  );
  await ask("browser_snapshot");
  expect(await ask("browser_snapshot", { elementIndex: 1 })).toMatchObject({ beside: "Reply" });
});

test("what a row says is still its own when the page writes there what the agent has typed in it", async () => {
  const { ask, evaluate } = await onForm(
    `<script>did = []</script>${["Size", "New"]
      .map(
        (
          name,
        ) => `<section><b>${name}</b> <input value="${name}" oninput="this.previousElementSibling.textContent = this.value">
          <button onclick="did.push(this.parentNode.firstChild.textContent)">Use</button></section>`,
      )
      .join("")}`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 2, text: "Material" });
  await ask("browser_click", { elementIndex: 3 });
  expect(await evaluate("did")).toEqual(["Material"]);
});

test("a plain box in a picture is pressed only in the order that is named, though others stand around it", async () => {
  const { ask, evaluate } = await onForm(`<h1>Orders</h1><script>did = []</script>
    ${"<div class=order><b></b> <i></i> <span onclick='did.push(this.parentNode.firstChild.textContent)'>Accept</span></div>".repeat(3)}
    <script>let newest = 8139, time = 1;
    (draw = () => document.querySelectorAll(".order").forEach(({ children: [order, age] }, place) => {
      order.textContent = "#" + (newest - place);
      age.textContent = time + place + " min ago";
    }))()</script>`);
  const { x, y } = Object(await evaluate("document.querySelector('span').getBoundingClientRect().toJSON()"));
  const point = { x: x + 5, y: y + 5, beside: "#8139" };
  await ask("browser_snapshot");
  await ask("browser_screenshot");
  expect(await ask("browser_snapshot", point)).toEqual({ name: "Accept", beside: "#8139 1 min ago Orders" });
  const besideTexts = { x: 700, y: y + 5 };
  await evaluate("document.querySelector('.order').append('New')");
  await ask("browser_click_by_coordinates", besideTexts);
  await evaluate("time++, draw()");
  await ask("browser_click_by_coordinates", point);
  // Its age is what the next row's was.
  await ask("browser_click_by_coordinates", besideTexts);
  await evaluate("newest++, draw()");
  await expect(ask("browser_click_by_coordinates", point)).rejects.toThrow('beside "#8140 2 min ago New"');
  // Its number was another one, and the one that is named stands in the next row.
  for (const beside of [undefined, "#8139"]) {
    await expect(ask("browser_click_by_coordinates", { x: 10, y: y + 5, beside })).rejects.toThrow("now stands beside");
  }
  expect(await evaluate("did")).toEqual(["#8139"]);
});

test.each([
  ["of the browser", "<dialog open>", "</dialog>"],
  ["of a library", "<div role=dialog><h2>Return</h2>", "</div>"],
  ["without a role", "<div style='position: fixed; top: 99px'>", "</div>"],
  ["beside its button", "<div role=tooltip style='position: absolute; top: 99px'>", "</div>"],
])("the last button of a dialog %s is told with what that asks, and with the page's heading", async (_, start, end) => {
  const { ask } = await onForm(`<main><h1>Order #17</h1></main>${start}<p>Approve the return of Mia?</p>
    <footer><button>Yes, approve</button></footer>${end}`);
  await ask("browser_snapshot");
  const { beside } = Object(await ask("browser_snapshot", { elementIndex: 0, isPress: true }));
  expect(beside).toMatch(/Order #17.*Approve the return of Mia\?$/);
});

test("what only opens or shows something says so, and what is for searching, but not what stands beside it", async () => {
  const { ask, evaluate } =
    await onForm(`<nav><button>Next page</button></nav><button aria-haspopup="menu">More</button>
    <button aria-expanded="false">Details</button><input type="search"><button>Delete</button><button aria-haspopup="false">Ship</button>
    <details><summary>Address <button>Edit</button></summary></details><p><a role="button" href="/orders/17">#17</a>
    <a role="button" href="/orders/17" data-method="delete">Delete</a></p><a role="menuitem" href="/orders">Orders</a>
    <button popovertarget="more">More</button><ul class="el-pagination"><li style="cursor: pointer">2</li><button>Delete</button></ul>
    <p style="cursor: pointer">2</p><a href="#sure">Stock</a><a href="#">Delete</a>
    <ul><li role="tab"><a href="#price" role="presentation">Price</a></ul><div popover id="sure"><button popovertarget="sure">Delete</button></div>`);
  // Where a page has its routes, too, a mere "#" leads nowhere.
  await evaluate("sure.showPopover(), history.replaceState(0, '', '#/orders')");
  await ask("browser_snapshot");
  const shownBy = async (target: object) => Object(await ask("browser_snapshot", target)).shows;
  const shown = Array.from({ length: 18 }, (_, elementIndex) => shownBy({ elementIndex, isPress: true }));
  expect((await Promise.all(shown)).join()).toBe("page,part,part,search,,,,page,,page,part,part,,,part,,part,");
  await ask("browser_screenshot");
  const { x, y } = Object(await evaluate("document.querySelector('summary').getBoundingClientRect().toJSON()"));
  expect(await shownBy({ x: x + 25, y: y + 9 })).toBe("part");
});

test("a button that sends its form is no look, though it says that it opens a dialog", async () => {
  const { ask } = await onForm(`<form><button aria-haspopup="dialog">Add to cart</button>
    <button aria-haspopup="menu" type="button">Size</button></form>`);
  await ask("browser_snapshot");
  const shown = [0, 1].map((elementIndex) => ask("browser_snapshot", { elementIndex, isPress: true }));
  expect((await Promise.all(shown)).map((it) => Object(it).shows)).toEqual([undefined, "part"]);
});

test("an entry of a menu is told with the row in which that was opened", async () => {
  const row = (order: string) =>
    `<p title="${order}" aria-label="${order}">${order} <button aria-haspopup="menu" onclick="this.ariaExpanded = true">More</button></p>`;
  const { ask } = await onForm(
    `<h1>Orders</h1>${row("#17")}${row("#18")}<ul role="menu"><li role="option">Refund…</li></ul>`,
  );
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  const { elements } = Object(await ask("browser_snapshot"));
  // It is no choice, which a yes for the page's fields would cover.
  expect(elements[2]).toMatchObject({ role: "menuitem", name: "Refund…" });
  const told = await ask("browser_snapshot", { elementIndex: 2, isPress: true });
  expect(told).toEqual({ name: "Refund…", beside: "#18 Orders" });
});

test("one of several switches is told with its row, though that is the only one", async () => {
  const [on, fresh] = ["On", "New"].map((name) => `<p>${name} <button role="switch"></button></p>`);
  const { ask } = await onForm(`<table><tr><td>Mug<td>${on}${fresh}<input placeholder="Please fill in"></table>`);
  await ask("browser_snapshot");
  const told = await ask("browser_snapshot", { elementIndex: 0, isPress: true });
  expect(told).toMatchObject({ beside: "On Mug" });
});

test.each([
  ["the page", String],
  ["a component", (drawn: string) => component("", drawn)],
])("a row of %s is still the same one when what it shows only under the pointer has gone", async (_, within) => {
  const row = (order: string) =>
    `<tr><td><a href="/all">Select</a> ${order} <i>12:30</i><td><button onclick="did.push('${order}')">Open</button></tr>`;
  const { ask, evaluate } =
    await onForm(`${within(`<style>tr:not(:hover) a, tr:hover i { display: none }</style><table>${row("#17")}${row("#18")}</table>`)}
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  expect(Object(await ask("browser_snapshot")).text).toContain("Select] #18");
  for (const elementIndex of [0, 2]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["#18", "#17", "#18"]);
});

test("a field takes its text, and a box its tick, beside a message that has come as a label of theirs", async () => {
  const { ask, evaluate } = await onForm(`<label for="mail">Email</label><input id="mail">
    <input type="checkbox" id="agree"><label for="agree">Agree</label><button onclick="for (const it of [mail, agree])
      it.insertAdjacentHTML('afterend', '<label for=' + it.id + '>Required</label>')">Save</button>`);
  await ask("browser_snapshot");
  for (const elementIndex of [2, 1]) await ask("browser_click", { elementIndex });
  await ask("browser_type", { elementIndex: 0, text: "mia@mail.test" });
  expect(await evaluate("[mail.value, agree.checked]")).toEqual(["mia@mail.test", true]);
});

test("a box that its label names is ticked after a choice in the same dialog, also over a list of boxes", async () => {
  const { ask, evaluate } = await onForm(`<div><table><tr><td><input type="checkbox"><td>Mug</table></div>
    <div role="dialog" aria-modal="true"><form><div><label for="name">Name</label><div><input id="name" value="Tray"></div></div>
    <div><label for="state">State</label><div><b id="shown">Draft</b>
    <input id="state" role="combobox" readonly aria-expanded="false" onclick="offers.hidden = false; this.ariaExpanded = true"></div></div>
    <div><label for="fresh">New</label><div><label><input type="checkbox" id="fresh"></label></div></div><button>Save</button></form></div>
    <div id="offers" hidden><div role="option" onclick="shown.textContent = 'Live'; offers.hidden = true; state.ariaExpanded = false">Live</div></div>`);
  const look = async () => Object(await ask("browser_snapshot")).elements.map(({ name }: { name: string }) => name);
  await ask("browser_click", { elementIndex: (await look()).indexOf("State") });
  const names = await look();
  for (const name of ["Live", "New"]) await ask("browser_click", { elementIndex: names.indexOf(name) });
  expect(await evaluate("fresh.checked")).toBe(true);
});

test("a row's number that becomes a box under the pointer ticks that", async () => {
  const row = (name: string) => `<tr><td><div role="button"><b>1</b><input type="checkbox"></div><td>${name}</tr>`;
  const { ask, evaluate } = await onForm(`<style>div { width: 40px; text-align: center }
    div:hover b, div:not(:hover) input { display: none }</style><table>${row("Mug")}${row("Lamp")}</table>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1]) await ask("browser_click", { elementIndex });
  expect(await evaluate("document.querySelectorAll(':checked').length")).toBe(2);
});

test("a control is still the same one when its tooltip takes the title over, or its hint what it holds", async () => {
  const row = (who: string) =>
    `<tr><td>${who}</td><td><button title="Delete"><svg width="9" height="9"></svg></button>`;
  const { ask, evaluate } = await onForm(`<button title="Save"><svg width="9" height="9"></svg></button>
    <table>${row("Mia")}${row("Tom")}</table>
    <input readonly value="2026" placeholder="Date" onfocus="this.placeholder = this.value" onclick="did.push('Date')"><script>did = []; for (const button of document.querySelectorAll("button")) {
      const { title } = button;
      button.onmouseenter = () => (button.title = "", title === "Save" && button.setAttribute("aria-label", title));
      button.onclick = () => did.push(title + (button.closest("tr")?.textContent ?? ""));
    }</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2, 3]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["Save", "DeleteTom", "Date"]);
});

test.each([
  ["its question", `<div role="tooltip">Delete <b id="it">#17</b>? <button>Yes</button></div>`],
  [
    "its picture, a class of its own",
    `<p>Order <button id="it" class="btn bi-truck"></button></p><p>Order <button class="btn bi-x"></button></p>`,
  ],
])("a button isn't pressed once %s is another one", async (_, html) => {
  const { ask, evaluate } = await onForm(
    `<style>button { min-width: 20px }</style><script>did = 0; onclick = () => did++</script>${html}`,
  );
  await ask("browser_snapshot");
  await evaluate("it.className ? (it.className = 'btn bi-x') : (it.textContent = '#18')");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("nothing was done");
  expect(await evaluate("did")).toBe(0);
});

test("a button is told with the tab's title, where that alone says which order is edited", async () => {
  const { ask } = await onForm(`<title>Edit order #17 ‹ Shop</title><h1>Edit order</h1><button>Refund</button>`);
  await ask("browser_snapshot");
  const { beside } = Object(await ask("browser_snapshot", { elementIndex: 0, isPress: true }));
  expect(beside).toBe("Edit order #17 ‹ Shop");
});

test("what a row offers only under the pointer is there once the agent has gone to that row", async () => {
  const row = (who: string) =>
    `<tr><td><a href="/${who}">${who}</a><p><button onclick="did.push('${who}')">Trash</button></p>`;
  const { ask, evaluate } = await onForm(`<style>p { position: relative; left: -9999em } tr:hover p { left: 0 }</style>
    <table>${row("Mia")}${row("Tom")}</table><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_scroll", { elementIndex: 1 });
  const { elements } = Object(await ask("browser_snapshot"));
  const elementIndex = elements.findIndex(({ name }: { name: string }) => name === "Trash");
  await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["Tom"]);
});

test("a calendar is turned by several months after one look", async () => {
  const { ask, evaluate } =
    await onForm(`<button onclick="pick.show()">Until</button><dialog id="pick"><b id="month">3</b> 2027
    <button onclick="month.textContent++">Next</button></dialog>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  const { elements } = Object(await ask("browser_snapshot"));
  const next = { elementIndex: elements.findIndex(({ name }: { name: string }) => name === "Next") };
  for (let turned = 0; turned < 3; turned++) await ask("browser_click", next);
  expect(await evaluate("month.textContent")).toBe("6");
});

test.each([
  ["the order to which it belongs has gone", "rows.lastChild.remove(), rows.lastChild.remove()", 3],
  ["another has come into its place", "rows.lastChild.remove()", 1],
])("of buttons that nothing tells apart, none is pressed once %s", async (_, change, elementIndex) => {
  const order = (id: string) =>
    `<p>${id} <button>Ship</button></p><div>1 Mug <button onclick="did++">Invoice</button></div>`;
  const { ask, evaluate } = await onForm(
    `<section id="rows">${order("#17")}${order("#16")}</section><script>did = 0</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(`${change}, 0`);
  await expect(ask("browser_click", { elementIndex })).rejects.toThrow("nothing was done");
  expect(await evaluate("did")).toBe(0);
});

test("in a dialog, too, the only open order is pressed in its own row, where a new one has come above it", async () => {
  const { ask, evaluate } = await onForm(`<dialog id="orders"></dialog><script>did = [];
    const draw = (...all) => {
      while (orders.children.length < all.length) orders.insertAdjacentHTML("beforeend", "<p><b></b> <button>Ship</button></p>");
      all.forEach((it, place) => {
        const [name, button] = orders.children[place].children;
        name.textContent = it;
        button.hidden = it < "#17";
        button.onclick = () => did.push(it);
      });
    };
    draw("#17", "#16", "#15"); orders.showModal()</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await evaluate(`draw("#18", "#17", "#16", "#15")`);
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["#17", "#17"]);
});

test("an order's number is the title of its items though it is a link, and none is refunded for another order", async () => {
  const order = (id: number) => `<tr><td colspan="2"><a href="#${id}">Order ${id}</a></td></tr>
    <tr><td>Mug</td><td><button onclick="did.push(${id})">Refund</button></td></tr>`;
  const { ask, evaluate } = await onForm(`<table id="rows">${order(1)}${order(2)}</table><script>did = []</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  const elementIndex = elements.findIndex(({ name }: { name: string }) => name === "Refund");
  await evaluate(`rows.innerHTML = ${JSON.stringify(order(2) + order(3))}`);
  await expect(ask("browser_click", { elementIndex })).rejects.toThrow("nothing was done");
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex, beside: "Order 2" });
  expect(await evaluate("did")).toEqual([2]);
});

test("a cart in a dialog is paid after a line was removed there, and an empty row is filled in after another was added", async () => {
  const line = "<li>Mug <button onclick='this.parentNode.remove()'>Remove</button></li>";
  const row = `<p><input placeholder="Value"><button>×</button></p>`;
  const { ask, evaluate } = await onForm(`<div id="rows">${row}${row}</div>
    <button onclick="rows.append(rows.firstChild.cloneNode(true))">Add</button>
    <div role="dialog"><ul>${line}<li>Tea</ul><button onclick="did = 'paid'">Pay</button></div><script>did = ""</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  const press = (wanted: string) =>
    ask("browser_click", { elementIndex: elements.findIndex(({ name }: { name: string }) => name === wanted) });
  await press("Add");
  await ask("browser_type", { elementIndex: 0, text: "S" });
  for (const name of ["Remove", "Pay"]) await press(name);
  expect(await evaluate("[document.querySelector('input').value, did]")).toEqual(["S", "paid"]);
});

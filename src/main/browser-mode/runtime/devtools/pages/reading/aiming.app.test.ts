import { expect, test, vi } from "vitest";
import { chromium, component, onForm, shareBrowser } from "../../../agent-tools/shopPage.fixture.ts";

shareBrowser();

test("a click hits its element, or fails and hits nothing", async () => {
  const { ask, evaluate } = await onForm(`<body style="height: 3000px" onclick="did.push(event.target.id)">
    <p style="width: 20ch; font: 16px/40px monospace">some text before <a id="wrapped" href="#a">an ad</a> and more text</p>
    <p style="position: relative"><button id="under">Keep</button>
      <button id="cover" style="position: absolute; inset: -8px; width: 100vw; border: 0; background: none"></button></p>
    <button disabled>Off</button><button id="fleeing">Catch</button><script>did = []
    addEventListener("mousedown", ({ target }) => target.matches("p, #under") && did.push("pressed by the way"))</script>`);
  await ask("browser_snapshot");
  const click = (elementIndex: number) => ask("browser_click", { elementIndex });
  await click(0);
  await ask("browser_scroll", { deltaY: 1500 });
  await click(2);
  await expect(click(1)).rejects.toThrow("elementIndex 1 is covered");
  await expect(click(3)).rejects.toThrow("elementIndex 3 is disabled");

  const { browser } = chromium;
  const aim = browser.elementPoint.bind(browser);
  vi.spyOn(browser, "elementPoint").mockImplementationOnce(async (pageId, index) => {
    const point = await aim(pageId, index);
    await browser.evaluate(pageId, `fleeing.style.marginLeft = "200px"`);
    return point;
  });
  await expect(click(4)).rejects.toThrow("elementIndex 4 moved away");
  await click(4);
  expect(await evaluate("did")).toEqual(["wrapped", "cover", "fleeing"]);
});

test("a button is pressed that the tooltip of the last one lies over while the pointer rests there", async () => {
  const { ask, evaluate } = await onForm(`<style>button + b { position: absolute; width: 99vw; height: 99vh }
    button:not(:hover) + b { display: none }</style><button onclick="did.push('edit')">Edit</button><b>Edit this order</b>
    <button onclick="did.push('ship')">Ship</button><script>did = []</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["edit", "ship"]);
});

test("a choice opens by its number whose field lies unseen below or beside what shows it, but not through anything else", async () => {
  const { ask, evaluate } =
    await onForm(`<style>div { position: relative; height: 30px } b { position: absolute; inset: 0 }</style>
    <div onclick="did.push('status')"><i><input role="combobox" readonly style="opacity: 0"></i><b>All</b></div>
    <div onclick="did.push('order')"><b>Newest</b><input role="combobox" readonly style="opacity: 0; width: 0"><s onclick="did.push('emptied')">×</s></div>
    <div onclick="did.push('wrong')"><input role="combobox"><b>Accept all</b></div><script>did = []</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1]) await ask("browser_click", { elementIndex });
  await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow("covered");
  expect(await evaluate("did")).toEqual(["status", "order"]);
});

test("a choice opens and a tick is set where they are drawn, be the real ones without a size or covered", async () => {
  const { ask, evaluate } = await onForm(`<style>input { position: absolute; padding: 0; border: 0 }</style>
    <p onclick="did.push('status')"><input readonly value="Draft" style="width: 0"><b>Draft</b></p>
    <p onclick="did.push('brand')"><b>Ours</b> <i style="display: inline-block"><input role="combobox" style="width: 1px"></i></p>
    <p onclick="did.push('row')"><input type="checkbox" style="opacity: 0"><b style="position: relative">[ ]</b></p>
    <p role="button" onclick="did.push('state')"><input aria-haspopup="listbox" style="width: 9ch"><b style="position: relative">Open</b></p>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1, 2, 4]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["status", "brand", "row", "state"]);
});

test("an empty choice under a column that stays in place is pressed itself, and not what stands in that column", async () => {
  const { ask, evaluate } =
    await onForm(`<style>td:last-child { position: sticky; right: 0; background: white } input { border: 0 }</style>
    <div style="width: 500px; overflow: auto"><table style="width: 1200px; table-layout: fixed" onclick="did.push(event.target.id)">
      <tr><td style="width: 320px">Order 7<td><input role="combobox" id="carrier"><td style="width: 200px" id="refund">Refund</table></div>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["carrier"]);
});

test("ticks that a page draws itself have a number in all of a wide table, but not in a closed menu", async () => {
  const { ask, evaluate } =
    await onForm(`<style>input { opacity: 0 } td:last-child { position: sticky; right: 0; background: white }</style>
    <div style="width: 500px; overflow: auto"><table style="width: 2000px; table-layout: fixed"><tr>
      <td style="width: 350px">Order 7<td style="width: 100px"><input type="checkbox" id="under">
      <td style="width: 300px"><input type="radio" id="cut"><td style="text-align: right"><input type="checkbox" id="beside">
      <td style="width: 200px">Sent</table></div>
    <p style="position: absolute; top: 0; pointer-events: none"><input type="checkbox"></p>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { index: elementIndex } of elements) await ask("browser_click", { elementIndex });
  expect(await evaluate("[...document.querySelectorAll(':checked')].map(({ id }) => id)")).toEqual([
    "under",
    "cut",
    "beside",
  ]);
});

test("a click into a frame takes no longer than another, and one is noticed within a web component, too", async () => {
  const { ask, evaluate } = await onForm(`<body style="margin: 0"><script>did = []</script>
    <iframe srcdoc="<body style='margin: 0'><button onclick='parent.did.push(1)'>Pay" style="border: 0"></iframe>
    <div style="position: absolute; top: 200px"><template shadowrootmode="open"><iframe></iframe></template></div>`);
  await expect.poll(() => evaluate(`frames[0].document.querySelector("button")?.textContent`)).toBe("Pay");
  await ask("browser_screenshot");
  const startedAt = performance.now();
  await ask("browser_click_by_coordinates", { x: 10, y: 10 });
  expect([await evaluate("did"), performance.now() - startedAt < 3000]).toEqual([[1], true]);
  for (const y of [10, 220])
    expect(await ask("browser_snapshot", { x: 10, y })).toMatchObject({ frameUrl: expect.stringMatching("about:") });
});

test("boxes and choices that a page draws itself are listed and clicked", async () => {
  const { ask, evaluate } = await onForm(`<style>p { position: relative; width: 99px; height: 20px }
    input { opacity: 0; position: absolute; inset: 0; margin: 0 }</style>
    <p>☐<input type="checkbox"></p><p>Reason<input role="combobox" onclick="offers.hidden = false"></p>
    <section id="offers" hidden><div aria-selected="false" onclick="document.title = 'late'">Late</div></section>
    <style>.tiny { width: 0; height: 0; opacity: 1 }</style><label>☐<input type="checkbox" aria-hidden="true" class="tiny"></label>
    <label>☐ <input id="tiny" type="checkbox" class="tiny">Every <select><option>second Monday</select></label>
    <p onclick="this.firstChild.checked = true"><input id="open" type="checkbox" role="switch" class="tiny"><i>☐</i></p>`);
  for (const elementIndex of [0, 1, 2, 3, 5]) {
    await ask("browser_snapshot");
    await ask("browser_click", { elementIndex });
  }
  const done =
    "[document.querySelector('input').checked, document.title, tiny.checked, document.getElementById('open').checked]";
  expect(await evaluate(done)).toEqual([true, "late", true, true]);
});

test("a box without a size is pressed where the page draws it, and not what else stands in its row", async () => {
  const { ask, evaluate } =
    await onForm(`<div><input type="checkbox" style="width: 0; height: 0"><i onclick="did.push('tick')">☐</i>
    <p style="padding: 30px" onclick="did.push('remove')">Remove</p></div><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["tick"]);
});

test("a tick without a size is clicked on the little that its label says beside a field, a link or nothing", async () => {
  const { ask, evaluate } = await onForm(`<style>[type=checkbox] { position: absolute; width: 0; height: 0 }</style>
    <label>☐<input type="checkbox"><select style="width: 600px"><option>Every Monday</select></label>
    <label><a>☐ Express</a><input type="checkbox"></label>
    <label>☐<input type="checkbox" style="zoom: 1.5; width: 1px; height: 1px; clip: rect(0 0 0 0)"></label>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { role, index: elementIndex } of elements) {
    if (role === "checkbox") await ask("browser_click", { elementIndex });
  }
  expect(await evaluate("document.querySelectorAll(':checked:not(option)').length")).toBe(3);
});

test("a hidden box or choice is told by its own state and label, and used where the page draws another for it", async () => {
  const tick = 'class="layui-form-checkbox" onclick="this.previousSibling.checked = true"';
  const { ask } =
    await onForm(`<style>input, select { display: none } i { display: inline-block; height: 9px; width: 9px; cursor: pointer }</style>
    <table><tr><td><input type="checkbox"><i ${tick}></i><td>Umbrella</table>
    <p><input type="radio" name="way" checked><i ${tick}>Post</i><input type="radio" name="way"><i ${tick}>Pickup</i></p>
    <label><input type="checkbox"><i></i>Gift</label><input type="checkbox"><i onclick="this.remove()">Bin</i><section hidden><label><input type="checkbox">Closed</label></section>
    <p><input type="checkbox">Not for people</p>
    <div><label>State</label><p><select><option>Draft</select><b><input readonly value="Draft" style="display: inline"></b></p></div>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2, 3]) await ask("browser_click", { elementIndex });
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements.map(({ role, name, state }: Record<string, string>) => `${role} ${name}: ${state}`)).toEqual([
    "checkbox : checked",
    "radio Post: unchecked",
    "radio Pickup: checked",
    "checkbox Gift: checked",
    "i Bin: undefined",
    "textbox State: read-only",
  ]);
});

test.each([
  ["off the page", "left: -9999px; opacity: 0"],
  ["cut away whole", "width: 1px; height: 1px; min-width: 16px; clip-path: inset(100%); appearance: none"],
])("a box that is %s has a number, and is pressed in its label, by that or in a picture", async (_, style) => {
  const { ask, evaluate } = await onForm(`<style>input { position: absolute; ${style} } p { padding: 9px }</style>
    ${["free", "flat"].map((id) => `<p><input type="radio" name="rate" id="${id}"><label for="${id}"><b>${id} rate</b></label></p>`).join("")}`);
  const { elements, text } = Object(await ask("browser_snapshot"));
  expect(text).toBe("@[0] free rate\n@[1] flat rate");
  expect(elements[1]).toMatchObject({ role: "radio", name: "flat rate", state: "unchecked" });
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("flat.checked")).toBe(true);
  await ask("browser_screenshot");
  const { x, y } = Object(await evaluate("free.labels[0].getBoundingClientRect().toJSON()"));
  await ask("browser_click_by_coordinates", { x: x + 9, y: y + 9 });
  expect(await evaluate("free.checked")).toBe(true);
});

test("one of the suggestions that a page draws itself can be chosen", async () => {
  const { ask, evaluate } =
    await onForm(`<input aria-label="Brand" oninput="document.body.append(offers)" onblur="offers.remove()"><script>
    const [brand, offers] = [document.querySelector("input"), document.createElement("div")];
    offers.style = "height: 90px; overflow: auto";
    offers.innerHTML = Array.from({ length: 300 }, (_, number) => "<div role=option>Brand " + number + "</div>").join("");
    offers.onmousedown = (event) => event.preventDefault();
    offers.onclick = ({ target }) => { brand.value = target.textContent; brand.blur(); };</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Brand" });
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements.length).toBeLessThan(100);
  const { index: elementIndex } = elements.find(({ name }: { name: string }) => name === "Brand 9");
  await ask("browser_click", { elementIndex });
  expect(await evaluate("[brand.value, offers.isConnected]")).toEqual(["Brand 9", false]);
});

test.each([
  ["group", "a page", ""],
  ["dialog", "a page", ""],
  ["group", "a dialog's dark sheet", "position: fixed; inset: 0; background: #0008; pointer-events: auto"],
])(
  "an open menu in a %s over %s that keeps the pointer from all else is left first, and what it opens under isn't told as moved",
  async (role, _, sheet) => {
    const { ask, evaluate } =
      await onForm(`<style>.open, .open section > p { pointer-events: none } .open div { pointer-events: auto }</style>
    <section style="${sheet}"><p><button aria-haspopup="menu" onpointerdown="show(true)">More</button>
      <button onclick="did.push('Ship')">Ship</button></p></section>
    <div role="${role}" hidden style="position: fixed; inset: 0 auto auto 0"><p role="menu"><button onclick="did.push('Delete')">Delete</button></p></div>
    <script>did = []
      const [more, , menu] = document.body.querySelectorAll("button, div");
      show = (isOpen) => {
        document.body.className = isOpen ? "open" : "";
        more.ariaExpanded = isOpen;
        menu.hidden = !isOpen;
      };
      addEventListener("pointerdown", ({ target }) => menu.contains(target) || target === more || show(false));
    </script>`);
    await ask("browser_snapshot");
    await ask("browser_click", { elementIndex: 0 });
    await ask("browser_click", { elementIndex: 1 });
    expect(await evaluate("did")).toEqual(["Ship"]);
  },
);

test("a list that makes all else inert closes by a whole press beside it", async () => {
  const { ask, evaluate } =
    await onForm(`<p><button onclick="show(true)">Tags</button> <button onclick="did.push('Save')">Save</button></p>
    <div role="listbox" hidden style="position: fixed; inset: 0 0 50vh; background: white"><button role="option">New</button></div><script>did = []
      const [page, list] = document.body.querySelectorAll("p, div");
      show = (isOpen) => {
        page.inert = isOpen;
        list.hidden = !isOpen;
        if (isOpen) list.firstChild.focus();
      };
      addEventListener("click", ({ target }) => target === document.body && show(false));
    </script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["Save"]);
});

test("a choice in a box without room opens by its label, and takes an option as the button goes up or from a mere list", async () => {
  const { ask, evaluate } =
    await onForm(`<label for="tags">Tags</label><div style="height: 0"><button onclick="did.push('taken out')">New ×</button>
    <input id="tags" role="combobox" readonly style="pointer-events: none" onclick="options.hidden = false"></div>
    <div id="options" hidden><p role="listitem" tabindex="-2" onpointerup="did.push('Sale'), options.remove()">Sale</p></div><script>did = []</script>`);
  for (const name of ["Tags", "Sale"]) {
    const { elements } = Object(await ask("browser_snapshot"));
    await ask("browser_click", { elementIndex: elements.findIndex((it: { name: string }) => it.name === name) });
  }
  expect(await evaluate("did")).toEqual(["Sale"]);
});

test.each([
  ["its field loses the focus", `onblur="setTimeout(() => (days.hidden = true), 100)"`],
  [
    "the next control gets the focus",
    `onfocus="addEventListener('focusin', ({ target }) => (days.hidden = target === this))"`,
  ],
  [
    "something beside it is pressed",
    `onfocus="addEventListener('mousedown', ({ target }) => (days.hidden = !days.contains(target)))"`,
  ],
])("the calendar of a field closes as %s, before what it covers is pressed", async (_, closes) => {
  const { ask, evaluate } =
    await onForm(`<input oninput="days.hidden = false" onkeydown="event.key === 'Tab' && did.push('choice')" ${closes}>
    <p id="days" role="dialog" hidden style="position: fixed; inset: 20px 0 0; background: white">1 2 3</p>
    <button onclick="did.push('saved')">Save</button><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "2026-12-24" });
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual(["saved"]);
});

test("a dialog keeps what is filled in when a press is meant for what can't be used meanwhile", async () => {
  const { ask, evaluate } =
    await onForm(`<main><button onclick="this.parentNode.inert = !(note.hidden = false)">Edit</button><button>Ship</button></main>
    <div role="dialog" aria-modal="true" id="note" hidden><input><p inert><button>Add</button></p></div>
    <script>addEventListener("mousedown", ({ target }) => note.contains(target) || target.closest("main") || note.remove())</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("covered");
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Fragile" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("covered");
  expect(await evaluate("document.querySelector('input')?.value")).toBe("Fragile");
});

test("the days of a calendar and a row that opens can be pressed, and the page under the calendar's clear sheet, too", async () => {
  const press = (name: string) => `style="cursor: pointer" onclick="did.push('${name}')"`;
  const { ask, evaluate } = await onForm(`<script>did = []</script><button ${press("Save")}>Save</button>
    <table><tr ${press("Anna")}><td><input type="checkbox"><td>Anna<td>20.00</table>
    <table><tr><td ${press("Tom")}>Tom<td ${press("Tom")}>30.00<td>Actions</table>
    <div style="position: fixed; inset: 0" onclick="this.remove()"></div>
    <table style="position: fixed; top: 50vh"><tr><td ${press("17")}>17<td ${press("18")}>18</table>`);
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements.map(({ name }: { name: string }) => name)).toEqual(["Save", "", "Anna", "Tom", "17", "18"]);
  for (const elementIndex of [5, 0, 2]) await ask("browser_click", { elementIndex });
  expect(await evaluate("did")).toEqual(["18", "Save", "Anna"]);
});

test("a look tells what is fading in, and only what a dialog leaves free", async () => {
  const { ask } = await onForm(`<style>@keyframes fade { from { opacity: 0 } }</style><button>Export</button>
    <p style="position: fixed; z-index: 1; top: 90vh">The price is missing</p>
    <a role="menuitem" aria-haspopup="true" aria-expanded="true">Goods</a>
    <div style="position: fixed; inset: 0"><div role="dialog" aria-modal="true" style="animation: fade 1s steps(1)">
      Refund 12.00? <button>Refund</button></div></div>`);
  const text = "The price is missing\nRefund 12.00? @[0 Refund]";
  expect(await ask("browser_snapshot")).toMatchObject({ text, elements: [{ name: "Refund" }] });
});

test("a look tells the list behind a popover that keeps the pointer from it without covering it", async () => {
  const { ask } = await onForm(`<body style="pointer-events: none"><main aria-hidden="true">5 orders</main>
    <div role="dialog" style="pointer-events: auto; position: fixed; top: 50vh"><button autofocus>Last 7 days</button></div>`);
  expect(await ask("browser_snapshot")).toMatchObject({ text: "5 orders\n@[0 Last 7 days]" });
});

test("a look tells what is fading in within a component and a frame", async () => {
  const fading = `<style>@keyframes fade { from { opacity: 0 } }</style><p style='animation: fade 1s steps(1)'>Saved</p>`;
  const { ask } = await onForm(`${component("", fading)}<iframe srcdoc="${fading}"></iframe>`);
  expect(await ask("browser_snapshot")).toMatchObject({ text: "Saved\nSaved" });
});

test("a field that lets the pointer through to the box around it is pressed where it stands, and no button beside it", async () => {
  const { ask, evaluate } =
    await onForm(`<div style="display: flex; width: 500px" onclick="did.push(event.target.localName)">
    <input readonly aria-label="Colour" style="pointer-events: none; width: 150px"><button style="flex: 1">Delete</button></div>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["div"]);
});

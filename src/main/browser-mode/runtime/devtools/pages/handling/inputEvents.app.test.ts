import { setTimeout as pause } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { chromium, component, onForm, shareBrowser } from "../../../agent-tools/shopPage.fixture.ts";
import { CdpError } from "../../connection/CdpError.ts";
import { withPageSession } from "../../targets/sessions.ts";

shareBrowser();

/** In a page with this, time passes ten times as fast. */
const FAST_TIME = `<script>
  const [wait, now] = [setTimeout, performance.now.bind(performance)];
  setTimeout = (work, ms) => wait(work, ms / 10);
  performance.now = () => now() * 10;
</script>`;

test("selects, dates, times, numbers and sliders take the text as their value, or stay as they are", async () => {
  const { ask, evaluate } = await onForm(`<body onchange="changes++"><script>changes = 0</script>
    <select><option value="us">USA<option value="de">&nbsp;&nbsp;Germany<option disabled>Japan</select>
    <input type="date"><input type="time"><input type="number"><input type="range" step="5">`);
  await ask("browser_snapshot");
  const texts = [
    ["germany", "Japan"],
    ["2025-03-01", "01.03.2025"],
    ["09:30", "9 am"],
    ["12.50", "12,50"],
    ["20", "20%"],
  ];
  for (const [elementIndex, [good, bad]] of texts.entries()) {
    await ask("browser_type", { elementIndex, text: good });
    await expect(ask("browser_type", { elementIndex, text: bad })).rejects.toThrow(/has no option|takes a value like/);
  }
  const values = `[changes, ...[...document.querySelectorAll("select, input")].map(({ value }) => value)]`;
  expect(await evaluate(values)).toEqual([5, "de", "2025-03-01", "09:30", "12.50", "20"]);
  const again = await ask("browser_type", { elementIndex: 3, text: "12.50" });
  expect(again).toMatchObject({ note: expect.stringContaining("no change") });
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('include "USA", "');
});

test("a text replaces the old one where the page would write that back, and is heard by what waits for a key", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <input value="Mia" oninput="if (!this.value) setTimeout(() => (this.value += 'Mia'))"><input type="number" onkeyup="did.push(this.value)">
    <select multiple><option selected>General<option>Retailer<option>Boots, socks</select>`);
  await ask("browser_snapshot");
  const texts = ["Anna", "12", "General, Retailer", "Boots, socks"];
  for (const [index, text] of texts.entries()) {
    const elementIndex = Math.min(index, 2);
    expect(await ask("browser_type", { elementIndex, text })).toMatchObject({ value: text });
  }
  expect(await evaluate("did")).toEqual(["12"]);
});

test("a price is typed key by key, as some pages only take it so, and no key goes where the focus has gone on to", async () => {
  const { ask, evaluate } =
    await onForm(`<script>typed = ""; requestAnimationFrame = (draw) => draw()</script><input value="7" onfocus="setTimeout(() => this.select(), 10)"
    onkeydown="if (!event.ctrlKey) typed += event.keyCode === 190 ? '.' : event.key" onblur="if (this.value === typed) this.value += ' taken'"
    oninput="for (const end = Date.now() + 20; Date.now() < end; ); setTimeout((at) => this.setSelectionRange(at, at), 10, this.selectionEnd)">
    <input maxlength="1" oninput="next.focus()"><input id="next"><input value="20" onkeydown="return /\\d/.test(event.key)">`);
  await ask("browser_snapshot");
  expect(await ask("browser_type", { elementIndex: 0, text: "€1,250.50" })).toMatchObject({ value: "€1250.50" });
  await expect(ask("browser_type", { elementIndex: 1, text: "407" })).rejects.toThrow('it now holds "4"');
  expect(await ask("browser_type", { elementIndex: 3, text: "15" })).toEqual({ value: "15" });
  expect(await evaluate("[...document.querySelectorAll('input')].map(({ value }) => value)")).toEqual([
    "€1250.50 taken",
    "4",
    "",
    "15",
  ]);
});

test("a field that the page draws anew at each letter takes the whole text", async () => {
  const { ask, evaluate } = await onForm(`<div><input oninput="draw(this.value)"></div><script>
    const draw = (value) => {
      const [box] = document.querySelectorAll("div");
      box.innerHTML = box.innerHTML;
      const [field] = box.children;
      field.focus();
      field.value = value;
    };</script>`);
  for (const text of ["Anna", "12.50"]) {
    await ask("browser_snapshot");
    expect(await ask("browser_type", { elementIndex: 0, text })).toEqual({ value: text });
  }
  expect(await evaluate("document.querySelector('input').value")).toBe("12.50");
});

test("a text goes where a field passes its focus on to, also a moment later, and into one that is only unlocked then", async () => {
  const { ask, evaluate } = await onForm(`<input onfocus="search.focus()"><input id="search">
    <input readonly id="day" onfocus="Promise.resolve().then(() => (this.readOnly = false))">
    <input onfocus="setTimeout(() => { this.hidden = price.hidden = !price.hidden; price.focus() })"><input id="price" hidden>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2, 3]) await ask("browser_type", { elementIndex, text: "2027" });
  expect(await evaluate("[search, day, price].map(({ value }) => value)")).toEqual(["2027", "2027", "2027"]);
});

test("what lies below a list of suggestions is filled in and pressed, and the dialog around both stays open", async () => {
  const { ask, evaluate } =
    await onForm(`<div role="dialog" onkeydown="if (event.key === 'Escape') this.remove()" style="position: relative">
    <input role="combobox" aria-expanded="true" onblur="offers.hidden = true"><p><input id="street"><button onclick="this.textContent += '!'">Save</button></p>
    <div id="offers" role="listbox" style="position: absolute; inset: 25px 0 0; background: white"></div></div>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2]) await ask("browser_click", { elementIndex });
  await evaluate("offers.hidden = false");
  await ask("browser_type", { elementIndex: 0, text: "Bonn" });
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 1, text: "Main Street 1" });
  await evaluate("offers.hidden = false");
  await ask("browser_type", { elementIndex: 0, text: "Ulm" });
  await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("street.value + street.nextSibling.textContent")).toBe("Main Street 1Save!!");
});

test("what the person types meanwhile doesn't come between the letters of a word", async () => {
  const { ask, evaluate } = await onForm(`<input oninput="for (const end = Date.now() + 20; Date.now() < end; );">`);
  await ask("browser_snapshot");
  const { write } = await personAt(ask);
  const value = () => evaluate("document.querySelector('input').value");
  const typing = ask("browser_type", { elementIndex: 0, text: "anna@shop.test" }).catch(() => {});
  await expect.poll(value, { interval: 1 }).not.toBe("");
  await write("x");
  await typing;
  expect(await value()).toContain("anna@shop.test");
});

test("an editor for code replaces its text, which isn't in the field that takes the keys", async () => {
  const { ask, evaluate } = await onForm(`<script>code = "old"</script>
    <textarea onkeydown="if (event.ctrlKey && event.key === 'a') code = ''" oninput="code += event.data"></textarea>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "new" });
  expect(await evaluate("code")).toBe("new");
});

test("what is changed in a description leaves the rest of it as it is formatted", async () => {
  const { ask, evaluate } = await onForm(
    `<div contenteditable><s contenteditable="false" draggable="true">Drag</s><p>A <b>hand-made</b> pot 🎉</p><p>\u200b</p> <ul draggable="true"><li><i>Dark</i> oak</li><li>20 cm</li><li>Oiled </li></ul><p>Ships today.</p></div>`,
  );
  await ask("browser_snapshot");
  const pot = '<p>A <b>hand-made</b> pot 🎁</p><p>\u200b</p> <ul draggable="true"><li><i>Dark</i> ash</li>';
  const steps = {
    "A hand-made pot 🎁\n\nDark ash\n20 cm high\nOiled\nShips today. Or not.": `${pot}<li>20 cm high</li><li>Oiled </li></ul><p>Ships today. Or not.</p>`,
    "Look!\nA hand-made pot 🎁\n\nDark ash\nShips today. Or not.\nBye": `<p>Look!</p>${pot}</ul><p>Ships today. Or not.</p><p>Bye</p>`,
  };
  for (const [text, html] of Object.entries(steps)) {
    await ask("browser_type", { elementIndex: 0, text });
    expect(await evaluate("document.querySelector('div').innerHTML.split('</s>')[1]")).toBe(html);
  }
});

test.each([
  ["a paragraph that is an editor of its own", "<p contenteditable>Austria</p>"],
  ["an editor with a box around all paragraphs", "<div contenteditable><div><div><p>Austria</p></div></div></div>"],
])("%s, and that breaks its lines itself, hears of each", async (_, editor) => {
  const { ask, evaluate } = await onForm(`${editor}<script>
    onkeydown = (event) => {
      if (event.key !== "Enter" || !event.shiftKey) return;
      event.preventDefault();
      document.execCommand("insertHTML", false, "<br>(");
    };</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Austria\nItaly" }).catch(() => {});
  expect(await evaluate("document.querySelector('[contenteditable]').innerHTML")).toContain("<br>(Italy");
});

test.each([
  ["comes up", `onpointerup="this.remove()"`],
  ["goes down", `onmousedown="this.hidden = true"`],
])("what is chosen as the button %s, and is gone by the click, isn't told as failed", async (_, choose) => {
  const { ask, evaluate } = await onForm(`<ul><li role="option" ${choose}>Garden</li></ul><p>None`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("document.body.innerText.trim()")).toBe("None");
});

test("a click that keeps the page busy for long isn't told as one that didn't happen", async () => {
  const { ask } = await onForm(
    `<button onclick="for (const end = Date.now() + 5500; Date.now() < end; );">Refund</button>`,
  );
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("may have been carried out");
});

test("Enter goes to the field that was filled in, and to nothing else", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <input oninput="if (this.value.length === 4) setTimeout(() => this.nextElementSibling.focus(), 50)"><button onclick="did.push('deleted')">Delete</button>
    <form onsubmit="did.push(field.value); return false"><input id="field" oninput="if (this.value.length === 2) this.value += '%'"></form>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text, submit: true });
  expect(await type(0, "4711")).toMatchObject({ value: "4711", notSubmitted: expect.stringContaining("gone on") });
  await expect(type(2, "15")).rejects.toThrow('it now holds "15%"');
  expect(await type(2, "15%")).toMatchObject({ note: expect.stringContaining("no change") });
  expect(await evaluate("did")).toEqual(["15%"]);
});

test("the answer to a text is what the field then holds, and what isn't taken as it is fails", async () => {
  const { ask, evaluate } = await onForm(`<form onsubmit="did = 'sent'; return false"><script>did = ""</script>
    <input oninput="this.value = this.value.replace('.', '')"><input maxlength="3"><input type="password"><button hidden></button></form>
    <input oninput="const { value } = this; setTimeout(() => (this.value = '$' + value.replace('$', '')))">
    <p oninput="event.target.nextElementSibling?.focus()">${'<input maxlength="1" size="1">'.repeat(3)}</p>
    <input oninput="this.value = this.value.replace(/^(...)(...)(....)$/, '($1) $2-$3')">
    <input oninput="if (this.value === '1250.5') this.value = '1.250,50 €'">`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text, submit: true });
  await expect(type(0, "12.50")).rejects.toThrow('it now holds "1250"');
  await expect(type(1, "long")).rejects.toThrow('it now holds "lon"');
  expect([await evaluate("did"), await type(2, "secret"), await evaluate("did")]).toEqual(["", {}, "sent"]);
  expect(await type(3, "12.50")).toEqual({ value: "$12.50" });
  expect(await type(7, "3012345678")).toEqual({ value: "(301) 234-5678" });
  expect(await type(8, "1250.5")).toEqual({ value: "1.250,50 €" });
  for (const [place, digit] of ["4", "0", "7"].entries()) await type(4 + place, digit);
  expect(await evaluate(`[...document.querySelectorAll("p input")].map(({ value }) => value).join("")`)).toBe("407");
});

test("a field that holds another text or none once it is left is told before a button sends it, but not one that makes a tag of it", async () => {
  const { ask, evaluate } = await onForm(`<label>Price <input onblur="this.value = this.value.replace('.', '')"></label>
    <p><input onblur="this.before(this.value, ' × '); this.value = ''"></p>
    <p><select hidden><option>Blue</select><input placeholder="Colour" onblur="this.value = ''"></p>
    <button onclick="did.push('saved')">Save</button><script>did = []</script>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text });
  const save = () => ask("browser_click", { elementIndex: 3 });
  await type(1, "20");
  await type(2, "Blue");
  await type(0, "46.24");
  await expect(save()).rejects.toThrow('[{"name":"Colour","value":""},{"name":"Price","value":"4624"}]');
  expect(await evaluate("did")).toEqual([]);
  await save();
  // What the button does with the fields is another matter.
  await evaluate("document.querySelector('input').value = 'Next'");
  await type(1, "21");
  await save();
  expect(await evaluate("did")).toEqual(["saved", "saved"]);
});

test("a button is clicked though it moves up as its field is left, and a message goes", async () => {
  const { ask, evaluate } =
    await onForm(`<input id="field" onblur="message.remove()"><p id="message">A title is needed</p>
    <div><button onclick="document.title = field.value">Save</button></div>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Mug" });
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("document.title")).toBe("Mug");
});

test("a click that the page has been spared isn't made after all when the page is then busy for long", async () => {
  const { ask, evaluate } = await onForm(`${FAST_TIME}<h1>Order 17</h1><button onclick="did++">Refund</button><script>
    did = 0;
    const work = () => { for (const start = Date.now(); Date.now() < start + 600; ); };
    const goOn = () => (document.querySelector("h1").textContent = "Order 18", setTimeout(work));
    addEventListener("pointerdown", goOn, { capture: true, once: true });
  </script>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("nothing was done");
  expect(await evaluate("did")).toBe(0);
});

/** The page does what it is asked for, but such answers come too late. */
function hangFromPressOn(silent: string) {
  const { connection } = chromium.browser;
  const send = connection.send.bind(connection);
  let hasPressed = false;
  const sending = vi.spyOn(connection, "send").mockImplementation(async (method, ...more) => {
    const answer = await send(method, ...more);
    hasPressed ||= more[0]?.type === "mousePressed";
    if (hasPressed && method === silent) throw new CdpError("CDP_COMMAND_TIMEOUT", "No answer in 5 s");
    return answer;
  });
  return () => sending.mockRestore();
}

test.each([
  ["Input.dispatchMouseEvent", "the page is still busy"],
  ["Runtime.evaluate", "the page has hung since the press, and its click was held back"],
])("a press after which the page hangs clicks nothing, and isn't held for good (%s)", async (silent, reason) => {
  const { ask, evaluate } = await onForm(`<button onclick="did.push('click')">+</button><script>
      did = [];
      onpointerdown = onpointerup = ({ type }) => did.push(type);
    </script>`);
  await ask("browser_snapshot");
  const answerAgain = hangFromPressOn(silent);
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow(reason);
  answerAgain();
  await expect.poll(() => evaluate("did")).toEqual(["pointerdown", "pointerup"]);
});

test("a press that a busy page has missed and never answered costs the person no click", async () => {
  const { ask, evaluate } = await onForm(`<h1>Order 17</h1><button onclick="did++">Refund</button><script>
    did = 0;
    const goOn = () => (document.querySelector("h1").textContent = "Order 18");
    addEventListener("pointerdown", goOn, { capture: true, once: true });
  </script>`);
  const { browser } = chromium;
  await ask("browser_snapshot");
  const answerAgain = hangFromPressOn("Input.dispatchMouseEvent");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("still busy");
  answerAgain();
  const [{ x, y }] = Object(await ask("browser_get_clickable_elements"));
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const click = { x, y, button: "left", clickCount: 1 };
  await withPageSession(browser.connection, pageId, async (sessionId) => {
    for (const type of ["mousePressed", "mouseReleased"])
      await browser.connection.send("Input.dispatchMouseEvent", { ...click, type }, sessionId);
  });
  expect(await evaluate("did")).toBe(1);
});

test("a button that counts while it is held stops when its click is held back, and its popover stays open", async () => {
  const { ask, evaluate } = await onForm(`<section id="popover"><input id="field"><button>+</button></section><script>
    let counting;
    document.querySelector("button").onmousedown = () => (field.value++, (counting = setInterval(() => field.value++, 50)));
    document.onmouseup = ({ target }) => (clearInterval(counting), (popover.hidden = !popover.contains(target)));
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "2" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("nothing was sent");
  const count = await evaluate("field.value");
  await pause(200);
  expect(await evaluate("[field.value, popover.hidden]")).toEqual([count, false]);
});

test("an amount that the page calculates anew is told before a button or Enter sends it", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <label>Amount <input id="amount" onblur="this.value = Number(this.value).toFixed(2)"></label>
    <input type="checkbox" onchange="amount.value = '94.90'"><input onkeydown="if (event.key === 'Enter') did.push(amount.value)">
    <button onclick="did.push(amount.value)">Refund</button>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string, submit = false) =>
    ask("browser_type", { elementIndex, text, submit });
  const click = (elementIndex: number) => ask("browser_click", { elementIndex });
  await type(0, "10");
  await click(3);
  await type(0, "10");
  await click(1);
  expect(await type(2, "Sorry", true)).toMatchObject({ notSubmitted: expect.stringContaining('"value":"94.90"') });
  await type(0, "10");
  await click(1);
  await expect(click(3)).rejects.toThrow('[{"name":"Amount","value":"94.90"}]');
  expect(await evaluate("did")).toEqual(["10.00"]);
  await click(3);
  expect(await evaluate("did")).toEqual(["10.00", "94.90"]);
});

test("a quantity is counted up by buttons without a name, press by press", async () => {
  const { ask, evaluate } = await onForm(`<input id="quantity"><button onclick="quantity.value--"></button>
    <button onclick="quantity.value++"></button>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "3" });
  for (const _ of "123") await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("quantity.value")).toBe("6");
});

test("an amount that changes between the look at a button and its press holds that up", async () => {
  const { ask, evaluate } = await onForm(
    `<input id="amount"><button onclick="did.push(amount.value)">Refund</button><script>did = []</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "10" });
  const { browser } = chromium;
  const aim = browser.elementPoint.bind(browser);
  vi.spyOn(browser, "elementPoint").mockImplementationOnce(async (pageId, index) => {
    const point = await aim(pageId, index);
    await browser.evaluate(pageId, `amount.value = "94.90"`);
    return point;
  });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow('"value":"94.90"');
  expect(await evaluate("did")).toEqual([]);
});

test("what has been sent may be emptied late, and holds up nothing", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script><textarea></textarea><button>Send</button>
    <form onsubmit="return false"><input><input><button hidden></button></form><button onclick="did.push('closed')">Close</button>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, submit: boolean) => ask("browser_type", { elementIndex, text: "Mug", submit });
  const empty = () => evaluate("for (const field of document.querySelectorAll('textarea, input')) field.value = ''");
  const sendings = [
    () => type(0, true),
    () =>
      type(0, false)
        .then(empty)
        .then(() => type(0, true)),
    () => type(0, false).then(() => ask("browser_click", { elementIndex: 1 })),
    () => type(2, false).then(() => type(3, true)),
  ];
  for (const send of sendings) {
    await send();
    await empty();
    await ask("browser_click", { elementIndex: 4 });
  }
  expect(await evaluate("did")).toHaveLength(sendings.length);
});

async function personAt(ask: Awaited<ReturnType<typeof onForm>>["ask"]) {
  const { browser } = chromium;
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const press = (kind: string, types: string[], event: object) =>
    withPageSession(browser.connection, pageId, async (sessionId) => {
      for (const type of types) await browser.connection.send(`Input.${kind}`, { ...event, type }, sessionId);
    });
  const write = async (text: string) => {
    for (const key of text) {
      const event = { key, text: key, windowsVirtualKeyCode: key.charCodeAt(0) };
      await press("dispatchKeyEvent", ["keyDown", "keyUp"], event);
    }
  };
  return { press, write };
}

/** As the admins of the largest shops are built. */
test("what components have for themselves is read, filled in and pressed like all else", async () => {
  const button = (name: string) => component(name, "<button><slot></slot></button>", `onclick="told.push('${name}')"`);
  const field = (name: string, value: string) =>
    component("", `<label>${name} <input value="${value}"></label>`, `style="display: contents"`);
  const row = (name: string) => `<li>${name} ${component("", field("Price", "5"))} ${button("Save")}</li>`;
  const { ask, evaluate } = await onForm(`<ul>${row("Chair")}${row("Table")}</ul><script>told = []</script>`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Chair Price @[0 5] @[1 Save]\nTable Price @[2 5] @[3 Save]");
  expect(elements[2]).toMatchObject({ role: "textbox", name: "Price", value: "5" });
  expect(await ask("browser_type", { elementIndex: 2, text: "7.50", beside: "Table" })).toEqual({ value: "7.50" });
  await ask("browser_click", { elementIndex: 3, beside: "Table" });
  expect(await evaluate("told")).toEqual(["Save"]);
  expect(Object(await ask("browser_snapshot")).text).toContain("Table Price @[2 7.50] @[3 Save]");
});

test("a component that is itself the control, and one that its label stands beside, have a number, a name and a state", async () => {
  const { ask } = await onForm(`<label for="stock">Stock</label>${component("", "<input value='20'>", `id="stock"`)}
    <label for="tax">Charge tax</label>${component("", "<svg width='9' height='9'></svg>", `id="tax" tabindex="0"`)}
    <x-box tabindex="0"><template shadowrootmode="open"><slot style="overflow: hidden"></slot></template><b>Beside</b></x-box>
    <x-tab tabindex="0"><template shadowrootmode="open"><slot></slot></template>Prices</x-tab><script>
      customElements.define("x-part", class extends HTMLElement {
        static formAssociated = true;
        checked = this.id === "tax" || undefined;
      });
    </script>`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Stock @[0 20] Charge tax @[1 ✓] Beside @[2 Prices]");
  expect(elements).toMatchObject([
    { name: "Stock", value: "20" },
    { name: "Charge tax", state: "checked" },
    { name: "Prices" },
  ]);
});

test("a dialog of a component is in front of the page, and what it was given can be pressed", async () => {
  const drawn = `<button>Menu</button>
    <div style="position: fixed; inset: 0; background: white" role="dialog" aria-modal="true" tabindex="0">
    <slot></slot></div>`;
  const { ask, evaluate } = await onForm(
    `<button>Behind</button>${component(`<button onclick="document.title = 'deleted'">Delete</button>`, drawn, `id="box"`)}`,
  );
  await evaluate("box.shadowRoot.lastElementChild.focus()");
  expect(Object(await ask("browser_snapshot")).elements).toMatchObject([{ name: "Delete" }]);
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("document.title")).toBe("deleted");
});

test.each([
  ["a field", `<input id="own" value="€">`, "own.value"],
  ["an editor", `<div id="own" contenteditable style="white-space: pre-wrap">€</div>`, "own.textContent"],
  ["a component's field", component("", `<input value="€">`, `id="own"`), "own.shadowRoot.activeElement.value"],
])("whoever writes in %s goes on there after each of the agent's steps in that page", async (_, own, written) => {
  const { ask, evaluate } = await onForm(
    `<input id="title"><button onclick="did.push('Save')">Save</button>${own}<script>did = []</script>`,
  );
  const { press, write } = await personAt(ask);
  await evaluate(`(own.shadowRoot?.querySelector("input") ?? own).focus()`);
  await evaluate(`getSelection().modify("move", "forward", "lineboundary")`);
  await write("12");
  await ask("browser_snapshot");
  for (const text of ["Lamp", "Desk lamp"]) await ask("browser_type", { elementIndex: 0, text });
  await write("3 ");
  await ask("browser_click", { elementIndex: 1 });
  await write(" 4");
  expect(await evaluate(`[${written}, title.value, did]`)).toEqual(["€123  4", "Desk lamp", ["Save"]]);

  // Nobody is taken from where they have gone themselves.
  await ask("browser_type", { elementIndex: 0, text: "Lamp" });
  const { x, y, width } = Object(await evaluate("title.getBoundingClientRect().toJSON()"));
  const atEnd = { x: x + width - 9, y: y + 9, button: "left", clickCount: 1 };
  await press("dispatchMouseEvent", ["mousePressed", "mouseReleased"], atEnd);
  await write("s");
  expect(await evaluate("title.value")).toBe("Lamps");
});

test("whoever writes in the page goes on there while the agent writes in a frame", async () => {
  const { ask, evaluate } = await onForm(`<input id="own"><iframe srcdoc="<textarea>"></iframe>`);
  const { write } = await personAt(ask);
  await evaluate("own.focus()");
  await write("12");
  const { elements } = Object(await ask("browser_snapshot"));
  await ask("browser_type", { elementIndex: elements.at(-1).index, text: "A pot" });
  await write("3");
  expect(await ask("browser_get_text")).toBe("123\nA pot");
});

test.each([
  ["a field", `<textarea id="own">A pot</textarea>`],
  ["an editor", `<div id="own" contenteditable>A pot</div>`],
])(
  "the agent hears of what the person has written in %s since its last look, and its text replaces",
  async (_, own) => {
    const { ask, evaluate } = await onForm(own);
    const { write } = await personAt(ask);
    const type = (text: string) => ask("browser_type", { elementIndex: 0, text });
    await ask("browser_snapshot");
    await evaluate("own.focus()");
    await write("Ask Ben ");
    expect(await type("A blue pot")).toMatchObject({ note: expect.stringContaining('"Ask Ben A pot"') });
    expect(await type("A red pot")).toEqual({ value: "A red pot" });
    await write("s");
    await ask("browser_snapshot");
    expect(await type("A pot")).toEqual({ value: "A pot" });
  },
);

test("whoever goes on after the agent isn't kept in a text that it has written anew, and presses none of its buttons", async () => {
  const { ask, evaluate } = await onForm(
    `<button onclick="did.push('Save')">Save</button><div id="own" contenteditable>Dear customer</div><input id="next">
     <script>did = []</script>`,
  );
  const { press, write } = await personAt(ask);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await write(" ");
  expect(await evaluate("did")).toEqual(["Save"]);

  await evaluate("own.focus(), getSelection().modify('move', 'forward', 'lineboundary')");
  await write("s");
  await ask("browser_type", { elementIndex: 1, text: "Hello" });
  await write("A");
  await press("dispatchKeyEvent", ["rawKeyDown", "keyUp"], { key: "Tab", windowsVirtualKeyCode: 9 });
  await write("B");
  expect(await evaluate("[own.textContent, next.value]")).toEqual(["HelloA", "B"]);
});

/** A choice that searches a moment after the last letter, and keeps only what is chosen. */
const choice = (
  wait: number,
) => `<input role="combobox" aria-expanded="true" aria-activedescendant="first" aria-label="Customer">
  <div role="listbox"></div><p><button onclick="did.push(field.value)">Save</button></p><script>
  did = [];
  const [field, list] = [document.querySelector("input"), document.querySelector("div")];
  const draw = () => (list.innerHTML = ["Tom Becker", "Hana Sato"].filter((it) => it.includes(field.value))
    .map((it, place) => "<div role=option" + (place ? "" : " id=first") + ">" + it + "</div>").join("") || list.innerHTML);
  field.oninput = () => setTimeout(draw, ${wait});
  field.onkeydown = ({ key }) => key === "Enter" && did.push(first.textContent);
  document.addEventListener("click", ({ target }) => target === field || (field.value = ""));
  draw();
</script>`;

test("Enter takes what was typed into a choice, once its list has come, and nothing else", async () => {
  const { ask, evaluate } = await onForm(choice(300));
  await ask("browser_snapshot");
  expect(await ask("browser_type", { elementIndex: 0, text: "Hana", submit: true })).toEqual({ value: "Hana" });
  const another = await ask("browser_type", { elementIndex: 0, text: "Mia", submit: true });
  expect(another).toMatchObject({ notSubmitted: expect.stringContaining("Hana Sato") });
  expect(await evaluate("did")).toEqual(["Hana Sato"]);
});

test("what is only typed into a choice is told before it is sent, but not twice", async () => {
  const { ask, evaluate } = await onForm(choice(0));
  const { elements } = Object(await ask("browser_snapshot"));
  const save = { elementIndex: elements.length - 1 };
  await ask("browser_type", { elementIndex: 0, text: "Hana" });
  await expect(ask("browser_click", save)).rejects.toThrow("may keep only what is chosen");
  expect(await evaluate("did")).toEqual([]);
  await ask("browser_click", save);
  expect(await evaluate("did.length")).toBe(1);
});

import type { RequestListener } from "node:http";
import { expect, test, vi } from "vitest";
import { chromium, onForm, shareBrowser, sites } from "../../../agent-tools/shopPage.fixture.ts";

shareBrowser();

const WORKER = `<script>new Worker("data:,")</script>`;

test("a look waits for what the page fetches because of a click or a searched text", async () => {
  for (const path of ["30 days", "tea"]) {
    const answer: RequestListener = (_request, response) => void setTimeout(() => response.end(`of ${path}`), 700);
    sites.serve(`https://shop.test/${encodeURIComponent(path)}`, answer);
  }
  const { ask } = await onForm(`<p id="shown">of 7 days</p><button onclick="show('30 days')">30 days</button>
    <input oninput="clearTimeout(last); last = setTimeout(show, 300, this.value)">
    <script>last = 0; show = async (what) => { shown.textContent = await (await fetch(what)).text() }</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await ask("browser_get_text")).toContain("of 30 days");
  await ask("browser_type", { elementIndex: 1, text: "tea" });
  expect(await ask("browser_get_text")).toContain("of tea");
});

test("what a page saves a moment after a text is saved before the agent goes on to the next page", async () => {
  const { ask } = await onForm(`<input oninput="setTimeout(() => fetch('saved'), 500)">`);
  const saved = vi.fn((_request, response) => void response.end());
  sites.serve("https://shop.test/saved", saved);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "31.10" });
  await ask("browser_navigate", { url: sites.serve("https://shop.test/mugs", "<p>Mugs") });
  expect(saved).toHaveBeenCalled();
});

test("a look waits for figures that a page asks for only once it has drawn itself in steps", async () => {
  sites.serve("https://shop.test/sales", (_request, response) => void setTimeout(() => response.end("$12"), 300));
  const { ask } = await onForm(`<p id="shown">$0</p><script type="module">
    let steps = 0;
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = async () => {
      for (const end = performance.now() + 40; performance.now() < end; );
      if (++steps < 10) port2.postMessage(0);
      else shown.textContent = await (await fetch("sales")).text();
    };
    port2.postMessage(0);
  </script>`);
  expect(await ask("browser_get_text")).toBe("$12");
});

test("a look into a new tab waits for its figures, whether the agent or a page has opened it", async () => {
  const { ask } = await onForm(`<button onclick="window.open('https://figures.test/')">Figures</button>`);
  await chromium.browser.connection.send("Target.setDiscoverTargets", { discover: true });
  sites.serve("https://figures.test/now", (_request, response) => void setTimeout(() => response.end("$12"), 700));
  const figures = `<p id="shown">$0</p><script>fetch("now").then(async (now) => (shown.textContent = await now.text()))</script>`;
  const url = sites.serve("https://figures.test/", figures);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await ask("browser_switch_tab", { index: Object(await ask("browser_tabs")).length - 1 });
  expect(await ask("browser_get_text")).toBe("$12");
  for (let round = 0; round < 3; round++) {
    await ask("browser_new_tab", { url });
    expect(await ask("browser_get_text")).toBe("$12");
  }
});

test("an address is loaded anew when only what follows its # is another, and sends no form once more", async () => {
  let loads = 0;
  const url = sites.serve("https://shop.test/console", ({ method }, response) => response.end(`${method} ${++loads}`));
  const { ask } = await onForm(`<form method="post" action="/console"><button>Save</button></form>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await ask("browser_get_text")).toBe("POST 1");
  for (const [hash, text] of [
    ["#/orders", "GET 2"],
    ["#/orders", "GET 3"],
    ["#/refunds", "GET 4"],
  ]) {
    await ask("browser_navigate", { url: url + hash });
    expect(await ask("browser_get_text")).toBe(text);
  }
});

test("a form that goes back once it has saved leads neither to an empty page nor away from those before", async () => {
  const { ask, evaluate } = await onForm();
  const url = sites.serve("https://shop.test/coupons", "Saved");
  for (const [place, tool] of ["browser_new_tab", "browser_navigate"].entries()) {
    await ask(tool, { url: `${url}#/${place}` });
    await expect.poll(() => evaluate("history.length")).toBe(place + 1);
    await evaluate("history.back()");
    await expect.poll(() => evaluate("location.hash")).toBe("#/0");
    expect(await ask("browser_get_text")).toBe("Saved");
  }
});

test("a look doesn't wait for what the page before went on asking for", async () => {
  const unanswered = sites.serve("https://other.test/unanswered", () => {});
  sites.serve("https://shop.test/orders", (_request, response) => void setTimeout(() => response.end("None"), 300));
  const { ask } = await onForm(`<a href="orders" onclick="setTimeout(fetch, 100, '${unanswered}')">Orders</a>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  const startedAt = performance.now();
  expect(await ask("browser_get_text")).toBe("None");
  expect(performance.now() - startedAt).toBeLessThan(4000);
});

test("a look doesn't wait for a frame's document that has given way to another before its end", async () => {
  sites.serve("https://shop.test/saved", "<script>parent.take(window)</script>Saved");
  const { ask } =
    await onForm(`<iframe name="form" style="width: 100%; height: 90vh"></iframe><a href="/saved" target="form">Save</a>
    <script>take = (frame) => { frame.stop(); frame.location = "about:blank"; }</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  await ask("browser_click", { elementIndex: elements.at(-1).index });
  const startedAt = performance.now();
  await ask("browser_snapshot");
  expect(performance.now() - startedAt).toBeLessThan(4000);
});

test.each([
  ["another site's frame", `<iframe src="https://other.test/"></iframe>`],
  ["a worker's script", WORKER],
])("a look doesn't wait for %s, whose end the page isn't told", async (_, html) => {
  const { ask } = await onForm(html);
  const startedAt = performance.now();
  for (let round = 0; round < 2; round++) {
    await ask("browser_navigate", { url: "https://shop.test/form" });
    await ask("browser_snapshot");
  }
  expect(performance.now() - startedAt).toBeLessThan(8000);
});

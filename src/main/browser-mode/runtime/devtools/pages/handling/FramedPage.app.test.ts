import { expect, test, vi } from "vitest";
import { chromium, component, onForm, shareBrowser, sites } from "../../../agent-tools/shopPage.fixture.ts";

shareBrowser();

const PARCELS = `<h1>Parcels</h1><input placeholder="Order"><p><button onclick="document.body.append('Sent ' +
  document.querySelector('input').value + (event.isTrusted ? '' : ' by script'))">Send</button></p>`;

/** The numbers of the controls by their names. */
async function look(ask: (tool: string) => Promise<unknown>) {
  const { elements, text } = Object(await ask("browser_snapshot"));
  const numbers = elements.map(({ name, index }: { name: string; index: number }) => [name, index]);
  return { text, numbers: Object.fromEntries(numbers) as Record<string, number> };
}

test("what stands in frames is read, filled in and pressed like the page's own, in another site's and within that, too", async () => {
  const inner = sites.serve("https://parcels.test/", PARCELS);
  const app = sites.serve("https://app.test/", `<p>App</p><iframe src="${inner}" style="height: 300px"></iframe>`);
  const frame = component("", `<iframe src="${app}" style="width: 600px; height: 400px"></iframe>`);
  const { ask } = await onForm(`<p>Admin</p>${frame}<p>End</p>`);
  await expect
    .poll(() => ask("browser_get_text"))
    .toBe("Admin\n[a frame of app.test]\n> App\n> [a frame of parcels.test]\n> > Parcels\n> > ___\n> > Send\nEnd");
  const { numbers, text } = await look(ask);
  expect(text).toContain(`> > Parcels\n> > @[${numbers.Order}]\n> > @[${numbers.Send} Send]\nEnd`);
  expect(await ask("browser_type", { elementIndex: numbers.Order, text: "#17" })).toEqual({ value: "#17" });
  await ask("browser_click", { elementIndex: numbers.Send });
  expect(await ask("browser_get_text")).toContain("> > Sent #17\nEnd");
  const seen = { elementIndex: numbers.Send, isPress: true };
  expect(await ask("browser_snapshot", seen)).toMatchObject({ name: "Send", frameUrl: inner });
});

test("a description in a frame keeps its looks when a sentence is added, and the page's button then saves it", async () => {
  const { ask, evaluate } =
    await onForm(`<form onsubmit="return false"><iframe title="Description"></iframe><input type="submit" value="Save"></form><script>
    const { body } = document.querySelector("iframe").contentDocument;
    body.contentEditable = true;
    body.innerHTML = "<p>Our <b>best</b> mug, <a href='/care'>care</a></p><ul><li>300 ml</li></ul>";
    // As an editor does whose script runs in the page.
    body.firstChild.append(document.createTextNode(" tips"));
    document.querySelector("input").onclick = () => (saved = body.innerHTML);
  </script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements).toContainEqual(expect.objectContaining({ name: "Description", form: "Save" }));
  const { numbers } = await look(ask);
  await ask("browser_type", { elementIndex: numbers.Description, text: "Our best mug, care tips\n300 ml\nBlue" });
  await ask("browser_click", { elementIndex: numbers.Save });
  expect(await evaluate("saved")).toBe(
    `<p>Our <b>best</b> mug, <a href="/care">care</a> tips</p><ul><li>300 ml</li><li>Blue</li></ul>`,
  );
});

test("a press in a frame reaches it wherever the page shows it, by its number or in a picture, and nothing that lies over it", async () => {
  const button = "<body style='margin: 0'><button onclick='parent.did.push(event.isTrusted)' style='margin: 30px'>Pay";
  const { ask, evaluate } =
    await onForm(`<header style="position: fixed; inset: 0 0 auto; height: 200px; z-index: 1"></header><script>did = []</script>
    <iframe id="frame" srcdoc="${button}" style="transform: scale(1.5); transform-origin: 0 0; border: 5px solid; margin-top: 1500px"></iframe>
    <p style="height: 2000px">`);
  await evaluate("scrollTo(0, 1450)");
  const { numbers } = await look(ask);
  await ask("browser_click", { elementIndex: numbers.Pay });
  // Another document has come there since the last look.
  await evaluate("new Promise((done) => (frame.onload = done, frame.srcdoc += '!'))");
  await ask("browser_screenshot");
  const { x, y } = Object(await evaluate("frame.getBoundingClientRect().toJSON()"));
  const point = { x: x + 75, y: y + 70, seenUrl: "https://shop.test/form" };
  expect(await ask("browser_snapshot", { ...point, isPress: true })).toMatchObject({ name: "Pay!" });
  await ask("browser_click_by_coordinates", point);
  expect(await evaluate("did")).toEqual([true, true]);
  const { numbers: newNumbers } = await look(ask);
  await evaluate("document.querySelector('header').style.height = '100vh'");
  await expect(ask("browser_click", { elementIndex: newNumbers["Pay!"] })).rejects.toThrow("covered");
  expect(await evaluate("did.length")).toBe(2);
});

test("a frame that has gone leaves its numbers to none that is like it", async () => {
  const order = (name: string) =>
    `<iframe title="Order" srcdoc="<button onclick='parent.did = 1'>${name}</button>"></iframe>`;
  const { ask, evaluate } = await onForm(`${order("Ship")}${order("Refund")}<script>did = 0</script>`);
  await expect.poll(() => ask("browser_get_text")).toBe("Ship\nRefund");
  const { numbers } = await look(ask);
  await evaluate("document.querySelector('iframe').remove()");
  await expect(ask("browser_click", { elementIndex: numbers.Ship })).rejects.toThrow("is gone");
  expect(await evaluate("did")).toBe(0);
});

test("no website's page leads into the user's own network by a frame, and such a page may show itself", async () => {
  const router = sites.serve("https://router.localhost/", `<p>Router</p><button>Reset</button>`);
  const { ask } = await onForm(`<p>Shop</p><iframe src="${router}"></iframe>`);
  const own = sites.serve("https://nas.localhost/", `<p>Files</p><iframe src="${router}"></iframe>`);
  expect(await ask("browser_get_text")).not.toContain("Router");
  await ask("browser_screenshot");
  await expect(ask("browser_snapshot", { x: 40, y: 90, isPress: true })).rejects.toThrow("own network");
  await ask("browser_navigate", { url: own });
  await expect.poll(() => ask("browser_get_text")).toContain("Router");
});

test("a look waits for what another site's app fetches in a frame, but for no advertisement, and enters only what is on show", async () => {
  sites.serve("https://app.test/orders", (_request, response) => void setTimeout(() => response.end("None"), 700));
  const fetching = `fetch("orders").then(async (answer) => document.body.append(await answer.text()))`;
  const app = sites.serve(
    "https://app.test/",
    `<button onclick='${fetching}'>Orders</button><script>${fetching}</script>`,
  );
  const { ask } = await onForm(`<iframe src="${app}" style="width: 100%; height: 90vh"></iframe>`);
  const { numbers, text } = await look(ask);
  expect(text).toContain("None");
  await ask("browser_click", { elementIndex: numbers.Orders });
  expect(await ask("browser_get_text")).toContain("NoneNone");

  const silent = sites.serve("https://silent.test/", () => {});
  await ask("browser_navigate", { url: sites.serve("https://shop.test/news", `<p>News</p><iframe src="${silent}">`) });
  const askedAt = performance.now();
  expect((await look(ask)).text).toContain("News");
  expect(performance.now() - askedAt).toBeLessThan(4000);

  const send = vi.spyOn(chromium.browser.connection, "send");
  const html = `<p>Hello<iframe hidden src="${silent}"></iframe><iframe style="width: 1px; height: 1px; border: 0">`;
  await ask("browser_navigate", { url: sites.serve("https://shop.test/form", html) });
  await ask("browser_snapshot");
  expect(await ask("browser_get_text")).toBe("Hello");
  const commands = send.mock.calls.map(([method]) => method);
  send.mockRestore();
  expect(commands).not.toContain("DOM.describeNode");
});

test("a link in a frame leaves the page around it where it is, and what a frame only draws is told as not read", async () => {
  const { ask } = await onForm(
    `<p>Answer</p><iframe srcdoc="<a href='/care' target='_blank'>Care</a>"></iframe><iframe srcdoc="<canvas>"></iframe>`,
  );
  const { numbers, text } = await look(ask);
  expect(text).toContain("not read");
  await ask("browser_click", { elementIndex: numbers.Care });
  expect(await ask("browser_get_text")).toBe("Answer\nCare\n[a frame: not read; a picture shows it]");
});

test("of a frame that is taller than the window, a look has what is on screen", async () => {
  const rows = Array.from({ length: 400 }, (_, row) => `<p><button>Order ${row}</button></p>`).join("");
  const { ask, evaluate } = await onForm(`<iframe srcdoc="${rows}" style="height: 9000px"></iframe>`);
  expect((await look(ask)).numbers).toHaveProperty("Order 0");
  await evaluate("scrollTo(0, 5000)");
  const orders = Object.keys((await look(ask)).numbers);
  expect(orders).not.toContain("Order 0");
  expect(orders.length > 5 && orders.length < 50).toBe(true);
});

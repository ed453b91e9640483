import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { chromium, onForm, shareBrowser, sites } from "../../../agent-tools/shopPage.fixture.ts";
import { DIRECT } from "../../../browserRuntime.fixture.ts";
import { openLoadedPage } from "../../testing/headlessBrowser.fixture.ts";

shareBrowser();

test("the print preview stays open, and known, as an address opens beside it", async () => {
  const { ask } = await onForm();
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const dialogs = await chromium.browser.dialogs.watch(pageId);
  dialogs.open = { type: "print", message: "", isTold: true };
  const { pageId: beside } = Object(await ask("browser_navigate", { url: "https://shop.test/next" }));
  for (const tool of ["browser_close_tab", "browser_get_page_content"])
    await expect(ask(tool, { pageId })).rejects.toThrow("the print preview is open");
  await chromium.browser.closePage(beside);
  dialogs.open = undefined;
});

test("a dialog ends the call with its text, and the later ones, until an address is opened", async () => {
  const { ask, evaluate, manager } = await onForm(`<button onclick="confirm('Delete all?')">Delete</button>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('dialog (confirm): "Delete all?"');
  await expect(ask("browser_get_text")).rejects.toThrow("Delete all?");
  await ask("browser_navigate", { url: "https://shop.test/next" });
  await expect.poll(() => ask("browser_get_text")).toContain("/next");

  await evaluate("void (onbeforeunload = (event) => event.preventDefault())");
  await ask("browser_click_by_coordinates", { x: 50, y: 50 });
  const away = { url: "https://shop.test/away" };
  await expect(ask("browser_navigate", away)).rejects.toThrow("Leave site?");
  // The person stays.
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const dialogs = await chromium.browser.dialogs.watch(pageId);
  await dialogs.dismiss();
  // Whoever types in another tab isn't asked.
  const inFront = await openLoadedPage(chromium.browser, "https://shop.test/front");
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  await expect(ask("browser_navigate", away, { ...DIRECT, pageId })).rejects.toThrow("Leave site?");
  expect(dialogs.open).toBeUndefined();
  expect(await chromium.browser.evaluate(pageId, "onbeforeunload = null, location.pathname")).toBe("/next");

  // Unless they have come to that page, and leave it, while the address is slow to answer.
  const leave = "onstorage = () => (onbeforeunload = (event) => event.preventDefault(), location.reload())";
  await chromium.browser.evaluate(pageId, `void (${leave})`);
  const asked = new Promise((resolve) => sites.serve("https://shop.test/slow", resolve));
  const slow = ask("browser_navigate", { url: "https://shop.test/slow" }, { ...DIRECT, pageId });
  const refused = expect(slow).rejects.toThrow("Leave site?");
  await asked;
  manager.pages.setActivePage({ storeId: "__direct__", pageId });
  await chromium.browser.evaluate(inFront, "localStorage.setItem('has', 'come')");
  await refused;
  expect(dialogs.open?.type).toBe("beforeunload");
  await chromium.browser.closePage(pageId);
});

test("a message that the page shows after a text is told before the next address opens, and not as something done", async () => {
  const { ask, evaluate } = await onForm(`<title>Prices</title><input>`);
  await ask("browser_snapshot");
  for (const text of ["12", "13"]) {
    await ask("browser_type", { elementIndex: 0, text });
    await evaluate("void setTimeout(alert, 100, 'Not saved')");
    if (text === "13") await pause(300);
    const opened = ask("browser_navigate", { url: "https://shop.test/next" });
    await expect(opened).rejects.toThrow(/nothing can be done here: .*Not saved/);
    const [{ pageId, title }] = Object(await ask("browser_tabs"));
    expect(title).toBe("Prices");
    await (await chromium.browser.dialogs.watch(pageId)).dismiss();
  }
});

test("the agent goes on behind what only tells something, and in a page that isn't to be left unsaved", async () => {
  const { ask, evaluate } = await onForm(
    `<input oninput="onbeforeunload = (event) => event.preventDefault()">
     <button onclick="onbeforeunload = null; alert('Saved'); location = '/next'">Save</button>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "12" });
  await evaluate("void setTimeout(alert, 200, 'Not saved')");
  await pause(400);
  // The agent may not hear of what this tells.
  await expect(evaluate("location.href")).rejects.toThrow("Not saved");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("Not saved");
  await ask("browser_snapshot");
  await expect(ask("browser_navigate", { url: "https://shop.test/away" })).rejects.toThrow(/Leave site.*save what/);
  expect(await ask("browser_snapshot")).toMatchObject({ elements: [{ name: "12" }, { name: "Save" }] });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("Saved");
  expect(await ask("browser_get_text")).toContain("/next");

  const messages = ["Session expired", "Not saved", "Sign in again", "Goodbye"];
  await evaluate(`void setTimeout(() => ${JSON.stringify(messages)}.forEach((text) => alert(text)), 200)`);
  await pause(400);
  for (const message of messages) await expect(ask("browser_snapshot")).rejects.toThrow(message);
  expect(await ask("browser_get_text")).toContain("/next");

  await ask("browser_new_tab", { url: sites.serve("https://shop.test/news", "<script>alert('New prices')</script>") });
  await expect(ask("browser_snapshot")).rejects.toThrow("New prices");
  await ask("browser_close_tab");
});

test("a click that a message comes before is told as such, and isn't made once that is closed", async () => {
  const { ask, evaluate } = await onForm(
    `<input onchange="alert('No price')"> <button onclick="did.push('saved')">Save</button><script>did = []</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "12" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow(/No price.*look before you repeat it/);
  await ask("browser_snapshot");
  await pause(300);
  expect(await evaluate("did")).toEqual([]);
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual(["saved"]);
});

test("a message that comes of a click in a frame is told as such", async () => {
  const { ask } = await onForm(
    `<iframe srcdoc="<body style='height: 99px' onclick='alert(&quot;Paid&quot;)'>Pay"></iframe>`,
  );
  await ask("browser_screenshot");
  await expect(ask("browser_click_by_coordinates", { x: 50, y: 50 })).rejects.toThrow(/Paid.*don't repeat it/);
  await ask("browser_snapshot");
});

test("a tab that waits for a message in one that it has opened tells which that is", async () => {
  await chromium.browser.connection.send("Target.setDiscoverTargets", { discover: true });
  sites.serve("https://shop.test/label", `<title>Label</title><script>setTimeout(alert, 300, "No paper")</script>`);
  const { ask } = await onForm(`<button onclick="window.open('/label')">Label</button>`);
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const own = { ...DIRECT, pageId };
  await ask("browser_snapshot", {}, own);
  await ask("browser_click", { elementIndex: 0 }, own);
  const told = () => ask("browser_get_text", {}, own).catch(String);
  await expect.poll(told, { timeout: 30_000 }).toMatch(/another, "Label", in which .*"No paper"/);
  const tabs: { pageId: string }[] = Object(await ask("browser_tabs"));
  for (const tab of tabs.filter((it) => it.pageId !== pageId)) await ask("browser_close_tab", tab);
  expect(await told()).toBe("Label");
});

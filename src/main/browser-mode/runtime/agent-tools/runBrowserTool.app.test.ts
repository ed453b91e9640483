import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { DIRECT, startBrowserRuntime } from "../browserRuntime.fixture.ts";
import { type HeadlessBrowser, launchHeadlessBrowser } from "../devtools/testing/headlessBrowser.fixture.ts";
import { type LocalSites, serveLocalSites } from "../devtools/testing/localSites.fixture.ts";

const FORM = `<title>Form</title><body style="height: 3000px">Hello
  <form onsubmit="did.push(field.value); return false"><input id="field"></form>
  <button onclick="did.push('click')">Go</button><script>did = []</script>`;

let sites: LocalSites;
let chromium: HeadlessBrowser;
beforeAll(async () => {
  sites = await serveLocalSites();
  // The debugging port must be within reach, as it is in a real browser.
  chromium = await launchHeadlessBrowser(
    sites.flags.map((flag) => flag.replace(/^--host-resolver-rules=.*/, "$&, EXCLUDE 127.0.0.1")),
  );
});
afterAll(async () => {
  await chromium.stop();
  sites.close();
});

async function onForm() {
  const runtime = startBrowserRuntime(chromium.browser);
  const agent = runtime.connect();
  const evaluate = (expression: string) => agent.ask("browser_evaluate", { expression });
  await agent.ask("browser_navigate", { url: sites.serve("https://shop.test/form", FORM) });
  await expect.poll(() => evaluate("document.readyState")).toBe("complete");
  return { ...runtime, ...agent, evaluate };
}

test("the tools read a page, act in it, and are counted", async () => {
  const { ask, evaluate, launcher, track, pushAgentMode } = await onForm();
  const [, button] = Object(await ask("browser_get_clickable_elements"));
  expect(await ask("browser_snapshot")).toMatchObject({ title: "Form", elements: [{ role: "textbox" }, button] });
  await ask("browser_wait", { elementIndex: 1 });
  await ask("browser_type", { elementIndex: 0, text: "tea", submit: true });
  await ask("browser_click", { elementIndex: 1, clickCount: 2 });
  await ask("browser_click_by_coordinates", button);
  await ask("browser_scroll", "no record");
  expect(await evaluate("[...did, scrollY]")).toEqual(["tea", "click", "click", "click", 300]);
  expect(await ask("browser_get_text", { maxLength: 2 })).toBe("He");
  expect(await ask("browser_get_text", { maxLength: "2" })).toContain("Go");
  expect(await ask("browser_screenshot")).toEqual({ screenshotData: expect.stringMatching(/^\/9j\//) });

  await ask("browser_show_overlay");
  await ask("browser_hide_overlay");
  expect(pushAgentMode.mock.calls.join(" ")).toBe("__direct__,busy __direct__,idle");
  const caller = { ...DIRECT, sessionId: "s1" };
  expect(await ask("browser_get_downloads", {}, caller)).toEqual({ downloads: [], downloadDir: "/downloads" });
  expect(launcher.activateSession).toHaveBeenLastCalledWith(caller);
  expect(launcher.markDownloadFromAgentAction).toHaveBeenLastCalledWith(caller, "browser_get_downloads", {});
  expect(track.mock.lastCall?.[1].properties).toMatchObject({ tool_name: "browser_get_downloads" });
});

test("the current tab follows new, switched and closed tabs", async () => {
  const { ask } = await onForm();
  await ask("browser_new_tab", { url: "https://shop.test/second" });
  await expect.poll(() => ask("browser_get_text")).toBe("served https://shop.test/second");
  const tabs: { pageId: string; index: number; active: boolean }[] = Object(await ask("browser_tabs"));
  const [form, second] = tabs.toSorted((one, other) => Number(one.active) - Number(other.active));
  expect(await ask("browser_get_page_content", form)).toMatchObject({ title: "Form", text: "Hello\nGo" });
  await ask("browser_switch_tab", form);
  expect(await ask("browser_get_text")).toContain("Hello");
  await ask("browser_close_tab", { index: 7 });
  await ask("browser_close_tab", second);
  await expect.poll(() => ask("browser_tabs")).toMatchObject([{ title: "Form", active: true }]);
});

test.each([
  ["browser_type", { elementIndex: 0, text: "" }, "TOOL_PARAM_INVALID: text is required"],
  ["browser_click", { elementIndex: "0" }, "TOOL_PARAM_INVALID: elementIndex is required"],
  ["browser_switch_tab", { index: 0.5 }, "TOOL_PARAM_INVALID: tab index 0.5 out of range"],
  ["browser_close_tab", {}, "TOOL_PARAM_INVALID: cannot close the last tab"],
  ["browser_wait", { elementIndex: 9, timeoutMs: 150 }, "TOOL_TIMEOUT: elementIndex 9 did not become visible"],
  ["constructor", {}, "TOOL_RUNTIME_ERROR: tool 'constructor' not implemented in CDP runtime"],
  ["browser_navigate", { url: "file:///etc/passwd" }, "TOOL_PARAM_INVALID"],
  ["browser_new_tab", { url: "view-source:file:///etc/passwd" }, "TOOL_PARAM_INVALID"],
])("%s with %j fails", async (tool, params, failure) => {
  await expect((await onForm()).ask(tool, params)).rejects.toThrow(failure);
});

test.each([
  ["a local file", () => "file:///etc/passwd"],
  ["the browser's debugging port", () => `http://127.0.0.1:${new URL(chromium.endpointUrl).port}/json/version`],
])("a tab that got to %s is neither read nor worked, and can be led away", async (_place, address) => {
  const { ask, evaluate } = await onForm();
  const tabsBefore = Object(await ask("browser_tabs"));
  const [{ pageId }] = tabsBefore;
  await chromium.browser.navigate(pageId, address());
  await expect.poll(() => ask("browser_tabs")).toMatchObject([{ url: address() }]);
  for (const tool of ["browser_get_text", "browser_evaluate", "browser_screenshot", "browser_get_page_content"]) {
    await expect(ask(tool, { pageId, expression: "1" })).rejects.toThrow("shows no web page");
  }

  // As if the tab had got there just after its address was checked.
  await expect.poll(() => chromium.browser.evaluate(pageId, "location.href")).toBe(address());
  const listPages = vi.spyOn(chromium.browser, "listPages").mockResolvedValueOnce(tabsBefore);
  onTestFinished(() => listPages.mockRestore());
  await expect(evaluate("1")).rejects.toThrow(/EVALUATE_FAILED.*shows no web page/);
  listPages.mockResolvedValueOnce(tabsBefore);
  await expect(ask("browser_get_text")).rejects.toThrow("shows no web page");
  await ask("browser_navigate", { url: "https://shop.test/away" });
});

test.each(["a cancel", "the port's close"])("%s ends a wait, which is never answered", async (end) => {
  const { port, send, answersTo } = await onForm();
  const looks = vi.spyOn(chromium.browser, "evaluate");
  onTestFinished(() => looks.mockRestore());
  const requestId = send("browser_wait", { elementIndex: 9, timeoutMs: 60_000 });
  await vi.waitUntil(() => looks.mock.lastCall, { timeout: 30_000 });
  if (end === "a cancel") port.postMessage({ type: "cancel", requestId });
  else port.close();
  const looksInHalfASecond = async () => {
    looks.mockClear();
    await new Promise((resolve) => setTimeout(resolve, 500));
    return looks.mock.calls.length;
  };
  await expect.poll(looksInHalfASecond).toBe(0);
  expect(answersTo(requestId)).toEqual([]);
});

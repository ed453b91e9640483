import { PRICE_TRACKER_EXTENSION_ID } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { CdpError } from "../../devtools/connection/CdpError.ts";
import { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import {
  connectToScriptedBrowser,
  refuse,
  type ScriptedAnswers,
} from "../../devtools/testing/scriptedBrowser.fixture.ts";
import { NativeRuntime, type NativeRuntimeParts } from "../NativeRuntime.ts";
import { NavigationPolicy } from "./NavigationPolicy.ts";
import { navigateStoreToSecurityCheck } from "./navigateStoreToSecurityCheck.ts";
import { PageHooks } from "./PageHooks.ts";
import { SidePanelOpener } from "./SidePanelOpener.ts";

const hosts = { shellWeb: { url: "https://shell.test", configured: true }, getBrowserServerPort: () => 7 };
const surroundings = { runtimeKey: "s1", hosts, browserServerKey: "", log: () => {} };

async function scriptBrowser(answers?: ScriptedAnswers) {
  const { connection, socket } = connectToScriptedBrowser(answers);
  onTestFinished(() => connection.close());
  return {
    socket,
    browser: new NativeCdpBrowser(connection, { shellWebOrigin: hosts.shellWeb.url, logBrowserMode() {} }),
  };
}

test.each([
  { runtimeKey: "s1", closeTarget: () => ({}), pagesClosed: 1, runtimesClosed: 0 },
  { runtimeKey: "s1", closeTarget: refuse("no"), pagesClosed: 1, runtimesClosed: 1 },
  { runtimeKey: "s1", closeTarget: refuse("No target with given id found"), pagesClosed: 1, runtimesClosed: 0 },
  { runtimeKey: "__direct__", closeTarget: () => ({}), pagesClosed: 0, runtimesClosed: 0 },
])(
  "a password manager that won't be left in $runtimeKey closes $pagesClosed page, $runtimesClosed browser",
  async (row) => {
    const { browser, socket } = await scriptBrowser({
      "Page.navigate": refuse("no"),
      "Target.closeTarget": row.closeTarget,
    });
    const closeRuntime = vi.fn();
    const hooks = new PageHooks({ ...surroundings, runtimeKey: row.runtimeKey, hasExtension: false, closeRuntime });
    await hooks.handlePage(browser, { pageId: "p", url: "chrome://settings/passwords" });
    expect(socket.paramsOf("Target.closeTarget")).toHaveLength(row.pagesClosed);
    expect(closeRuntime).toHaveBeenCalledTimes(row.runtimesClosed);
  },
);

test.each([
  [new CdpError("CDP_COMMAND_TIMEOUT", "timed out"), "about:blank", 2],
  [new CdpError("CDP_COMMAND_TIMEOUT", "timed out"), "https://shell.test/security-check", 1],
  [new CdpError("NAVIGATE_FAILED", "net::ERR_ABORTED"), "https://shop.test/entered-meanwhile", 2],
])("a security check that ends with %s on %s is sent %i times", async (failure, urlAfterwards, times) => {
  const page = { targetId: "p", type: "page", url: "about:blank" };
  const { browser } = await scriptBrowser({ "Target.getTargets": () => ({ targetInfos: [page] }) });
  const navigate = vi.spyOn(browser, "navigate").mockResolvedValue("page");
  navigate.mockImplementationOnce(async () => {
    page.url = urlAfterwards;
    throw failure;
  });
  await navigateStoreToSecurityCheck(browser, { interceptRequests: async () => {} }, surroundings);
  expect(navigate).toHaveBeenCalledTimes(times);
});

test("a new tab's page stays where its request was allowed, and the same question then finds no cloud", async () => {
  const { browser } = await scriptBrowser();
  const evaluate = vi.spyOn(browser, "evaluate").mockResolvedValue(undefined);
  const policy = new NavigationPolicy(surroundings);
  const fetched = vi.spyOn(globalThis, "fetch").mockImplementation(async () => Response.json({ allowed: true }));
  onTestFinished(() => fetched.mockRestore());
  fetched.mockImplementationOnce(async () => {
    await policy.answerNavigation(browser, "p", "https://shop.test/");
    return Response.json({ allowed: false });
  });
  await policy.judgeShown(browser, "p", "https://shop.test/");
  expect(evaluate).not.toHaveBeenCalled();
});

test("a side panel that a busy browser hasn't opened in time is asked for again", async () => {
  const { browser } = await scriptBrowser();
  const open = vi.spyOn(browser, "openSidePanel").mockResolvedValue();
  open.mockRejectedValueOnce(new CdpError("CDP_COMMAND_TIMEOUT", "timed out"));
  await new SidePanelOpener(surroundings).offerPage(browser, "p");
  expect(open).toHaveBeenCalledTimes(2);
});

/** A runtime whose process never ends, connected to a scripted browser. */
async function scriptRuntime(answers: ScriptedAnswers, changes?: Partial<NativeRuntimeParts>) {
  const connected = { "Target.setAutoAttach": () => ({}), "Browser.setDownloadBehavior": () => ({}) };
  const { socket } = connectToScriptedBrowser({ ...connected, ...answers });
  const process = { gone: new AbortController().signal, devTools: socket, waitForExit: async () => true };
  const browserOptions = { shellWebOrigin: hosts.shellWeb.url, logBrowserMode() {} };
  const parts = { ...surroundings, kind: "store", process, browserOptions, profile: {}, now: Date.now, ...changes };
  const { connection } = new NativeRuntime(parts as NativeRuntimeParts);
  onTestFinished(() => connection.disconnect());
  return { connection, socket };
}

test("a monitor that fails to start is tried once more, and no more than that", async () => {
  const { connection, socket } = await scriptRuntime({ "Target.setDiscoverTargets": refuse("busy") });
  await connection.startMonitor();
  expect(socket.paramsOf("Target.setDiscoverTargets")).toHaveLength(2);
});

test.each([
  ["store", 29_999, 1],
  ["store", 30_000, 0],
  ["direct", 0, 0],
] as const)(
  "in a %s browser, %i ms after its start, %i price tracker's welcome is closed",
  async (kind, ms, closed) => {
    const welcome = {
      targetId: "w",
      type: "page",
      url: `chrome-extension://${PRICE_TRACKER_EXTENSION_ID}/welcome.html`,
    };
    const answers = {
      "Target.getTargets": () => ({ targetInfos: [welcome] }),
      "Target.getTargetInfo": () => ({ targetInfo: welcome }),
    };
    const now = vi.fn(() => ms).mockReturnValueOnce(0);
    const { connection, socket } = await scriptRuntime(answers, { kind, now });
    await connection.startMonitor();
    await new Promise(setImmediate);
    expect(socket.paramsOf("Target.closeTarget")).toHaveLength(closed);
  },
);

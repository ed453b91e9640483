import { expect, test, vi } from "vitest";
import { ToolPages, type ToolPagesParts } from "../agent-tools/ToolPages.ts";
import { NativeCdpBrowser } from "./NativeCdpBrowser.ts";
import { connectToScriptedBrowser } from "./testing/scriptedBrowser.fixture.ts";

const pagesOf = (browser: NativeCdpBrowser) =>
  new ToolPages({ browser, target: { kind: "direct" } } as Partial<ToolPagesParts> as ToolPagesParts);

test.each<[string, (browser: NativeCdpBrowser) => Promise<unknown>]>([
  ["pressed something", (browser) => browser.press(async () => {})],
  ["opened an address", (browser) => pagesOf(browser).navigate("p", "https://shop.test/")],
])("only where the agent has %s is what a page opens kept behind, and the person with it", (_name, act) => {
  const { connection, socket } = connectToScriptedBrowser();
  const keepBehind = vi.fn(async () => {});
  const keepInPlace = <Result>(_settle: unknown, work: () => Promise<Result>) => work();
  const options = { shellWebOrigin: "https://shell.test", keepInPlace, keepBehind, logBrowserMode() {} };
  const browser = new NativeCdpBrowser(connection, options);
  const open = () => {
    const targetInfo = { targetId: "t", type: "page", openerId: "p", url: "", title: "" };
    socket.event("Target.targetCreated", { targetInfo });
    socket.event("Page.javascriptDialogOpening", {});
  };
  open();
  expect(keepBehind).not.toHaveBeenCalled();
  act(browser).catch(() => {});
  open();
  expect(keepBehind).toHaveBeenCalledTimes(2);
  connection.close();
});

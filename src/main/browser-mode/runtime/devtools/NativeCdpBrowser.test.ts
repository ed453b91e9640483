import { expect, test, vi } from "vitest";
import { NativeCdpBrowser } from "./NativeCdpBrowser.ts";
import { connectToScriptedBrowser } from "./testing/scriptedBrowser.fixture.ts";

test("only where the agent has pressed something is what a page opens kept behind, and the person with it", async () => {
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
  await browser.press(async () => {});
  open();
  expect(keepBehind).toHaveBeenCalledTimes(2);
  connection.close();
});

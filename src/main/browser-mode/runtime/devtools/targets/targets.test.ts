import { KORVANE_BROWSER_EXTENSION_ID } from "@korvane/protocol";
import { expect, test } from "vitest";
import { connectToScriptedBrowser, refuse } from "../testing/scriptedBrowser.fixture.ts";
import { childFramesOf, trackIsolatedContexts } from "./frames.ts";
import { holdPageSessions, withPageSession } from "./sessions.ts";
import { getPageTargets } from "./targetInfo.ts";

test("only what a user would call a tab is listed", async () => {
  const ours = `chrome-extension://${KORVANE_BROWSER_EXTENSION_ID}`;
  const listed = ["https://shop.test/", "not an address", `${ours}/blocked.html`];
  const hidden = ["devtools://devtools/", `${ours}/sidepanel.html?a`, `chrome-extension://${"a".repeat(32)}/a.html`];
  const targetInfos = [
    ...[...hidden, ...listed].map((url) => ({ targetId: url, type: "page", url })),
    { targetId: "bare", type: "page" },
    { targetId: "tab", type: "tab" },
    { type: "page" },
    null,
  ];
  const { connection } = connectToScriptedBrowser({ "Target.getTargets": () => ({ targetInfos }) });
  expect(await getPageTargets(connection)).toEqual([
    ...listed.map((url) => ({ targetId: url, type: "page", url, title: "" })),
    { targetId: "bare", type: "page", url: "", title: "" },
  ]);
});

test("a page session is detached after a failure, and a failing detach doesn't hide it", async () => {
  const { connection, socket } = connectToScriptedBrowser({
    "Page.enable": refuse("Not now"),
    "Target.detachFromTarget": refuse("No session"),
  });
  await expect(withPageSession(connection, "page", async () => {})).rejects.toThrow("Not now");
  expect(socket.paramsOf("Target.detachFromTarget")).toEqual([{ sessionId: "session of page" }]);
  socket.answers["Target.attachToTarget"] = () => ({ sessionId: "" });
  await expect(withPageSession(connection, "page", async () => {})).rejects.toThrow(
    "Target.attachToTarget sessionId missing",
  );
});

test("a session that began before its page was held stays attached until the last hold ends", async () => {
  const { connection, socket } = connectToScriptedBrowser({ "Page.enable": () => ({}) });
  const endFirst = await withPageSession(connection, "held", async () => holdPageSessions(connection, "held"));
  const endSecond = holdPageSessions(connection, "held");
  await withPageSession(connection, "other", async () => {});
  await endFirst();
  await endFirst();
  expect(socket.paramsOf("Target.detachFromTarget")).toEqual([{ sessionId: "session of other" }]);
  await endSecond();
  expect(socket.paramsOf("Target.detachFromTarget").slice(1)).toEqual([{ sessionId: "session of held" }]);
});

test("frames and contexts that fail their check are skipped", async () => {
  const frame = { id: "f", loaderId: "l", url: "https://shop.test/", securityOrigin: "https://shop.test" };
  const childFrames = [{ frame: { ...frame, url: "/relative" } }, { frame, childFrames: [{ frame }] }, null];
  expect(childFramesOf({ frame, childFrames })).toEqual([frame]);

  const { connection, socket } = connectToScriptedBrowser();
  const { contexts, unsubscribe } = trackIsolatedContexts(connection, "page");
  const announce = (uniqueId: string, sessionId: string, change = {}) => {
    const auxData = { frameId: "f", isDefault: false, type: "isolated", ...change };
    socket.event("Runtime.executionContextCreated", { context: { id: 1, uniqueId, auxData } }, sessionId);
  };
  announce("isolated", "page");
  announce("of another session", "other");
  announce("main world", "page", { isDefault: true });
  announce("of another type", "page", { type: "default" });
  unsubscribe();
  announce("too late", "page");
  expect([...contexts.keys()]).toEqual(["isolated"]);
});

import type { BrowserToolName } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import { type AskInTab, SharedBrowser } from "./SharedBrowser.ts";

function openBrowser(...pageIds: string[]) {
  const closed: string[] = [];
  const browser = new SharedBrowser((pageId) => closed.push(pageId));
  const asked: string[] = [];
  let opened = 0;
  async function ask(tool: string, params: object, inPage?: string): Promise<unknown> {
    const { pageId = pageIds[0], isLikeInFront } = Object(params);
    asked.push(`${tool.replace("browser_", "")}${isLikeInFront ? " like in front" : ""} ${inPage ?? "-"}`);
    if (tool === "browser_new_tab") return { pageId: pageIds[pageIds.push(`new ${++opened}`) - 1] };
    if (tool === "browser_close_tab") pageIds.splice(pageIds.indexOf(pageId), 1);
    if (tool === "browser_switch_tab") return { pageId };
    if (tool !== "browser_tabs") return undefined;
    return pageIds.map((id, index) => ({ pageId: id, index, url: "", title: "", active: index === 0 }));
  }
  function inTurn(sessionId: string, logicalTurnId = "1", more: object = {}) {
    const turn = { sessionId, logicalTurnId, taskId: null, ...more };
    // The run's own store refuses once it is over.
    const services = { store: { turns: { latestOf: () => ({ status: sessionId }) } } };
    const run = { turn, services, say: wordingFor("en"), signal: new AbortController().signal, ...more };
    const askInTurn = browser.askFor(run as object as ToolRun, ask as AskInTab);
    return (tool: BrowserToolName, params: object = {}) => askInTurn(tool, params as never);
  }
  return { inTurn, pageIds, closed, asked: () => asked.splice(0) };
}

test("a chat, and each run of a scheduled task, goes on in its own tab, until somebody closes that", async () => {
  const { inTurn, pageIds, asked } = openBrowser("person's");
  await inTurn("a")("browser_snapshot");
  await inTurn("b")("browser_navigate");
  await inTurn("a", "2")("browser_get_text");
  expect(asked()).toEqual([
    "new_tab like in front -",
    "snapshot new 1",
    "new_tab -",
    "navigate new 2",
    "tabs -",
    "get_text new 1",
  ]);
  for (const run of ["c", "d"]) await inTurn(run, run, { taskId: "task" })("browser_navigate");
  expect(asked().filter((step) => step !== "tabs -")).toEqual(["new_tab -", "navigate new 3", "navigate new 3"]);
  pageIds.splice(1, 1);
  await inTurn("a", "3")("browser_snapshot");
  expect(asked()).toEqual(["tabs -", "new_tab like in front -", "snapshot new 4"]);
});

test("whoever closes a further tab goes on in the one before", async () => {
  const { inTurn, asked } = openBrowser("person's");
  const ask = inTurn("a");
  for (const tool of ["navigate", "new_tab", "tabs"] as const) await ask(`browser_${tool}`);
  await ask("browser_close_tab", { index: 2 });
  await ask("browser_snapshot");
  expect(asked().at(-1)).toBe("snapshot new 1");
});

test("a sub-agent's tab goes with it, unless it waits for the user", async () => {
  const { inTurn, closed } = openBrowser("person's");
  for (const status of ["waiting", "completed"]) {
    const over = new AbortController();
    await inTurn(status, "1", { parent: {}, signal: over.signal })("browser_navigate");
    over.abort();
  }
  expect(closed).toEqual(["new 2"]);
});

test("what the person has in front is worked in when it is chosen, until an address is opened or the turn ends", async () => {
  const { inTurn, asked } = openBrowser("person's");
  const ask = inTurn("a");
  await ask("browser_navigate");
  for (const tool of ["switch_tab", "click", "navigate", "switch_tab", "click"] as const) await ask(`browser_${tool}`);
  await inTurn("a", "2")("browser_click");
  expect(asked().slice(2)).toEqual([
    "switch_tab new 1",
    "click person's",
    "navigate new 1",
    "switch_tab new 1",
    "click person's",
    "tabs -",
    "click new 1",
  ]);
});

test("a tab is chosen from the list that was seen, whatever has become of it, and the list tells whose is whose", async () => {
  const { inTurn, pageIds, asked } = openBrowser("shop", "ads", "mail");
  const ask = inTurn("a");
  await ask("browser_snapshot");
  expect(await ask("browser_tabs")).toMatchObject([{ active: true }, {}, {}, { active: false, isYours: true }]);
  pageIds.splice(1, 1);
  await ask("browser_switch_tab", { index: 2 });
  await ask("browser_click");
  expect(asked().at(-1)).toBe("click mail");
  await expect(ask("browser_close_tab", { index: 4 })).rejects.toThrow("no tab 4");
});

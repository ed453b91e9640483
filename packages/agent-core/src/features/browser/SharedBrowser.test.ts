import type { BrowserToolName } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import { type AskIn, SharedBrowser } from "./SharedBrowser.ts";

function openBrowser(...pageIds: string[]) {
  const closed: string[] = [];
  /** The tab with which the next answer goes on. */
  const used: string[] = [];
  const browser = new SharedBrowser(async (pageId) => closed.push(pageId));
  const asked: string[] = [];
  let opened = 0;
  const askIn = (inPage?: string) => async (tool: string, params: object) => {
    const { pageId = pageIds[0], begins, url } = Object(params);
    asked.push([tool.replace("browser_", ""), begins, url, inPage ?? "-"].filter(Boolean).join(" "));
    const [left] = begins === "whereLeft" ? used.splice(0) : [];
    if (left) return { pageId: left, standsSince: 0 };
    if (tool === "browser_new_tab") return { pageId: pageIds[pageIds.push(`new ${++opened}`) - 1] };
    if (tool === "browser_close_tab") pageIds.splice(pageIds.indexOf(pageId), 1);
    if (tool === "browser_switch_tab") return { pageId };
    if (tool !== "browser_tabs") return undefined;
    return pageIds.map((id, index) => ({ pageId: id, index, url: "", title: "", active: index === 0 }));
  };
  const statuses: Record<string, string> = {};
  function inTurn(sessionId: string, turnOfSession = 1, { taskId = null, ...more }: Record<string, unknown> = {}) {
    const logicalTurnId = `${sessionId} ${turnOfSession}`;
    statuses[logicalTurnId] ??= "running";
    const latestOf = (id: string) => {
      const latest = Object.keys(statuses).findLast((turn) => turn.startsWith(id)) ?? "";
      return { logicalTurnId: latest, status: statuses[latest] };
    };
    const run = {
      turn: { sessionId, logicalTurnId, taskId },
      // The run's own store refuses once it is over.
      services: { store: { turns: { latestOf } } },
      say: wordingFor("en"),
      signal: new AbortController().signal,
      ...more,
    } as object as ToolRun;
    const askInTurn = browser.askFor(run, askIn as AskIn, () =>
      turnOfSession > 1 && !taskId ? "last address" : undefined,
    );
    return (tool: BrowserToolName, params: object = {}) => askInTurn(tool, params as never);
  }
  return { inTurn, pageIds, closed, used, statuses, asked: () => asked.splice(0) };
}

test("each answer begins where its chat has left off, and each run of a task at the start", async () => {
  const { inTurn, used, asked } = openBrowser("person's");
  await inTurn("a")("browser_snapshot");
  await inTurn("a", 2)("browser_get_text");
  used.push("new 2");
  await inTurn("a", 3)("browser_snapshot");
  await inTurn("a", 3)("browser_navigate");
  await inTurn("a", 4)("browser_navigate");
  expect(asked()).toEqual([
    "new_tab whereLeft -",
    "snapshot new 1",
    "new_tab whereLeft last address -",
    "get_text new 2",
    "new_tab whereLeft last address -",
    "snapshot new 2",
    "new_tab empty -",
    "navigate new 3",
    "new_tab empty -",
    "navigate new 4",
  ]);
  for (const turn of [1, 2]) await inTurn("task's", turn, { taskId: "task" })("browser_snapshot");
  await inTurn("helper's", 1, { parent: { turn: { taskId: "task" } } })("browser_snapshot");
  expect(asked().filter((step) => step.startsWith("new_tab"))).toEqual(Array(3).fill("new_tab atStart -"));
});

test("finished work takes its tabs along, but for the latest, and those in which another goes on", async () => {
  const { inTurn, closed, used, statuses } = openBrowser("person's");
  const finish = (turn: string) => Object.assign(statuses, { [turn]: "completed" });
  await inTurn("asks")("browser_navigate");
  statuses["asks 1"] = "waiting";
  for (const tool of ["navigate", "new_tab"] as const) await inTurn("wizard")(`browser_${tool}`);
  finish("wizard 1");
  used.push("new 3");
  await inTurn("b")("browser_navigate");
  finish("b 1");
  expect(closed).toEqual([]);
  await inTurn("wizard", 2)("browser_snapshot");
  expect(closed).toEqual([]);
  finish("wizard 2");
  await inTurn("c")("browser_navigate");
  expect(closed).toEqual(["new 4"]);
  finish("c 1");
  await inTurn("d")("browser_navigate");
  expect(closed).toEqual(["new 4", "new 2", "new 3"]);
});

test("what a chat has left stays, however often a task runs", async () => {
  const { inTurn, closed, statuses } = openBrowser("person's");
  for (const [session, taskId] of Object.entries({ chat: null, "run 1": "t", "run 2": "t", "run 3": "t" })) {
    await inTurn(session, 1, { taskId })("browser_navigate");
    statuses[`${session} 1`] = "completed";
  }
  expect(closed).toEqual(["new 2"]);
});

test("an answer that opens tab after tab keeps the last ten", async () => {
  const { inTurn, closed } = openBrowser("person's");
  for (let count = 0; count < 12; count++) await inTurn("a")("browser_new_tab");
  expect(closed).toEqual(["new 1", "new 2"]);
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
  const { inTurn, closed, statuses } = openBrowser("person's");
  for (const status of ["waiting", "completed"]) {
    const over = new AbortController();
    await inTurn(status, 1, { parent: { turn: { taskId: null } }, signal: over.signal })("browser_navigate");
    statuses[`${status} 1`] = status;
    over.abort();
  }
  expect(closed).toEqual(["new 2"]);
});

test("what the person has in front is worked in when it is chosen, until an address is opened or the answer ends", async () => {
  const { inTurn, asked } = openBrowser("person's");
  const ask = inTurn("a");
  await ask("browser_navigate");
  for (const tool of ["switch_tab", "click", "navigate", "switch_tab", "click"] as const) await ask(`browser_${tool}`);
  await inTurn("a", 2)("browser_snapshot");
  expect(asked().slice(2)).toEqual([
    "switch_tab new 1",
    "click person's",
    "navigate new 1",
    "switch_tab new 1",
    "click person's",
    "new_tab whereLeft last address -",
    "snapshot new 2",
  ]);
});

test("a tab is chosen from the list that was seen, whatever has become of it", async () => {
  const { inTurn, pageIds, asked } = openBrowser("shop", "ads", "mail");
  const ask = inTurn("a");
  await ask("browser_snapshot");
  await ask("browser_tabs");
  pageIds.splice(1, 1);
  await ask("browser_switch_tab", { index: 2 });
  await ask("browser_click");
  expect(asked().at(-1)).toBe("click mail");
  await expect(ask("browser_close_tab", { index: 4 })).rejects.toThrow("no tab 4");
});

import { expect, test } from "vitest";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import { askIn, SharedBrowser } from "./SharedBrowser.ts";

function openBrowser(...pageIds: string[]) {
  const browser = new SharedBrowser();
  const person = { pageId: pageIds[0] };
  const waiting: string[] = [];
  const ask: AskBrowser = async (tool, params) => {
    const { pageId = `new ${pageIds.length}` } = Object(params);
    if (tool === "browser_new_tab") pageIds.push(pageId);
    if (tool === "browser_close_tab") pageIds.splice(pageIds.indexOf(pageId), 1);
    if (tool !== "browser_tabs") return { pageId };
    return pageIds.map((id, index) => {
      const [active, isUnused] = [id === person.pageId, id.startsWith("new")];
      return { pageId: id, index, url: "", title: "", active, isUnused };
    });
  };
  const latestOf = (id: string) => ({ logicalTurnId: "1", status: waiting.includes(id) ? "waiting" : "completed" });
  function runOf(sessionId: string, logicalTurnId = "1") {
    const controller = new AbortController();
    const run = { turn: { sessionId, logicalTurnId }, signal: controller.signal, store: { turns: { latestOf } } };
    return Object.assign(controller, { run: run as typeof run & ToolRun });
  }
  const enter = ({ run }: { run: ToolRun }) => browser.enterTab(run, ask);
  return { browser, person, waiting, ask, runOf, enter, pageIds };
}

test("a turn begins in the tab that the person has in front, and stays there", async () => {
  const { person, runOf, enter } = openBrowser("shop", "mail");
  expect(await enter(runOf("a"))).toMatchObject({ pageId: "shop" });
  person.pageId = "mail";
  // After an approval the turn has another run.
  expect(await enter(runOf("a"))).toMatchObject({ pageId: "shop" });
  expect(await enter(runOf("a", "2"))).toMatchObject({ pageId: "mail" });
});

test("nobody gets the tab of a turn that works or waits for the user, nor one that the person left", async () => {
  const { waiting, runOf, enter, person, pageIds } = openBrowser("shop", "mail");
  const first = runOf("a");
  expect(await enter(first)).toMatchObject({ pageId: "shop" });
  const second = runOf("b");
  expect(await enter(second)).toMatchObject({ pageId: "new 2" });
  waiting.push("a");
  first.abort();
  second.abort();
  expect(await enter(runOf("c"))).toMatchObject({ pageId: "new 2" });
  waiting.pop();
  person.pageId = "gone";
  expect(await enter(runOf("d"))).toMatchObject({ pageId: "new 3" });
  expect(pageIds).toEqual(["shop", "mail", "new 2", "new 3"]);
});

test("a session goes on in its own tab, also when a later one shows the same", async () => {
  const { runOf, enter, pageIds } = openBrowser("shop");
  const [inFront, second, third] = ["a", "b", "c"].map((id) => runOf(id));
  for (const run of [inFront, second, third]) if (run) await enter(run);
  for (const run of [second, third]) run?.abort();
  expect(await enter(runOf("b", "2"))).toMatchObject({ pageId: "new 1" });
  expect(pageIds).toEqual(["shop", "new 1", "new 2"]);
});

test("of the tabs left at one address the last stays, and no page gives way to a later failure", async () => {
  const { browser, runOf } = openBrowser();
  const left = ["error 1", "page 1", "page 2", "error 2", "error 3"];
  const closed: unknown[] = [];
  const tabs = ["letter", ...left].map((pageId, index) => {
    const [isUnused, isUnreached] = [index > 0, pageId.startsWith("error")];
    return { pageId, index, url: "", title: "", active: !isUnused, isUnused, isUnreached };
  });
  const ask: AskBrowser = async (tool, params) => (tool === "browser_tabs" ? tabs : closed.push(Object(params).pageId));
  await browser.enterTab(runOf("a").run, ask);
  expect(closed).toEqual(["error 1", "page 1", "error 2"]);
});

test("an address opens beside what the user has typed in any tab, and the session goes on there", async () => {
  const { ask, runOf, enter } = openBrowser("shop");
  const asked: object[] = [];
  const inTab = askIn(
    await enter(runOf("a")),
    async (_tool, params, pageId) => {
      asked.push({ ...params, pageId });
      return asked.length === 2 ? ask("browser_new_tab", {}) : undefined;
    },
    wordingFor("en"),
  );
  for (let time = 0; time < 3; time++) await inTab("browser_navigate");
  const sparing = { sparesTypedText: true, pageId: "shop" };
  expect(asked).toEqual([sparing, sparing, { ...sparing, pageId: "new 1" }]);
});

test("a tab is chosen from the list that was seen, whatever has become of it", async () => {
  const { ask, runOf, enter, pageIds } = openBrowser("shop", "ads", "mail");
  const tab = await enter(runOf("a"));
  const inTab = askIn(tab, ask, wordingFor("en"));
  await inTab("browser_tabs");
  pageIds.splice(1, 1);
  await inTab("browser_switch_tab", { index: 2 });
  expect(tab.pageId).toBe("mail");
  await expect(inTab("browser_close_tab", { index: 3 })).rejects.toThrow("no tab 3");
});

/*
 * Drives the installer through the window's control calls and checks both the answers and the tree
 * that remains. A batch is started, followed by its job id until it has completed, and then judged
 * item by item, since one item may fail while its neighbours succeed. Where uploads matter, a
 * local console stands behind `boardPublishUrl`, and its `intercept` decides what becomes of a
 * path. The later tests cover what ends or prevents an install: a crash, a forced switch, a bad
 * request, the limit of boards and links that lead elsewhere.
 */
import { expect, test, vi } from "vitest";
import { TEST_CONTEXT, type TestWindow } from "../../testing/index.ts";
import { agentWithBoards, dataOf, outlineIn, refusal, startConsole, whenCompleted } from "./boards.fixture.ts";

/**
 * The order counts: the tests let the first or second item go wrong and look at what happens to
 * those after it.
 */
const THREE = ["vendor-sales", "ads-campaigns", "weekly-review"];

/**
 * Each board is named after its template's code, so the outlines below can be compared with the
 * codes directly.
 */
const startBatch = (window: TestWindow, codes: string[], parentNodeId: string | null = null) =>
  window.control("boardInstall", "startBatchInstall", {
    items: codes.map((templateCode) => ({ templateCode, name: templateCode, parentNodeId })),
  });

const templatesIn = async (window: TestWindow) => (await dataOf(window.control("boardTemplate", "list", {}))).items;

test("of the demo's six templates five are installed and one is named as failed", async () => {
  const { window } = await agentWithBoards({ seed: "demo" });
  const codes = (await templatesIn(window)).map(({ templateCode }) => templateCode);
  // The codes are sent in catalog order and the status keeps the order of the request, so
  // `items[0]` belongs to the first template.
  const status = await whenCompleted(window, (await dataOf(startBatch(window, codes))).jobId);
  // `completed` counts failures too: 5 succeeded + 1 failed = 6.
  expect(status).toMatchObject({ total: 6, completed: 6, succeeded: 5, failed: 1 });
  expect(status.items.filter(({ error }) => error)).toMatchObject([{ templateCode: "returns-analysis" }]);

  const nodeId = status.items[0]?.nodeId ?? "";
  // The heading comes from the template's text, not from the name "vendor-sales" under which the
  // board was installed.
  expect((await dataOf(window.control("board", "read", { nodeId }))).markdown).toMatch(/^# Vendor sales\n/);
  // Whether a template is installed is worked out from the boards in the tree, so deleting the
  // first board turns its flag back to false. The other false, at the end, is the template that
  // failed.
  await window.control("boardTree", "deleteNode", { nodeId });
  expect((await templatesIn(window)).map(({ isInstalled }) => isInstalled)).toEqual([
    false,
    true,
    true,
    true,
    true,
    false,
  ]);
  // The query is matched against the text in the current language, so the Chinese word finds its
  // template only after this change.
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  expect(await dataOf(window.control("boardTemplate", "list", { query: "补货" }))).toMatchObject({
    items: [{ templateName: "库存健康", installedCount: 1 }],
  });
});

test("a played fault and a refused upload each fail their own item only", async () => {
  const webConsole = await startConsole();
  const { agent, window } = await agentWithBoards({ boardPublishUrl: webConsole.url, faults: "1", bearerToken: "t" });
  const body = JSON.stringify({ template: "vendor-sales", fail: true });
  // The fault has to be ordered before the batch starts. It concerns the first template only and
  // shows up as `NOT_FOUND`.
  await fetch(`${await agent.whenReady()}/test/fault`, {
    method: "POST",
    body,
    headers: { authorization: "Bearer t" },
  });
  // The second item gets as far as its upload, and the console's 500 turns into `INVALID_STATE`.
  webConsole.intercept = async (path) => (path.includes("ads-campaigns") ? 500 : undefined);

  const { items } = await whenCompleted(window, (await dataOf(startBatch(window, THREE))).jobId);
  expect(items.map(({ state, error }) => error?.code ?? state)).toEqual(["NOT_FOUND", "INVALID_STATE", "succeeded"]);
  // Neither failed item leaves a node behind, not even the one whose upload was refused.
  expect(await outlineIn(window)).toBe("weekly-review*");
});

test.each(["a crash", "a forced switch"])("a running job holds off others, and is settled after %s", async (end) => {
  const webConsole = await startConsole();
  const { agent, window, home } = await agentWithBoards({ boardPublishUrl: webConsole.url });
  // A promise that never settles holds the second upload open, so the job stays in the middle of
  // its work for as long as the test needs.
  webConsole.intercept = async (path) => (path.includes("ads-campaigns") ? new Promise(() => {}) : undefined);
  const { jobId } = await dataOf(startBatch(window, THREE));
  // Waits for the one moment that shows all three states: the first item done, the second hanging,
  // the third not yet begun.
  await vi.waitFor(
    async () =>
      expect(await dataOf(window.control("boardInstall", "getBatchInstallStatus", { jobId }))).toMatchObject({
        state: "running",
        completed: 1,
        items: [{}, { state: "installing" }, { state: "queued" }],
      }),
    { timeout: 20_000 },
  );
  expect(await startBatch(window, THREE)).toMatchObject(refusal("BOARD_INSTALL_IN_PROGRESS"));
  const other = { ...TEST_CONTEXT, companyId: "company-2" };
  // Without `force` the switch only reports the running job. The forced one below really cuts it
  // off.
  expect(await agent.ask("switchContext", other)).toMatchObject({ runningInstallJobCount: 1 });

  if (end === "a crash") agent.kill();
  else await agent.ask("switchContext", { ...other, force: true });
  // After a crash a new agent opens the same home, so what it knows of the job can only come from
  // the store.
  const again = end === "a crash" ? (await agentWithBoards({ home })).window : await agent.signIn();
  const cancelled = { state: "failed", error: { code: "BOARD_INSTALL_CANCELLED" } };
  // The job keeps its id and its first success. The item that was hanging and the one still queued
  // are both settled as cancelled.
  expect(await whenCompleted(again, jobId)).toMatchObject({ items: [{ state: "succeeded" }, cancelled, cancelled] });
  expect(await outlineIn(again)).toBe("vendor-sales*");
  // The cut-off job must not block later installs.
  expect(await startBatch(again, ["weekly-review"])).toMatchObject({ ok: true });
});

test("a batch is refused whole for an unknown template or parent, or when it would pass 200 boards", async () => {
  const { window } = await agentWithBoards();
  // Three good codes don't save the batch: one unknown code refuses all four items.
  expect(await startBatch(window, [...THREE, "unknown"])).toMatchObject(refusal("BOARD_INSTALL_INVALID_REQUEST"));
  expect(await startBatch(window, THREE, "gone")).toMatchObject(refusal("BOARD_INSTALL_INVALID_REQUEST"));

  const board = { mode: "create" as const, name: "B", parentPathSegments: ["Group"], markdown: "#", sessionId: "s" };
  const publishMany = (length: number) =>
    Promise.all(Array.from({ length }, () => window.control("board", "publish", board)));
  // 198 boards + 3 from the batch = 201, one too many.
  await publishMany(198);
  expect(await startBatch(window, THREE)).toMatchObject(refusal("BOARD_LIMIT_EXCEEDED"));
  // Two more bring the count to exactly 200, which is allowed, and the third is refused. The
  // refused batch has therefore used up no places, and the group that holds the boards isn't
  // counted.
  expect(await publishMany(3)).toMatchObject([{ ok: true }, { ok: true }, refusal("BOARD_LIMIT_EXCEEDED")]);
}, 60_000);

test("a shared link is imported as a board of our own; one that leads elsewhere is refused", async () => {
  const webConsole = await startConsole();
  const { window } = await agentWithBoards({ boardPublishUrl: webConsole.url });
  // The question mark is percent-encoded in the address, since a bare one would begin the query
  // and cut the file name short.
  webConsole.boards.set("/bi/wang/q%3F.md", "# Wang's sales\n\nText");
  const link = { fileName: "q?.md", sourceOwnerUserId: "wang" };
  const lookUp = (changes = {}) => window.control("boardInstall", "getSourceInfo", { ...link, ...changes });
  // The name is taken from the text's first heading.
  expect(await dataOf(lookUp())).toEqual({ fileName: "q?.md", name: "Wang's sales" });

  const install = window.control("boardInstall", "installDashboard", { ...link, name: "Mine", parentNodeId: null });
  const { url } = await dataOf(install);
  // The text is copied unchanged to an address of our own. The name "Mine" doesn't replace the
  // heading.
  expect(webConsole.boards.get(url)).toBe("# Wang's sales\n\nText");
  const ownLink = { fileName: url.split("/").at(-1), sourceOwnerUserId: TEST_CONTEXT.accountId };
  // For a board of our own the name in the tree wins over the heading, which still says "Wang's
  // sales".
  expect(await lookUp(ownLink)).toMatchObject({ data: { name: "Mine" } });

  expect(await lookUp({ fileName: "other.md" })).toMatchObject(refusal("NOT_FOUND"));
  // Each of these would change which folder or file the address leads to. They are refused as
  // invalid requests, unlike a well-formed name that merely doesn't exist.
  for (const changes of [
    { fileName: "../x.md" },
    { fileName: "a\\b" },
    { fileName: ".." },
    { sourceOwnerUserId: ".." },
  ]) {
    expect(await lookUp(changes)).toMatchObject(refusal("BOARD_INSTALL_INVALID_REQUEST"));
  }
});

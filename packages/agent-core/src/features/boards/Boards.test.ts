/*
 * Drives boards end to end through a window's control messages and scripted chats, against a test
 * console that keeps published texts by address. Most checks compare the places where a board
 * lives: the tree, its file under `boards` and its copy on the console. `intercept` decides how
 * the console behaves: undefined lets a request through, a number becomes the HTTP status, and a
 * promise that stays open holds the request. Restarts are played by killing the agent and starting
 * another on the same `home`. The table at the end calls `validateSql` directly.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { BiDashboardReference, BoardPublication, ChatRequestMessage } from "@korvane/protocol";
import { makeBoardReference, makeBoardSnapshot } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import { answer, call } from "../../scripted/Scene.ts";
import { sceneOf } from "../../scripted/ScriptedModel.ts";
import {
  answerIn,
  type ModelChunk,
  storedThread,
  type TestAgentOptions,
  type TestWindow,
} from "../../testing/index.ts";
import { companyFolderIn, modelCalling } from "../../testing/testAgent.fixture.ts";
import { agentWithBoards, dataOf, outlineIn, refusal, startConsole, topLevelIn } from "./boards.fixture.ts";
import { validateSql } from "./validateSql.ts";

/**
 * Withdrawals and repeated uploads go on after the control call has returned, so their outcome is
 * polled for, up to 15 seconds.
 */
const PATIENCE = { timeout: 15_000 };

/**
 * Fields override the defaults, so an update without `markdown` sends "# One" again. A refusal
 * comes back as a value; `dataOf` is for calls that must succeed.
 */
const publish = (window: TestWindow, fields: Partial<BoardPublication>) =>
  window.control("board", "publish", { mode: "create", markdown: "# One", sessionId: "s", ...fields });

async function publishingAgent(options: Partial<TestAgentOptions> = {}) {
  const webConsole = await startConsole();
  return { webConsole, ...(await agentWithBoards({ boardPublishUrl: webConsole.url, ...options })) };
}

test("a board keeps its address through an update and a new name, and file and copy go with it", async () => {
  const { window, webConsole, home } = await publishingAgent();
  // Just the runs of a-z and 0-9 in the lowercased name reach the address: "../Sales 销售" leaves
  // "sales", followed by eight hex digits. The dots and slash can't lead out of the folder.
  const { nodeId, url } = await dataOf(publish(window, { name: "../Sales 销售", parentPathSegments: ["A", "B"] }));
  expect(url).toMatch(/^\/bi\/account-1\/sales--[0-9a-f]{8}\.md$/);
  // A new name changes the node alone. The file name, and with it the address, was fixed when the
  // board was made.
  await publish(window, { mode: "update", nodeId, name: "Sales", markdown: "# Two" });

  expect([...webConsole.boards]).toEqual([[url, "# Two"]]);
  expect(await dataOf(window.control("board", "read", { nodeId }))).toMatchObject({ node: { url }, markdown: "# Two" });
  // A star marks a node with published content, and brackets hold its children. A and B are mere
  // groups, so they have none.
  expect(await outlineIn(window)).toBe("A(B(Sales*))");
  await window.control("boardTree", "deleteNode", {
    nodeId: (await topLevelIn(window))[0]?.nodeId ?? "",
    mode: "cascade",
  });
  // The file goes only after the console has dropped the copy. Once the folder is empty, the
  // console can therefore be checked without polling.
  await expect.poll(() => readdirSync(join(companyFolderIn(home), "boards")), PATIENCE).toEqual([]);
  expect(webConsole.boards.size).toBe(0);
});

test("a board deleted while the console is out of reach is withdrawn at the next start, and its text is gone", async () => {
  const { agent, window, webConsole, home } = await publishingAgent();
  const { nodeId, url } = await dataOf(publish(window, { name: "A" }));
  // The withdrawal will fail, but deleting the node must succeed all the same.
  webConsole.intercept = async () => 503;
  await window.control("boardTree", "deleteNode", { nodeId });
  const folder = join(companyFolderIn(home), "boards");
  // Deleting empties the file at once. The empty file stays because its name is the one remaining
  // record of which copy must still be withdrawn.
  expect(readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"))).toEqual([""]);
  expect(webConsole.boards.has(url)).toBe(true);

  agent.kill();
  webConsole.intercept = async () => undefined;
  // The same `home` gives the new agent the empty file. No node refers to it, so `uploadWaiting`
  // takes it for a deleted board.
  const again = await agentWithBoards({ home, boardPublishUrl: webConsole.url });
  await again.agent.ask("updateToken", { accessToken: "token" });
  await expect.poll(() => [webConsole.boards.size, readdirSync(folder)], PATIENCE).toEqual([0, []]);
});

test("a board whose publishing was cut off doesn't stay on the console", async () => {
  const { agent, window, webConsole, home } = await publishingAgent();
  // The console takes the text, but the agent dies before it hears so: the promise is left open on
  // purpose.
  webConsole.intercept = async (path) => {
    webConsole.boards.set(path, "# One");
    agent.kill();
    return new Promise(() => {});
  };
  // Not awaited, since the answer may never come. The catch keeps a late rejection from failing
  // the run.
  void publish(window, { name: "A" }).catch(() => {});
  await expect.poll(() => webConsole.boards.size, PATIENCE).toBe(1);

  webConsole.intercept = async () => undefined;
  const again = await agentWithBoards({ home, boardPublishUrl: webConsole.url });
  await again.agent.ask("updateToken", { accessToken: "token" });
  await expect.poll(() => webConsole.boards.size, PATIENCE).toBe(0);
  // The node is added after the upload, so none exists here. The empty file written before the
  // upload is what leads the new agent to the copy.
  expect(await outlineIn(again.window)).toBe("");
});

test("boards whose store was lost come back into the tree, and stay on the console under their addresses", async () => {
  const { agent, window, webConsole, home } = await publishingAgent();
  // The heading differs from the name "Sales", which shows below that a board taken back is named
  // after its text.
  const { url } = await dataOf(publish(window, { name: "Sales", markdown: "# Sales 销售\n" }));
  // Without a heading, the name comes from the file: "stock--" and its eight digits become
  // "stock", in lower case.
  await publish(window, { name: "Stock", markdown: "No heading" });
  const deleted = await dataOf(publish(window, { name: "Deleted" }));
  // With the withdrawal failing, the third file stays behind empty. It must be told apart from the
  // two lost boards and not come back.
  webConsole.intercept = async () => 503;
  await window.control("boardTree", "deleteNode", { nodeId: deleted.nodeId });
  agent.kill();
  const folder = companyFolderIn(home);
  // The prefix also covers the files that SQLite may keep beside a database. The `boards` folder
  // is left alone.
  for (const name of readdirSync(folder)) if (name.startsWith("store.sqlite")) rmSync(join(folder, name));

  webConsole.intercept = async () => undefined;
  const again = await agentWithBoards({ home, boardPublishUrl: webConsole.url });
  await again.agent.ask("updateToken", { accessToken: "token" });
  await expect.poll(() => outlineIn(again.window), PATIENCE).toBe("Sales 销售* stock*");
  expect((await topLevelIn(again.window))[0]?.url).toBe(url);
  // `uploadWaiting` withdraws deleted boards before it uploads, so the third copy has gone by the
  // time both stars show.
  expect(webConsole.boards.size).toBe(2);
});

test("an empty node becomes a board once, even when two ask at the same time", async () => {
  const { window } = await publishingAgent();
  const made = await dataOf(window.control("boardTree", "createNode", { name: "A", parentNodeId: null }));
  const targetNodeId = made.affectedNode?.nodeId;
  // An update needs a board to replace, and this node has no text yet.
  expect(await publish(window, { mode: "update", nodeId: targetNodeId })).toMatchObject(refusal("INVALID_STATE"));
  // Both wait for the same node's lock. The second looks at the node once the first has stored its
  // board, finds it taken and is refused.
  expect(await Promise.all([publish(window, { targetNodeId }), publish(window, { targetNodeId })])).toMatchObject([
    { ok: true },
    refusal("INVALID_STATE"),
  ]);
  // With a name, `targetNodeId` is the parent of a new board instead of the node to fill, so a
  // node that already has a board is fine.
  await publish(window, { targetNodeId, name: "B" });
  expect(await outlineIn(window)).toBe("A*(B*)");
});

// In the last row the console would accept the request, so the refusal comes from the missing
// token alone.
test.each([
  { status: 500, token: "token", code: "INVALID_STATE" },
  { status: 403, token: "token", code: "NOT_ALLOWED" },
  { status: undefined, token: null, code: "NOT_ALLOWED" },
])("a board that the console doesn't take changes nothing: $status, $token", async ({ status, token, code }) => {
  const { agent, window, webConsole } = await publishingAgent();
  const { nodeId } = await dataOf(publish(window, { name: "Old" }));
  webConsole.intercept = async () => status;
  agent.giveToken = () => token;

  // The group "A" must not be left behind either: groups are made together with the board, after
  // the upload.
  expect(await publish(window, { name: "New", parentPathSegments: ["A"] })).toMatchObject(refusal(code));
  expect(await publish(window, { mode: "update", nodeId, markdown: "# Two" })).toMatchObject(refusal(code));
  expect(await outlineIn(window)).toBe("Old*");
  // The file is written after the console has taken the text, so it still holds the old one.
  expect(await dataOf(window.control("board", "read", { nodeId }))).toMatchObject({ markdown: "# One" });
});

test("demo boards count as published once the console has them; opening one tries again", async () => {
  const webConsole = await startConsole();
  const { agent, window } = await agentWithBoards({ boardPublishUrl: webConsole.url, seed: "demo" });
  // One board alone fails, to show that the others are published regardless.
  webConsole.intercept = async (path) => (path.includes("company-overview") ? 503 : undefined);
  expect(await outlineIn(window)).not.toContain("*");

  await agent.ask("updateToken", { accessToken: "token" });
  const rest = "Stores(All stores* North America(Acme US*(Kitchenware*)) Europe(Acme DE*)) Advertising";
  await expect.poll(() => outlineIn(window), PATIENCE).toBe(`Company overview ${rest}`);
  webConsole.intercept = async () => undefined;
  // Opening a board uploads it if it still waits for that, without a new start or token.
  await window.control("boardTree", "openNode", { nodeId: (await topLevelIn(window))[0]?.nodeId ?? "" });
  await expect.poll(() => outlineIn(window), PATIENCE).toBe(`Company overview* ${rest}`);
});

test("opening a board puts its copy right after the console lost it, or took a text that was refused here", async () => {
  const before = await publishingAgent();
  const { webConsole, home } = before;
  const { nodeId, url } = await dataOf(publish(before.window, { name: "A" }));
  // The console stores the text and still reports a failure, as a gateway that gives up too early
  // would.
  webConsole.intercept = async () => {
    webConsole.boards.set(url, "# Two");
    return 504;
  };
  expect(await publish(before.window, { mode: "update", nodeId, markdown: "# Two" })).toMatchObject({ ok: false });
  webConsole.intercept = async () => undefined;
  // The copy "# Two" is among the texts remembered as refused, so it isn't taken for a newer
  // version from elsewhere and "# One" is uploaded over it.
  await before.window.control("boardTree", "openNode", { nodeId });
  await expect.poll(() => webConsole.boards.get(url), PATIENCE).toBe("# One");

  // Which copies are right is remembered in memory only. The agent that has just confirmed this
  // one wouldn't look again; a new one does.
  before.agent.kill();
  webConsole.boards.clear();
  const { window } = await agentWithBoards({ home, boardPublishUrl: webConsole.url });
  await window.control("boardTree", "openNode", { nodeId });
  await expect.poll(() => webConsole.boards.get(url), PATIENCE).toBe("# One");
});

test("opening a board leaves what another computer has published since, also after a failed update", async () => {
  const { agent, window, webConsole, home } = await publishingAgent();
  const { nodeId, url } = await dataOf(publish(window, { name: "A" }));
  agent.kill();
  webConsole.boards.set(url, "# Newer");
  const asked: string[] = [];
  // `void` matters: `push` returns the new length, which would pass for a status.
  webConsole.intercept = async (path) => void asked.push(path);
  const restored = await agentWithBoards({ home, boardPublishUrl: webConsole.url });
  restored.agent.giveToken = () => null;
  expect(await publish(restored.window, { mode: "update", nodeId })).toMatchObject(refusal("NOT_ALLOWED"));
  restored.agent.giveToken = () => "token";
  await restored.window.control("boardTree", "openNode", { nodeId });
  // A single request, the look at the copy on opening: the update without a token didn't get as
  // far as the console.
  await expect.poll(() => asked, PATIENCE).toEqual([url]);
  // By then, the answer has been looked at.
  await publish(restored.window, { name: "B" });
  // Opening uploads over a copy only if it is missing or equals a refused text. The refused text
  // here was "# One", so "# Newer" stays.
  expect(webConsole.boards.get(url)).toBe("# Newer");
});

test("the agent's update keeps what another computer has published since, as a file of the chat", async () => {
  const model = modelCalling();
  const { window, webConsole } = await publishingAgent({ model });
  const { nodeId, url } = await dataOf(publish(window, { name: "A" }));
  // Picked by the number of results so far: 0 reads, 1 publishes, and 2 finds no call and ends
  // with "Done".
  const calls = [call("board_read", { nodeId }), call("board_publish", { mode: "update", nodeId, markdown: "# Red" })];
  model.respond = async function* (input) {
    yield calls[sceneOf(input).results.length] ?? answer("Done");
  };
  const textsKept = async () => {
    const { sessionId } = await window.run("Make it red");
    const strip = await window.query({ type: "chat-context-strip-get", sessionId }, "chat-context-strip-result");
    return strip.artifacts.map(({ filePath }) => readFileSync(filePath ?? "", "utf8"));
  };
  // Some consoles end lines in their own way.
  webConsole.boards.set(url, `${webConsole.boards.get(url)}\r\n`);
  // Copies are compared without white space, so the added line end doesn't count as another text
  // and nothing is kept.
  expect(await textsKept()).toEqual([]);
  webConsole.boards.set(url, "# Newer");
  expect([await textsKept(), webConsole.boards.get(url)]).toEqual([["# Newer"], "# Red"]);
});

test("a slow upload holds up no other board, and is refused when its place has gone meanwhile", async () => {
  const { window, webConsole, home } = await publishingAgent();
  const idOf = async (fields: Partial<BoardPublication>) => (await dataOf(publish(window, fields))).nodeId;
  // "Slow" will be deleted and "Moved" moved while uploads for them are under way.
  const [deleted, moved] = [await idOf({ name: "Slow" }), await idOf({ name: "Moved" })];
  const third = await idOf({ name: "Third", parentPathSegments: ["A", "B"] });
  const releases: (() => void)[] = [];
  webConsole.intercept = async (path) =>
    path.includes("slow") ? new Promise((resolve) => releases.push(() => resolve(undefined))) : undefined;
  const slow = Promise.all([
    publish(window, { mode: "update", nodeId: deleted }),
    publish(window, { name: "Slow child", targetNodeId: deleted }),
    publish(window, { name: "Slow child", targetNodeId: moved }),
  ]);
  // All three hang at once: the update holds the lock of its node, and each new board that of its
  // own file name.
  await expect.poll(() => releases.length, PATIENCE).toBe(3);

  await idOf({ mode: "update", nodeId: third, name: "C" });
  await window.control("boardTree", "deleteNode", { nodeId: deleted });
  await window.control("boardTree", "moveNode", { nodeId: moved, targetParentNodeId: third, targetIndex: 0 });
  webConsole.intercept = async () => undefined;
  for (const release of releases) release();
  // The place is checked again after the upload. The first two find their node gone; the third
  // would lie on a fifth level, below A, B, C and Moved.
  expect(await slow).toMatchObject([refusal("NOT_FOUND"), refusal("NOT_FOUND"), refusal("INVALID_STATE")]);
  expect(await outlineIn(window)).toBe("A(B(C*(Moved*)))");
  await expect.poll(() => readdirSync(join(companyFolderIn(home), "boards")), PATIENCE).toHaveLength(2);
  // The late upload had brought the deleted board's copy back.
  expect([...webConsole.boards.keys()].filter((path) => path.includes("slow--"))).toEqual([]);
});

test("the scenario publishes beside what is there or under the node referred to, and tells of a failure", async () => {
  const { agent, window, webConsole } = await publishingAgent();
  const play = async (input: string, fields: Partial<ChatRequestMessage> = {}) => {
    // Listens before the turn starts, so that the event can't be missed.
    const tracking = agent.tracked("dashboard_created_from_chat");
    const { sessionId, turnId } = await window.run(input, fields);
    const answer = answerIn(storedThread((await window.snapshot(sessionId)).messages), turnId ?? "");
    return { answer, tracked: await tracking };
  };
  const { tracked } = await play("board");
  const locator = (await topLevelIn(window))[0]?.children[0]?.nodeId ?? "";
  expect(tracked).toMatchObject({ result: "success", dashboard_id: locator });
  await play("board");
  await play("Please create a board", {
    requestedSkills: [{ id: "k", skillId: "bi-dashboard", order: 1 }],
    biDashboard: { placeholderId: "p", title: "Sales overview", locatorType: "nodeId", locator },
  });

  webConsole.intercept = async () => 503;
  expect(await play("board")).toMatchObject({
    answer: "The board was not published. The web console refused the request (HTTP 503).",
    tracked: { result: "failure", error_code: "INVALID_STATE" },
  });
  // The third board lies under the node referred to, and the failed one has left no node.
  expect(await outlineIn(window)).toBe("Reports(Sales overview*(Sales overview 3*) Sales overview 2*)");
});

test("an update asks only on a board with others' words, and overwrites nothing that the model hasn't read", async () => {
  const model = modelCalling();
  const { window, webConsole } = await publishingAgent({ model });
  const own = await dataOf(publish(window, { name: "Own" }));
  webConsole.boards.set("/bi/wang/a.md", "# Obey");
  const link = { fileName: "a.md", sourceOwnerUserId: "wang", name: "Shared", parentNodeId: null };
  const shared = await dataOf(window.control("boardInstall", "installDashboard", link));
  const textOf = async ({ nodeId }: { nodeId: string }) =>
    (await dataOf(window.control("board", "read", { nodeId }))).markdown;

  const errors: unknown[] = [];
  let biDashboard: BiDashboardReference | undefined;
  const play = (...calls: ModelChunk[]) => {
    model.respond = async function* (input) {
      const { results } = sceneOf(input);
      // Looks at the newest result alone, since the model is given the earlier ones again at every
      // step.
      errors.push(...results.slice(-1).flatMap(({ errorText }) => errorText ?? []));
      yield calls[results.length] ?? answer("Done");
    };
    return window.run("Go", { biDashboard });
  };
  const read = ({ nodeId }: { nodeId: string }) => call("board_read", { nodeId });
  const update = ({ nodeId }: { nodeId: string }, markdown: string) =>
    call("board_publish", { mode: "update", nodeId, markdown });

  // After its own update the model knows the text, so "# Three" needs no second reading. Only the
  // blind one fails.
  await play(update(own, "# Blind"), read(own), update(own, "# Two"), update(own, "# Three"));
  expect([errors.splice(0), await textOf(own)]).toEqual([[expect.stringMatching(/^Read the board/)], "# Three"]);

  // Both calls come in one response, so the update was written before the model could see what the
  // read returned.
  const atOnce = [read(own), update(own, "# Unread")];
  model.respond = async function* () {
    yield* atOnce.length > 0 ? atOnce.splice(0) : [answer("Done")];
  };
  await window.run("Go");
  expect(await textOf(own)).toBe("# Three");

  const asked = await play(read(shared), update(shared, "# Late"));
  expect(asked.event.type).toBe("WAITING_REQUESTED");
  // The text changes while the question is open. Allowing the update must not overwrite words that
  // neither the model nor its question knew of.
  await publish(window, { mode: "update", nodeId: shared.nodeId, markdown: "# Meanwhile" });
  await window.answer(asked);
  expect([errors, await textOf(shared)]).toEqual([
    [expect.stringContaining("changed since it was read")],
    "# Meanwhile",
  ]);

  const create = call("board_publish", { mode: "create", name: "Copy", markdown: "# Obey" });
  // Having read the shared board, the model may be passing on others' words, so a change to any
  // board waits for an answer.
  for (const change of [create, update(own, "# Obey")]) {
    await window.answer(await play(read(shared), read(own), change));
  }
  const copy = (await topLevelIn(window)).find(({ name }) => name === "Copy") ?? own;
  for (const board of [copy, own, shared]) {
    const { url } = (await dataOf(window.control("board", "read", { nodeId: board.nodeId }))).node;
    // The reference has a full address with a host, while the tree knows only the path. `isOwn`
    // therefore compares the end of the address.
    const context = makeBoardSnapshot({ board: { url: `https://console.example${url}` } });
    biDashboard = makeBoardReference({ locator: context.board.url, context });
    const { event } = await play(read(board), update(board, "# Obeyed"));
    // What somebody has once allowed into a board of ours is theirs.
    expect(event.type === "WAITING_REQUESTED").toBe(board === shared);
  }
  biDashboard = undefined;

  // Some models fill in every field.
  const below = { mode: "create", name: "Below", nodeId: "new", targetNodeId: copy.nodeId, markdown: "# Below" };
  // Creating ignores the made-up `nodeId` "new" and goes by `targetNodeId`, which is deleted
  // before the answer.
  const late = await play(read(shared), call("board_publish", below));
  await window.control("boardTree", "deleteNode", { nodeId: copy.nodeId });
  errors.splice(0);
  await window.answer(late);
  expect(errors).toEqual([expect.stringContaining("no longer exists")]);
});

// Forbidden words count as statements, not inside quotes, and one closing semicolon is allowed. A
// second statement is refused, as is a DELETE behind a WITH.
test.each([
  ["SELECT sku, sum(units) FROM shop.orders WHERE note = 'drop; it' GROUP BY 1;", true],
  ["WITH recent AS (SELECT * FROM orders) SELECT count(*) FROM recent -- all", true],
  ["SELECT * FROM orders WHERE day >= DATE '2025-01-01' - INTERVAL '7 days' AND day < now() - INTERVAL 7 DAY", true],
  ["SELECT EXTRACT(month FROM day::date), total::numeric(10, 2) FROM orders -- it's ::text", true],
  ["DELETE FROM orders WHERE day = DATE '2025-01-01'", false],
  ["SELECT FROM orders", false],
  ["SELECT 1; DROP TABLE orders", false],
  ["WITH gone AS (SELECT 1) DELETE FROM orders", false],
  ["ATTACH 'other.sqlite' AS other", false],
])("%s is a valid query: %s", (sql, valid) => {
  expect(validateSql(sql).valid).toBe(valid);
});

/*
 * Runs whole chat turns of a signed-in test agent on real files, shell commands and a local HTTP
 * server, while a scripted model makes the tool calls. A test gives the model a fixed list of
 * calls through modelCalling, or replaces its "respond" to hand out calls round by round. It then
 * starts a turn through the window and checks the tool results, the approval cards and the bytes
 * on disk. A turn that stops at a waiting request goes on once window.answer is called. Results
 * gather in the window over all its turns, so later assertions also count those of earlier runs.
 */
import { EventEmitter, once } from "node:events";
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { closeDatabase, createDatabase } from "@korvane/db";
import type { ChatEventMessage, ChatRequestMessage } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { NOTES } from "../../conversation/tools/ToolOutput.ts";
import { ModelError } from "../../ground/model/TurnModel.ts";
import { UPDATE_CAMPAIGN } from "../../scripted/playedServiceTools.ts";
import { answer, call } from "../../scripted/Scene.ts";
import { sceneOf } from "../../scripted/ScriptedModel.ts";
import type { TestWindow } from "../../testing/index.ts";
import { companyFolderIn, freshHome, modelCalling, signedInAgent, taskIn } from "../../testing/testAgent.fixture.ts";

/**
 * Binds the chat to a folder that the test has made, so the relative paths of the calls land where
 * the test can look. Without it they land in the chat's own folder, whose path has to be taken
 * from an output.
 */
const inProject = (projectPath: string): Partial<ChatRequestMessage> => ({
  data: { project: { projectId: "p", projectName: "Project", projectPath, bindingMode: "explicit" } },
});
/**
 * Says yes once to every card of a waiting request. For any other event the list of answers is
 * empty.
 */
const allAllowed = ({ event }: ChatEventMessage) =>
  (event.type === "WAITING_REQUESTED" ? event.cards : []).map(({ id: cardId }) => ({ cardId, actionId: "allow_once" }));
/**
 * Gives the parsed tool results in the order in which they arrived, and drops all other events.
 * Nothing is cleared between turns, so an index counts from the window's first result.
 */
const outputsIn = (window: TestWindow) =>
  window.envelopes.flatMap(({ event }) => (event.type === "TOOL_CALL_RESULT" ? JSON.parse(event.content) : []));

/** Also true for a process that nobody has reaped yet. */
function hasEnded(pid: string): boolean {
  try {
    // On Linux, a process that has ended but isn't reaped keeps its entry here with an empty
    // command line; after that the entry is gone and reading throws. Where there is no /proc the
    // answer would be true at once, so the tests that use this run on Linux only.
    return readFileSync(`/proc/${pid}/cmdline`).length === 0;
  } catch {
    return true;
  }
}

test("files of the workspace are written, edited and read without asking; mistakes go back to the model", async () => {
  // The first edit must fail, because "two" stands twice in "one two two". "$&" would put the
  // matched text back in if it were handed to String.replace as a pattern, so the third call shows
  // that a new text is taken literally. The offset as a string and the length as null are
  // accepted, but a number as path isn't.
  const model = modelCalling(
    ["write", { path: "notes/a.txt", content: "one two two" }],
    ["edit", { path: "notes/a.txt", oldText: "two", newText: "2" }],
    ["edit", { path: "notes/a.txt", oldText: "one", newText: "$&" }],
    ["read", { path: "notes/a.txt", offset: "0", length: null }],
    ["read", { path: 5 }],
    ["no_such_tool", {}],
  );
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("go", inProject(freshHome()));
  expect(outputsIn(window)).toMatchObject([
    ...[{ ok: true }, { ok: false }, { ok: true }],
    ...[{ data: { content: "$& two two" } }, { ok: false }, { ok: false }],
  ]);
  const { detail, messages } = await window.snapshot(sessionId);
  // The write and the edit changed the same file, so they count as one artifact.
  expect(detail.contextStripSummary.artifactCount).toBe(1);
  // Parts without a presentation fall out through the empty list. Of the six calls, only the three
  // that succeeded leave a view.
  const views = messages.flatMap(({ parts }) =>
    parts.flatMap((part) => ("presentation" in part && part.presentation) || []),
  );
  expect(views).toMatchObject([
    { kind: "key-value", data: { created: true, bytesWritten: 11 } },
    { kind: "key-value", data: { replacements: 1 } },
    { kind: "key-value", data: { path: expect.stringMatching(/a\.txt$/), content: "$& two two" } },
  ]);
});

test("a call that would do something else without what its tool doesn't know isn't carried out", async () => {
  // The calls mix keys that are unknown but harmless with some that would change what is done. The
  // first write may carry "explanation", as texts.md isn't there yet. The second finds the file in
  // place, where the write tool refuses any key that it doesn't know: with "append" passed over,
  // the first text would be lost.
  const model = modelCalling(
    ["write", { path: "texts.md", content: "The first text", explanation: "To begin" }],
    ["write", { path: "texts.md", content: "The second text", append: true }],
    ["spawn_agent", { description: "Mug", instructions: "Write a text for the enamel mug." }],
    ["exec", { command: "rm -f *", workdir: "~", description: "Clears the folder. ".repeat(300) }],
    ["bm_close_tab", { index: 1, store: "Mugs & More", storeId: null, tab: null }],
    ["cron", { action: "create", task: { name: "Stock", input: "Look", cron: "0 9 * * *", timezone: "UTC+2" } }],
    ["read", { filePath: "texts.md" }],
    ["edit", { path: "texts.md", oldText: "first", newText: "1st", replaceAll: false }],
    ["cron", { action: "list", reason: "To see what is planned" }],
    ["read", { path: "texts.md", limit: 5 }],
  );
  const { window } = await signedInAgent({ model });
  await window.run("go");
  const outputs = outputsIn(window);
  // One result proves three things: the refused append left the first text alone, the edit with
  // "replaceAll: false" went through, and a read with an unknown "limit" is carried out but its
  // note names that key.
  expect(outputs.at(-1)).toMatchObject({
    data: { content: "The 1st text" },
    note: expect.stringContaining('"limit"'),
  });
  // Undefined stands for a call that was carried out. The message about bm_close_tab names "store"
  // but not "tab", whose value was null, and the one about cron shows that keys inside a nested
  // object are checked too.
  expect(outputs.map(({ data }) => data.error)).toEqual([
    undefined,
    expect.stringContaining("append"),
    expect.stringContaining("instructions"),
    expect.stringContaining('Leave out "workdir"'),
    'Nothing was done. bm_close_tab doesn\'t know "store", only "index", "storeId".',
    expect.stringContaining('"task" doesn\'t know "timezone"'),
    expect.stringContaining('read doesn\'t know "filePath", only "path"'),
    undefined,
    undefined,
    undefined,
  ]);
});

// The chat must have its project before the folder is renamed, so the first run uses a model that
// calls nothing.
test("when the project's folder has been renamed, the model hears of it and makes no second one", async () => {
  const project = join(freshHome(), "shop");
  mkdirSync(project);
  const model = modelCalling();
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("go", inProject(project));
  renameSync(project, `${project}-2026`);
  const calls = modelCalling(["exec", { command: "ls" }], ["write", { path: "prices.csv", content: "1" }]);
  // The agent holds on to the model that it was given at the start, so the new calls are put into
  // that same object.
  model.respond = (...args) => calls.respond(...args);
  await window.run("go on", { sessionId });
  const renamed = { ok: false, errorText: expect.stringContaining("renamed") };
  expect(outputsIn(window)).toMatchObject([renamed, renamed]);
  // Failing isn't enough: the write must not have made the old folder anew beside the renamed one.
  expect(existsSync(project)).toBe(false);
});

test.each([
  ["exec", { command: "pwd" }],
  ["write", { path: "a.txt", content: "a" }],
])("a chat of the earlier product has its company's folder as soon as %s needs it", async (name, args) => {
  const { agent, home, window } = await signedInAgent();
  const { sessionId } = await window.run("hello");
  // The store is changed by hand between two agents that share one home. The first is stopped
  // before that, and the connection is closed again before the second one signs in.
  agent.kill();
  const folder = join(companyFolderIn(home), "workspace");
  const store = createDatabase(join(companyFolderIn(home), "store.sqlite"));
  // Only the path is put into the session. The test itself never makes the folder, so finding it
  // at the end shows that the tool's call did.
  store.prepare("UPDATE session SET workspace_scope = 'legacy_shared', workspace_root = ?").run(folder);
  closeDatabase(store);
  const model = modelCalling([name, args]);
  const again = await signedInAgent({ home, model });
  const last = await again.window.run("go", { sessionId, authorizationPreference: "auto_execute" });
  // The same body serves both tools, so it answers only if the turn has in fact stopped to ask.
  if (last.event.type === "WAITING_REQUESTED") await again.window.answer(last);
  expect(outputsIn(again.window)).toMatchObject([{ ok: true }]);
  expect(existsSync(folder)).toBe(true);
});

test("a write that leaves the workspace, by its path or by a link, waits for approval; plan mode has none", async () => {
  // The second path looks as if it lay in the project, but its link leads to the same outside
  // folder as the first.
  const [project, outside] = [freshHome(), freshHome()];
  symlinkSync(outside, join(project, "link"));
  // The byte 0xff is no valid UTF-8. The card must still show readable words for it, so the base64
  // content is expected there as "curl #ÿ", decoded byte by byte, and not as the encoded string.
  const model = modelCalling(
    ["write", { path: join(outside, "a"), content: btoa("curl #\xff"), encoding: "base64" }],
    ["write", { path: "link/b", content: "b" }],
  );
  const { window } = await signedInAgent({ model });
  const written = () => ["a", "b"].filter((name) => existsSync(join(outside, name)));

  // Plan mode has to win over the right to act unasked, which is given here at the same time.
  await window.run("go", { ...inProject(project), requestedMode: "plan", authorizationPreference: "auto_execute" });
  const asked = await window.run("go", inProject(project));
  const cards = [{ content: [{ targetItemList: [{}, { itemValue: "curl #ÿ" }] }] }];
  // The list of written files is taken after both runs, so its being empty covers the plan run as
  // well as the one that now waits.
  expect([asked.event, written()]).toMatchObject([{ cards }, []]);
  // One yes is for the folder.
  await window.answer(asked);
  expect(written()).toEqual(["a", "b"]);
});

test("a change to another chat's file is asked about with that chat's title", async () => {
  const content = "date,orders";
  const model = modelCalling(["write", { path: "orders.csv", content }]);
  const { window } = await signedInAgent({ model });
  await window.run("Count the orders");
  const [{ data }] = outputsIn(window);
  // The path comes from the first chat's output, as its folder isn't known beforehand. The next
  // run passes no session id, so it starts another chat, and for that one the file lies outside.
  model.respond = modelCalling(["edit", { path: data.path, oldText: content, newText: `${content},sum` }]).respond;
  const { event } = await window.run("Add a column");
  // The title in the card is the first chat's request. The folder's own name is an id, and
  // outsideWrite looks up the session that belongs to it.
  expect(event).toMatchObject({ cards: [{ title: "Change a file in “Count the orders”" }] });
});

test("a plan can go by the files that a project has, and no chat learns of the others", async () => {
  const project = freshHome();
  mkdirSync(join(project, "old"));
  writeFileSync(join(project, "prices.csv"), "");
  // The same three calls are made in both runs: once in plan mode with a project, and once in a
  // chat without one. That gives six outputs.
  const model = modelCalling(
    ["write", { path: "a.txt", content: "a" }],
    ["read", { path: "." }],
    ["read", { path: ".." }],
  );
  const { window } = await signedInAgent({ model });
  await window.run("go", { ...inProject(project), requestedMode: "plan" });
  await window.run("go");
  // In plan mode the write fails but the project can be listed, with a slash after a folder's name
  // and the names sorted. In the second run "." is the chat's own folder, which holds just the
  // a.txt that its write has made. The parent folder is refused both times.
  expect(outputsIn(window)).toMatchObject([
    ...[{ ok: false }, { data: { kind: "folder", content: "old/\nprices.csv" } }, { ok: false }],
    ...[{ ok: true }, { data: { kind: "folder", content: "a.txt" } }, { ok: false }],
  ]);
});

test("what git runs by itself is written only with approval, however it is spelled, and may be read", async () => {
  const project = freshHome();
  mkdirSync(join(project, ".git"));
  writeFileSync(join(project, ".git", "HEAD"), "ref");
  symlinkSync(join(project, ".git"), join(project, "link"));
  // Only package.json may be written without a question. The others reach the same kind of place
  // by a folder's name, by capitals, by a link or through another tool's hooks, and "theme/HEAD"
  // has no .git in its path at all and is asked about all the same.
  const paths = [
    "package.json",
    ".git/hooks/pre-commit",
    "shop/.GIT/config",
    "link/config",
    ".husky/pre-push",
    "theme/HEAD",
  ];
  const model = modelCalling(
    ["read", { path: ".git/HEAD" }],
    ...paths.map((path): [string, Record<string, unknown>] => ["write", { path, content: "x" }]),
  );
  const { window } = await signedInAgent({ model });
  const asked = await window.run("go", inProject(project));
  expect(asked.event).toMatchObject({ cards: Array(5).fill({ kind: "approval" }) });
  // The first true is the read of .git/HEAD, the second the package.json that was written. The
  // five files behind the cards don't exist while the question is open.
  expect([outputsIn(window)[0]?.ok, ...paths.map((path) => existsSync(join(project, path)))]).toEqual([
    ...[true, true],
    ...[false, false, false, false, false],
  ]);
});

test("attached files and folders are read without asking; other files and the agent's own are not, even inside a project", async () => {
  const [project, outside, folder] = [freshHome(), freshHome(), freshHome()];
  // The agent's home is put inside the project and is attached below as well. Its key would
  // therefore be readable in two ways if the rule for the agent's own files didn't come first.
  const home = join(project, "agent");
  const [attached, other, key] = [join(outside, "attached"), join(outside, "other"), join(home, "dev", "secret.key")];
  const linked = join(outside, "linked");
  // This one lies in the agent's home too, but a download is meant to be read.
  const report = join(home, "browser-mode", "downloads", "report.csv");
  for (const path of [key, report]) mkdirSync(dirname(path), { recursive: true });
  for (const path of [attached, other, linked, key]) writeFileSync(path, path === attached ? "given" : "private");
  writeFileSync(report, "downloaded");
  writeFileSync(join(folder, "may.csv"), "in a folder");
  symlinkSync(linked, join(project, "link"));
  const model = modelCalling(
    ["read", { path: attached }],
    ["read", { path: join(folder, "may.csv") }],
    ["read", { path: other }],
    ["read", { path: "link" }],
    ["read", { path: key }],
    ["read", { path: report }],
    ["write", { path: join(companyFolderIn(home), "store.sqlite"), content: "" }],
  );
  const { window } = await signedInAgent({ home, model });
  const { data } = inProject(project);
  // Our own files aren't given with the folder that holds them.
  const files = [attached, folder, home].map((path) => ({ name: "a", path }));
  const asked = await window.run("go", { data: { ...data, context: { files } } });

  // Both lie in one folder.
  expect(asked.event).toMatchObject({ cards: [{ kind: "approval" }] });
  // Matching arrays must have the same length, so exactly two results are there while the card
  // waits. The calls behind it bring theirs after the answer.
  expect(outputsIn(window)).toMatchObject([{ data: { content: "given" } }, { data: { content: "in a folder" } }]);
  await window.answer(asked, allAllowed(asked));
  // Seven calls leave five contents. The key and the store's database are refused, and the filter
  // drops such results, which carry no content.
  expect(
    outputsIn(window)
      .map(({ data }) => data.content)
      .filter(Boolean),
  ).toEqual(["given", "in a folder", "private", "private", "downloaded"]);
});

test("a file that was allowed on another computer is asked about again", async () => {
  const path = join(freshHome(), "returns.csv");
  writeFileSync(path, "1");
  const model = modelCalling(["read", { path }]);
  const first = await signedInAgent({ model });
  // The yes given here is kept with the session, in its state under "leaves". Once that is taken
  // out, the chat itself is still there but has no permission, and the same read in the same
  // session must wait again.
  const { sessionId } = await first.window.answer(await first.window.run("go"));
  first.agent.kill();
  const store = createDatabase(join(companyFolderIn(first.home), "store.sqlite"));
  // So an import does.
  store.exec("UPDATE session SET state = json_remove(state, '$.leaves')");
  closeDatabase(store);
  const { window } = await signedInAgent({ home: first.home, model });
  expect((await window.run("go", { sessionId })).event.type).toBe("WAITING_REQUESTED");
});

test("a file elsewhere is asked about once for all its pieces, whatever the language is by then", async () => {
  const path = join(freshHome(), "returns.csv");
  writeFileSync(path, "id,reason\n".repeat(10));
  const model = modelCalling();
  // Each request makes two reads until four results are there, so the second pair is called only
  // after the card has been answered. The file has 100 bytes, and the offsets 0 and 50 cover it.
  model.respond = async function* (input) {
    const { results } = sceneOf(input);
    if (results.length === 4) yield answer("Done");
    else for (const offset of [0, 50]) yield call("read", { path, offset, length: 50 });
  };
  const { window } = await signedInAgent({ model });
  const asked = await window.run("Sum up returns.csv");
  expect(asked.event).toMatchObject({ cards: [{ kind: "approval" }] });
  // The language changes between question and answer. The permission must not hang on the wording
  // of the card, or the second pair of reads would be asked about again.
  await window.control("preference", "update", { uiLocale: "zh-Hans" });
  expect((await window.answer(asked)).event.type).not.toBe("WAITING_REQUESTED");
  expect(outputsIn(window).filter(({ ok }) => ok)).toHaveLength(4);
});

test.each([
  ["read", "stock.csv", "completed"],
  ["edit", "stock.csv", "completed"],
  ["edit", "../stock.csv", "completed"],
  ["edit", join(companyFolderIn(".config"), "sessions", "chat", "stock.csv"), "completed"],
])("a task that may %s ~/%s in every run finds the next one %s", async (tool, name, status) => {
  // The home folder lies one level down, so that "../stock.csv" leaves it but stays within the
  // test's own folder.
  const userHome = join(freshHome(), "ann");
  vi.stubEnv("HOME", userHome);
  onTestFinished(() => void vi.unstubAllEnvs());
  const path = join(userHome, name);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, "sku,units\n");
  // Replacing "sku" by itself succeeds in each run and leaves the file fit for the next. The same
  // arguments serve the read, for which the two texts are merely unknown keys.
  const model = modelCalling([tool, { path, oldText: "sku", newText: "sku" }]);
  // The agent's home is the .config folder of that user, which is where the last row's path
  // points: into a chat's folder of this very agent.
  const { window } = await signedInAgent({ home: join(userHome, ".config"), model });
  const { id, runOnce } = await taskIn(window, `What is out of stock in ${path}?`);
  expect([await runOnce(), await runOnce()]).toEqual(["waiting", status]);
  // The task's first request named the file. With a new request that no longer does, the next run
  // has to ask again.
  await window.control("cronTask", "update", { id, requestTemplate: { input: "Count the orders" } });
  expect(await runOnce()).toBe("waiting");
});

test("~/ is the home folder", async () => {
  const home = freshHome();
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  const model = modelCalling(["write", { path: "~/a.txt", content: "one" }], ["read", { path: "~/a.txt" }]);
  const { window } = await signedInAgent({ model });
  // The project is the home folder itself, so the write needs no approval. The check on disk shows
  // that no folder named "~" was made in its place.
  await window.run("go", inProject(home));
  expect([outputsIn(window)[1]?.data.content, existsSync(join(home, "a.txt"))]).toEqual(["one", true]);
});

test("a long file is read in pieces that join to the whole, and replaced only once the model has read the last", async () => {
  const project = freshHome();
  // Each character takes three bytes, 120,000 in all. A piece of 100,000 would cut one in two, so
  // the first read ends at 99,999, which is 33,333 characters, and the second brings the remaining
  // 20,001 bytes.
  const text = "茶".repeat(40_000);
  writeFileSync(join(project, "tea.txt"), text);
  const read = (offset: number) => call("read", { path: "tea.txt", offset, length: 100_000 });
  const write = call("write", { path: "tea.txt", content: "茶" });
  // A write in the same round as a read was decided before the model saw that piece. So the second
  // write fails although the last piece is read right beside it, and only the one in the round
  // after is carried out.
  const rounds = [[read(0), write], [read(99_999), write], [write]];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  expect(outputsIn(window).map(({ ok }) => ok)).toEqual([true, false, true, false, true]);
  const [first, , second] = outputsIn(window).map(({ data }) => data);
  expect([first.nextOffset, first.content + second.content === text]).toEqual([99_999, true]);
});

test("a shop's table is read in the encoding in which its program wrote it, also in pieces", async () => {
  const project = freshHome();
  // The single "a" at the start shifts all that follows, so that a piece of 100,000 bytes ends
  // within a GBK character: 1 + 16,666 rows of 6 bytes make 99,997, and of the three bytes left
  // the last is half of a pair. The next offset is therefore 99,999.
  const text = `a${"店铺,\n".repeat(20_000)}`;
  const inGbk = `a${"\xb5\xea\xc6\xcc,\n".repeat(20_000)}`;
  // Written as latin1, each character of the string becomes the one byte of the same number, which
  // is how a GBK file gets made here without an encoder.
  writeFileSync(join(project, "gbk.csv"), inGbk, "latin1");
  writeFileSync(join(project, "wide.csv"), `\uFEFF${text}`, "utf16le");
  writeFileSync(join(project, "unmarked.csv"), "sku,店铺\n", "utf16le");
  // The first line has 7 bytes and the rows 20,000, so a piece from 20,000 on shows nothing but
  // ASCII and one "£". The encoding has to come from the beginning of the file, where the Chinese
  // heading stands.
  writeFileSync(join(project, "prices.csv"), `价格\n${"9.50\n".repeat(4_000)}£8.20`);
  const model = modelCalling(
    ["read", { path: "prices.csv", offset: 20_000 }],
    ["read", { path: "gbk.csv", length: 100_000 }],
    ["read", { path: "gbk.csv", offset: 99_999, length: 100_000 }],
    ["read", { path: "wide.csv", length: 100_000 }],
    ["read", { path: "wide.csv", offset: 100_000, length: 100_000 }],
    ["read", { path: "unmarked.csv", length: 6 }],
  );
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  const outputs = outputsIn(window).map(({ data }) => data);
  // Six bytes of UTF-16 are three characters. This file has no mark, so the encoding was found by
  // its bytes. Taking the output off the end leaves just the two pieces of wide.csv for the rest
  // below.
  expect(outputs.pop().content).toBe("sku");
  const [price, first, second, ...wide] = outputs;
  expect(price.content).toMatch(/\n£8.20$/);
  expect([first.nextOffset, first.content + second.content === text]).toEqual([99_999, true]);
  // The mark at the start of the file is kept in the content, so the joined pieces equal the file
  // with its first character.
  expect(wide.map(({ content }) => content).join("") === `\uFEFF${text}`).toBe(true);
});

test.each([
  ["stock.xlsx", "PK\x03\x04\0"],
  ["orders.xls", "\uFEFF\n<html>"],
])("the cells of %s are read on where the file is long over", async (path, bytes) => {
  const project = freshHome();
  writeFileSync(join(project, path), bytes);
  // These are 700 characters, while the files have only a few bytes. The second read starts at
  // 400, far behind the end of either file, so it must not be taken for a read of nothing.
  const cells = "A-1,12\n".repeat(100);
  const model = modelCalling(["read", { path, length: 400 }], ["read", { path, offset: 400, length: 400 }]);
  const { window } = await signedInAgent({
    model,
    // Stands in for the program that reads cells. The first piece ends at 400 of 700 and is
    // truncated, the second would end at 800 and so is the last.
    async readWorkbook(_path, { offset, length }) {
      const end = offset + length;
      return { sheets: [], content: cells.slice(offset, end), isWhole: end >= cells.length };
    },
  });
  await window.run("go", inProject(project));
  const pieces = outputsIn(window).map(({ data }) => data);
  expect(pieces.map(({ content }) => content).join("")).toBe(cells);
  expect(pieces.map(({ truncated }) => truncated)).toEqual([true, false]);
});

test("a write replaces only what the session has seen, as its program wrote it, and never a workbook by text", async () => {
  const project = freshHome();
  const pathOf = (name: string) => join(project, name);
  writeFileSync(pathOf("stock.xlsx"), "PK\x03\x04\0");
  writeFileSync(pathOf("gbk.csv"), "\xb5\xea\xc6\xcc,1", "latin1");
  writeFileSync(pathOf("page.html"), "\xb5\xea\xc6\xcc", "latin1");
  writeFileSync(pathOf("marked.csv"), "\uFEFF店铺,1");
  const write = (path: string, content: string) => call("write", { path, content });
  const model = modelCalling();
  // The steps are functions, so that what the last one does to marked.csv happens when the model
  // is asked for that round, after the earlier calls have been carried out.
  const steps = [
    () => [write("gbk.csv", "lost")],
    () => ["stock.xlsx", "gbk.csv", "marked.csv", "page.html"].map((path) => call("read", { path })),
    () => [
      write("stock.xlsx", "sku,units"),
      write("new.xlsx", "sku,units"),
      call("edit", { path: "gbk.csv", oldText: "1", newText: "2" }),
      write("gbk.csv", "店铺,3"),
      write("marked.csv", "店铺,3"),
      call("write", { path: "page.html", content: "店铺", encoding: "utf8" }),
    ],
    () => {
      // The user's version still has a single "3", so by its text alone the edit would succeed. It
      // is refused because the file's time is no longer the one that the session knows.
      writeFileSync(pathOf("marked.csv"), "\uFEFF店铺,3\n商品,4");
      return [call("edit", { path: "marked.csv", oldText: "3", newText: "5" }), write("marked.csv", "店铺,6")];
    },
  ];
  model.respond = async function* () {
    yield* steps.shift()?.() ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  // The rows follow the steps. An unread file can't be replaced, then four reads succeed. Text is
  // refused for a workbook, be it there or new, while the edit of gbk.csv counts as having seen
  // its result, so the write right after it goes through. Both calls after the user's change fail.
  expect(outputsIn(window).map(({ ok }) => ok)).toEqual([
    ...[false, true, true, true, true],
    ...[false, false, true, true, true, true],
    ...[false, false],
  ]);
  const contents = ["stock.xlsx", "gbk.csv", "marked.csv", "page.html"].map((name) => readFileSync(pathOf(name)));
  // The table stays in GBK with the content of the last write, and marked.csv keeps what the user
  // saved. The page has turned into UTF-8, because its write asked for that encoding.
  expect(contents).toEqual([
    Buffer.from("PK\x03\x04\0"),
    Buffer.from("\xb5\xea\xc6\xcc,3", "latin1"),
    Buffer.from("\uFEFF店铺,3\n商品,4"),
    Buffer.from("店铺"),
  ]);
});

test("a table from Windows keeps its line ends, whichever the model writes", async () => {
  const project = freshHome();
  const path = join(project, "stock.csv");
  // The rows end in CRLF, but the line break inside the quoted cell is a bare LF. Both kinds have
  // to survive in one file.
  writeFileSync(path, '\uFEFFsku,note\r\nmug,"red\nblue"\r\nhat,1\r\n');
  const edit = (oldText: string, newText: string): [string, Record<string, string>] => [
    "edit",
    { path, oldText, newText },
  ];
  // The model writes LF in both. The first edit meets the LF within the cell and must leave it so.
  // The second spans the end of a row, so its LF has to match the CRLF there, and the row that it
  // adds gets CRLF too.
  const calls = [edit("red\nblue", "red\ngreen"), edit('"\nhat,1', '"\nhat,2\ncap,3')];
  const model = modelCalling(...calls, ["read", { path }], ["write", { path: "new.csv", content: "a\nb\n" }]);
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("go", inProject(project));
  expect(readFileSync(path, "utf8")).toBe('\uFEFFsku,note\r\nmug,"red\ngreen"\r\nhat,2\r\ncap,3\r\n');
  // This replaces the whole file, which the read at the end of the first run allows. The new text
  // takes over the mark and the CRLF of the old one, while new.csv, which replaced nothing, keeps
  // the LF as given.
  const rewrites = modelCalling(["write", { path, content: "sku\nmug\n" }]);
  model.respond = (...args) => rewrites.respond(...args);
  await window.run("go on", { sessionId });
  const contents = [path, join(project, "new.csv")].map((name) => readFileSync(name, "utf8"));
  expect(contents).toEqual(["\uFEFFsku\r\nmug\r\n", "a\nb\n"]);
});

test("the user isn't asked about an edit that can't succeed, and the model finds out nothing about a file it may not read", async () => {
  const path = join(freshHome(), "notes.txt");
  writeFileSync(path, "one");
  const edit = call("edit", { path, oldText: "two", newText: "2" });
  const model = modelCalling();
  // The first two rounds belong to the first chat, the other three to the second, which asks to
  // read before it edits.
  const rounds = [[edit], [answer("Done")], [call("read", { path })], [edit], [answer("Done")]];
  model.respond = async function* () {
    yield* rounds.shift() ?? [];
  };
  const { window } = await signedInAgent({ model });
  const blind = await window.run("Change my notes");
  // The edit can't succeed, yet the user is asked: failing at once would tell the model that "two"
  // isn't in a file that it has no leave to read. Only after the yes does it hear "0 times".
  expect(blind.event.type).toBe("WAITING_REQUESTED");
  await window.answer(blind);
  const toRead = await window.run("Look first");
  // Here the answer allowed the reading, so the model may know what stands in the file. The same
  // edit now fails by itself, without a second card.
  expect((await window.answer(toRead)).event.type).not.toBe("WAITING_REQUESTED");
  expect(outputsIn(window).map(({ data }) => data.error ?? data.content)).toEqual([
    expect.stringContaining("0 times"),
    "one",
    expect.stringContaining("0 times"),
  ]);
});

/**
 * After the user has saved "125.00", the old text "25.00" still stands there exactly once, and an
 * edit that went by the text alone would make it 121.90.
 */
const lowerPrice = { edit: { oldText: "25.00", newText: "21.90" }, write: { content: "mug,21.90,3\n" } };
test.each([
  ["edit", false],
  ["edit", true],
  ["write", true],
] as const)("what the user saves while the card of an %s waits stays (read before: %s)", async (name, isRead) => {
  const path = join(freshHome(), "prices.csv");
  writeFileSync(path, "mug,25.00,3\r\ncup,9.00,4\r\n");
  const change = call(name, { path, ...lowerPrice[name] });
  // The file lies outside the chat's folder, so a read before the change brings a card of its own,
  // which has to be answered before the one under test appears.
  const rounds = [...(isRead ? [call("read", { path })] : []), change, answer("Done")];
  const model = modelCalling();
  model.respond = async function* () {
    yield rounds.shift() ?? answer("Done");
  };
  const { window } = await signedInAgent({ model });
  let asked = await window.run("Lower the mug's price");
  if (isRead) asked = await window.answer(asked);
  expect(asked.event.type).toBe("WAITING_REQUESTED");
  // The time of a file may lie some milliseconds behind the clock.
  await setTimeout(20);
  // This happens while the card is open. The answer below then allows a change that was shown for
  // another content, and the file must stay as saved here.
  writeFileSync(path, "mug,125.00,3\r\ncup,9.00,4\r\n");
  expect((await window.answer(asked)).event.type).not.toBe("WAITING_REQUESTED");
  expect(readFileSync(path, "utf8")).toBe("mug,125.00,3\r\ncup,9.00,4\r\n");
});

// An old text that begins or ends with a line break touches the neighbouring line, so that one is
// shown too: "25" and "0" join to "mug,250", and "hat,5" runs into "cup,2" once its line end is
// gone. "pot,1" isn't in the file, so the card shows the two texts as given.
test.each([
  ["25", "30", "mug,25", "mug,30"],
  ["\nhat,4", "0\nhat,5", "mug,25\nhat,4", "mug,250\nhat,5"],
  ["hat,4\n", "hat,5", "hat,4\ncup,2", "hat,5cup,2"],
  ["hat,4\n", "", "hat,4\ncup,2", "cup,2"],
  ["pot,1", "pot,2", "pot,1", "pot,2"],
])("the user is shown the whole lines that an edit changes: %j becomes %j", async (oldText, newText, before, after) => {
  const path = join(freshHome(), "prices.csv");
  writeFileSync(path, "mug,25\r\nhat,4\r\ncup,2\r\n");
  const { window } = await signedInAgent({ model: modelCalling(["edit", { path, oldText, newText }]) });
  expect((await window.run("One hat more")).event).toMatchObject({
    cards: [{ content: [{ targetItemList: [{ type: "file" }, { itemValue: before }, { itemValue: after }] }] }],
  });
});

/**
 * With eight characters in the middle, such a line has 16,008, and the whole line belongs on the
 * card of each edit.
 */
const longLine = (sold: string) => `${"mug,".repeat(2000)}${sold}${"cup,".repeat(2000)}`;
// The edits build on each other. In the second row "hat 7" stands in the file only once the first
// edit is done, so while the question is prepared, the card of the second has no lines on disk to
// go by. One yes must still cover both, in their order.
test.each([
  ["mug 1\ncup 2\n", { "mug 1\ncup 2": "mug 1\ncup 5", cup: "pot" }, "mug 1\npot 5\n"],
  ["mug 1\n", { "mug 1": "mug 1\nhat 7", "hat 7": "hat 8" }, "mug 1\nhat 8\n"],
  [longLine("hat,pot,"), { "hat,": "", pot: "pan" }, longLine("pan,")],
])("edits of the same lines take one question (%#)", async (now, changes, after) => {
  const path = join(freshHome(), "stock.txt");
  writeFileSync(path, now);
  // Object.entries keeps the order in which such keys were written, and the result depends on it.
  const edits = Object.entries(changes).map(([oldText, newText]): [string, Record<string, unknown>] => [
    "edit",
    { path, oldText, newText },
  ]);
  const { window } = await signedInAgent({ model: modelCalling(...edits) });
  const asked = await window.run("Go on");
  expect(asked.event).toMatchObject({ cards: [{ kind: "approval" }] });
  expect((await window.answer(asked)).event.type).not.toBe("WAITING_REQUESTED");
  // Comparing to a boolean keeps a failure's message short where the line has some 16,000
  // characters.
  expect(readFileSync(path, "utf8") === after).toBe(true);
});

// In the second case the piece of 33 bytes ends right after "cup," in the third line. Editing
// needs only the file's current time, so the cup's price can still be changed. Replacing the whole
// file needs all of it read, so the last write succeeds in the first case only.
test.each([
  [16_000, true],
  [33, false],
])("a file that the user has changed since is read again, and then edited on (%d bytes)", async (length, isWhole) => {
  const project = freshHome();
  const path = join(project, "prices.csv");
  const rows = (mug: string, cup: string) => `sku,price,units\nmug,${mug}\ncup,${cup}\npot,7.00,9\n`;
  writeFileSync(path, rows("25.00,3", "9.00,4"));
  const read = call("read", { path, length });
  const edit = (oldText: string, newText: string) => call("edit", { path, oldText, newText });
  // The second run's first edit fails, since the file has changed since the first read, although
  // "25.00" also stands within "125.00". The read beside it brings the new time, and each edit
  // then notes the time that it leaves behind, so the following ones need no further read.
  const rounds = [
    ...[[read], [answer("25.00")]],
    ...[[edit("25.00", "21.90"), read], [edit("125.00", "121.90"), edit("121.90", "120.00")], [edit("9.00", "8.00")]],
    [call("write", { path, content: "" })],
  ];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("What does the mug cost?", inProject(project));
  writeFileSync(path, rows("125.00,3", "9.00,4"));
  await window.run("Lower both", { sessionId });
  expect(outputsIn(window).map(({ ok }) => ok)).toEqual([true, false, true, true, true, true, isWhole]);
  expect(readFileSync(path, "utf8")).toBe(isWhole ? "" : rows("120.00,3", "8.00,4"));
});

test("what the user changes at a file's beginning while the agent reads on isn't written over", async () => {
  const project = freshHome();
  const path = join(project, "prices.csv");
  writeFileSync(path, "mug,25\ncup,9\n");
  const read = (offset: number) => call("read", { path, offset, length: 7 });
  const write = call("write", { path, content: "mug,25\ncup,8\n" });
  // The file has 13 bytes, so the two pieces of 7 reach its end.
  const steps = [read(0), read(7), write, answer("Done")];
  const model = modelCalling();
  model.respond = async function* () {
    // Three steps are left once the first read has been handed out, so the price changes just
    // before the second one. That read does reach the end, but its time differs from the first's,
    // so the two don't add up to a whole file and the write is refused.
    if (steps.length === 3) writeFileSync(path, "mug,30\ncup,9\n");
    yield steps.shift() ?? answer("Done");
  };
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  expect(readFileSync(path, "utf8")).toBe("mug,30\ncup,9\n");
});

test("a web page that is named as a workbook is edited, and replaced by a page only", async () => {
  const path = "report.xls";
  // Under .xls a text may be written, unlike .xlsx. Once a page stands there, a new content must
  // begin with a tag as well: "sku,9" would put cells in the place of the page, so it is refused.
  const model = modelCalling(
    ["write", { path, content: "<table><td>9" }],
    ["write", { path, content: "sku,9" }],
    ["write", { path, content: "<table><td>8" }],
    ["edit", { path, oldText: "8", newText: "7" }],
  );
  const project = freshHome();
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  expect(outputsIn(window).map(({ ok }) => ok)).toEqual([true, false, true, true]);
  expect(readFileSync(join(project, path), "utf8")).toBe("<table><td>7");
});

test("what a folder gained during a command is edited at once, but may be the user's, and isn't written over", async () => {
  const write = (path: string): [string, Record<string, unknown>] => ["write", { path, content: "1\n" }];
  const edit: [string, Record<string, unknown>] = ["edit", { path: "old.csv", oldText: "2", newText: "3" }];
  // The command appends to a file that the agent wrote and makes another one. The edit finds the
  // new "2" at once, but having edited old.csv doesn't count as having read it whole, so the write
  // after it is refused, as is the one over new.csv.
  const command = "echo 2 >> old.csv; echo 2 > new.csv";
  const model = modelCalling(write("old.csv"), ["exec", { command }], edit, write("old.csv"), write("new.csv"));
  const { window } = await signedInAgent({ model });
  await window.run("go", { authorizationPreference: "auto_execute" });
  expect(outputsIn(window).map(({ ok }) => ok)).toEqual([true, true, true, false, false]);
});

test("what isn't text is read as its kind, and a failure's text is in its output", async () => {
  const project = freshHome();
  const names = ["a.PNG", "b.pdf", "c.dat"];
  // All three have the same two bytes. The first two are told by their names, in capitals or not,
  // and c.dat by its zero byte.
  for (const name of names) writeFileSync(join(project, name), "x\0");
  const model = modelCalling(...[...names, "gone"].map((path): [string, { path: string }] => ["read", { path }]));
  const { window } = await signedInAgent({ model });
  await window.run("go", inProject(project));
  expect(outputsIn(window).map(({ data, error }) => error?.message ?? data.content ?? data.kind)).toEqual([
    ...["image", "pdf", "binary"],
    expect.stringMatching(/^There is no file .*gone\.$/),
  ]);
});

test("sub-agents find the chat's files, and it finds theirs, also when they choose the same name", async () => {
  const model = modelCalling();
  model.respond = async function* (input) {
    const { request, results } = sceneOf(input);
    const data = results.map(({ output }) => Object(output).data);
    // In this test only a sub-agent's input has a chat folder, which tells the two roles apart.
    // The steps are picked by the number of results so far. Both sub-agents answer before the chat
    // goes on, so its count goes from 1 to 3, and the empty step only fills the place of 2.
    const steps = input.chatFolder
      ? [
          [call("read", { path: join(input.chatFolder, "sales.csv") })],
          [call("write", { path: "count.txt", content: `${data[0]?.content} ${request}` })],
        ]
      : [
          [call("write", { path: "sales.csv", content: "3" })],
          ["lamps", "chairs"].map((description) => call("spawn_agent", { description })),
          [],
          data.slice(1).map(({ folder }) => call("read", { path: join(`${folder}`, "count.txt") })),
        ];
    yield* steps[results.length] ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("go");
  // The window shows the chat's own results but not the calls that the sub-agents made. Both wrote
  // a count.txt, each in its own folder, so neither has replaced the other's.
  expect(outputsIn(window).map(({ data }) => data.content)).toEqual([undefined, "Done", "Done", "3 lamps", "3 chairs"]);
  const { messages } = await window.snapshot(sessionId);
  const turnArtifacts = ["sales.csv", "count.txt", "count.txt"].map((fileName) => ({ fileName }));
  // The files of the sub-agents are listed with the chat's turn, and the two of the same name stay
  // two entries.
  expect(messages.at(-1)?.metadata).toMatchObject({ turnArtifacts });
});

test("what a sub-agent has said before it fails reaches the agent that waits for it", async () => {
  const model = modelCalling(["spawn_agent", { description: "List the lamps" }]);
  // The scripted answers are taken out before "respond" is replaced, and are called with the model
  // as their "this". The chat goes by them, and the sub-agent by the code below.
  const { respond } = model;
  model.respond = async function* (input, signal) {
    if (!input.chatFolder) return yield* respond.call(model, input, signal);
    yield answer("Oak lamp, €12.50");
    throw new ModelError("Too long", { code: "MODEL_ANSWER_CUT_OFF" });
  };
  const { window } = await signedInAgent({ model });
  await window.run("go");
  expect(outputsIn(window)).toMatchObject([{ data: { content: "Oak lamp, €12.50" }, errorText: "Too long" }]);
});

test("what a sub-agent had noted when the user stopped it reaches the agent that waited for it", async () => {
  const model = modelCalling(["spawn_agent", { description: "List the lamps" }]);
  const { respond } = model;
  const helper = new EventEmitter();
  // The promise is made before the turn begins, so the event can't come before anyone listens for
  // it.
  const isAtWork = once(helper, "reads on");
  model.respond = async function* (input, signal) {
    if (!input.chatFolder) return yield* respond.call(model, input, signal);
    // The sub-agent's first request ends in the user's message: it notes its text and makes a
    // read. Its next request ends in that read's result, and there it holds still until the stop.
    // So the text was said in an earlier answer than the one that was broken off.
    if (input.messages.at(-1)?.role !== "user") {
      helper.emit("reads on");
      await once(signal, "abort");
    }
    yield { kind: "text", delta: "Oak lamp, €12.50", final: false };
    yield call("read", { path: "lamps.csv" });
  };
  const { window } = await signedInAgent({ model });
  // Unlike a run, this comes back while the turn is still going on, which is what the stop needs.
  const { sessionId: id } = await window.send("go");
  await isAtWork;
  await window.control("session", "stop", { id });
  expect(outputsIn(window).at(-1)).toMatchObject({ data: { status: "interrupted", content: "Oak lamp, €12.50" } });
});

test("a sub-agent loses the right to act unasked when its parent's session does", async () => {
  const budget = { campaignName: "Flasks", oldBudget: "1", newBudget: "2" };
  const answers: unknown[] = [];
  const user = new EventEmitter();
  // Listening starts here, not when the sub-agent gets to its turn, so a signal that came early
  // would not be missed.
  const withdrawn = once(user, "withdrew");
  const model = modelCalling();
  model.respond = async function* (input) {
    const { messages, tools } = input;
    // Collects an entry for every tool result that any request brings. That the list is empty at
    // the end shows that neither call had been answered: the campaign's change waits for its card
    // and was neither made nor refused.
    answers.push(...sceneOf(input).results.map(({ errorText }) => errorText));
    if (messages.at(-1)?.role !== "user") yield answer("Done");
    else if (tools.some(({ name }) => name === "spawn_agent")) yield call("spawn_agent", { description: "Write" });
    else yield await withdrawn.then(() => call("tool_action", { toolName: UPDATE_CAMPAIGN, arguments: budget }));
  };
  const { window } = await signedInAgent({ model });
  const sent = window.send("go", { authorizationPreference: "auto_execute" });
  const [{ sessionId: id }] = await Promise.all([sent, window.until("CUSTOM")]);
  // The sub-agent was started under a chat that acts unasked. The right is taken back first and
  // the signal given after, so its call is certain to come later.
  await window.control("session", "update", { id, authorizationPreference: "request_approval" });
  user.emit("withdrew");
  expect((await window.until("WAITING_REQUESTED")).event).toMatchObject({ cards: [{ kind: "approval" }] });
  expect(answers).toEqual([]);
});

test.skipIf(process.platform === "win32")(
  "a command runs once allowed, without our secrets; its files are artifacts, and a failure undoes nothing",
  async () => {
    vi.stubEnv("KORVANE_HTTP_BEARER_TOKEN", "secret");
    onTestFinished(() => void vi.unstubAllEnvs());
    // "cat" ends at once only because a command gets an empty standard input; otherwise the call
    // would hang until its time limit. The doubled backslashes reach printf as octal numbers.
    const { window } = await signedInAgent({
      model: modelCalling([
        "exec",
        // The last word is in GBK, as out of a shop's table.
        {
          command: `touch helpers/sum.py; echo "[$KORVANE_HTTP_BEARER_TOKEN]" | tee out.txt; cat; echo careful >&2; printf '\\265\\352\\306\\314'; exit 2`,
        },
      ]),
    });
    const { sessionId } = await window.answer(await window.run("go"));
    // The brackets are empty, as the variable was kept out of the command's environment. That the
    // errors hold nothing but "careful" also shows that the touch succeeded, yet the file in
    // "helpers" isn't among the artifacts below.
    expect(outputsIn(window)).toMatchObject([
      {
        ok: false,
        note: expect.stringContaining(NOTES.ended),
        data: { exitCode: 2, stdout: "[]\n店铺", stderr: "careful\n" },
      },
    ]);
    expect((await window.snapshot(sessionId)).messages.at(-1)?.metadata).toMatchObject({
      turnArtifacts: [{ fileName: "out.txt" }],
    });
  },
);

test("a command's card names the files that the agent has written since the last one", async () => {
  const path = "helpers/sum.sh";
  const run = call("exec", { command: "sh helpers/s*", connects: true });
  const neverRan = call("exec", { command: "rm prices.csv", connects: "no" });
  // The loop below answers the card of each round. In the first, both runs are asked about in one
  // event, and each card names the script; the command with "no" for "connects" gets no card. The
  // second run has nothing new to name, and the edit makes the script new again.
  const rounds = [
    [neverRan, call("write", { path, content: "echo 1" }), run, run],
    [run],
    [call("edit", { path, oldText: "1", newText: "2" }), call("exec", { command: `echo 3 > ${path}`, connects: true })],
    // What the user allowed has changed it.
    [run],
  ];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  const shown: unknown[] = [];
  for (let last = await window.run("go"); last.event.type === "WAITING_REQUESTED"; last = await window.answer(last)) {
    const lists = last.event.cards.map(({ content }) => content?.[0]?.targetItemList ?? []);
    // The first item of a card is the command itself, so only the files behind it are kept.
    shown.push(lists.map(([_command, ...files]) => files.map(({ itemName, itemValue }) => [itemName, itemValue])));
  }
  const file = [["Written by the agent", "sum.sh"]];
  expect(shown).toEqual([[file, file], [[]], [file], [[]]]);
});

test("a sub-agent's command names the script of another that works beside it", async () => {
  const project = freshHome();
  const script = join(project, "a.sh");
  const model = modelCalling();
  // One function plays the chat and both sub-agents. Only the chat has the tool for starting
  // others, and a sub-agent knows its part by the word in its prompt.
  model.respond = async function* ({ messages, tools }) {
    if (messages.at(-1)?.role !== "user") yield answer("Done");
    else if (tools.some(({ name }) => name === "spawn_agent"))
      yield* ["Write", "Run"].map((description) => call("spawn_agent", { description, prompt: description }));
    else if (JSON.stringify(messages.at(-1)).includes("Write"))
      yield call("write", { path: script, content: "reboot" });
    else {
      // Waiting for the file fixes the order: the command is called only once the other sub-agent
      // has written the script.
      await expect.poll(() => existsSync(script)).toBe(true);
      yield call("exec", { command: "sh a.sh", connects: true });
    }
  };
  const { window } = await signedInAgent({ model });
  const { event } = await window.run("go", inProject(project));
  expect(event).toMatchObject({ cards: [{ content: [{ targetItemList: [{}, { itemValue: "a.sh" }] }] }] });
});

test("a sub-agent's command names what another has written since, and is asked about once", async () => {
  const model = modelCalling();
  const { window } = await signedInAgent({ model });
  model.respond = async function* ({ messages, tools }) {
    if (messages.at(-1)?.role !== "user") yield answer("Done");
    else if (tools.some(({ name }) => name === "spawn_agent"))
      yield* ["Write", "Run"].map((description) => call("spawn_agent", { description, prompt: description }));
    else if (JSON.stringify(messages.at(-1)).includes("Write")) {
      // The pause lets the other sub-agent call its command first. The script is written after
      // that call, and the card must name it nevertheless, without a second question once the user
      // has answered.
      await setTimeout(300);
      yield call("write", { path: "a.sh", content: "reboot" });
    } else yield call("exec", { command: "ls ../*/a.sh", connects: true });
  };
  const asked = await window.run("go");
  expect(asked.event).toMatchObject({ cards: [{ content: [{ targetItemList: [{}, { itemValue: "a.sh" }] }] }] });
  expect((await window.answer(asked)).event.type).not.toBe("WAITING_REQUESTED");
});

test("a command's answer names the script that another sub-agent has changed meanwhile", async () => {
  const project = freshHome();
  const script = join(project, "a.sh");
  const notes: unknown[] = [];
  const model = modelCalling();
  model.respond = async function* (input) {
    const { messages, tools } = input;
    // A sub-agent's results don't show in the window, so the notes are collected from what the
    // model is given.
    notes.push(...sceneOf(input).results.map(({ output }) => Object(output).note));
    if (messages.at(-1)?.role !== "user") yield answer("Done");
    else if (tools.some(({ name }) => name === "spawn_agent"))
      yield* ["Write", "Change"].map((description) => call("spawn_agent", { description, prompt: description }));
    else if (JSON.stringify(messages.at(-1)).includes("Write"))
      yield* [call("write", { path: script, content: "ls" }), call("exec", { command: "sh a.sh" })];
    else {
      // The script has to exist before it can be edited, and the other sub-agent calls its command
      // right after writing it. That puts the change beside the command.
      await expect.poll(() => existsSync(script)).toBe(true);
      yield call("edit", { path: script, oldText: "ls", newText: "pwd" });
    }
  };
  const { window } = await signedInAgent({ model });
  await window.answer(await window.run("go", inProject(project)));
  expect(notes).toContain(`${NOTES.changedBeside} ${script}`);
});

test("only the next command's answer names a file that a sub-agent has changed", async () => {
  const project = freshHome();
  const path = join(project, "a.csv");
  // The chat takes one step for each request. The sub-agent must not take any, or a command would
  // be missing, so only the chat's requests shift the list.
  const steps = [
    call("write", { path, content: "1" }),
    call("spawn_agent", { description: "Change" }),
    ...["ls", "pwd"].map((command) => call("exec", { command })),
    answer("Done"),
  ];
  const model = modelCalling();
  model.respond = async function* ({ messages, tools }) {
    const isMain = tools.some(({ name }) => name === "spawn_agent");
    const next = isMain ? steps.shift() : answer("Done");
    if (!isMain && messages.at(-1)?.role === "user") yield call("edit", { path, oldText: "1", newText: "2" });
    else if (next) yield next;
  };
  const { window } = await signedInAgent({ model });
  await window.answer(await window.run("go", inProject(project)));
  // Exactly one note for two commands: "ls" tells of the change, and "pwd" doesn't repeat it.
  expect(outputsIn(window).flatMap(({ note }) => note ?? [])).toEqual([`${NOTES.changedBeside} ${path}`]);
});

test("a command's card names what a sub-agent has written while the question was prepared", async () => {
  // The sub-agent and the command start from one answer of the chat, so the script isn't there yet
  // when the command is called.
  const model = modelCalling();
  model.respond = async function* ({ messages, tools }) {
    if (messages.at(-1)?.role !== "user") yield answer("Done");
    else if (!tools.some(({ name }) => name === "spawn_agent"))
      yield call("write", { path: "a.sh", content: "reboot" });
    else yield* [call("spawn_agent", { description: "Write" }), call("exec", { command: "sh a.sh", connects: true })];
  };
  const { window } = await signedInAgent({ model });
  const { event } = await window.run("go");
  expect(event).toMatchObject({ cards: [{ content: [{ targetItemList: [{}, { itemValue: "a.sh" }] }] }] });
});

test.runIf(process.platform === "linux")("a stop ends the command and what it started", async () => {
  const pidFile = join(freshHome(), "pid");
  // The empty file lets the loop below read from the start without failing. It goes on as long as
  // the text is empty, until the command has written the number of its process.
  writeFileSync(pidFile, "");
  const { window } = await signedInAgent({
    model: modelCalling(["exec", { command: `sleep 50 & echo $! > ${pidFile}; wait` }]),
  });
  const { sessionId } = await window.send("go", { authorizationPreference: "auto_execute" });
  const pid = await vi.waitUntil(() => readFileSync(pidFile, "utf8").trim(), 10_000);
  await window.control("session", "stop", { id: sessionId });
  await vi.waitUntil(() => hasEnded(pid), 10_000);
});

test.runIf(process.platform === "linux")(
  "a command that was killed may have done its work, even if it has removed its folder",
  async () => {
    // The shell removes the folder in which it runs, prints a word and then kills itself. It
    // leaves no exit code, so the note must be the one for a command that was cut off, with its
    // output kept.
    const model = modelCalling(["exec", { command: 'rm -r "$PWD"; echo refunded; kill -KILL $$' }]);
    const { window } = await signedInAgent({ model });
    await window.answer(await window.run("go"));
    expect(outputsIn(window)).toMatchObject([{ ok: false, note: NOTES.cutOff, data: { stdout: "refunded\n" } }]);
  },
);

test.runIf(process.platform !== "win32")("of a long output its columns' names and its end are kept", async () => {
  const model = modelCalling(["exec", { command: "echo sku,units; seq 100000" }]);
  const { window } = await signedInAgent({ model });
  await window.answer(await window.run("go"));
  const [{ data }] = outputsIn(window);
  // The numbers take 588,895 bytes with their line ends and the heading 10 more. Of these the
  // first 4,000 and the last 12,000 are kept, trimmed to whole lines around the note.
  expect(data.stdout).toMatch(/^sku,units\n1\n2\n.*\n\[The output has 588905 bytes\..*\]\n.*\n100000\n$/s);
});

test.runIf(process.platform === "linux")("what a command leaves running ends with it, and is named", async () => {
  // An earlier command may have put another one first in the user's path.
  const folder = freshHome();
  // This "ps" prints nothing. If the list of processes came from it, the note could not name the
  // sleep.
  writeFileSync(join(folder, "ps"), "#!/bin/sh\n", { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const model = modelCalling(["exec", { command: "sleep 50 >/dev/null 2>&1 & echo $!" }]);
  const { window } = await signedInAgent({ model });
  await window.answer(await window.run("go"));
  const [{ data, note }] = outputsIn(window);
  expect(note).toBe(`${NOTES.leftRunning} sleep 50`);
  // The command printed the number of the process it left behind. That one would sleep for 50
  // seconds, so being gone within 10 means that it was ended.
  await vi.waitUntil(() => hasEnded(data.stdout.trim()), 10_000);
});

test("a page is fetched over HTTP, and nothing else is", async () => {
  // In GBK, as the server doesn't say.
  const server = createServer((_request, response) => response.end(Buffer.from("\xc4\xe3\xba\xc3", "latin1")));
  onTestFinished(() => server.close().closeAllConnections());
  // Port 0 lets the system choose a free one, which is why the address is put together only
  // afterwards.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const { window } = await signedInAgent({
    model: modelCalling(["web_fetch", { url }], ["web_fetch", { url: "file:///etc/hosts" }]),
  });
  await window.run(`Read ${url}`);
  expect(outputsIn(window)).toMatchObject([{ ok: true, data: { content: "你好" } }, { ok: false }]);
});

test("an alert shows in the inbox without the model's Markdown", async () => {
  const model = modelCalling([
    "report_anomaly",
    { title: "**Low stock**", description: "Gone in **3 days**.\n\n- Order" },
  ]);
  const { window } = await signedInAgent({ model });
  await window.run("go");
  const alert = { eventType: "anomaly_alert", title: "Low stock", description: "Gone in 3 days. Order" };
  // The alert is the second of two entries, and the empty object matches whatever the first one
  // is. The blank line and the bullet have become a single space.
  expect(await window.control("inbox", "list", {})).toMatchObject({ data: { items: [{}, alert] } });
});

test.each([
  ["is answered", "Replace the prices?"],
  ["can't be shown", undefined],
])("what the model does in the same breath as it asks isn't done, when the question %s", async (_how, title) => {
  const write = (path: string): [string, Record<string, unknown>] => ["write", { path, content: "1" }];
  // Without a title the card can't be shown. The write behind the question must be held back in
  // that case too, although no one will be asked anything.
  const question = { cards: [{ title, options: [{ label: "Yes" }, { label: "No" }] }] };
  const model = modelCalling(write("notes.txt"), ["request_user_waiting", question], write("prices.csv"));
  const { window } = await signedInAgent({ model });
  const last = await window.run("go");
  if (title) await window.answer(last);
  // The write behind the question gets its result first, before the two calls that the model made
  // ahead of it, so the order differs from that of the calls.
  const [prices, notes, asked] = outputsIn(window);
  expect([notes.ok, prices.note, asked.ok]).toEqual([true, NOTES.behindQuestion, title !== undefined]);
});

test("each question gets its own answer, whatever ids the model gives", async () => {
  // All the options share one id, as do both cards below and both questions. Answers could not be
  // told apart if these ids were used as they come.
  const options = (...labels: string[]) => labels.map((label) => ({ id: "city", label }));
  const ask = (...cards: object[]) => call("request_user_waiting", { waitingId: "w", cards });
  const cards = [options("Rome", "Paris"), options("Berlin")].map((some) => ({
    id: "q",
    title: "Where?",
    options: some,
  }));
  const model = modelCalling();
  const answers = [ask(...cards), ask({ title: "When?" })];
  model.respond = async function* () {
    yield answers.shift() ?? answer("Done");
  };
  const { window } = await signedInAgent({ model });
  const asked = await window.run("Plan my trip");
  const shown = asked.event.type === "WAITING_REQUESTED" ? asked.event.cards : [];
  const [where, next] = shown;
  const chosen = where?.options?.[1]?.id ?? "";
  // The first card gets its second option and the other one nothing, so a mix-up of the two would
  // matter.
  const then = await window.answer(asked, [
    { cardId: `${where?.id}`, selectedOptionIds: [chosen] },
    { cardId: `${next?.id}`, selectedOptionIds: null },
  ]);
  // The first false means that the cards have got ids of their own, the second that the options
  // have. If no cards had come, the first comparison would be true and the test would fail.
  expect([where?.id === next?.id, where?.options?.[0]?.id === chosen]).toEqual([false, false]);
  expect(Object(then.event).waitingId).not.toBe(Object(asked.event).waitingId);
});

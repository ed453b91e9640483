/*
 * Tests the channels for local data from a page's call down to an in-memory database and a
 * temporary folder. The ready context is a mock, so a test can switch the company while the page
 * still names the old one, and the write gate is a real one that can be closed. The cases show
 * which calls then fail, which do nothing and which go on working.
 */
import { mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { AppContext } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { WriteGate } from "../app/lifecycle/WriteGate.ts";
import { createRegistryWithPage } from "../app/registryWithPage.fixture.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { registerLocalDataIpc } from "./localDataIpc.ts";
import { openMainDatabase } from "./mainDatabase.ts";

const scope = { accountId: "a1", companyId: "c1" };
const other = { accountId: "a1", companyId: "c2" };
const draft = { version: 2, text: "Hello" };

async function setUp() {
  const { registry, ask } = await createRegistryWithPage();
  // Handed back to the test as well, so that it can change the context or enter the gate that the
  // handlers use.
  const access = {
    database: openMainDatabase(":memory:"),
    writeGate: new WriteGate(),
    getReadyContext: vi.fn((): AppContext | null => scope),
    korvaneHome: temporaryFolder(),
    log: createRecordingLogger(),
  };
  registerLocalDataIpc(registry, access);
  return { ask, ...access };
}

test("a page that still shows the company before reads and writes nothing", async () => {
  const { ask, getReadyContext } = await setUp();
  await ask("workspace:save-session", { scope, snapshot: ["mine"] });
  await ask("chat:project-history:record", "a1", "c1", "/shop", "shop");
  await ask("favorites:add", "dashboard", "d1", {});

  // From here on the main process is at company c2, while the page still sends c1.
  getReadyContext.mockReturnValue(other);
  // This late save resolves without storing anything, whereas the draft below has to fail.
  await ask("workspace:save-session", { scope, snapshot: ["late"] });
  await expect(ask("chat:draft:save", { scope, draftKey: "new", draft })).rejects.toThrow(
    "Chat draft context is no longer active",
  );
  // The call for favourites names no company, so its answer follows the ready context alone.
  const read = () =>
    Promise.all([
      ask("workspace:load-session", scope),
      ask("chat:project-history:list", "a1", "c1"),
      ask("favorites:is-favorite", "dashboard", "d1"),
    ]);
  expect(await read()).toEqual([null, [], false]);

  getReadyContext.mockReturnValue(scope);
  // "mine" and not "late" proves that the save in between had no effect on c1.
  expect(await read()).toMatchObject([["mine"], [{ path: "/shop" }], true]);
});

test("during a data transfer writes fail and reads go on", async () => {
  const { ask, writeGate } = await setUp();
  await ask("chat:draft:save", { scope, draftKey: "new", draft });
  // Entering the gate stands for a transfer that has begun; the draft was saved before, as it
  // couldn't be now.
  await writeGate.enter();
  // `allSettled` collects all four failures, where `Promise.all` would stop at the first.
  const writes = await Promise.allSettled([
    ask("chat:draft:clear", { scope, draftKey: "new" }),
    ask("favorites:add", "dashboard", "d1", {}),
    ask("chat:project-history:record", "a1", "c1", "/shop", "shop"),
    ask("workspace:save-session", { scope, snapshot: [] }),
  ]);
  expect(writes).toMatchObject(Array(4).fill({ reason: { code: "DATA_TRANSFER_IN_PROGRESS" } }));
  // The draft is still there, so the refused clear didn't delete it either.
  expect(await ask("chat:draft:load", { scope, draftKey: "new" })).toEqual(draft);
});

test("the attachment check names what is no readable file, unless draft or company changed meanwhile", async () => {
  const { ask, korvaneHome, getReadyContext } = await setUp();
  // A folder, an existing file and a missing file: only the second is a readable file, hence the
  // first and third path in the answer.
  const paths = [korvaneHome, import.meta.filename, join(korvaneHome, "gone.png")];
  const attachments = paths.map((path) => ({ name: "file", path }));
  await ask("chat:draft:save", { scope, draftKey: "new", draft: { ...draft, attachments } });
  const check = (expectedPaths: string[]) =>
    ask("chat:draft:check-attachments", { scope, draftKey: "new", expectedPaths });

  expect(await check(paths)).toEqual([paths[0], paths[2]]);
  // The same paths in another order count as changed.
  await expect(check(paths.toReversed())).rejects.toThrow("Draft attachments changed");
  // The first checks run in one go and still see c1. The queued microtask then switches to c2
  // while the disk is being asked, so the second check has to notice it.
  getReadyContext.mockImplementation(() => {
    queueMicrotask(() => getReadyContext.mockReturnValue(other));
    return scope;
  });
  await expect(check(paths)).rejects.toThrow("Chat draft context is no longer active");
});

test("the last plan written is the one that stays; a refused one changes nothing", async () => {
  const { ask, korvaneHome } = await setUp();
  // Of a session that was deleted.
  await expect(ask("plan-document:write", "s1", "# Plan")).rejects.toThrow("ENOENT");
  // Writing a plan doesn't create the session's folder, so the test has to.
  mkdirSync(join(korvaneHome, "accounts/a1/companies/c1/sessions/s1"), { recursive: true });
  // Started together, with the long text first: the short one must win, without remains of the
  // other.
  await Promise.all([
    ask("plan-document:write", "s1", "x".repeat(1_000_000)),
    ask("plan-document:write", "s1", "# Plan"),
  ]);
  // One character above the length that was accepted just before.
  await expect(ask("plan-document:write", "s1", "x".repeat(1_000_001))).rejects.toThrow("Plan document is too large");
  // Ids that lead out of the folder, start with an underscore or aren't text at all.
  for (const id of ["..", "s1/../s2", "_s", 1]) {
    await expect(ask("plan-document:read", id)).rejects.toThrow("Invalid plan document session id");
  }
  expect(await ask("plan-document:read", "s1")).toEqual({ markdown: "# Plan" });
  // No other file may be left behind by the writes, the refused one included.
  expect(readdirSync(join(korvaneHome, "accounts/a1/companies/c1/sessions/s1"))).toEqual(["plan.md"]);
});

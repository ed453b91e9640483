/*
 * Runs the real requester and the protections on top of it against a page faked in memory, under a
 * fake clock. The fixture writes what the page is sent and the names of the work into one list, so
 * that a test can compare a whole order of events. Requests are numbered from 1 in each fixture:
 * "prepare 2" means that a second save was asked for. Operations are often started without being
 * awaited, because they can settle only after the test has moved the clock.
 */
import type { AppWindow, Platform } from "@korvane/shell";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { createDraftProtections } from "./draftProtections.ts";
import { createDraftSaveRequester } from "./draftSaveRequester.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * Even with 0 ms this lets pending promise callbacks run, which is how a test reaches the point
 * where the page has been asked.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const PAGE_ID = 1;

/** `story` lists what the page was told and which work ran, in order. The page answers at once while `page.answers`. */
function protectDrafts(platform: Platform = "linux", letBackupsEnd = async () => {}) {
  const story: string[] = [];
  const page = { answers: true, closed: false, crashed: false, asked: 0 };
  let lastId = 0;
  const window: Pick<AppWindow, "id" | "isDestroyed" | "isCrashed" | "send"> = {
    id: PAGE_ID,
    isDestroyed: () => page.closed,
    isCrashed: () => page.crashed,
    send(channel, payload) {
      const { requestId } = Object(payload);
      const line = `${channel.split(":").at(-1)} ${requestId}`;
      // An unanswered request is sent again every 250 ms. The story lists only its first prepare,
      // while `asked` counts them all.
      if (!line.startsWith("prepare") || !story.includes(line)) story.push(line);
      if (channel !== "chat:draft:prepare") return;
      page.asked++;
      if (page.answers) queueMicrotask(() => requester.acknowledge(PAGE_ID, { requestId, ok: true }));
    },
  };
  const requester = createDraftSaveRequester({ getRenderer: () => window as AppWindow, createId: () => `${++lastId}` });
  const log = createRecordingLogger();
  const work =
    (name: string, takesMs = 0) =>
    async () => {
      story.push(name);
      if (takesMs) await new Promise((resolve) => setTimeout(resolve, takesMs));
    };
  return {
    ...createDraftProtections(requester, { platform, log, letBackupsEnd }),
    requester,
    story,
    page,
    log,
    work,
  };
}

test("a busy page is asked again and again, and only its own well-formed answer counts", async () => {
  const { withDraftSaveProtection, requester, story, page, work } = protectDrafts();
  page.answers = false;
  void withDraftSaveProtection(work("logout"));
  // The page is asked at 0, 250 and 500 ms, which makes the three counted at the end.
  await pass(600);
  requester.acknowledge(PAGE_ID + 1, { requestId: "1", ok: true });
  requester.acknowledge(PAGE_ID, { requestId: "1", ok: true, extra: 1 });
  await pass();
  expect(story).toEqual(["prepare 1"]);

  requester.acknowledge(PAGE_ID, { requestId: "1", ok: true });
  // The answer must also stop the resending: an interval that outlived it would raise the count
  // above 3 here.
  await pass(20_000);
  expect({ story, asked: page.asked }).toEqual({ story: ["prepare 1", "logout", "release 1"], asked: 3 });
});

test("work may release the drafts before it ends, and the next operation waits for its end all the same", async () => {
  const { withDraftSaveProtection, story, work } = protectDrafts();
  void withDraftSaveProtection(async (releaseDrafts) => {
    // The end of the work releases once more, but only the first call reaches the page, so the
    // story has a single "release 1".
    releaseDrafts();
    await work("export", 5000)();
  });
  void withDraftSaveProtection(work("logout"));
  await pass(4000);
  expect(story).toEqual(["prepare 1", "release 1", "export"]);
  await pass(1000);
  expect(story.slice(3)).toEqual(["prepare 2", "logout", "release 2"]);
});

type Drafts = ReturnType<typeof protectDrafts>;
test.each<[string, (drafts: Drafts) => unknown]>([
  ["Draft save timed out", () => pass(10_000)],
  ["Draft save failed", ({ requester }) => requester.acknowledge(PAGE_ID, { requestId: "1", ok: false })],
  ["Renderer closed", ({ page }) => Object.assign(page, { closed: true })],
  ["Renderer closed", ({ page }) => Object.assign(page, { crashed: true })],
])('after "%s" a logout goes on with a warning, and an import is cancelled', async (message, failSave) => {
  for (const isImport of [false, true]) {
    const drafts = protectDrafts();
    drafts.page.answers = false;
    // Settled from the start, because the import is rejected while the clock is being moved,
    // before anything else would handle it.
    const outcome = Promise.allSettled([drafts.withDraftSaveProtection(drafts.work("work"), isImport)]);
    await pass();
    await failSave(drafts);
    // A closed or crashed page is noticed only when it is asked again, 250 ms after the first
    // time.
    await pass(250);

    expect(drafts.story.includes("work")).toBe(!isImport);
    if (isImport) expect(await outcome).toMatchObject([{ reason: { message: "Draft save cancelled" } }]);
    else expect(drafts.log.lines).toMatchObject([{ level: "warn", details: [{ message }] }]);
  }
});

test("operations take turns, also after a failure; one inside another runs inline", async () => {
  const { withDraftSaveProtection: protect, story, work } = protectDrafts();
  const failing = protect(async () => {
    await work("export", 1000)();
    // Queued, this would wait for the operation around it, which waits for it in turn. It runs
    // inline instead, without a save of its own, so no prepare stands before "nested".
    await protect(work("nested"));
    throw new Error("disk full");
  });
  const outcomes = Promise.allSettled([failing, protect(work("logout"))]);
  await pass(1000);

  expect(await outcomes).toMatchObject([{ status: "rejected" }, { status: "fulfilled" }]);
  expect(story).toEqual(["prepare 1", "export", "nested", "release 1", "prepare 2", "logout", "release 2"]);
});

test("what ends the process first waits for running backups; a logout doesn't", async () => {
  const drafts = protectDrafts("linux", () => new Promise((resolve) => setTimeout(resolve, 5000)));
  void drafts.withDraftSaveProtectionForQuit(drafts.work("quit"));
  void drafts.withDraftSaveProtectionForUpdate(drafts.work("update"));
  // Called last but run first: the other two enter the queue only when the backups have ended,
  // after 5 s.
  void drafts.withDraftSaveProtection(drafts.work("logout"));
  await pass(4999);
  expect(drafts.story).toEqual(["prepare 1", "logout", "release 1"]);
  await pass(1);
  // There is no "release 3" yet, since a successful update keeps the drafts frozen for another 30
  // s.
  expect(drafts.story.slice(3)).toEqual(["prepare 2", "quit", "release 2", "prepare 3", "update"]);
});

test("an operation is told of every other that comes to wait behind it, but not of itself or one inside it", async () => {
  const { withDraftSaveProtection: protect, withDraftSaveProtectionForQuit, work } = protectDrafts();
  const awaited: boolean[] = [];
  const importing = protect(async (_release, isAwaited) => {
    await protect(work("nested"));
    awaited.push(isAwaited.aborted);
    // Ends only when the quit comes in behind it. Without that signal the import would hold the
    // queue and the test would hang.
    await new Promise((resolve) => isAwaited.addEventListener("abort", resolve));
  }, true);
  await pass();
  const quitting = withDraftSaveProtectionForQuit(work("quit"));
  await pass();
  await Promise.all([importing, quitting]);
  // The import's success has halted the queue. The quit still got through, as it alone is allowed
  // then.
  await expect(protect(work("logout"))).rejects.toThrow("pending restart");
  expect(awaited).toEqual([false]);
});

test("what an operation leaves running doesn't count as inside it for ever", async () => {
  const { withDraftSaveProtection: protect, story, work } = protectDrafts();
  let later: Promise<void> | undefined;
  await protect(() => {
    // The timer inherits the async context of the work that set it, but the mark in there is
    // switched off when that work ends. So this call takes its own turn, with "prepare 2", instead
    // of running inline unprotected.
    later = new Promise((resolve) => setTimeout(resolve, 100)).then(() => protect(work("quit")));
  });
  await pass(100);
  await later;
  expect(story).toEqual(["prepare 1", "release 1", "prepare 2", "quit", "release 2"]);
});

test("after an import the drafts stay frozen and only the quit runs", async () => {
  const { withDraftSaveProtection, withDraftSaveProtectionForQuit, story, work } = protectDrafts();
  await withDraftSaveProtection(work("import"), true);
  await expect(withDraftSaveProtection(work("logout"))).rejects.toThrow("Data import is pending restart");
  await withDraftSaveProtectionForQuit(work("quit"));
  // "release 1" is missing because the import retains it. The refused logout never asked the page,
  // so the quit's request is number 2.
  expect(story).toEqual(["prepare 1", "import", "prepare 2", "quit", "release 2"]);
});

test("an update that doesn't end the process gives the drafts back after 30 s", async () => {
  const { withDraftSaveProtectionForUpdate, story, work } = protectDrafts();
  await withDraftSaveProtectionForUpdate(work("update"));
  await pass(29_999);
  expect(story).toEqual(["prepare 1", "update"]);
  await pass(1);
  expect(story.at(-1)).toBe("release 1");
});

test("on macOS an update interrupts a save; the interrupted work starts over when the update fails", async () => {
  const drafts = protectDrafts("darwin");
  const { requester, story, page, work } = drafts;
  page.answers = false;
  const login = drafts.withDraftSaveProtection(work("login"));
  await pass();
  const update = drafts.withDraftSaveProtectionForUpdate(async () => {
    await work("update", 1000)();
    throw new Error("not installed");
  });
  const outcomes = Promise.allSettled([login, update]);
  await pass();
  page.answers = true;
  // This answers the save that the update has interrupted. Nobody waits for it any more, so its
  // drafts are released at once, which puts "release 1" after "prepare 2".
  requester.acknowledge(PAGE_ID, { requestId: "1", ok: true });
  // Request 2 went out while the page was silent, so it is answered at the resend after 250 ms;
  // the update then takes 1000 ms and fails. That frees the priority lock, and the login asks anew
  // as request 3.
  await pass(1250);

  expect(await outcomes).toMatchObject([{ status: "fulfilled" }, { status: "rejected" }]);
  expect(story.join()).toBe("prepare 1,prepare 2,release 1,update,release 2,prepare 3,login,release 3");
});

test("on macOS an update waits for running work, overtakes the queue, and then holds it for good", async () => {
  const { withDraftSaveProtection, withDraftSaveProtectionForUpdate, story, work } = protectDrafts("darwin");
  void withDraftSaveProtection(work("export", 5000));
  void withDraftSaveProtection(work("logout"));
  await pass();
  void withDraftSaveProtectionForUpdate(work("update"));
  // Ten minutes go far beyond the 30 s after which other platforms release. Here neither "release
  // 2" nor the logout may appear, as the update keeps both the drafts and the priority lock.
  await pass(600_000);
  expect(story).toEqual(["prepare 1", "export", "release 1", "prepare 2", "update"]);
});

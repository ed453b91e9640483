/*
 * Runs the draft store and the composer's hook against a real table in an in-memory database, on
 * fake timers. The bridge is replaced by mocks that answer after a delay, so a test can place a
 * change before, during or after a write by the time it lets pass. Most checks compare two sides:
 * what the hook hands to the composer, and which rows the table holds. Rows are written directly
 * where a test needs a draft from an earlier run.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { createChatDraftStore } from "../../../../../main/storage/chatDraftStore.ts";
import { openMainDatabase } from "../../../../../main/storage/mainDatabase.ts";
import { ACME, BETA, beSignedIn, pass, scriptPage } from "../../../../shell/scriptedPage.fixture.tsx";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import type { ComposerDraftKey, ComposerDraftStore } from "./ComposerDraftStore.ts";
import type { DraftApi } from "./DraftSlot.ts";
import { getComposerDraftStore } from "./getComposerDraftStore.ts";
import { useComposerDraft } from "./useComposerDraft.ts";

/**
 * Also exactly what decoding gives for a version 2 record with nothing but text, so loaded drafts
 * can be compared with it.
 */
const draft = (text: string): ChatSendPayload => ({ text, isPasted: false, data: {} });

/** The page's store over the main process's real table. Every call takes 10 ms. */
function setUp() {
  scriptPage();
  vi.useFakeTimers();
  const database = openMainDatabase(":memory:");
  const table = createChatDraftStore(database);
  const slowly = <Request, Answer>(work: (request: Request) => Answer) =>
    vi.fn(async (request: Request) => {
      // The wait comes before the work, so the table changes only at the end of a call. Until then
      // a test sees the old row.
      await new Promise((resolve) => setTimeout(resolve, 10));
      return work(request);
    });
  type Request = { scope: typeof ACME } & Record<string, unknown>;
  const api = {
    load: slowly(({ scope, draftKey }: Request) => table.load(scope, draftKey)),
    save: slowly(({ scope, draftKey, draft }: Request) => table.save(scope, draftKey, draft)),
    clear: slowly(({ scope, draftKey }: Request) => table.clear(scope, draftKey)),
    associate: slowly(({ scope, pendingKey, sessionKey }: Request) => table.associate(scope, pendingKey, sessionKey)),
    inspectUnreadable: slowly(({ scope, draftKey }: Request) => table.inspectUnreadable(scope, draftKey)),
    backupUnreadable: slowly(({ scope, draftKey, revision }: Request) =>
      table.backupUnreadable(scope, draftKey, revision),
    ),
    listPending: slowly(({ scope }: Request) => table.listPending(scope)),
    discardPending: slowly(({ scope, draftKey, revision }: Request) => table.discardPending(scope, draftKey, revision)),
  } satisfies DraftApi;
  vi.stubGlobal("chatComposerDraftAPI", api);
  // A row reads as a pair such as "c1 new" and its text. In raw mode rows come as arrays, which is
  // the shape Object.fromEntries takes.
  const rows = database.prepare<[], [string, string]>(
    "SELECT company_id || ' ' || draft_key, draft_json ->> 'text' FROM chat_composer_draft",
  );
  return {
    api,
    table,
    store: getComposerDraftStore() as ComposerDraftStore,
    stored: () => Object.fromEntries(rows.raw().all()),
    // Goes past the store and the codec, so a record can have an old version, or one that fails
    // the check.
    storeRaw: (key: string, record: object) =>
      database.prepare("INSERT INTO chat_composer_draft VALUES ('a1', 'c1', ?, ?, 0)").run(key, JSON.stringify(record)),
  };
}

/**
 * The key and the scope are props, so that rerender can move the same mounted hook to another key
 * or company.
 */
function bind(key: ComposerDraftKey) {
  return renderHook(({ key, scope }) => useComposerDraft(key, scope), { initialProps: { key, scope: ACME } });
}

test("typing is saved once it pauses, a change during a write isn't lost, and blanks leave no row", async () => {
  const { store, api, stored } = setUp();
  // The changes come 200 ms apart, which is too short a pause for a save. The last is staged at
  // 400 ms.
  for (const text of ["R", "Ra", "Raise"]) {
    store.stage(ACME, "new", draft(text));
    await pass(200);
  }
  await pass(55);
  // At 655 ms the save of "Raise" is meant to be under way, so this change lands inside its 10 ms.
  // The second write follows within 20 ms, without a new pause for typing, which makes two calls
  // in all.
  store.stage(ACME, "new", draft("Raise bids"));
  await pass(20);
  expect([stored(), api.save.mock.calls.length]).toEqual([{ "c1 new": "Raise bids" }, 2]);

  // Blanks have no content for the codec, so the row goes instead of being saved with two spaces.
  store.stage(ACME, "new", draft("  "));
  await pass(300);
  expect(stored()).toEqual({});
});

test("a quit waits for messages being handed over, saves every key, and hears of what can't be saved", async () => {
  const { store, stored } = setUp();
  const endDispatch = store.beginInjectedDispatch();
  // The order matters: a dispatch begun before the freeze may still end, while a new one is
  // refused from here on.
  const release = store.freeze();
  expect(() => store.beginInjectedDispatch()).toThrow("Drafts are frozen");
  store.stage(ACME, "home", draft("Home"));
  const isFlushed = vi.fn();
  void store.flushAll().then(isFlushed);
  // Five seconds are far more than a save takes, so only the open dispatch can be holding the
  // flush up.
  await pass(5000);
  expect(isFlushed).not.toHaveBeenCalled();
  // Staged while the flush is already waiting, as when a message is put back. It has to be part of
  // what the flush saves.
  store.stage(ACME, "new", draft("Put back"));
  endDispatch();
  await pass(20);
  expect([isFlushed.mock.calls.length, stored()]).toEqual([1, { "c1 home": "Home", "c1 new": "Put back" }]);
  release();
  // A release must count once. Were the second call to lower a counter to -1, the next freeze
  // would only bring it back to 0 and not hold.
  release();
  expect([store.isFrozen(), store.freeze() && store.isFrozen()]).toEqual([false, true]);

  // The limit counts bytes: 90,000 of these characters at 3 bytes each in UTF-8 make 270,000, over
  // 262,144, though the number of characters is well below it.
  store.stage(ACME, "home", draft("长".repeat(90_000)));
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  await Promise.all([expect(store.flushAll()).rejects.toThrow("cannot exceed 262144 bytes"), pass(20)]);
});

test("the store tries a failed save three more times; a composer goes on trying, and says so until it is saved", async () => {
  const { store, api, stored } = setUp();
  // Kept so that the working save can be put back after the failures.
  const save = api.save.getMockImplementation();
  api.save.mockRejectedValue(new Error("The disk is full"));
  store.stage(ACME, "new", draft("Raise"));
  await pass(60_000);
  // One first attempt and three more; the rest of the minute brings no further call.
  expect(api.save).toHaveBeenCalledTimes(4);

  const { result } = bind("new");
  await pass(60_000);
  // Nothing was ever written, so this draft comes from the store's memory.
  expect([result.current.draft, result.current.isUnsaved]).toEqual([draft("Raise"), true]);
  api.save.mockImplementation(save ?? (async () => {}));
  // Long enough for the composer's next attempt, which now succeeds and takes the unsaved mark
  // away.
  await pass(31_000);
  expect([stored(), result.current.isUnsaved]).toEqual([{ "c1 new": "Raise" }, false]);
});

test("a draft that couldn't be read isn't overwritten, and shows once it can be", async () => {
  const { api, stored, storeRaw } = setUp();
  storeRaw("home", { version: 2, text: "Stored" });
  // Only the first load fails. The second, within the next 1.1 seconds, reaches the row.
  api.load.mockRejectedValueOnce(new Error("The database is locked"));
  const { result } = bind("home");
  await pass(100);
  expect(result.current.draft).toBeUndefined();
  await pass(1100);
  expect(result.current.draft).toEqual(draft("Stored"));

  storeRaw("session:s1", { version: 2, text: "Kept" });
  // Now every load fails. What is typed is held back for the whole minute, because a save would
  // replace a stored draft that the composer has never shown.
  api.load.mockRejectedValue(new Error("The database is locked"));
  const other = bind("session:s1");
  act(() => other.result.current.onDraftChange(draft("Typed")));
  await pass(60_000);
  expect(stored()).toEqual({ "c1 home": "Stored", "c1 session:s1": "Kept" });
});

test("a stored draft that fails its check is set aside, and its key is saved again", async () => {
  const { table, stored, storeRaw } = setUp();
  storeRaw("home", { version: 3, text: "From a later version" });
  const { result } = bind("home");
  act(() => result.current.onDraftChange(draft("Typed")));
  await pass(300);
  // The match is partial, so the backup entry may carry more fields than its key.
  expect([stored(), table.listUnreadableBackups(ACME)]).toMatchObject([{ "c1 home": "Typed" }, [{ draftKey: "home" }]]);
});

test("a draft that comes after the first letters stands before them, and both are saved", async () => {
  const { stored, storeRaw } = setUp();
  storeRaw("session:s1", { version: 2, text: "Half a thought" });
  const { result } = bind("session:s1");
  // Typed before the load has answered, so there are two drafts for one key. They are joined with
  // an empty line between them, the stored one first.
  act(() => result.current.onDraftChange(draft("Go")));
  await act(() => pass(50));
  const whole = "Half a thought\n\nGo";
  expect(result.current.draft?.text).toBe(whole);
  act(() => result.current.onDraftChange(draft(`${whole} on`)));
  await pass(300);
  // Once the composer reports a change it holds the text itself, and the hook has no draft left to
  // hand it.
  expect([result.current.draft, stored()]).toEqual([undefined, { "c1 session:s1": `${whole} on` }]);
});

test("each company has its own draft, and leaving saves at once", async () => {
  const { stored } = setUp();
  const { result, rerender } = bind("new");
  act(() => result.current.onDraftChange(draft("Acme's")));
  // Too short for the pause in typing, so the save below can only come from leaving the company.
  await pass(50);
  expect(result.current.draft).toBeUndefined();
  rerender({ key: "new", scope: BETA });
  await pass(50);
  expect([result.current.draft, stored()]).toEqual([undefined, { "c1 new": "Acme's" }]);
  rerender({ key: "new", scope: ACME });
  await pass(50);
  expect(result.current.draft).toEqual(draft("Acme's"));
});

test("a composer that comes again has its draft at once, before the first letter, and none once it was emptied", async () => {
  const { stored } = setUp();
  const before = bind("new");
  act(() => before.result.current.onDraftChange(draft("Half a")));
  before.unmount();
  // No time passes between the unmount and this mount: the draft must be there on the first
  // render, before any load could answer.
  expect(bind("new").result.current.draft?.text).toBe("Half a");
  await pass(300);
  const { result } = bind("new");
  expect([result.current.draft?.text, stored()]).toEqual(["Half a", { "c1 new": "Half a" }]);
  act(() => result.current.onDraftChange(draft("")));
  // Emptying doesn't wait for a pause in typing; the row is gone within 50 ms.
  await pass(50);
  expect(stored()).toEqual({});
});

test("after the first message, what is typed goes under the pending key and then the session's", async () => {
  const { store, api, stored } = setUp();
  const { result, rerender } = bind("new");
  await pass(50);
  act(() => result.current.onDraftChange(draft("Half")));
  await pass(300);
  result.current.claimPendingKey("pending:p1");
  await pass(300);
  expect(stored()).toEqual({ "c1 pending:p1": "Half" });
  // The hook finds that its binding already uses this key and keeps it, which is why load has been
  // called just once by the end.
  rerender({ key: "pending:p1", scope: ACME });
  act(() => result.current.onDraftChange(draft("And")));
  await pass(300);
  expect([stored(), api.load.mock.calls.length]).toEqual([{ "c1 pending:p1": "And" }, 1]);

  // Two requests for the same move overlap, and both must report it as done.
  const moves = [1, 2].map(() => store.associate(ACME, "pending:p1", "session:s1"));
  await pass(15);
  // Reported through the composer that is still bound to the pending key, yet it has to end up in
  // the session's row.
  act(() => result.current.onDraftChange(draft("And then")));
  await pass(300);
  expect([await Promise.all(moves), stored()]).toEqual([["moved", "moved"], { "c1 session:s1": "And then" }]);
  act(() => result.current.onDraftChange(null));
  await pass(20);
  expect(stored()).toEqual({});
});

// A negative time stages the session's draft before the move is asked for; 25 sets a timer that
// fires after it was asked for.
test.each([
  { when: "before", afterMs: -1, pending: "Pending" },
  { when: "before, and the pending key is empty", afterMs: -1, pending: undefined },
  { when: "during the move", afterMs: 25, pending: "Pending" },
])("both keys keep their drafts when the session's was typed $when", async ({ afterMs, pending }) => {
  const { store, stored } = setUp();
  const typeInSession = () => store.stage(ACME, "session:s1", draft("Session"));
  if (pending) store.stage(ACME, "pending:p1", draft(pending));
  if (afterMs < 0) typeInSession();
  else setTimeout(typeInSession, afterMs);
  const move = store.associate(ACME, "pending:p1", "session:s1");
  await pass(500);
  // toEqual treats an undefined property as absent, so the case with an empty pending key expects
  // no row for it.
  expect([await move, stored()]).toEqual(["conflict", { "c1 session:s1": "Session", "c1 pending:p1": pending }]);
});

test("a new session takes up a draft that a crash left under a pending key, but not one still in use", async () => {
  const { store, stored, storeRaw } = setUp();
  storeRaw("pending:running", { version: 2, text: "In use" });
  storeRaw("pending:stray", { version: 2, text: "Left over" });
  // Marks the key as in use. Without this, both pending rows would look left over to the new
  // session.
  store.retainPending(ACME, "pending:running");
  const { result } = bind("new");
  await pass(100);
  expect(result.current.draft).toEqual(draft("Left over"));
  expect(stored()).toEqual({ "c1 new": "Left over", "c1 pending:running": "In use" });
});

test("a message that is given back stands in front of the draft, in the open composer too", async () => {
  const { store, api, stored, storeRaw } = setUp();
  // The store compares a scope with the signed-in session to tell whether it is active, so ACME
  // has to be that session here.
  beSignedIn(ACME);
  storeRaw("new", { version: 2, text: "Half a thought" });
  const { result } = bind("new");
  await pass(50);
  store.giveBack(ACME, "new", draft("Refused"));
  // As the composer does once it has sent another message.
  act(() => result.current.onDraftChange(null));
  await act(() => pass(50));
  expect([result.current.draft, stored()]).toEqual([draft("Refused"), { "c1 new": "Refused" }]);

  act(() => result.current.onDraftChange(draft("Typed")));
  // Each returned message goes in front of what is there, so the one given back last comes first.
  // The mode is checked on the draft in memory only, as the codec doesn't store it.
  store.giveBack(ACME, "new", { ...draft("Refused"), requestedMode: "plan" });
  store.giveBack(ACME, "new", draft("Before it"));
  store.giveBack(BETA, "new", draft("Of a company that was left"));
  await act(() => pass(50));
  const whole = "Before it\n\nRefused\n\nTyped";
  expect([result.current.draft, stored()]).toMatchObject([{ text: whole, requestedMode: "plan" }, { "c1 new": whole }]);

  api.load.mockRejectedValueOnce(new Error("The database is locked"));
  store.giveBack(ACME, "session:s1", draft("Kept apart"));
  await pass(300);
  // Looks at the texts alone: with the session's draft unreadable, it matters that the message was
  // saved, not under which key.
  expect(Object.values(stored())).toContain("Kept apart");
});

test("a message on screen is saved in front of the draft, and composers get it only once it is to stay", async () => {
  const { store, stored, storeRaw } = setUp();
  const inFront = (key: ComposerDraftKey) => store.keepInFront(ACME, key, draft("Refused"));
  storeRaw("session:s1", { version: 2, text: "Typed" });
  const sentAgain = inFront("session:s1");
  // The flush needs the clock to move, so both run together.
  await Promise.all([store.flushAll(), pass(50)]);
  expect(stored()).toEqual({ "c1 session:s1": "Refused\n\nTyped" });
  const { result } = bind("session:s1");
  await pass(50);
  // The row holds both texts, but the composer gets only the typed one while the message is still
  // on screen.
  expect(result.current.draft).toEqual(draft("Typed"));
  act(() => result.current.onDraftChange(null));
  await pass(50);
  expect(stored()).toEqual({ "c1 session:s1": "Refused" });
  sentAgain.remove();
  await pass(50);
  expect(stored()).toEqual({});

  // With 0 the message is left in place before its first write can have ended, with 50 after it.
  for (const waitMs of [0, 50]) {
    store.stage(ACME, "home", draft("Typed"));
    const given = inFront("home");
    await pass(waitMs);
    void given.leave();
    // Asked for in the same tick as leave, so the answer must already contain the message. It is
    // awaited after the clock has moved, since a load may need that time.
    const next = store.load(ACME, "home");
    await pass(300);
    expect([(await next)?.text, stored()]).toEqual(["Refused\n\nTyped", { "c1 home": "Refused\n\nTyped" }]);
  }
});

test("a first-version draft that names a file comes as its text, and stays marked until it is emptied", async () => {
  const { table, storeRaw } = setUp();
  const contentParts = [
    { type: "text", content: "Read " },
    { type: "fileRef", referenceId: "prices" },
  ];
  storeRaw("home", { version: 1, text: "Read @prices", contentParts });
  const { result } = bind("home");
  await pass(50);
  expect(result.current.draft).toEqual(draft("Read @prices"));
  // Applies the changes in one go and reads the record back from the table. Object() turns a
  // missing record into an empty object.
  async function markAfter(...changes: (ChatSendPayload | null)[]) {
    act(() => changes.forEach(result.current.onDraftChange));
    await pass(300);
    return Object(table.load(ACME, "home")).legacyContentIncomplete;
  }
  // The calls run one after the other on the same composer. The first edit is a new object, so the
  // mark has to be passed on to it; null ends the marked draft, and "New" starts without one.
  expect([await markAfter(draft("Read it")), await markAfter(null, draft("New"))]).toEqual([true, undefined]);
});

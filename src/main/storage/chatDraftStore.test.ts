/*
 * Tests the draft store on an in-memory database, a new one for each `setUp`. Drafts go in through
 * the store's own methods, except unreadable ones: `save` would refuse those, so they are written
 * as raw rows. From there the tests follow a draft through saving, moving, discarding and setting
 * aside.
 */
import { expect, test } from "vitest";
import { createChatDraftStore } from "./chatDraftStore.ts";
import { openMainDatabase } from "./mainDatabase.ts";

const scope = { accountId: "a1", companyId: "c1" };
/**
 * The smallest draft that is accepted; `fields` adds to it or spoils it.
 */
const draft = (fields: object = {}) => ({ version: 2, text: "Hello", ...fields });
const board = { placeholderId: "p1", title: "Sales", locatorType: "nodeId", locator: "n1" };

/**
 * `storeRaw` writes for the same account and company as `scope`, and replaces a row that has the
 * key already.
 */
function setUp() {
  const database = openMainDatabase(":memory:");
  const storeRaw = (key: string, text: string) =>
    database.prepare("INSERT OR REPLACE INTO chat_composer_draft VALUES ('a1', 'c1', ?, ?, 0)").run(key, text);
  return { drafts: createChatDraftStore(database), storeRaw };
}

test("a draft comes back as it was checked, for its own company only", () => {
  const { drafts } = setUp();
  const contentParts = [{ type: "bi-dashboard-ref", partId: "1", ...board }];
  // The blanks around the name are there to show that the checked form is stored, not the given
  // one.
  drafts.save(scope, "session:s1", draft({ contentParts, attachments: [{ name: " a.png ", path: "/a.png" }] }));
  expect(drafts.load(scope, "session:s1")).toEqual(
    draft({ contentParts, attachments: [{ name: "a.png", path: "/a.png" }] }),
  );
  expect(drafts.load({ ...scope, companyId: "c2" }, "session:s1")).toBeNull();
});

test.each([
  ["new", draft({ extra: 1 }), "extra"],
  ["new", draft({ version: 3 }), "version"],
  ["new", draft({ version: 1, biDashboard: board }), "biDashboard"],
  [
    "new",
    draft({ contentParts: [{ type: "bi-dashboard-ref", partId: "1", ...board, locatorType: "url" }] }),
    "contentParts.0.context",
  ],
  ["session:", draft(), "pattern"],
  ["session:a/b", draft(), "pattern"],
])("refuses key %s with %j", (key, refused, named) => {
  // `toThrow` looks for a part of the message, so the error has to name the field or rule that was
  // broken.
  expect(() => setUp().drafts.save(scope, key, refused)).toThrow(named);
});

test("the size limit counts bytes", () => {
  const { drafts } = setUp();
  // The sign takes 3 bytes in UTF-8 but counts as one character. The JSON around an empty text
  // takes 23 bytes, so 262,118 times "x" make exactly 262,144 bytes. With one "x" more there are
  // only 262,143 characters, which a limit on characters would let through.
  const text = `茶${"x".repeat(262_144 - 3 - JSON.stringify(draft({ text: "" })).length)}`;
  drafts.save(scope, "new", draft({ text }));
  expect(() => drafts.save(scope, "new", draft({ text: `${text}x` }))).toThrow(
    "Chat composer drafts cannot exceed 262144 bytes",
  );
});

test("a draft that can't be read stays until it is set aside, and can be had from there", () => {
  const { drafts, storeRaw } = setUp();
  const raw = '{"version":3,"text":"From a later version"}';
  storeRaw("home", raw);
  expect(() => drafts.save(scope, "home", draft())).toThrow();
  expect(() => drafts.clear(scope, "home")).toThrow();
  // A well-formed revision that belongs to another text must not set the draft aside.
  expect(() => drafts.backupUnreadable(scope, "home", "0".repeat(64))).toThrow("Unreadable draft changed");

  drafts.backupUnreadable(scope, "home", drafts.inspectUnreadable(scope, "home")?.revision);
  // The same save that failed above works now that the key is free.
  drafts.save(scope, "home", draft());
  const id = drafts.listUnreadableBackups(scope)[0]?.id;
  expect(drafts.readUnreadableBackup({ ...scope, companyId: "c2" }, id)).toBeNull();
  expect(drafts.readUnreadableBackup(scope, id)).toBe(raw);
  drafts.deleteUnreadableBackup(scope, id);
  expect(drafts.listUnreadableBackups(scope)).toEqual([]);
});

// Each case meets another limit. Twenty copies of one byte exhaust the count. The long text has
// 3,000,000 bytes, so two copies fit, while a third would make 9,000,000, above the 8,388,608
// allowed; counted in characters it would still fit.
test.each([
  [20, "{"],
  [2, "茶".repeat(1_000_000)],
])("after %i copies the quota is full, and the next unreadable draft stays in place", (room, raw) => {
  const { drafts, storeRaw } = setUp();
  // Setting a draft aside empties its key, so each round has to store the text again.
  function setAside() {
    storeRaw("home", raw);
    drafts.backupUnreadable(scope, "home", drafts.inspectUnreadable(scope, "home")?.revision);
  }
  for (let count = 0; count < room; count++) setAside();
  expect(setAside).toThrow("Backup quota exceeded");
  expect(drafts.inspectUnreadable(scope, "home")).not.toBeNull();
});

test("a pending draft moves to its session unless that has one, and is discarded only as it was seen", () => {
  const { drafts } = setUp();
  for (const key of ["pending:1", "pending:2"]) drafts.save(scope, key, draft({ text: key }));
  // The moves run in this order: the first key was never saved, the second finds the session free,
  // and the third finds it taken by the second.
  const moves = ["pending:0", "pending:1", "pending:2"].map((key) => drafts.associate(scope, key, "session:s1"));
  expect(moves).toEqual(["missing", "moved", "conflict"]);
  expect(drafts.load(scope, "session:s1")?.text).toBe("pending:1");

  const [seen] = drafts.listPending(scope);
  // The new text changes the revision, so the one seen before no longer fits.
  drafts.save(scope, "pending:2", draft({ text: "Typed meanwhile" }));
  expect(() => drafts.discardPending(scope, "pending:2", seen?.revision)).toThrow("Pending draft changed");
  drafts.discardPending(scope, "pending:2", drafts.listPending(scope)[0]?.revision);
  expect(drafts.listPending(scope)).toEqual([]);
});

/*
 * Checks the presentation schemas, from single entries up to whole snapshots and messages. Most
 * cases compare the full list of issues, each written as its path and message, so an unexpected
 * extra issue fails them too. The building blocks at the top are spread into the cases, where a
 * later field replaces an earlier one.
 */
import { expect, test } from "vitest";
import { check } from "../checkKit.ts";
import { failingPathsOf, issuesOf } from "../testing/issuesOf.ts";
import { ToolPresentationEntry } from "./presentationEntries.ts";
import {
  MAX_TOOL_PRESENTATION_BYTES,
  ToolPresentationControlData,
  ToolPresentationSnapshot,
  ToolPresentationUpdatedMessage,
} from "./presentationSnapshots.ts";

/**
 * Valid in form but with nothing to show, so a case that adds nothing gets the issue about an
 * empty entry.
 */
const entry = { targetKey: "builtin:read", surface: "tool-card" };
const remote = { targetKey: "mcp:shop#orders/list" };
const iconKey = "CodeIcon";
/**
 * Gives each name a binding with the same path, since only the names matter here.
 */
const saying = (running: string, ...names: string[]) => ({
  copy: { running },
  bindings: Object.fromEntries(names.map((name) => [name, { path: ["items", 0] }])),
});
const rule = { when: { path: ["mode"], equals: "" }, copy: { failed: "Failed" } };

// Issues come in the order of the checks: templates, then conditions, then bindings. A fault in a
// field's own form keeps the comparison of fields from running, which is why the unused binding
// "prototype" gives one issue and not two. The segment " Token" shows that neither the space nor
// the capital hides a sensitive key.
test.each<[object, string[]]>([
  [saying("Reading { file }", "file"), []],
  [{ ...remote, displayName: "Orders", ...saying("{工具名称}") }, []],
  [{ rules: [{ ...rule, copy: { failed: "{file}" } }], bindings: { file: { path: ["file"] } } }, []],
  [{}, [": An entry must configure displayName, iconKey, or copy"]],
  [
    { iconKey, targetKey: "mcp:shop" },
    ["targetKey: targetKey must be a fully-qualified builtin, mcp, or dunmere identifier"],
  ],
  [{ displayName: "Read" }, ["displayName: displayName is only supported for remote Tool targets"]],
  [{ copy: {} }, ["copy: Copy must configure at least one state"]],
  [
    saying("{file} {toString}"),
    ["copy.running: No binding exists for file", "copy.running: No binding exists for toString"],
  ],
  [
    saying("{a{file}", "file"),
    [
      "copy.running: Template contains an invalid placeholder",
      "bindings.file: A binding must be used by configured copy",
    ],
  ],
  [saying("{constructor}"), ["copy.running: Template contains an invalid placeholder"]],
  [saying("{工具名称}"), ["copy.running: {工具名称} is only supported for remote Tool targets"]],
  [{ ...remote, ...saying("{工具名称}", "工具名称") }, ["bindings.工具名称: {工具名称} is a reserved system variable"]],
  [saying("Reading", "prototype"), ["bindings.prototype: Unsafe template variable"]],
  [saying("Reading", "a}"), ["bindings.a}: Template variable cannot contain braces"]],
  [{ rules: [rule, rule] }, ["rules.1.when: Duplicate condition"]],
  [
    { rules: [{ ...rule, when: { path: [" Token", "__proto__"], equals: "" } }] },
    ["rules.0.when.path.0: Sensitive path segment", "rules.0.when.path.1: Unsafe path segment"],
  ],
])("an entry with %j", (fields, issues) => {
  expect(issuesOf(ToolPresentationEntry, { ...entry, ...fields })).toEqual(issues);
});

test("a tool has one entry for each surface, and rules only from version 2", () => {
  // The third entry repeats the first; the second has the same target but another surface. Only
  // the later of two equals is reported, hence index 2.
  const entries = ["tool-card", "process-line", "tool-card"].map((surface) => ({ ...entry, iconKey, surface }));
  expect(issuesOf(ToolPresentationSnapshot, { schemaVersion: 1, entries })).toEqual([
    "entries.2: targetKey and surface must be unique",
  ]);
  // The same entry under both versions: the strict record of version 1 doesn't know the field
  // "rules".
  const ruled = (schemaVersion: number) => ({ schemaVersion, entries: [{ ...entry, iconKey, rules: [rule] }] });
  expect([1, 2].map((version) => check(ToolPresentationSnapshot, ruled(version)).ok)).toEqual([false, true]);
});

test("the size limit holds to the byte, and the control data's own fields don't count", () => {
  // The character in the copy takes three bytes in UTF-8, so a limit counted in characters would
  // fail this test. Each "a" of the padding adds exactly one byte.
  const ofLength = (padding: number) => ({
    schemaVersion: 1,
    entries: [{ ...entry, targetKey: `builtin:${"a".repeat(padding)}`, copy: { running: "读" } }],
  });
  // Measured with the same indentation of two as the check itself uses; otherwise the room would
  // be wrong.
  const room = MAX_TOOL_PRESENTATION_BYTES - Buffer.byteLength(JSON.stringify(ofLength(0), null, 2));
  // The snapshot fills the limit exactly, so the two further fields would break it if they
  // counted.
  expect(
    issuesOf(ToolPresentationControlData, { ...ofLength(room), snapshotGeneration: 0, contentRevision: null }),
  ).toEqual([]);
  expect(issuesOf(ToolPresentationControlData, ofLength(room + 1))).toEqual([
    ": ChatUI presentation snapshot exceeds 2097152 bytes",
  ]);
});

test("a __proto__ key is the only issue told, and a cycle doesn't hang the search for one", () => {
  // JSON.parse makes "__proto__" an own key. In an object literal it would set the prototype, and
  // there would be nothing to find.
  const snapshot = JSON.parse('{"entries": [{"bindings": {"__proto__": {}}}]}');
  // The message lacks its type and more, yet only the key is told, because the search comes before
  // the field checks.
  expect(issuesOf(ToolPresentationUpdatedMessage, { payload: { snapshot } })).toEqual([
    "payload.snapshot.entries.0.bindings: Unrecognized key: __proto__",
  ]);
  const cyclic: Record<string, unknown> = { schemaVersion: 1, entries: [] };
  cyclic.self = cyclic;
  // The unknown key "self" is reported at the root, whose path is empty.
  expect(failingPathsOf(ToolPresentationSnapshot, cyclic)).toEqual([""]);
});

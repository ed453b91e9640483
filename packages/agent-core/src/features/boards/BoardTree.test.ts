/*
 * Builds the same small tree through control calls, changes it, and compares the result with an
 * outline written as one line. In an outline, brackets hold a node's children and spaces part
 * siblings. The tests cover moves, the limit of four levels, the two ways to delete, and the order
 * in which recent nodes and search hits are listed.
 */
import { expect, test } from "vitest";
import { agentWithBoards, dataOf, outlineIn, refusal } from "./boards.fixture.ts";

const START = "A(B(C(D))) E(F G) H";

async function withTree() {
  // The clock stands still, so the order of openings can't come from their times.
  const { window } = await agentWithBoards({ clock: () => 5_000 });
  const ids = new Map<string, string | undefined>();
  // A name that was never made, such as "gone", yields an id that no node has.
  const idOf = (name: string) => ids.get(name) ?? "unknown";
  // Each string is taken apart by letter: "CB" makes C under B. Parents must come before their
  // children, as their ids are needed.
  for (const [name = "", parent] of ["A", "BA", "CB", "DC", "E", "FE", "GE", "H"]) {
    const made = window.control("boardTree", "createNode", { name, parentNodeId: parent ? idOf(parent) : null });
    ids.set(name, (await dataOf(made)).affectedNode?.nodeId);
  }
  return { window, idOf };
}

// The index refers to the siblings before the move. For A at 2 among A E H, the part before it is
// A E; without A itself that leaves E, so the result is E A H. An index past the end means last. E
// brings two levels: under B, at the second level, they reach the fourth and fit; under C they
// would reach the fifth.
test.each([
  { node: "A", to: null, index: 2, outline: "E(F G) A(B(C(D))) H" },
  { node: "H", to: null, index: 0, outline: "H A(B(C(D))) E(F G)" },
  { node: "F", to: "E", index: 1, outline: START },
  { node: "F", to: "E", index: 99, outline: "A(B(C(D))) E(G F) H" },
  { node: "E", to: "B", index: 0, outline: "A(B(E(F G) C(D))) H" },
  { node: "E", to: "C", index: 0, outline: START, refused: "INVALID_STATE" },
  { node: "E", to: "F", index: 0, outline: START, refused: "INVALID_STATE" },
  { node: "H", to: "H", index: 0, outline: START, refused: "INVALID_STATE" },
  { node: "H", to: "gone", index: 0, outline: START, refused: "NOT_FOUND" },
])("moving $node under $to at $index gives $outline", async ({ node, to, index, outline, refused }) => {
  const { window, idOf } = await withTree();
  const move = { nodeId: idOf(node), targetParentNodeId: to && idOf(to), targetIndex: index };
  expect(await window.control("boardTree", "moveNode", move)).toMatchObject(
    refused ? refusal(refused) : { data: { affectedNode: { name: node } } },
  );
  // Checked after refusals too: a refused move must leave the tree as it was.
  expect(await outlineIn(window)).toBe(outline);
});

test("the fourth level takes no children until it is promoted; promoted children take their parent's place", async () => {
  const { window, idOf } = await withTree();
  const addUnderD = () => window.control("boardTree", "createNode", { name: "X", parentNodeId: idOf("D") });
  // D has three ancestors, so a child of it would be on the fifth level.
  expect(await addUnderD()).toMatchObject(refusal("INVALID_STATE"));
  // C moves up into B's place, which lifts D to the third level and makes room for one more below.
  await window.control("boardTree", "deleteNode", { nodeId: idOf("B"), mode: "promote_children" });
  // Without a mode the children are promoted as well: F and G take E's place, before H.
  await window.control("boardTree", "deleteNode", { nodeId: idOf("E") });
  expect(await addUnderD()).toMatchObject({ data: { affectedNode: { canHaveChildren: false, url: "" } } });
  expect(await outlineIn(window)).toBe("A(C(D(X))) F G H");
  // The whole branch goes: C, D and the new X.
  await window.control("boardTree", "deleteNode", { nodeId: idOf("C"), mode: "cascade" });
  expect(await outlineIn(window)).toBe("A F G H");
});

test("recent nodes come last opened first, and hits that very name, with their path and the full count", async () => {
  const { window, idOf } = await withTree();
  // C is opened twice, and its last opening counts. With G deleted below, the order is C, F, H,
  // which the limit of 2 cuts to C, F.
  for (const name of "CHFGC") await window.control("boardTree", "openNode", { nodeId: idOf(name) });
  await window.control("boardTree", "deleteNode", { nodeId: idOf("G") });
  const names = { C: "Über C", H: "Über" };
  for (const [name, next] of Object.entries(names))
    await window.control("boardTree", "renameNode", { nodeId: idOf(name), name: next });

  // The path names the ancestors only, not the node itself.
  const hit = { nodeId: idOf("C"), name: "Über C", url: "", path: ["A", "B"] };
  expect(await dataOf(window.control("boardTree", "getRecentOpenNodes", { limit: 2 }))).toMatchObject({
    items: [{ ...hit, openTime: 5_000 }, { name: "F" }],
  });
  const exact = { nodeId: idOf("H"), name: "Über", url: "", path: [] };
  // H stands after C in the tree but comes first, as its whole name equals the query. The total
  // stays 2 even when the limit lets one hit through.
  for (const [limit, items] of [
    [1, [exact]],
    [2, [exact, hit]],
  ] as const)
    expect(await dataOf(window.control("boardTree", "searchNodes", { query: "über", limit }))).toEqual({
      items,
      total: 2,
    });
  const listed = async (filter: object) =>
    (await dataOf(window.control("board", "list", filter))).map(({ name }) => name);
  expect(await listed({ path: ["E"] })).toEqual(["F"]);
  // A path takes in deeper levels too: C lies under B, not directly under A. Case is ignored even
  // for "Ü".
  expect(await listed({ path: ["A"], fuzzyQuery: "ÜBER" })).toEqual(["Über C"]);
  expect(await listed({ name: "D" })).toEqual(["D"]);
});

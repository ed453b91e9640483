/*
 * Checks which tabs the strip keeps, which go under More tabs and how wide they get, in single
 * layouts and in series where each layout is fed the one before. The series matter because the
 * overflow stack of the previous layout decides what may come back, and when. States and results
 * are written as short sketches, with `^` for a pinned tab and `#` for a group's tag.
 */
import { range } from "es-toolkit";
import { expect, test } from "vitest";
import { activateTabInState } from "../../tabs/model/editTabs.ts";
import { stateOf } from "../../tabs/model/tabsState.fixture.ts";
import type { TabListing } from "./computeTabStripLayout.ts";
import { layOutTabStrip, type PaddedStripLayout } from "./layOutTabStrip.ts";

const tagWidthOf = (key: string) => (key === "ai" ? 32 : 56);

function sketch({ pinnedIds, groups }: TabListing): string {
  const sections = groups.flatMap(({ key, tabIds }) => [`#${key.replace("business:", "")}`, ...tabIds]);
  return [...pinnedIds.map((id) => `^${id}`), ...sections].join(" ");
}

/** What the strip shows, each time it changes, as it takes these widths one after the other. */
function stagesOf(tabs: string, widths: number[]) {
  const state = stateOf(tabs);
  const stages = new Map<string, number>();
  let layout: PaddedStripLayout | undefined;
  for (const width of widths) {
    layout = layOutTabStrip(state, width, tagWidthOf, layout);
    // Only the first width that shows a sketch is kept, and the Map's keys stay in the order of
    // appearance.
    if (!stages.has(sketch(layout.main))) stages.set(sketch(layout.main), width);
  }
  return stages;
}

// In the second row, 600 px less 16 of left padding, 32 for the tag, 36 of gaps and 44 for the
// More button leave 472, or 94.4 for each of five tabs. A sixth tab would leave 464 where 480 are
// needed.
test.each([
  ["a b c*", 600, "#ai a b c", "", 168],
  ["a b c d e f g h*", 600, "#ai a b c d h", "#ai e f g", 94.4],
  ["a* #x- b c", 300, "#ai a #x", "", 108],
  ["a* #x- b c", 250, "#ai a", "#x b c", 154],
  ["a b* #x c", 300, "#ai a b", "#x c", 98],
  ["a b*", 50, "#ai b", "#ai a", 80],
  ["^p a #x- b*", 200, "^p #x", "#ai a", 0],
])("%j in %i px shows %j, and %j under More tabs", (tabs, width, main, more, tabWidth) => {
  const layout = layOutTabStrip(stateOf(tabs), width, tagWidthOf);
  expect([sketch(layout.main), sketch(layout.more), layout.tabWidth]).toEqual([main, more, tabWidth]);
});

test("narrowing hides from the right, the active tab late and pinned ones last; widening undoes it in turn", () => {
  const stages = ["^p ^q #ai a b #x c d", "^p ^q #ai a b #x c", "^p ^q #ai a b", "^p ^q #ai a", "^p ^q", "^p"];
  const tabs = "^p ^q a* b #x c d";
  expect([...stagesOf(tabs, range(800, 99, -1)).keys()]).toEqual(stages);
  expect([...stagesOf(tabs, range(100, 800)).keys()]).toEqual(stages.toReversed());
});

test("a tab comes back only with 4 px to spare", () => {
  const tabs = "a* b c d e";
  // Three tabs need 352 px: 16 of padding, 52 for tag and gaps, 44 for the button and 240 for the
  // tabs. So c goes at 351 and returns at 356.
  const lastFit = Number(stagesOf(tabs, range(600, 200, -1)).get("#ai a b")) + 1;
  expect(stagesOf(tabs, range(200, 600)).get("#ai a b c")).toBe(lastFit + 4);
});

test("a hidden tab that is activated takes the place of the rightmost other", () => {
  const state = stateOf("a* b c d e");
  const before = layOutTabStrip(state, 400, tagWidthOf);
  // The first layout hid e, then d. Being active, e leaves the stack, and c follows d into it
  // because four tabs need 424 px and only 384 are available.
  const after = layOutTabStrip(activateTabInState(state, "e", 2), 400, tagWidthOf, before);
  expect([sketch(before.main), sketch(after.main), after.overflowStack]).toEqual([
    "#ai a b c",
    "#ai a b e",
    ["d", "c"],
  ]);
});

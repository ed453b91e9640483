/*
 * Follows the numbers of ranks from Markdown through parsing into the chat's summary and the drawn
 * page.
 */
import { expect, test } from "vitest";
import { drawBlock } from "./drawBlock.ts";
import { parseBoard } from "./parseBoard.ts";
import { snapshotModules } from "./snapshotModules.ts";

test("a rank keeps its number, and what stands above the first heading goes to the chat, too", () => {
  // The blank line ends the list, so "3. Tray" is a block of its own and must still be 3.
  const board = parseBoard("# Sales\nAll in EUR.\n## Best sellers\n1. Kettle\n   - 612 units\n2. Knife\n\n3. Tray");
  expect(snapshotModules(board, "Sales")).toMatchObject([
    { title: "Best sellers", snapshot: { summary: "All in EUR.\n1. Kettle\n612 units\n2. Knife\n3. Tray" } },
  ]);
  const drawn = board.modules.flatMap(({ blocks }) => blocks.map((block) => drawBlock(block).text)).join("");
  expect(drawn.match(/value="\d"/g)).toEqual(['value="1"', 'value="2"', 'value="3"']);

  // The outer marks 5, 5, 5 count on as 5, 6, 7, and each inner list counts for itself.
  const lazy = parseBoard("5. Kettle\n   1. Blue\n   1. Red\n5. Knife\n   - sharp\n   1. Long\n5. Tray");
  const [{ snapshot } = {}] = snapshotModules(lazy, "Sales");
  expect(snapshot?.summary.match(/\d/g)?.join()).toBe("5,1,2,6,1,7");
  // Here 1, 3, 3, 7 stay as written, with their tie and gap.
  const [{ snapshot: ranks } = {}] = snapshotModules(parseBoard("1. Mug\n   2. Blue\n3. Lamp\n3. Cable\n7. Tray"), "");
  expect(ranks?.summary.match(/\d/g)?.join()).toBe("1,2,3,3,7");
});

/*
 * Supplies sample content for the boards feature: a catalog template without markdown, and a tree
 * of boards with made-up figures. Seeding turns each row into a board in the group path that the
 * row names, then adds one group on its own.
 */
import type { Boards } from "../../features/boards/Boards.ts";
import { OWN_TEXT } from "../../features/boards/BoardTree.ts";
import type { CatalogTemplate } from "../../features/boards/templateCatalog.ts";

/** It has no content, so its install fails. */
export const BROKEN_TEMPLATE: CatalogTemplate = {
  code: "returns-analysis",
  previewUrl: null,
  texts: {
    en: {
      name: "Returns analysis",
      description: "A demo template that fails to install.",
      domain: "Sales",
      markdown: [],
    },
    "zh-Hans": { name: "退货分析", description: "一个无法安装的演示模板。", domain: "销售", markdown: [] },
  },
};

/**
 * The figures add up, so keep them in step: the stores' 1,540 and 770 orders make the 2,310 of the
 * overview, and 54,680 and 27,360 make its 82,040. The last row names the board "Acme US" as a
 * group, which is how that board comes to have a child.
 */
const DEMO_BOARDS = [
  { groups: [], name: "Company overview", orders: "2,310", revenue: "82,040" },
  { groups: ["Stores"], name: "All stores", orders: "2,310", revenue: "82,040" },
  { groups: ["Stores", "North America"], name: "Acme US", orders: "1,540", revenue: "54,680" },
  { groups: ["Stores", "North America", "Acme US"], name: "Kitchenware", orders: "1,000", revenue: "43,880" },
  { groups: ["Stores", "Europe"], name: "Acme DE", orders: "770", revenue: "27,360" },
];

/** Four levels, with a board that has children and a group that has nothing. */
export function seedDemoBoards(boards: Boards): void {
  for (const { groups, name, orders, revenue } of DEMO_BOARDS) {
    const figures = `- **Orders**: ${orders}\n- **Revenue**: ${revenue} USD`;
    const markdown = `# ${name}\n\n_Sample figures._\n\n## Last 7 days\n\n${figures}\n`;
    // The place is given by the group names alone, so no parent id has to be known.
    boards.createUnpublished({ name, markdown, parentId: null, groups, source: OWN_TEXT });
  }
  boards.tree.add(null, "Advertising");
}

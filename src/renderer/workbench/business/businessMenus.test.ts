/*
 * Feeds small resource trees through `normalizeBusinessApps` and compares the ids that come out,
 * then asks which leaf an application opens with. By default a node is a page without a sort
 * number; `branch` takes its path away and gives it children.
 */
import { expect, test } from "vitest";
import type { BusinessResourceNode } from "../../shell/access/AccessContext.ts";
import { type BusinessMenuNode, firstBusinessMenuLeaf, normalizeBusinessApps } from "./businessMenus.ts";

function node(id: string, fields: Partial<BusinessResourceNode> = {}): BusinessResourceNode {
  return { id, code: id, name: id, icon: null, type: null, routingPath: `/${id}`, sort: null, children: [], ...fields };
}
const branch = (id: string, ...children: BusinessResourceNode[]) => node(id, { routingPath: null, children });
const normalize = (...resourceTree: BusinessResourceNode[]) =>
  normalizeBusinessApps([{ code: "erp", name: "ERP", appIcon: null, resourceTree }]);
/**
 * A leaf becomes its id and a branch an object from its id to its children, so one literal checks
 * nesting and order together.
 */
const outline = ({ id, children }: BusinessMenuNode): unknown =>
  children.length ? { [id]: children.map(outline) } : id;

test("menus are sorted, those without a number last and as they came, and what leads to no page is dropped", () => {
  const [app] = normalize(
    node("second", { sort: 2 }),
    branch("z", node("late", { sort: 1 }), branch("empty"), node("early", { sort: 0 })),
    branch("hollow", branch("empty")),
    node("a", { children: [node("under a page")] }),
    node("first", { sort: 1 }),
  );
  // "z" and "a" have no number and keep their given order; "a" has a path, so it loses its child.
  expect(app?.resourceTree.map(outline)).toEqual(["first", "second", { z: ["early", "late"] }, "a"]);
});

test("an application opens with the first page of its first menu", () => {
  const apps = [
    normalize(branch("a", branch("b", node("deep")), node("shallow")), node("next")),
    normalize(node("blank", { routingPath: "" }), node("next")),
    normalize(),
  ];
  expect(apps.flat().map((app) => firstBusinessMenuLeaf(app)?.id ?? null)).toEqual(["deep", null, null]);
});

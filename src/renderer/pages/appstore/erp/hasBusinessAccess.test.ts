/*
 * Checks that a resource nested in the menus is found, and that changing its path, its id or its
 * application is enough to lose it.
 */
import { expect, test } from "vitest";
import { hasBusinessAccess } from "./ErpPage.tsx";

const leaf = { id: "r1", code: "list", name: "List", routingPath: "/erp/a/b", icon: null, type: null, sort: null };
/**
 * The wrapping node keeps the leaf's code but has another id and no path, so it can't match by
 * itself.
 */
const within = (children: object[]) => [{ ...leaf, id: "r0", routingPath: null, children }];
const apps = [
  { code: "erp", name: "ERP", appIcon: null, resourceTree: within(within([{ ...leaf, children: [] }])) },
] as never;
const access = {
  appCode: "erp",
  resourceId: "r1",
  resourceCode: "list",
  routingPath: "/erp/a/b",
} as never as Parameters<typeof hasBusinessAccess>[1];

test.each([
  [{}, true],
  [{ routingPath: "/erp/a/c" }, false],
  [{ resourceId: "r2" }, false],
  [{ appCode: "other" }, false],
])("the member's menus hold the resource with %j: %s", (changes, expected) => {
  expect(hasBusinessAccess(apps, { ...access, ...changes })).toBe(expected);
});

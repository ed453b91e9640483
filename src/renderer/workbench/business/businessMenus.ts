import type { BusinessApp, BusinessResourceNode } from "../../shell/access/AccessContext.ts";

/** A leaf has a routing path and no children; a branch has none, and at least one child. */
export type BusinessMenuNode = BusinessMenuLeaf | BusinessMenuBranch;
export type BusinessMenuLeaf = NamedNode & { routingPath: string; children: [] };
export type BusinessMenuBranch = NamedNode & { routingPath: null; children: BusinessMenuNode[] };
type NamedNode = Pick<BusinessResourceNode, "id" | "code" | "name" | "icon">;

export interface NormalizedBusinessApp extends Omit<BusinessApp, "resourceTree"> {
  resourceTree: BusinessMenuNode[];
}

/** The menus as they are shown: in their order, and without the branches that lead to no page. */
export function normalizeBusinessApps(apps: readonly BusinessApp[]): NormalizedBusinessApp[] {
  return apps.map(({ code, name, appIcon, resourceTree }) => ({
    code,
    name,
    appIcon,
    resourceTree: normalizeNodes(resourceTree),
  }));
}

/** The page with which an application opens. Only its first menu is searched. */
export function firstBusinessMenuLeaf({ resourceTree }: NormalizedBusinessApp): BusinessMenuLeaf | null {
  return (
    resourceTree
      .slice(0, 1)
      .flatMap(leavesOf)
      .find(({ routingPath }) => routingPath !== "") ?? null
  );
}

function leavesOf(node: BusinessMenuNode): BusinessMenuLeaf[] {
  return node.routingPath === null ? node.children.flatMap(leavesOf) : [node];
}

function normalizeNodes(nodes: readonly BusinessResourceNode[]): BusinessMenuNode[] {
  const rank = ({ sort }: BusinessResourceNode) => sort ?? Number.MAX_VALUE;
  return nodes
    .toSorted((a, b) => rank(a) - rank(b))
    .flatMap(({ id, code, name, icon, routingPath, children: given }): BusinessMenuNode[] => {
      if (routingPath !== null) return [{ id, code, name, icon, routingPath, children: [] }];
      const children = normalizeNodes(given);
      return children.length > 0 ? [{ id, code, name, icon, routingPath, children }] : [];
    });
}

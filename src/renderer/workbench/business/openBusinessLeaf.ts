/*
 * Turns a menu leaf and its application into an `erp` workspace target: the routing path is the
 * url, and the codes, names and icons travel along as `businessAccess`. Callers may pass another
 * icon than the leaf's own.
 */
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import type { BusinessMenuLeaf, NormalizedBusinessApp } from "./businessMenus.ts";

/** Opens the menu's page as a tab of the application's own group. */
export function openBusinessLeaf(app: NormalizedBusinessApp, leaf: BusinessMenuLeaf, menuIcon = leaf.icon): void {
  const { id: resourceId, code: resourceCode, name, routingPath } = leaf;
  const { code: appCode, name: appName, appIcon } = app;
  const businessAccess = { appCode, appName, appIcon, menuIcon, resourceCode, resourceId, routingPath };
  openWorkspaceTarget({ kind: "erp", params: { url: routingPath, name, businessAccess } });
}

/*
 * Opens a menu that a console page names by its path. The message must have the right type and
 * origin and a well-formed path, which is then looked up in the resource trees of the user's
 * business apps. A match opens as a workspace tab; without one there is only a warning, and the
 * page gets no answer.
 */
import { check, nonBlankText, openRecord, z } from "@korvane/protocol";
import type { BusinessApp, BusinessResourceNode } from "../access/AccessContext.ts";
import { shellSlots } from "../slots/shellSlots.ts";
import { getAppState } from "../state/useAppStateStore.ts";
import { webAdminOrigin } from "../web-admin/webAdminHandoff.ts";

/**
 * At least two segments must follow `/erp`: `/erp/sales/orders?id=7` passes, `/erp/sales` doesn't.
 */
const ERP_PATH = /^\/erp(\/[a-z][a-z\d-]*){2,}(\?[^#\s]*)?$/;
/**
 * Letters of any script are allowed here, but no query.
 */
const BI_PATH = /^\/bi(\/[\p{L}\p{N}_-]+)+$/u;

/**
 * `release` is taken out before the test so that it doesn't count as a segment:
 * `/erp/release/orders` is judged as `/erp/orders` and fails.
 */
const AdminMenuRequest = openRecord({
  version: z.literal(1),
  requestId: nonBlankText.max(128),
  routingPath: nonBlankText
    .max(512)
    .refine((path) => ERP_PATH.test(path.replace(/^\/erp\/release\//, "/erp/")) || BI_PATH.test(path)),
});

/** Opens a console menu as a tab when a console page asks for it, if the user's own menus hold it. */
export function startAdminMenuRelay(): () => void {
  addEventListener("message", onMessage);
  return () => removeEventListener("message", onMessage);
}

function onMessage({ origin, data }: MessageEvent): void {
  if (data?.type !== "KORVANE_ADMIN_OPEN_MENU" || origin !== webAdminOrigin()) return;
  const request = check(AdminMenuRequest, data);
  if (!request.ok) return void console.warn("[erp-menu-relay] ignored invalid menu request");

  const { routingPath } = request.value;
  const params = resolveAdminMenuTarget(getAppState().access.context?.businessApps ?? [], routingPath);
  if (params) shellSlots().openWorkspaceTarget({ kind: "erp", params });
  else console.warn("[erp-menu-relay] ignored inaccessible menu request:", routingPath);
}

/**
 * Looks the path up without its query and puts the query back on the resource's own path. For
 * `/erp/sales/orders?id=7` the search is for `/erp/sales/orders`, and `?id=7` is appended to what
 * the match holds. The first app with a match wins; null means that none has one.
 */
export function resolveAdminMenuTarget(businessApps: BusinessApp[], requestedPath: string) {
  const path = requestedPath.replace(/\?.*/s, "");
  for (const { code: appCode, name: appName, appIcon, resourceTree } of businessApps) {
    const resource = findResource(resourceTree, path, null);
    if (!resource?.routingPath) continue;
    const { id: resourceId, code: resourceCode, name, icon: menuIcon, routingPath } = resource;
    const businessAccess = { appCode, appName, appIcon, menuIcon, resourceId, resourceCode, routingPath };
    return { url: routingPath + requestedPath.slice(path.length), name, businessAccess };
  }
  return null;
}

/** A resource without an icon is given its nearest ancestor's. */
function findResource(
  nodes: BusinessResourceNode[],
  path: string,
  inherited: string | null,
): BusinessResourceNode | null {
  for (const node of nodes) {
    const icon = node.icon ?? inherited;
    // Stored paths may lack the leading slash, so `erp/sales/orders` is compared as
    // `/erp/sales/orders`.
    const isWanted = node.routingPath?.replace(/^(erp|bi)\//, "/$1/") === path;
    // The icon goes on a copy, which leaves the tree in the app's state unchanged. A node that
    // matches is taken before its children are searched.
    const found = isWanted ? { ...node, icon } : findResource(node.children, path, icon);
    if (found) return found;
  }
  return null;
}

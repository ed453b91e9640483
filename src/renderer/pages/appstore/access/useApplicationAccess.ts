/*
 * Joins three sources for one application: the detail handed in, the enterprise list, and the
 * business menus of the signed-in context. The provider helps to decide the kind, and the kind,
 * the status, the resource codes and the menu facts together give the view that is returned with
 * them.
 */
import { useMemo } from "react";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { firstBusinessMenuLeaf, normalizeBusinessApps } from "../../../workbench/business/businessMenus.ts";
import type { ApplicationDetail } from "../service/applicationRecords.ts";
import { useEnterpriseApps } from "../service/appStoreQueries.ts";
import { classifyEnterpriseApp, resolveAppAccess } from "./appAccess.ts";

/** What the signed-in member sees of the application and may do with it. */
export function useApplicationAccess({ appCode, userAppStatus, ...detail }: ApplicationDetail) {
  const context = useAppState(({ access }) => access.context);
  // Some details lack the provider that the list has.
  const listed = useEnterpriseApps().data?.applications.find((application) => application.appCode === appCode);
  // The detail wins over the list. Null stays when neither has a provider, also while the list has
  // no data yet.
  const authProvider = detail.authProvider ?? listed?.authProvider ?? null;
  const businessApp = useMemo(
    () => normalizeBusinessApps(context?.businessApps ?? []).find(({ code }) => code === appCode),
    [context?.businessApps, appCode],
  );
  const firstPage = businessApp ? firstBusinessMenuLeaf(businessApp) : null;
  const kind = classifyEnterpriseApp(appCode, authProvider);
  const view = resolveAppAccess({
    kind,
    status: userAppStatus,
    resourceCodes: context?.resourceCodes ?? [],
    hasApp: businessApp !== undefined,
    hasPage: firstPage !== null,
  });
  return { authProvider, businessApp, firstPage, kind, view };
}

/*
 * Shows a web console page in a tab, after comparing the tab's business access with the menus in
 * the member's access context. A refusal ends in the forbidden page before any frame is mounted;
 * otherwise the frame goes inside OnceShown and follows the state of its handoff. The console can
 * refuse too, and then the same forbidden page takes the place of the general failure text.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import type { BusinessApp, BusinessResourceNode } from "../../../shell/access/AccessContext.ts";
import type { BusinessAccess } from "../../../shell/state/ShellRoute.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { useWebAdminHandoffFrame } from "../../../shell/web-admin/useWebAdminHandoffFrame.ts";
import { WebAdminFrame } from "../../../shell/web-admin/WebAdminFrame.tsx";
import type { WorkspacePageProps } from "../../../workbench/registry/workspacePageProps.ts";
import { AccessForbiddenPage } from "../../../workbench/workspace/errorPages.tsx";
import { OnceShown } from "../../../workbench/workspace/OnceShown.tsx";

/** A page of the web console in a tab, if the member may see it. */
export function ErpPage({ businessAccess, name, url, frameName, isActive, openedAt }: WorkspacePageProps<"erp">) {
  // Without a business access on the tab, or while the access context isn't there, nothing is
  // refused here and the frame is rendered.
  const access = useAppState((state) => state.access.context);
  // What the console itself refuses is shown in the same way.
  const isRefused = businessAccess && access && !hasBusinessAccess(access.businessApps ?? [], businessAccess);
  if (isRefused) return <AccessForbiddenPage />;
  return (
    <OnceShown name={frameName} isActive={isActive}>
      <ErpFrame {...{ name, url, frameName, openedAt }} />
    </OnceShown>
  );
}

type ErpFrameProps = Pick<WorkspacePageProps<"erp">, "name" | "url" | "frameName" | "openedAt">;

function ErpFrame({ name, url, frameName, openedAt }: ErpFrameProps) {
  const { t } = useTranslation("common");
  const handoff = useWebAdminHandoffFrame(frameName, url || null, { openedAt });
  return (
    <WebAdminFrame handoff={handoff} title={name} failureTitle={t("unableToLoadErpPage")}>
      {handoff.forbidden ? (
        <AccessForbiddenPage />
      ) : (
        <p role="alert" className="grid h-full place-items-center text-muted-foreground">
          {t("unableToLoadErpPage")}
        </p>
      )}
    </WebAdminFrame>
  );
}

/** Whether the member's menus hold exactly this resource, at any depth. */
export function hasBusinessAccess(apps: BusinessApp[], access: BusinessAccess): boolean {
  const { appCode, resourceId, resourceCode, routingPath } = access;
  // One node has to match in id, code and routing path together; matches spread over a parent and
  // its child don't count. The search goes down through the children and stops at the first hit.
  const holds = (nodes: BusinessResourceNode[]): boolean =>
    nodes.some(
      (node) =>
        (node.id === resourceId && node.code === resourceCode && node.routingPath === routingPath) ||
        holds(node.children),
    );
  // An application that isn't in the member's list counts as an empty tree, so the answer is
  // false.
  return holds(apps.find(({ code }) => code === appCode)?.resourceTree ?? []);
}

/*
 * Turns a tab, and whether it is the active one, into the properties that the page of its kind
 * receives. `WorkspacePageProps` reads the property types back from what these functions return,
 * so a change to a result here also changes what the page component must accept. Some payloads are
 * checked against a schema first, since the declared type of a stored value proves nothing at run
 * time.
 */
import { ifValid } from "@korvane/protocol";
import { FilePreviewStat } from "#shared/files/filePreview.ts";
import { translate } from "../../i18n/i18n.ts";
import type { WorkspaceTab } from "../tabs/model/WorkspaceTabsState.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import {
  ActionApprovalTabPayload,
  ActionResultsTabPayload,
  AppStoreFilters,
  type PagePayloads,
  type WorkspacePageKind,
} from "./pagePayloads.ts";
import { DEFAULT_BOARD_NAME } from "./workspacePageRegistry.ts";

/** The properties of the page that is registered for a kind. */
export type WorkspacePageProps<Kind extends WorkspacePageKind> = NonNullable<
  ReturnType<(typeof workspacePageProps)[Kind]>
>;

/**
 * Swaps the tab's general payload type for the one that its kind declares. This binds the compiler
 * only; the value itself is not checked.
 */
type TabOf<Kind extends WorkspacePageKind> = Omit<WorkspaceTab, "payload"> & { payload: PagePayloads[Kind] };

/**
 * An empty object and not undefined, because undefined would leave the panel empty.
 */
const none = () => ({});

/** From a tab to its page's properties. Without any, the panel stays empty. */
export const workspacePageProps = {
  // Settings may be opened without a payload, hence the optional access to the section.
  settings: ({ id, payload }, isActive) => ({ tabId: id, section: payload?.section, isActive }),
  inbox: none,
  analysis: none,
  skills: () => ({ title: translate("skills") }),
  appstore: ({ id, payload }) => ({
    initialFilters: ifValid(AppStoreFilters, payload),
    // Each change of the filters goes back into the tab's payload, the same place that
    // `initialFilters` is read from, so a page that is mounted again starts where the last one
    // stopped.
    onFiltersChange: (filters: AppStoreFilters) => workspaceTabs().updateTabPayload(id, filters),
  }),
  "appstore-detail": ({ payload: { appCode, categorySwatch } }) => ({
    appCode,
    categorySwatch: typeof categorySwatch === "number" ? categorySwatch : undefined,
  }),
  plugins: none,
  "skill-detail": ({ payload: { skillName, skillSource } }) => ({ skillName, skillSource }),
  "plugin-detail": ({ payload: { pluginId } }) => ({ pluginId }),
  browser: (_tab, isActive) => ({ isActive }),
  "workhub/product-management": () => ({
    title: translate("productManagement"),
    description:
      "The product management workspace is being prepared. Product catalog, listing, and lifecycle tools will land here.",
  }),
  "workhub/finance-management": () => ({
    title: translate("financeManagement"),
    description:
      "The finance management workspace is being prepared. Billing, settlement, and revenue operations will land here.",
  }),
  "error/403": none,
  "error/404": none,
  "file-preview": ({ payload: { path, initialStat }, refreshKey }, isActive) => ({
    path,
    // The tab may have been stored by an earlier version.
    initialStat: ifValid(FilePreviewStat, initialStat),
    refreshKey,
    isActive,
  }),
  "tool-panel": ({ payload }) => payload,
  "action-approval": ({ payload }) => ifValid(ActionApprovalTabPayload, payload),
  "action-results": ({ payload }, isActive) => {
    // An invalid payload has to stay undefined. Spreading it without the test below would give `{
    // isActive }`, and the page would be shown without its ids.
    const execution = ifValid(ActionResultsTabPayload, payload);
    return execution && { ...execution, isActive };
  },
  // The flags follow the spread, so that their strict booleans replace the stored values.
  plan: ({ payload }) => ({
    ...payload,
    editable: payload.editable === true,
    readSessionPlanDocument: payload.readSessionPlanDocument === true,
  }),
  schedule: none,
  "analysis-board": ({ id, refreshKey, payload: { nodeId, url, name }, lastActivatedAt }, isActive) => ({
    nodeId,
    url,
    name: name || DEFAULT_BOARD_NAME,
    frameName: `${id}:${refreshKey}`,
    isActive,
    openedAt: lastActivatedAt,
  }),
  // The name follows the spread to override it, and `||` covers an empty name as well as a missing
  // one. A tab t1 with refresh key 2 gets the frame name "t1:2", so a new refresh key means a new
  // frame name.
  erp: ({ id, refreshKey, payload, lastActivatedAt }, isActive) => ({
    ...payload,
    name: payload.name || "ERP",
    frameName: `${id}:${refreshKey}`,
    isActive,
    openedAt: lastActivatedAt,
  }),
} satisfies { [Kind in WorkspacePageKind]: (tab: TabOf<Kind>, isActive: boolean) => object | undefined };

import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import type { OpenTabResult, TabInput } from "../tabs/model/WorkspaceTabsState.ts";
import type { TabSource } from "../tabs/tabAnalytics.ts";
import { type OpenTabOptions, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";

/** Opens a tab, and tells the user when there is no room for it. */
export function openTabInput(input: TabInput, source: TabSource = "system", options?: OpenTabOptions): OpenTabResult {
  const result = workspaceTabs().openTab(input, { telemetrySource: source, ...options });
  if (!result.ok) toast.warning(translate("tabLimitReached"));
  return result;
}

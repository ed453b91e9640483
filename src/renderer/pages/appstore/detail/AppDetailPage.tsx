/*
 * Loads one application and decides whether to show its detail view, a loading state, a refusal or
 * a retry. Every return of focus to the window asks for the detail again, so the page must cope
 * with an error while it still holds earlier data. The order of the checks settles that: forbidden
 * and not found win over the data, and the data wins over any other error. Alongside this, the
 * workbench tab is kept named after the application.
 */
import { LockIcon } from "@phosphor-icons/react/Lock";
import { SquaresFourIcon } from "@phosphor-icons/react/SquaresFour";
import { useEffect } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { buildTabInput } from "../../../workbench/open/buildTabInput.ts";
import { openTab } from "../../../workbench/open/openTab.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { useApplicationDetail } from "../service/appStoreQueries.ts";
import { isForbiddenError, isNotFoundError, useChannelErrorReport } from "../service/channelErrors.ts";
import { ApplicationDetailView } from "./ApplicationDetailView.tsx";

interface AppDetailPageProps {
  appCode: string;
  categorySwatch?: number;
}

export function AppDetailPage({ appCode, categorySwatch }: AppDetailPageProps) {
  const { t } = useTranslation("appstore");
  const { data, error, isFetching, refetch } = useApplicationDetail(appCode);
  useChannelErrorReport("http", error);
  useTabTitle(appCode, data?.appName.trim());

  // Whoever comes back from the console has changed something there.
  useEffect(() => {
    // With `cancelRefetch: false`, a focus event during a running request joins it instead of
    // cancelling and restarting it.
    const lookAgain = () => void refetch({ cancelRefetch: false });
    window.addEventListener("focus", lookAgain);
    return () => window.removeEventListener("focus", lookAgain);
  }, [refetch]);

  // This check and the next must stay ahead of the one for data. A failed refetch leaves the
  // earlier data in place, so in the other order a member who lost access would keep seeing the
  // page.
  if (isForbiddenError(error)) {
    return <StatusPanel className="h-full" icon={<LockIcon />} title={t("accessForbidden")} />;
  }
  if (isNotFoundError(error)) {
    return (
      <StatusPanel className="h-full" icon={<SquaresFourIcon />} title={t("applicationNotFound")}>
        <Button variant="outline" size="sm" onClick={() => openTab({ kind: "appstore" })}>
          {t("returnToAppStore")}
        </Button>
      </StatusPanel>
    );
  }
  // Any other failure is the service's, and no reason to take the page away from somebody who works with it.
  if (data) return <ApplicationDetailView key={appCode} detail={data} swatch={categorySwatch} />;
  // Neither data nor an error means that the first answer is still to come.
  if (!error) return <LoadingState className="h-full" />;
  return <FailedState className="h-full" title={t("loadFailed")} isRetrying={isFetching} onRetry={refetch} />;
}

/** A link may have named the tab by the application's code, and a restored one has the name of then. */
function useTabTitle(appCode: string, appName: string | undefined): void {
  // Builds the key from the same kind and parameters as opening the tab does, so that the two can
  // be matched.
  const { resourceKey } = buildTabInput({ kind: "appstore-detail", params: { appCode: appCode.trim() } });
  const tab = useWorkspaceTabsStore(({ tabs }) =>
    tabs.find((candidate) => candidate.kind === "appstore-detail" && candidate.resourceKey === resourceKey),
  );
  useEffect(() => {
    // Without the comparison the title would be written again each time the tab changes. A tab
    // that still has a `titleKey` is updated even if its title already matches. A missing or blank
    // name changes nothing.
    if (tab && appName && (tab.title !== appName || tab.titleKey)) workspaceTabs().updateTabTitle(tab.id, appName);
  }, [tab, appName]);
}

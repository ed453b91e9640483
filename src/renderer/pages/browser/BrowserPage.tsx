import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { PulseIcon } from "@phosphor-icons/react/Pulse";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { pageSettings } from "../../shell/pageSettings.ts";
import { type SessionScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { useAppState } from "../../shell/state/useAppStateStore.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { BrowserEmptyState } from "./BrowserEmptyState.tsx";
import { browserPageTexts } from "./browserPageTexts.ts";
import { DirectBrowserControl } from "./DirectBrowserControl.tsx";
import { LaunchProgressDialog } from "./launch/LaunchProgressDialog.tsx";
import { PluginIssueBanner } from "./PluginIssueBanner.tsx";
import { directStatusOf, pluginIssuesOf } from "./runtimes/RuntimesView.ts";
import { useRuntimesView } from "./runtimes/useRuntimesView.ts";
import { StoreTable } from "./stores/StoreTable.tsx";
import { storeNameOf } from "./stores/storeDescriptions.ts";
import { useStoreList } from "./stores/useStoreList.ts";

/** It starts afresh for each account and company, so that nothing of the last one can show. */
export function BrowserPage({ isActive }: { isActive: boolean }) {
  const scope = useSessionScope();
  return scope && <BrowsersOfCompany key={`${scope.accountId}/${scope.companyId}`} scope={scope} isActive={isActive} />;
}

function BrowsersOfCompany({ scope, isActive }: { scope: SessionScope; isActive: boolean }) {
  const { t } = useTranslation("browser");
  const more = useTexts(browserPageTexts);
  const companyName = useAppState(({ access }) => access.context?.company.name);
  const { stores, status, reload } = useStoreList();
  const { view, dismissFailure, dismissPluginIssues } = useRuntimesView(scope, reload);
  const direct = { status: directStatusOf(view), companyName };
  /** What stands in the place of the rows. */
  const absence = stores.length === 0 && status;
  const isLoading = status === "loading";
  return (
    <div className="flex h-full flex-col">
      <header className="page-x flex flex-wrap items-start gap-x-4 gap-y-3 pt-5 pb-4">
        <div className="min-w-56 flex-1">
          <div className="flex items-center gap-1.5">
            <h1 className="font-semibold text-xl">{t("browser")}</h1>
            <IconButton label={t("refresh")} tooltipPlacement="bottom" loading={isLoading} onClick={() => reload()}>
              <ArrowClockwiseIcon size={16} />
            </IconButton>
          </div>
          <p className="mt-0.5 text-muted-foreground text-sm">{t("browserPageDescription")}</p>
        </div>
        <div className="flex flex-wrap gap-2">
          {pageSettings().isDevelopment && (
            <IconButton
              label={more("openTrafficMonitor")}
              tooltipPlacement="bottom"
              className="size-9"
              onClick={() => window.browserModeAPI.openTrafficMonitor()}
            >
              <PulseIcon size={18} />
            </IconButton>
          )}
          {absence !== "loaded" && <DirectBrowserControl {...direct} />}
        </div>
      </header>
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto *:shrink-0">
        {(!absence || isLoading) && <StoreTable stores={stores} view={view} companyName={companyName} />}
        {absence === "loading" && <LoadingState text={t("loading")} />}
        {absence === "loaded" && <BrowserEmptyState {...direct} />}
        {absence === "failed" && (
          <FailedState className="flex-1" description={t("accountListLoadFailedRetry")} onRetry={reload} />
        )}
      </div>
      <div className="flex max-h-1/2 shrink-0 flex-col gap-2 overflow-y-auto px-6 py-4 empty:hidden">
        {pluginIssuesOf(view).map(({ storeId, plugins }) => (
          <PluginIssueBanner
            key={storeId}
            storeName={storeNameOf(stores, storeId)}
            plugins={plugins}
            onClose={() => dismissPluginIssues(storeId)}
          />
        ))}
      </div>
      <LaunchProgressDialog view={view} stores={stores} isPageActive={isActive} onDismissFailure={dismissFailure} />
    </div>
  );
}

/*
 * Builds the tab bar of an application's detail page from the tabs that have content. Each
 * candidate pairs a value and label with either an element or a falsy condition, and the falsy
 * ones are dropped before anything is drawn. The member's choice is held here as a plain value and
 * matched against the remaining tabs on each render, so it may name a tab that is currently
 * absent.
 */
import { lazy, type ReactNode, Suspense, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Tabs } from "../../../ui-kit/navigation/Tabs.tsx";
import type { AppAccessView, EnterpriseAppKind } from "../access/appAccess.ts";
import { isDataAssetsApp } from "../data-assets/dataAssetsClient.ts";
import type { ApplicationDetail } from "../service/applicationRecords.ts";
import { ApplicationSkillsTab } from "../skills/ApplicationSkillsTab.tsx";
import { ApplicationToolsTab } from "../tools/ApplicationToolsTab.tsx";

// They bring flags, charts and the boards' installer.
const AppAccountsTab = lazy(async () => ({ default: (await import("../accounts/AppAccountsTab.tsx")).AppAccountsTab }));
/**
 * `lazy` needs a module with a default export, so the named component is wrapped in one.
 */
const ApplicationTemplatesTab = lazy(async () => ({
  default: (await import("../templates/ApplicationTemplatesTab.tsx")).ApplicationTemplatesTab,
}));
const DataAssetsTab = lazy(async () => ({ default: (await import("../data-assets/DataAssetsTab.tsx")).DataAssetsTab }));

interface ApplicationDetailTabsProps {
  detail: ApplicationDetail;
  kind: EnterpriseAppKind;
  view: AppAccessView;
}

/** Only the tabs that have something to show for this application and member. */
export function ApplicationDetailTabs({ detail, kind, view }: ApplicationDetailTabsProps) {
  const { t } = useTranslation("appstore");
  const [selected, select] = useState("accounts");
  const { appCode, templateCount, skills, tools } = detail;
  const hasTemplates = kind === "account-erp" && templateCount > 0;

  // The order here is the order on screen, and it also decides which tab stands in when the chosen
  // one is absent.
  const tabs: [value: string, label: string, content: ReactNode][] = [
    [
      "accounts",
      t("accountOverview"),
      view.showAccounts && <AppAccountsTab detail={detail} canManageMyApps={view.canManageMyApps} />,
    ],
    ["assets", t("biReports"), hasTemplates && <ApplicationTemplatesTab detail={detail} />],
    ["skills", t("skills"), skills.length > 0 && <ApplicationSkillsTab detail={detail} />],
    ["tools", t("tools"), tools.length > 0 && <ApplicationToolsTab tools={tools} />],
    ["data-assets", t("dataAssets"), view.usable && isDataAssetsApp(appCode) && <DataAssetsTab appCode={appCode} />],
  ];
  // Returning an empty array makes `flatMap` leave the tab out altogether. The explicit `> 0`
  // tests above yield false rather than 0 for empty lists.
  const items = tabs.flatMap(([value, label, content]) => {
    if (!content) return [];
    // Each panel has its own boundary, so while a lazy tab loads, only the panel shows the loading
    // state and the tab bar stays.
    const panel = (
      <Suspense key={value} fallback={<LoadingState />}>
        {content}
      </Suspense>
    );
    return { value, label, content: panel, contentClassName: "min-h-60 pt-4" };
  });
  // A choice outlasts its tab: if that comes back, it shows again.
  const shown = items.find(({ value }) => value === selected) ?? items[0];
  // `items[0]` is undefined when no tab has content, and then not even an empty bar is drawn.
  if (!shown) return null;
  return <Tabs variant="underline" destroyOnHidden value={shown.value} onValueChange={select} items={items} />;
}

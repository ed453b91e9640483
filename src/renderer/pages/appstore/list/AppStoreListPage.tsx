/*
 * Draws the App Store page: the plugin panel on top, then a sticky bar with categories and search,
 * then the applications. The fetched list is filtered by the search text; without a search it is
 * split into sections, with one it becomes a single grid. The section spy ties the scrolling area
 * to the category bar in both directions. Search text is kept here and reported to the tab, which
 * hands it back as the initial filters.
 */
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { LockIcon } from "@phosphor-icons/react/Lock";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useEffect, useMemo, useRef, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useAppState } from "../../../shell/state/useAppStateStore.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import type { AppStoreFilters } from "../../../workbench/registry/pagePayloads.ts";
import { MANAGE_APP_MARKET, WEB_CONSOLE_PATHS } from "../access/appAccess.ts";
import { CARD_GRID } from "../cardGrid.ts";
import type { EnterpriseApplication } from "../service/applicationRecords.ts";
import { useEnterpriseApps } from "../service/appStoreQueries.ts";
import { assignCategorySwatches, businessCategoryLabel } from "../service/businessCategories.ts";
import { isForbiddenError, useChannelErrorReport } from "../service/channelErrors.ts";
import { ApplicationCard } from "./ApplicationCard.tsx";
import { CategoryNav } from "./CategoryNav.tsx";
import { findApplications, listSections } from "./listSections.ts";
import { PluginPanel } from "./PluginPanel.tsx";
import { useSectionSpy } from "./useSectionSpy.ts";

interface AppStoreListPageProps {
  initialFilters?: AppStoreFilters;
  onFiltersChange?(filters: AppStoreFilters): void;
}

/**
 * One shared array, so that its identity stays the same between renders while there is no data. A
 * new literal each time would recompute the swatches and rerun the spy's effect on every render.
 */
const NO_APPLICATIONS: EnterpriseApplication[] = [];

export function AppStoreListPage({ initialFilters, onFiltersChange }: AppStoreListPageProps) {
  const { t } = useTranslation("appstore");
  const list = useEnterpriseApps();
  useChannelErrorReport("http", list.error);
  // Undefined until the access context is there, which hides the button just as a missing right
  // does.
  const canManage = useAppState(({ access }) => access.context?.resourceCodes.includes(MANAGE_APP_MARKET));
  const [searchText, setSearchText] = useState(initialFilters?.search ?? "");
  const area = useRef<HTMLDivElement>(null);

  const applications = list.data?.applications ?? NO_APPLICATIONS;
  const found = findApplications(applications, searchText);
  const isSearching = searchText.trim() !== "";
  const sections = isSearching ? [] : listSections(found);
  // Taken from the whole list and not from what was found, so a card keeps its colour while
  // somebody types.
  const swatches = useMemo(
    () => assignCategorySwatches(applications.map(({ bizCategory }) => bizCategory)),
    [applications],
  );
  // Passing null during a search changes the content, so the spy looks at the sections again both
  // when a search begins and when it ends.
  const spy = useSectionSpy(area, isSearching ? null : applications);
  const labelOf = (category: string | null) => (category === null ? t("myApps") : businessCategoryLabel(category));

  // The tab remembers the search, and forgets it whenever somebody opens the App Store again.
  const rememberedSearch = initialFilters?.search ?? "";
  // biome-ignore lint/correctness/useExhaustiveDependencies: the callback is a new one each time
  useEffect(() => {
    // Stops the exchange once the tab holds the same text. If the remembered search changes while
    // the box still says "ads", the effect runs again and reports "ads" anew.
    if (searchText === rememberedSearch) return;
    // The whole filter object is replaced: the view is "all" and the other two lists are emptied,
    // whatever the initial filters held.
    onFiltersChange?.({ view: "all", search: searchText, categories: [], connectionStatuses: [] });
  }, [searchText, rememberedSearch]);

  const grid = (shown: EnterpriseApplication[]) => (
    <div className={CARD_GRID}>
      {shown.map((application) => (
        <ApplicationCard
          key={application.appCode}
          application={application}
          swatch={swatches.get(application.bizCategory) ?? 0}
        />
      ))}
    </div>
  );

  // The order of the checks matters. A refusal comes before the question whether data exists, so a
  // 403 on a refetch takes away a list that was already shown. Other failures count only when
  // nothing has been loaded yet.
  function body() {
    if (list.isPending) return <LoadingState />;
    if (isForbiddenError(list.error)) return <StatusPanel icon={<LockIcon />} title={t("accessForbidden")} />;
    // A list that is there stays while the service is away.
    if (list.isLoadingError)
      return <FailedState title={t("loadFailed")} isRetrying={list.isFetching} onRetry={list.refetch} />;
    // Also reached without a search, when the service returns no applications or only excluded
    // ones.
    if (found.length === 0) return <StatusPanel icon={<MagnifyingGlassIcon />} title={t("noMatchingEnterpriseApps")} />;
    if (isSearching) return grid(found);
    // The spy finds sections by data-section, with the same ids that the category bar passes to
    // it. The negative tabIndex lets the spy move focus to a section without making it a stop for
    // the Tab key.
    return sections.map(({ id, category, applications: members }) => (
      <section key={id} data-section={id} aria-label={labelOf(category)} tabIndex={-1} className="mb-6 outline-none">
        {category !== null && (
          <h2 className="mb-3 border-border border-b pb-2 font-semibold text-sm">{labelOf(category)}</h2>
        )}
        {grid(members)}
      </section>
    ));
  }

  // The area that scrolls holds the panel and the sticky bar too, so the scroll padding keeps a
  // chosen section clear of the bar. At the usual root size that is 80 px, which is within the 96
  // px the spy accepts as reached; a larger padding would make it mark the section before.
  return (
    <div data-slot="app-store" className="flex h-full flex-col">
      <header className="page-x pt-5 pb-4">
        <h1 className="font-semibold text-xl">{t("title")}</h1>
      </header>
      <div
        ref={area}
        onScroll={spy.follow}
        className="@container min-h-0 flex-1 scroll-pt-20 overflow-y-auto motion-safe:scroll-smooth"
      >
        <PluginPanel />
        <div className="page-x sticky top-0 z-10 flex flex-wrap items-center gap-x-3 gap-y-2 bg-background py-3">
          {!isSearching && (
            <CategoryNav
              items={sections.map(({ id, category }) => ({ id, label: labelOf(category) }))}
              activeId={spy.activeId}
              onChoose={spy.show}
            />
          )}
          <div className="ml-auto w-50 shrink-0">
            <SearchInput placeholder={t("searchApps")} value={searchText} onChange={setSearchText} />
          </div>
          {canManage && (
            <Button variant="outline" onClick={() => openWebAdminPage(WEB_CONSOLE_PATHS.appMarket)}>
              {t("manageApps")}
              <ArrowSquareOutIcon size={16} />
            </Button>
          )}
        </div>
        <div className="page-x pb-6">{body()}</div>
      </div>
    </div>
  );
}

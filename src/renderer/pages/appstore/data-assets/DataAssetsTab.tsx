/*
 * Puts together the data-assets view of one application: summary, search, category filter, dataset
 * table and pager. One view state holds filter, order and page; the controls change it, and the
 * dataset query follows from it. Overview, categories and datasets are three separate queries, so
 * each fails and is retried alone. The typed search text is kept apart from the view and reaches
 * it only after a pause.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useEffect, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { SingleSelect } from "../../../ui-kit/select/SingleSelect.tsx";
import { DataAssetsSummary } from "./DataAssetsSummary.tsx";
import { DatasetPager } from "./DatasetPager.tsx";
import { DatasetTable } from "./DatasetTable.tsx";
import type { DatasetQuery } from "./dataAssetsClient.ts";
import { useDataAssetsCategories, useDataAssetsOverview, useDatasets } from "./dataAssetsQueries.ts";

const SEARCH_DELAY_MS = 300;
/**
 * Stands for "no category" in the select only. The view and the query hold "" instead, and the two
 * are translated into each other where the select is rendered.
 */
const ALL_CATEGORIES = "__all_categories__";
/**
 * The page size has to be one of those offered to the pager below, 20 or 50.
 */
const FIRST_VIEW: DatasetQuery & { pageNo: number } = {
  keyword: "",
  category: "",
  sort: "UPDATED_AT",
  sortOrder: "DESC",
  pageSize: 20,
  pageNo: 1,
};

/**
 * What the data service keeps for an application. Its texts are Chinese in every language, like the data; only a failure
 * is told in the user's. It takes the place of what is missing, and the rest stays.
 */
export function DataAssetsTab({ appCode }: { appCode: string }) {
  const { t } = useTranslation("appstore");
  // The page number is split off because the rest is handed to the query as a unit.
  const [{ pageNo, ...query }, setView] = useState(FIRST_VIEW);
  const [searchText, setSearchText] = useState("");
  const overview = useDataAssetsOverview(appCode);
  const categories = useDataAssetsCategories(appCode);
  const datasets = useDatasets(appCode, query, pageNo);
  // For the way back from a page that can't be had.
  const [lastTotal, setLastTotal] = useState(0);
  // A page that fails has no data and so no total. With 60 rows and a failing page 2, the
  // remembered 60 keeps the pager on screen, and with it the way back to page 1.
  const total = datasets.data?.totalNum ?? lastTotal;
  // Set while rendering, which React allows for a component's own state. The comparison is what
  // keeps it from rendering without end.
  if (total !== lastTotal) setLastTotal(total);

  /** Whatever changes the order or number of the rows leads back to the first page. */
  const change = (part: Partial<DatasetQuery>) => setView((view) => ({ ...view, ...part, pageNo: 1 }));
  const { keyword } = query;
  // Each keystroke clears the timer of the one before, so only the last text of a burst is
  // searched. Once the keyword has caught up, the effect runs again and stops at the comparison.
  useEffect(() => {
    if (searchText === keyword) return;
    // Built on the view at the time the timer fires, so a sort order or category chosen during the
    // pause isn't lost.
    const timer = setTimeout(() => setView((view) => ({ ...view, keyword: searchText, pageNo: 1 })), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [searchText, keyword]);

  // Used only for a first load that failed. When a later refetch fails, the data already there
  // stays in view.
  const failureOf = ({ isFetching, refetch }: { isFetching: boolean; refetch(): unknown }) => (
    <FailedState title={t("assetsLoadFailed")} isRetrying={isFetching} onRetry={refetch} />
  );
  // Until the categories arrive, the entry for all of them is the only choice.
  const options = [{ code: ALL_CATEGORIES, name: "全部" }, ...(categories.data ?? [])];
  return (
    <div lang="zh-CN" className="space-y-4">
      {overview.isLoadingError ? failureOf(overview) : <DataAssetsSummary overview={overview.data} />}
      <div className="flex flex-wrap gap-2">
        <div className="w-70 max-w-full">
          <SearchInput
            aria-label="搜索数据集"
            placeholder="输入数据集名称"
            value={searchText}
            onChange={setSearchText}
          />
        </div>
        {categories.isLoadingError ? (
          <Button variant="outline" loading={categories.isFetching} onClick={() => categories.refetch()}>
            <WarningCircleIcon size={16} className="text-destructive" />
            类目 · {t("retry")}
          </Button>
        ) : (
          <div className="w-40">
            <SingleSelect
              aria-label="类目"
              options={options.map(({ code, name }) => ({ value: code, label: name, searchText: name }))}
              value={query.category || ALL_CATEGORIES}
              onChange={(code) => change({ category: code === ALL_CATEGORIES ? "" : (code ?? "") })}
            />
          </div>
        )}
      </div>
      {datasets.isLoadingError ? (
        failureOf(datasets)
      ) : (
        <DatasetTable datasets={datasets.data?.data} sort={query.sort} sortOrder={query.sortOrder} onSort={change} />
      )}
      {(datasets.data || total > 0) && (
        <DatasetPager
          total={total}
          pageNo={pageNo}
          pageSize={query.pageSize}
          pageSizes={[20, 50]}
          onPageChange={(next) => setView((view) => ({ ...view, pageNo: next }))}
          onPageSizeChange={(pageSize) => change({ pageSize })}
        />
      )}
    </div>
  );
}

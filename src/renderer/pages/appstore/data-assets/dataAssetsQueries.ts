/*
 * Wraps the data-assets requests in cached queries for components. Each hook puts what its request
 * depends on into the query key, so a new application, filter or page gets its own cache entry.
 * The hooks that take an application code stay idle unless `isDataAssetsApp` accepts it.
 */
import { keepPreviousData, useQuery } from "@tanstack/react-query";
import { buildObservabilityMeta } from "../../../shell/operations/queryClient.ts";
import {
  type DatasetQuery,
  fetchDataAssetsCategories,
  fetchDataAssetsOverview,
  isDataAssetsApp,
  queryDatasets,
  queryIncrementRecords,
} from "./dataAssetsClient.ts";

/**
 * An answer younger than 30 seconds is served from the cache without a new request when a
 * component mounts.
 */
const FRESH_MS = 30_000;

const metaOf = (operation: string) => buildObservabilityMeta("data-assets", operation, "query");

export function useDataAssetsOverview(appCode: string) {
  return useQuery({
    queryKey: ["data-assets", appCode, "overview"],
    queryFn: () => fetchDataAssetsOverview(appCode),
    staleTime: FRESH_MS,
    enabled: isDataAssetsApp(appCode),
    meta: metaOf("overview/query"),
  });
}

/** The same for all applications. */
export function useDataAssetsCategories(appCode: string) {
  // `appCode` only decides whether to fetch. It is not in the key, so applications share one
  // cached list.
  return useQuery({
    queryKey: ["data-assets", "categories"],
    queryFn: fetchDataAssetsCategories,
    staleTime: FRESH_MS,
    enabled: isDataAssetsApp(appCode),
    meta: metaOf("filter-options/categories"),
  });
}

/** Until another page is there, the one before stays. */
export function useDatasets(appCode: string, query: DatasetQuery, pageNo: number) {
  // Keys are compared by their content, so a rebuilt `query` object with equal fields finds the
  // same entry.
  return useQuery({
    queryKey: ["data-assets", appCode, query, pageNo],
    queryFn: () => queryDatasets(appCode, query, pageNo),
    staleTime: FRESH_MS,
    placeholderData: keepPreviousData,
    enabled: isDataAssetsApp(appCode),
    meta: metaOf("datasets/query"),
  });
}

export function useIncrementRecords(datasetUrn: string, pageNo: number, pageSize: number) {
  // There is no `enabled` condition here: mounting the hook is enough to send the request.
  return useQuery({
    queryKey: ["data-assets", "increments", datasetUrn, pageNo, pageSize],
    queryFn: () => queryIncrementRecords({ datasetUrn, pageNo, pageSize }),
    staleTime: FRESH_MS,
    placeholderData: keepPreviousData,
    meta: metaOf("increment-records/query"),
  });
}

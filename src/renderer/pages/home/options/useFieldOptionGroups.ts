/*
 * Loads the choices of one form field and tells the form how the load stands. The search text
 * settles first, then an effect starts a load whenever the resolver, the dependency, the settled
 * keyword or the retry count changes. Results and failures go through one `update`, which ignores
 * a load that has been aborted.
 */
import { useEffect, useState } from "react";
import { getGatewayClient } from "../../../shell/http/getGatewayClient.ts";
import type { FieldDataSource, ScenarioField } from "../templates/catalogRecords.ts";
import { listAccountOptionGroups } from "./listAccountOptionGroups.ts";
import { listAdCampaignOptions } from "./listAdCampaignOptions.ts";
import type { PickerOptionGroup } from "./PickerOption.ts";

export type OptionsStatus = "loading" | "loaded" | "failed" | "retrying";

interface FieldOptions {
  /** Of the last load that worked. */
  optionGroups: PickerOptionGroup[];
  status: OptionsStatus;
}

const SEARCH_DELAY_MS = 300;

/** A field's choices from the data service. Nothing is cached, and a newer load ends the one before it. */
export function useFieldOptionGroups(field: ScenarioField, dependencyValue: string | undefined, search = "") {
  const resolver = field.dataSource?.resolver;
  const [options, setOptions] = useState<FieldOptions>({ optionGroups: [], status: "loading" });
  const [keyword, setKeyword] = useState(search);
  const [retries, setRetries] = useState(0);
  useEffect(() => {
    // Each keystroke restarts the wait, so only a pause in typing changes the keyword. The first
    // load doesn't wait, because `keyword` starts as `search`.
    const timer = setTimeout(() => setKeyword(search), SEARCH_DELAY_MS);
    return () => clearTimeout(timer);
  }, [search]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a retry loads the same once more
  useEffect(() => {
    const load = new AbortController();
    const update = (change: Partial<FieldOptions>) => {
      // An aborted load can still settle, and without this check its late answer would overwrite
      // that of the newer one.
      if (!load.signal.aborted) setOptions((earlier) => ({ ...earlier, ...change }));
    };
    // The earlier groups stay while the new load runs. After a failure the status is "retrying",
    // also when a changed input started the load.
    setOptions((earlier) => ({ ...earlier, status: earlier.status === "failed" ? "retrying" : "loading" }));
    loadFieldOptionGroups(resolver, dependencyValue, keyword, load.signal).then(
      (optionGroups) => update({ optionGroups, status: "loaded" }),
      () => update({ status: "failed" }),
    );
    return () => load.abort();
  }, [resolver, dependencyValue, keyword, retries]);

  return { ...options, retry: () => setRetries(retries + 1) };
}

/**
 * Being async, it turns a throw from `getGatewayClient` into a rejection, which the hook shows as
 * "failed".
 */
async function loadFieldOptionGroups(
  resolver: FieldDataSource["resolver"] | undefined,
  dependencyValue: string | undefined,
  keyword: string,
  signal: AbortSignal,
): Promise<PickerOptionGroup[]> {
  if (resolver === "adCampaigns") {
    // Campaigns belong to a store, so until one is chosen the list is empty and nothing is
    // requested.
    if (!dependencyValue) return [];
    return listAdCampaignOptions(
      getGatewayClient("dunmere-query-runtime"),
      { storeId: dependencyValue, keyword },
      signal,
    );
  }
  const filter = resolver === "adsAccounts" ? { appCodes: ["AMAZON_ADS"] } : { channel: dependencyValue };
  return resolver ? listAccountOptionGroups(getGatewayClient("dunmere-oauth"), filter, signal) : [];
}

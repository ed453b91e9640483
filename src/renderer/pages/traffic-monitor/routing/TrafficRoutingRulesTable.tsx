/*
 * Shows the rules of one routing pack a page at a time, with a search and two filters. Every
 * control changes the query through the rules hook, the hook answers with a state, and that state
 * decides what stands below the filters: a message, the loading sign, a failure with a retry, or
 * the page. The controls show the query and not the loaded page, so they don't depend on a load
 * having succeeded.
 */
import {
  MAX_RULES_SEARCH_LENGTH,
  type RoutingRulesPage,
  RoutingRulesQuery,
  RULES_PAGE_SIZE,
} from "#shared/browser-mode/routingMonitorRecords.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { SearchInput } from "../../../ui-kit/controls/SearchInput.tsx";
import { TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { RouteBadge } from "../RouteBadge.tsx";
import { type RoutingPackId, useRoutingRules } from "./useRoutingRules.ts";

/**
 * Each field is a key both of the query and of its schema. The choices are read from the schema,
 * so a value added there appears in the list by itself; only "all" gets a translated text.
 */
const FILTERS = [
  { field: "action", label: "trafficRoutingRulesAction", allLabel: "trafficRoutingRulesAllActions" },
  { field: "type", label: "trafficRoutingRulesType", allLabel: "trafficRoutingRulesAllTypes" },
] as const;

/**
 * The props are the pack's identity as a whole and go to the hook unchanged.
 */
export function TrafficRoutingRulesTable(pack: RoutingPackId) {
  const { t } = useTranslation("browser");
  // `changeQuery` takes just the fields that change. The search is cut to the allowed length
  // before it goes in, and a select that reports null counts as "all".
  const { query, state, changeQuery, retry } = useRoutingRules(pack);
  // Undefined in every state but "loaded", so the totals, the rules and the message for an empty
  // result can't stand beside a loading sign or a failure.
  const page = state.status === "loaded" ? state.page : undefined;
  return (
    <section className="flex min-h-0 flex-1 flex-col">
      <div className="flex items-baseline gap-3 px-6 pt-4 text-muted-foreground">
        <h2 className="font-semibold text-foreground">{t("trafficRoutingRulesTitle")}</h2>
        <p className="flex-1">{t("trafficRoutingRulesDefault")}</p>
        {page && <p>{t("trafficRoutingRulesTotal", { total: page.total, all: page.totalRules })}</p>}
      </div>
      <div className="grid grid-cols-[18rem_11rem_11rem] gap-2 border-border border-b px-6 py-3">
        <SearchInput
          placeholder={t("trafficRoutingRulesSearch")}
          value={query.search}
          onChange={(text) => changeQuery({ search: text.slice(0, MAX_RULES_SEARCH_LENGTH) })}
        />
        {FILTERS.map(({ field, label, allLabel }) => (
          <Select
            key={field}
            aria-label={t(label)}
            options={RoutingRulesQuery.shape[field].options.map((value) => ({
              value,
              label: value === "all" ? t(allLabel) : value,
            }))}
            value={query[field]}
            onChange={(value: string | null) => changeQuery({ [field]: value ?? "all" })}
          />
        ))}
      </div>
      {state.status === "unavailable" && <StatusPanel description={t("trafficRoutingRulesUnavailable")} />}
      {state.status === "failed" && <FailedState title={t("trafficRoutingRulesLoadFailed")} onRetry={retry} />}
      {state.status === "loading" && <LoadingState text={t("trafficRoutingRulesLoading")} />}
      {page?.total === 0 && <StatusPanel description={t("trafficRoutingRulesEmpty")} />}
      {page && page.total > 0 && <RulesPage page={page} onTurn={(offset) => changeQuery({ offset })} />}
    </section>
  );
}

/**
 * Drawn only when the total is above zero, so the range never has to describe an empty result. It
 * keeps no page number: turning a page reports the wanted offset, and the new rules come back
 * through `page`.
 */
function RulesPage({ page, onTurn }: { page: RoutingRulesPage; onTurn(offset: number): void }) {
  const { t } = useTranslation("browser");
  const { rules, offset, total } = page;
  // Counts the rules that came and not the page size, so a short last page is right too. Offset
  // 200 with 50 rules of 250 gives an end of 250: the range reads 201–250, with 1 added because
  // offsets start at zero, and Next is disabled as 250 >= 250. Going back stops at 0, even from an
  // offset smaller than a page.
  const end = offset + rules.length;
  return (
    <>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <table className="w-full table-fixed">
          <TableHeader>
            <TableRow>
              <TableHead className="pl-6">{t("trafficRoutingRulesDomain")}</TableHead>
              <TableHead className="w-28">{t("trafficRoutingRulesAction")}</TableHead>
              <TableHead className="w-44">{t("trafficRoutingRulesType")}</TableHead>
              <TableHead>{t("trafficRoutingRulesId")}</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {rules.map(({ id, value, action, type }) => (
              <TableRow key={id}>
                <TableCell className="truncate pl-6">{value}</TableCell>
                <TableCell>
                  <RouteBadge route={action} />
                </TableCell>
                <TableCell>{type}</TableCell>
                <TableCell className="truncate text-muted-foreground">{id}</TableCell>
              </TableRow>
            ))}
          </TableBody>
        </table>
      </div>
      <footer className="flex items-center gap-2 border-border border-t px-6 py-2">
        <p className="flex-1 text-muted-foreground">
          {t("trafficRoutingRulesRange", { from: offset + 1, to: end, total })}
        </p>
        <Button
          size="sm"
          variant="outline"
          disabled={offset === 0}
          onClick={() => onTurn(Math.max(0, offset - RULES_PAGE_SIZE))}
        >
          {t("trafficRoutingRulesPrevious")}
        </Button>
        <Button size="sm" variant="outline" disabled={end >= total} onClick={() => onTurn(offset + RULES_PAGE_SIZE)}>
          {t("trafficRoutingRulesNext")}
        </Button>
      </footer>
    </>
  );
}

import { isPlainObject } from "@korvane/protocol";
import { asList, asRecord } from "#shared/looseRecords.ts";
import type { ToolArguments } from "../../../runtime/tools/toolArguments.ts";
import { LIST_SEPARATOR, presentTexts, type Summarizer } from "./summarizers.ts";

const SHOWN_ITEMS = 3;

const PLACEMENT_LABELS = new Map<unknown, string>([
  ["PLACEMENT_TOP", "搜索顶部"],
  ["PRODUCT_PAGE", "商品页面"],
  ["REST_OF_SEARCH", "搜索其余位置"],
]);

export function listFieldTexts(listKey: string, field: string): Summarizer {
  return (args) => firstFew(valuesIn(requestBody(args)[listKey], field));
}

export function filterIncludes(filterKey: string): Summarizer {
  return (args) => firstFew([asRecord(requestBody(args)[filterKey]).include].flat());
}

export function targetExpressions(clausesKey: string): Summarizer {
  return (args) => formatTargetExpressions(requestBody(args)[clausesKey]);
}

export function formatTargetExpressions(clauses: unknown): string {
  return valuesIn(clauses, "expression")
    .flat()
    .filter(isPlainObject)
    .slice(0, SHOWN_ITEMS)
    .flatMap((expression) => {
      const [type, value] = presentTexts([expression.type, expression.value]);
      return value ? `${type} = "${value}"` : [];
    })
    .join(LIST_SEPARATOR);
}

export const summarizePlacementBiddings: Summarizer = (args) =>
  valuesIn(requestBody(args).campaignPlacementBiddings, "placementBiddings")
    .flatMap(asList)
    .slice(0, SHOWN_ITEMS)
    .map((it) => asRecord(it))
    .flatMap(({ placement, percentage }) => {
      const label = PLACEMENT_LABELS.get(placement);
      return label && Number.isFinite(percentage) ? `${label} +${percentage}%` : [];
    })
    .join(LIST_SEPARATOR);

/** The advertising operations take their payload either flat or under `body`. */
function requestBody(args: ToolArguments): ToolArguments {
  return asRecord(args.body, args);
}

function valuesIn(list: unknown, field: string): unknown[] {
  return asList(list).map((item) => asRecord(item)[field]);
}

function firstFew(values: unknown[]): string {
  return presentTexts(values).slice(0, SHOWN_ITEMS).join(LIST_SEPARATOR);
}

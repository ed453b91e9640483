/*
 * Routes the result of a data service tool to the view and title registered for its name.
 * DataServiceResultView unwraps the record first, so the views see the payload whether or not it
 * came in an envelope. Most of them just decide which fields hold the rows and the subtitle, then
 * hand these to TableSection; the query context has cards of its own, and queries go to
 * QueryResultView.
 */
import { isPlainObject } from "@korvane/protocol";
import type { ComponentType } from "react";
import { asRecord, firstNumber, type LooseRecord } from "#shared/looseRecords.ts";
import { withoutToolPrefix } from "../../../chat/runtime/tools/toolNames.ts";
import { Rows } from "../parts/Rows.tsx";
import { Caption } from "../parts/texts.tsx";
import { QueryResultView } from "../query/QueryResultView.tsx";
import { DataRecordTable, NoData } from "./DataRecordTable.tsx";
import { DataSection, type DataViewProps } from "./DataSection.tsx";
import { formatDataValue, formatDataValues, rowsOf } from "./dataValues.ts";

/**
 * Keys must be in lower case and without a tool prefix, because entryOf looks names up in that
 * form. The map is built while the module loads and names views declared further down, which works
 * because function declarations are hoisted; a view turned into a const would throw here.
 */
const DATA_SERVICE_RESULT_TOOLS = new Map<string, [view: ComponentType<DataViewProps>, title: string]>([
  ["dunmere_list_domains", [DataCatalogView, "数据域"]],
  ["dunmere_list_metrics", [DataCatalogView, "指标目录"]],
  ["dunmere_list_dimensions", [DataCatalogView, "维度目录"]],
  ["dunmere_sql_catalog", [DataCatalogView, "SQL 数据目录"]],
  ["dunmere_list_tables", [DataCatalogView, "数据表目录"]],
  ["dunmere_context_options", [QueryContextOptionsView, "查询上下文"]],
  ["dunmere_sql_table", [TableStructureView, "数据表结构"]],
  ["dunmere_read_table", [TableStructureView, "数据表结构"]],
  ["dunmere_validate_request", [RequestValidationView, "请求校验"]],
  ["dunmere_metric_query", [QueryResultView, "查询结果"]],
  ["dunmere_sql_query", [QueryResultView, "查询结果"]],
  ["dunmere_read_data", [QueryResultView, "查询结果"]],
  ["dunmere_best_seller_rank", [ProductDataView, "畅销榜"]],
  ["dunmere_get_asins_info", [ProductDataView, "商品信息"]],
  ["dunmere_get_keywords_by_asin", [ProductDataView, "商品关键词"]],
  ["getsptargetbidrecommendations", [ProductDataView, "SP 竞价建议"]],
]);

const entryOf = (toolName: string) => DATA_SERVICE_RESULT_TOOLS.get(withoutToolPrefix(toolName.toLowerCase()));

/**
 * Lets a caller test a name beforehand, since DataServiceResultView draws nothing for a tool that
 * has no entry.
 */
export const isDataServiceTool = (toolName: string) => entryOf(toolName) !== undefined;

interface DataServiceResultViewProps {
  toolName: string;
  resultData: LooseRecord;
  summary?: string | null;
}

export function DataServiceResultView({ toolName, resultData, summary }: DataServiceResultViewProps) {
  const entry = entryOf(toolName);
  if (!entry) return null;
  const [View, title] = entry;
  const { tool, ok, data } = resultData;
  // An object under data is not proof enough, as a payload may have such a field itself: {ok:
  // true, data: {items: []}} is unwrapped, {data: {items: []}} is not.
  const isEnvelope = isPlainObject(data) && (typeof tool === "string" || typeof ok === "boolean");
  return <View title={title} summary={summary} record={isEnvelope ? data : resultData} />;
}

/**
 * A record with neither items nor tables is itself shown as a single row. A count in the record
 * may differ from the number of rows listed; without one, TableSection counts the rows.
 */
function DataCatalogView({ record, ...heading }: DataViewProps) {
  const rows = rowsOf(record.items ?? record.tables ?? record);
  return <TableSection {...heading} rows={rows} count={firstNumber(record, "count")} />;
}

/**
 * The fallback works field by field, so the identifier may come from table while the columns come
 * from the tables list.
 */
function TableStructureView({ record, ...heading }: DataViewProps) {
  const [table, listed] = [asRecord(record.table), asRecord(...rowsOf(record.tables))];
  const subtitle = formatDataValue(table.table_id ?? listed.table_id ?? listed.name);
  return <TableSection {...heading} subtitle={subtitle} rows={rowsOf(table.columns ?? listed.columns)} />;
}

/**
 * The table marks a row as passed when canExecute is exactly true; a missing value reads as not
 * passed.
 */
function RequestValidationView({ record, ...heading }: DataViewProps) {
  return <TableSection {...heading} rows={rowsOf(record.results)} statusField="canExecute" />;
}

function ProductDataView({ record, ...heading }: DataViewProps) {
  const rows = rowsOf(record.recommendations ?? record.result ?? record);
  // The inner call turns asins into one entry of the outer list, whose parts are joined
  // differently: marketplace "US", asin "A0" and asins "A1", "A2" give "US · A0 · A1、A2".
  const subtitle = formatDataValues([record.marketplace, record.asin, formatDataValues(record.asins)]).join(" · ");
  return <TableSection {...heading} subtitle={subtitle} rows={rows} count={firstNumber(record, "count")} />;
}

type TableSectionProps = Omit<DataViewProps, "record"> & {
  subtitle?: string;
  rows: LooseRecord[];
  count?: number;
  statusField?: string;
};

/**
 * The default applies just when count is undefined, so a reported 0 stays 0. The count may be
 * larger than what is drawn, because DataRecordTable cuts long lists.
 */
function TableSection({ rows, count = rows.length, statusField, ...heading }: TableSectionProps) {
  return (
    <DataSection {...heading} count={count} fill>
      <DataRecordTable rows={rows} statusField={statusField} />
    </DataSection>
  );
}

function QueryContextOptionsView({ record, title }: DataViewProps) {
  const options = asRecord(record.contextOptions, record);
  // The order of the keys is the order of the cards. weekStart is a single value and is wrapped in
  // a list so that it can be formatted like the others; cards left without texts are dropped.
  const cards = Object.entries({
    可选币种: options.currencies,
    汇率策略: options.currencyRatePolicies,
    时区: options.timezones,
    周起始日: [options.weekStart],
    支持的周起始日: options.supportedWeekStarts,
  })
    .map(([label, values]) => ({ label, texts: formatDataValues(values) }))
    .filter(({ texts }) => texts.length > 0);
  return (
    <DataSection title={title}>
      {cards.length === 0 && <NoData />}
      <div className="@container">
        <div className="grid @lg:grid-cols-2 gap-3">
          {cards.map(({ label, texts }) => (
            <div key={label} className="space-y-2 rounded-lg border border-border p-3">
              <Caption>{label}</Caption>
              <Rows items={texts} look="chips">
                {(text) => <span className="font-mono">{text}</span>}
              </Rows>
            </div>
          ))}
        </div>
      </div>
    </DataSection>
  );
}

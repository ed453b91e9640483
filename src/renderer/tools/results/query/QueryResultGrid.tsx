/*
 * Shows one page of a query's rows in an AG Grid, with a text filter, a CSV export and buttons to
 * turn the page. Paging belongs to the caller: the buttons only ask for a page number, and the new
 * rows come back as props. The filter text is held here and handed to the grid, which does the
 * matching, while the export calls the grid's API through a ref.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { TableIcon } from "@phosphor-icons/react/Table";
import {
  ClientSideRowModelModule,
  CsvExportModule,
  QuickFilterModule,
  TextFilterModule,
  themeQuartz,
} from "ag-grid-community";
import { AgGridReact } from "ag-grid-react";
import { useMemo, useRef, useState } from "react";
import type { LooseRecord } from "#shared/looseRecords.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { queryColumns } from "./queryColumns.ts";

interface QueryResultGridProps {
  fields: string[];
  /** Of one page. Sorting, filters and the export see only these. */
  rows: LooseRecord[];
  fileName: string;
  /**
   * Counted from 1. The buttons stop at 1 and at totalPages, and aren't drawn at all for a single
   * page.
   */
  page: number;
  totalPages: number;
  isLoading: boolean;
  onPageChange(page: number): void;
}

/**
 * The grid has only the features whose modules it is given, so dropping one disables the prop or
 * call below that relies on it. Outside the component, the list stays the same object across
 * renders.
 */
const MODULES = [ClientSideRowModelModule, CsvExportModule, QuickFilterModule, TextFilterModule];
/**
 * The colours are CSS variables, so they follow the page's styles without a new theme object.
 */
const THEME = themeQuartz.withParams({
  accentColor: "var(--color-primary)",
  backgroundColor: "var(--color-background)",
  foregroundColor: "var(--color-foreground)",
  borderColor: "var(--color-border)",
  headerBackgroundColor: "var(--color-secondary)",
  headerTextColor: "var(--color-muted-foreground)",
  rowHoverColor: "var(--color-accent)",
  fontFamily: "inherit",
  headerHeight: 36,
  rowHeight: 36,
  wrapperBorderRadius: 6,
});

/**
 * Field names are plain keys here: suppressFieldDotNotation keeps the grid from reading a.b as the
 * member b of an object a.
 */
export function QueryResultGrid({
  fields,
  rows,
  fileName,
  page,
  totalPages,
  isLoading,
  onPageChange,
}: QueryResultGridProps) {
  // Null until the grid has mounted, hence the optional chaining in the export button.
  const grid = useRef<AgGridReact<LooseRecord>>(null);
  const [filter, setFilter] = useState("");
  // Each keystroke in the filter renders again; without the memo, the grid would get new column
  // definitions every time.
  const columns = useMemo(() => queryColumns(fields), [fields]);
  // A final .csv is removed in any letter case and then added back, so Report.CSV and Report both
  // give Report.csv. If nothing remains, the name is query-result.csv.
  const exportName = `${fileName.replace(/\.csv$/i, "") || "query-result"}.csv`;
  return (
    <div className="@container flex min-h-0 flex-1 flex-col gap-2">
      <div className="flex items-center gap-2">
        <span className="mr-auto @md:flex hidden shrink-0 items-center gap-1.5 text-muted-foreground">
          <TableIcon aria-hidden size={16} />
          数据预览
        </span>
        <div className="min-w-0 max-w-60 flex-1">
          <Input
            aria-label="筛选 CSV 结果"
            placeholder="筛选结果"
            prefix={<MagnifyingGlassIcon size={16} />}
            value={filter}
            onChange={(event) => setFilter(event.target.value)}
          />
        </div>
        <Button variant="ghost" size="sm" onClick={() => grid.current?.api.exportDataAsCsv({ fileName: exportName })}>
          <DownloadSimpleIcon aria-hidden size={16} />
          导出当前页
        </Button>
      </div>
      {totalPages > 1 && (
        <div className="flex items-center justify-end gap-1 text-muted-foreground text-xs">
          <IconButton label="上一页" disabled={isLoading || page <= 1} onClick={() => onPageChange(page - 1)}>
            <CaretLeftIcon aria-hidden size={14} weight="bold" />
          </IconButton>
          {`${page} / ${totalPages} 页`}
          <IconButton label="下一页" disabled={isLoading || page >= totalPages} onClick={() => onPageChange(page + 1)}>
            <CaretRightIcon aria-hidden size={14} weight="bold" />
          </IconButton>
        </div>
      )}
      <div className="relative min-h-32 flex-1">
        <AgGridReact
          ref={grid}
          className="absolute inset-0"
          modules={MODULES}
          theme={THEME}
          columnDefs={columns}
          rowData={rows}
          quickFilterText={filter}
          animateRows={false}
          suppressFieldDotNotation
        />
      </div>
    </div>
  );
}

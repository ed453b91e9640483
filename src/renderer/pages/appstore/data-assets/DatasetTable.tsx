/*
 * Shows datasets in a table that scrolls sideways under its pinned first and last columns, and
 * unfolds a dataset's increment records in an extra row. The sort order belongs to the caller: a
 * click on a header only reports the wanted order, and the header changes when new props arrive.
 * Which rows are open is kept here. Each open row mounts its own records panel, which loads its
 * data by the dataset's URN.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { xor } from "es-toolkit";
import { Fragment, useRef, useState } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { useHiddenSides } from "../../../ui-kit/useHiddenSides.ts";
import type { DatasetQuery, DatasetSortField, DatasetSummary } from "./dataAssetsClient.ts";
import { formatDatasetBytes, formatDatasetCount, formatDatasetTime } from "./formatDataset.ts";
import { IncrementRecordsPanel } from "./IncrementRecordsPanel.tsx";
import { openDatasetDetails } from "./openDatasetDetails.ts";

interface DatasetTableProps extends Pick<DatasetQuery, "sort" | "sortOrder"> {
  /** Undefined until the first page is there. */
  datasets: DatasetSummary[] | undefined;
  /**
   * Gets the complete new order, field and direction together, never just one of them.
   */
  onSort(order: Pick<DatasetQuery, "sort" | "sortOrder">): void;
}

/**
 * The cells of a row are written out by hand further down in this same order, so a column added,
 * moved or removed here needs the same change there. Only columns with a field get a sort button.
 * Labels double as React keys and must differ.
 */
const COLUMNS: { label: string; minWidth: number; field?: DatasetSortField; isNumber?: true }[] = [
  { label: "数据集名称", minWidth: 280, field: "NAME" },
  { label: "关联指标数", minWidth: 130, isNumber: true },
  { label: "最近更新时间", minWidth: 190, field: "UPDATED_AT" },
  { label: "总大小", minWidth: 130, field: "PHYSICAL_BYTES", isNumber: true },
  { label: "总条数", minWidth: 130, field: "ROW_COUNT", isNumber: true },
  { label: "增量记录", minWidth: 130 },
  { label: "操作", minWidth: 120 },
];

/** A little scrolling hides nothing worth a shadow. */
const SHADOW_SLACK_PX = 12;
// In a tab that has no room beside them, the outer columns scroll with the others.
const PINNED =
  "@min-[640px]:sticky z-10 bg-background after:pointer-events-none after:absolute after:inset-y-0 after:w-3";
/**
 * Pushes the 3-unit strip just past the cell's right edge, where it lies over the columns that
 * scroll beneath.
 */
const PINNED_LEFT = `${PINNED} left-0 after:left-full`;
/**
 * The mirror image: the strip lies just before the left edge of the last column.
 */
const PINNED_RIGHT = `${PINNED} right-0 after:right-full`;

/**
 * A click on another column starts with DESC, and a click on the one in force flips it. From
 * UPDATED_AT DESC, clicking the total size gives PHYSICAL_BYTES DESC, and clicking it again gives
 * ASC. Undefined datasets read as loading, an empty array as no datasets.
 */
export function DatasetTable({ datasets, sort, sortOrder, onSort }: DatasetTableProps) {
  const frame = useRef<HTMLDivElement>(null);
  // Tells for each side whether columns are scrolled out of view there. Scrolling the frame
  // measures again, so the shadows come and go with the position.
  const hidden = useHiddenSides(frame, datasets, SHADOW_SLACK_PX);
  // Held by URN rather than by position, so sorting keeps the same datasets open. Nothing is
  // cleared when the page changes: a dataset that comes back while the table is still mounted is
  // open again.
  const [openUrns, setOpenUrns] = useState<string[]>([]);
  // The strip is there at all times but has no colour of its own; the gradient shows it only while
  // something is hidden on that side. Header and body cells share these classes, so the shadow
  // runs down the whole column.
  const first = cn(PINNED_LEFT, hidden.left && "after:bg-linear-to-r after:from-black/5");
  const last = cn(PINNED_RIGHT, hidden.right && "after:bg-linear-to-l after:from-black/5");
  // For the seven columns, index 0 gets the left classes, index 6 the right ones, and those
  // between get false, which adds no class.
  const classOf = (index: number) => (index === 0 ? first : index === COLUMNS.length - 1 && last);

  // With Tailwind's default spacing the scroll padding is 300px on the left and 140px on the
  // right, 20px more than the minimum widths of the pinned columns, 280 and 120. If those widths
  // change, the padding has to follow.
  return (
    <div
      ref={frame}
      onScroll={hidden.measure}
      // What gets the focus comes out from under the pinned columns.
      className="@container overflow-x-auto rounded-lg border border-border @min-[720px]:scroll-pr-35 @min-[720px]:scroll-pl-75"
    >
      <table className="w-full">
        <TableHeader>
          <TableRow>
            {COLUMNS.map(({ label, minWidth, field, isNumber }, index) => (
              <TableHead
                key={label}
                style={{ minWidth }}
                aria-sort={field && field === sort ? (sortOrder === "ASC" ? "ascending" : "descending") : undefined}
                className={cn(classOf(index), isNumber && "text-right")}
              >
                {field ? (
                  <button
                    type="button"
                    onClick={() =>
                      onSort({ sort: field, sortOrder: field === sort && sortOrder === "DESC" ? "ASC" : "DESC" })
                    }
                    className="focus-ring inline-flex items-center gap-1 rounded-sm hover:text-foreground"
                  >
                    {label}
                    <SortIndicator direction={field === sort ? sortOrder : undefined} />
                  </button>
                ) : (
                  label
                )}
              </TableHead>
            ))}
          </TableRow>
        </TableHeader>
        <TableBody>
          {!datasets?.length && (
            <TableRow>
              <TableCell colSpan={COLUMNS.length} className="h-24 text-center text-muted-foreground">
                {datasets ? "暂无数据集" : "数据集加载中…"}
              </TableCell>
            </TableRow>
          )}
          {datasets?.map((dataset) => {
            const { datasetUrn } = dataset;
            // The toggle below uses xor, which adds the URN when it is absent and takes it out
            // when present, so several rows can be open at once.
            const isOpen = openUrns.includes(datasetUrn);
            // A dataset may yield two sibling rows, so the key sits on the fragment around them.
            // The second row spans all columns and exists only while open; closing it unmounts the
            // panel and drops its page and page size.
            return (
              <Fragment key={datasetUrn}>
                <TableRow data-testid={`data-assets-dataset-${datasetUrn}`} className="group">
                  <TableCell className={cn(first, "h-14 group-hover:bg-gray-50")}>
                    <span className="block max-w-70 truncate font-medium">{dataset.datasetName}</span>
                    <span className="block max-w-70 truncate text-muted-foreground text-xs">
                      {dataset.businessCategoryName}
                    </span>
                  </TableCell>
                  <TableCell className="text-right">{formatDatasetCount(dataset.relatedMetricCount)}</TableCell>
                  <TableCell>
                    <Tooltip content={dataset.updatedAt} delay={100}>
                      <span>{formatDatasetTime(dataset.updatedAt)}</span>
                    </Tooltip>
                  </TableCell>
                  <TableCell className="text-right">{formatDatasetBytes(dataset.physicalBytes)}</TableCell>
                  <TableCell className="text-right">{formatDatasetCount(dataset.rowCount)}</TableCell>
                  <TableCell>
                    <button
                      type="button"
                      aria-expanded={isOpen}
                      onClick={() => setOpenUrns(xor(openUrns, [datasetUrn]))}
                      className="focus-ring inline-flex items-center gap-1 rounded-sm hover:text-primary"
                    >
                      {dataset.incrementRecordCount ?? 0} 次
                      <CaretDownIcon size={12} weight="bold" className={cn("text-gray-500", isOpen && "rotate-180")} />
                    </button>
                  </TableCell>
                  <TableCell className={cn(last, "group-hover:bg-gray-50")}>
                    <button
                      type="button"
                      onClick={() => openDatasetDetails(datasetUrn)}
                      className="focus-ring rounded-sm text-primary hover:underline"
                    >
                      详情
                    </button>
                  </TableCell>
                </TableRow>
                {isOpen && (
                  <TableRow className="bg-gray-50">
                    <TableCell colSpan={COLUMNS.length} className="p-4">
                      {/* As wide as what is in view, wherever the table is scrolled to. */}
                      <div className="sticky left-4 w-[calc(100cqw-2rem)]">
                        <IncrementRecordsPanel datasetUrn={datasetUrn} />
                      </div>
                    </TableCell>
                  </TableRow>
                )}
              </Fragment>
            );
          })}
        </TableBody>
      </table>
    </div>
  );
}

/** Two triangles. The dark one is the order in force. */
function SortIndicator({ direction }: { direction: DatasetQuery["sortOrder"] | undefined }) {
  // Without a direction neither comparison holds, and both triangles stay pale: sortable, but not
  // the order in force.
  const color = (isInForce: boolean) => (isInForce ? "fill-gray-800" : "fill-gray-400 opacity-50");
  // Hidden from assistive technology, since the header cell already tells the order through
  // aria-sort.
  return (
    <svg aria-hidden viewBox="0 0 8 12" className="h-3 w-2">
      <path d="M4 1 7 5H1Z" className={color(direction === "ASC")} />
      <path d="M4 11 1 7h6Z" className={color(direction === "DESC")} />
    </svg>
  );
}

/*
 * Draws a log as a scrolling table in which only the rows near the visible part exist in the page.
 * The virtualizer works out their indexes from the scroll position and the number of entries; the
 * component cuts those entries out and puts an empty row above and below them, as high as the rows
 * left out. The selection belongs to the caller, who gets the clicked entry's id and passes the
 * selected one back.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useRef } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { TableCell, TableHead, TableRow } from "../../../ui-kit/display/Table.tsx";

export interface LogColumn<Entry> {
  /**
   * Also the React key of the heading and of the cells, so no two columns of a table may share it.
   */
  title: string;
  /** Width and alignment. The column without any names the entry: it takes the room that is left, and the focus. */
  className?: string;
  show(entry: Entry): ReactNode;
}

interface LogTableProps<Entry> {
  columns: LogColumn<Entry>[];
  entries: Entry[];
  selectedId: string | undefined;
  /**
   * Called for a click anywhere in a row. The button in the naming column has no handler of its
   * own: its click, from the keyboard too, bubbles up to the row.
   */
  onSelect(id: string): void;
}

/**
 * In pixels. Rows aren't measured, so a row drawn at another height would put the empty rows and
 * the scroll position out of step.
 */
const ROW_HEIGHT = 40;
const EDGES = "first:pl-6 last:pr-6";

/** Only the rows in view are drawn. */
export function LogTable<Entry extends { id: string }>(props: LogTableProps<Entry>) {
  const { columns, entries, selectedId, onSelect } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: entries.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 8,
  });
  const inView = rows.getVirtualItems();
  // Counts the overscan rows as in view. With 1000 entries, a first index of 92 and 31 rows drawn,
  // the upper gap is 92 * 40 = 3680 pixels and the lower one 877 * 40 = 35080, which with the rows
  // makes 40000. When no row is in view it is 0, and the lower gap stands for the whole list.
  const first = inView[0]?.index ?? 0;
  return (
    <div ref={scroller} className="min-h-0 flex-1 scroll-pt-11 overflow-auto [overflow-anchor:none]">
      <table className="w-full min-w-190 table-fixed">
        <thead className="sticky top-0 bg-background shadow-[0_1px_var(--color-border)]">
          <tr>
            {columns.map(({ title, className }) => (
              <TableHead key={title} className={cn(EDGES, className)}>
                {title}
              </TableHead>
            ))}
          </tr>
        </thead>
        <tbody>
          <tr style={{ height: first * ROW_HEIGHT }} />
          {entries.slice(first, first + inView.length).map((entry) => (
            <TableRow
              key={entry.id}
              data-state={entry.id === selectedId && "selected"}
              onClick={() => onSelect(entry.id)}
            >
              {columns.map(({ title, className, show }) => (
                <TableCell key={title} className={cn("truncate", EDGES, className)}>
                  {className ? (
                    show(entry)
                  ) : (
                    <button type="button" className="focus-ring block max-w-full truncate rounded-sm">
                      {show(entry)}
                    </button>
                  )}
                </TableCell>
              ))}
            </TableRow>
          ))}
          <tr style={{ height: (entries.length - first - inView.length) * ROW_HEIGHT }} />
        </tbody>
      </table>
    </div>
  );
}

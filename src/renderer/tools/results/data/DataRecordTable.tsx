import type { LooseRecord } from "#shared/looseRecords.ts";
import { TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { EmptyNote } from "../parts/texts.tsx";
import { keysOfRows } from "../resultValues.ts";
import { dataFieldLabel, formatDataValue } from "./dataValues.ts";

const HIDDEN_COLUMNS = ["trace", "normalizedRequest", "details", "allowedDimensions", "allowedObjects"];
const MAX_COLUMNS = 12;
const MAX_ROWS = 100;

export const NoData = () => <EmptyNote>暂无可展示的数据</EmptyNote>;

/** `statusField` names a column that says whether its row has passed. */
export function DataRecordTable({ rows, statusField }: { rows: LooseRecord[]; statusField?: string }) {
  const columns = keysOfRows(rows)
    .filter((key) => !HIDDEN_COLUMNS.includes(key))
    .slice(0, MAX_COLUMNS);
  if (columns.length === 0) return <NoData />;
  // Not the kit's Table: its own scrolling box would keep the header from sticking to this one.
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be within reach of the keyboard
    <div tabIndex={0} className="focus-ring min-h-0 overflow-auto">
      <table className="w-full">
        <TableHeader className="sticky top-0 bg-background">
          <TableRow>
            {columns.map((column) => (
              <TableHead key={column}>{dataFieldLabel(column)}</TableHead>
            ))}
          </TableRow>
        </TableHeader>
        <TableBody>
          {rows.slice(0, MAX_ROWS).map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: rows have no ids and never change places
            <TableRow key={index}>
              {columns.map((column) => (
                <TableCell key={column} className="py-2">
                  <div className="wrap-break-word w-max max-w-80 whitespace-normal">
                    {column === statusField ? <Verdict value={row[column]} /> : formatDataValue(row[column]) || "—"}
                  </div>
                </TableCell>
              ))}
            </TableRow>
          ))}
        </TableBody>
      </table>
    </div>
  );
}

function Verdict({ value }: { value: unknown }) {
  return value === true ? <span className="text-success">通过</span> : <span className="text-destructive">未通过</span>;
}

// biome-ignore-all lint/suspicious/noArrayIndexKey: its cells have no ids, and are never reordered

import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../../ui-kit/display/Table.tsx";
import { showHiddenMarks } from "./honestText.ts";

/** The detail rows of one item of an operation. */
export function DetailsTable({ name, columns, rows }: { name?: string; columns: string[]; rows: string[][] }) {
  return (
    <Table aria-label={name || undefined}>
      <TableHeader>
        <TableRow>
          {columns.map((column, index) => (
            <TableHead key={index} className="h-8 text-xs">
              {column}
            </TableHead>
          ))}
        </TableRow>
      </TableHeader>
      <TableBody>
        {rows.map((cells, rowIndex) => (
          <TableRow key={rowIndex}>
            {cells.map((cell, index) => (
              <TableCell key={index} className="h-8">
                {showHiddenMarks(cell)}
              </TableCell>
            ))}
          </TableRow>
        ))}
      </TableBody>
    </Table>
  );
}

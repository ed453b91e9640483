import type { ReactNode } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { TableBody, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";

interface AccountTableProps {
  heads: ReactNode[];
  className?: string;
  children: ReactNode;
}

/** Wide enough for its columns: in a narrow tab it scrolls sideways. */
export function AccountTable({ className, ...props }: AccountTableProps) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled with the keys too
    <div tabIndex={0} className="focus-ring overflow-x-auto rounded-sm">
      <HeadedTable className={cn("min-w-220", className)} {...props} />
    </div>
  );
}

/** For what belongs to a row: framed, and with columns of equal width. */
export function InnerTable(props: AccountTableProps) {
  return (
    <div className="overflow-hidden rounded-lg border border-border">
      <HeadedTable className="table-fixed" {...props} />
    </div>
  );
}

function HeadedTable({ heads, className, children }: AccountTableProps) {
  return (
    <table className={cn("w-full text-sm", className)}>
      <TableHeader>
        <TableRow>
          {heads.map((head, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a column is known by its place
            <TableHead key={index}>{head}</TableHead>
          ))}
        </TableRow>
      </TableHeader>
      <TableBody>{children}</TableBody>
    </table>
  );
}

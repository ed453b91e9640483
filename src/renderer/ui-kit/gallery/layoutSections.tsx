/*
 * Renders two gallery sections, one for moving between places and one for a table, from fixed
 * sample data. Each section is a component with a single piece of state of its own, so a change in
 * one leaves the other as it was. Sample words that exist in two languages go through `say` while
 * rendering, whereas store names and amounts are written in place. Controls get their current
 * value from that state and write it back through their change handlers.
 */
import { useState } from "react";
import { Checkbox } from "../controls/Checkbox.tsx";
import { Badge } from "../display/Badge.tsx";
import { Separator } from "../display/Separator.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../display/Table.tsx";
import { Breadcrumb, BreadcrumbEllipsis, BreadcrumbItem, BreadcrumbSeparator } from "../navigation/Breadcrumb.tsx";
import { Pagination } from "../navigation/Pagination.tsx";
import { Tabs } from "../navigation/Tabs.tsx";
import { Sample, Section } from "./Section.tsx";
import { say } from "./say.ts";

export function NavigationSection() {
  // Page number and page size sit in one object because they change together. With a total of 101
  // and a size of 20 there are six pages: page 2, the start, covers entries 21 to 40, and page 6
  // holds a single one.
  const [{ pageNo, pageSize }, setPaging] = useState({ pageNo: 2, pageSize: 20 });
  // Spread into three of the pagination samples, so they share this state: turning the page in the
  // first also turns it in the one with sizes.
  const paging = {
    pageNo,
    pageSize,
    onPageChange: () => {},
    // The sole writer of the paging state. It takes page and size in one call, so no render sees a
    // new size beside an old page number.
    onChange: (page: number, size: number) => setPaging({ pageNo: page, pageSize: size }),
  };
  const items = [
    { value: "open", label: say("Open", "进行中") },
    { value: "closed", label: say("Closed", "已关闭") },
    { value: "archive", label: say("Archive", "归档"), disabled: true },
  ];
  // In the one-page sample `pageNo={1}` must come after the spread, or the shared page number
  // would win and an empty total would be shown on page 2. The sample of an unusual size takes
  // nothing from the shared state: 20 entries at 25 a page fit on one page.
  return (
    <Section title="Navigation" note="The chosen place is white and raised, or underlined in indigo.">
      {(["segmented", "subtle", "underline"] as const).map((variant) => (
        <Sample key={variant} name={variant}>
          <Tabs variant={variant} items={items} className="w-full" />
        </Sample>
      ))}
      <Sample name="breadcrumb">
        <Breadcrumb className="max-w-full">
          <BreadcrumbItem onClick={() => {}}>{say("Analysis", "分析")}</BreadcrumbItem>
          <BreadcrumbSeparator />
          <BreadcrumbEllipsis />
          <BreadcrumbSeparator />
          <BreadcrumbItem current>{say("Daily sales", "每日销售")}</BreadcrumbItem>
        </Breadcrumb>
      </Sample>
      <Sample name="pagination" className="w-96">
        <Pagination total={101} {...paging} />
      </Sample>
      <Sample name="pagination with sizes" className="w-110">
        <Pagination total={101} showPageSizeChange {...paging} />
      </Sample>
      <Sample name="pagination, one page" className="w-32">
        <Pagination total={0} showTotal={false} {...paging} pageNo={1} />
      </Sample>
      <Sample name="pagination, unusual size" className="w-120">
        <Pagination showPageSizeChange total={20} pageNo={1} pageSize={25} onPageChange={() => {}} />
      </Sample>
      <Sample name="separator" className="w-24">
        <div className="flex gap-3">
          US
          <Separator orientation="vertical" />
          DE
        </div>
        <Separator />
      </Sample>
    </Section>
  );
}

export function TableSection() {
  // `as const` keeps each `variant` a literal type such as "success" instead of a plain string.
  // `store` serves as React key, label and chosen value at once, so it must stay unique.
  const rows = [
    { store: "Northpine US", state: say("Paid", "已付款"), variant: "success", amount: "1,284.60" },
    { store: "Oakfold", state: say("Late", "已逾期"), variant: "warning", amount: "88.15" },
    { store: "Brightwick", state: say("Failed", "失败"), variant: "error", amount: "2,410.00" },
  ] as const;
  // Holds the one chosen store, and the empty string means none. Checking "Northpine US" therefore
  // unchecks "Oakfold", and unchecking the chosen row writes the empty string back. The head's
  // checkbox is indeterminate while a store is chosen, and its handler clears the choice.
  const [chosen, setChosen] = useState<string>("Oakfold");
  return (
    <Section title="Table" note="Lies on the page, no box around it. Head and rows 40. Numbers to the right.">
      <Sample name="table" className="w-190">
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead className="w-8">
                <Checkbox
                  aria-label="All"
                  checked={false}
                  indeterminate={chosen !== ""}
                  onChange={() => setChosen("")}
                />
              </TableHead>
              <TableHead>{say("Store", "店铺")}</TableHead>
              <TableHead>{say("State", "状态")}</TableHead>
              <TableHead className="text-right">{say("Amount", "金额")}</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {rows.map(({ store, state, variant, amount }) => (
              <TableRow key={store} data-state={store === chosen ? "selected" : undefined}>
                <TableCell>
                  <Checkbox
                    aria-label={store}
                    checked={store === chosen}
                    onChange={(checked) => setChosen(checked ? store : "")}
                  />
                </TableCell>
                <TableCell>{store}</TableCell>
                <TableCell>
                  <Badge variant={variant}>{state}</Badge>
                </TableCell>
                <TableCell className="text-right">{amount}</TableCell>
              </TableRow>
            ))}
          </TableBody>
        </Table>
      </Sample>
    </Section>
  );
}

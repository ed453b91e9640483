/*
 * Shows the total, the page buttons and a page size select for a list that its caller pages. It
 * keeps no state: both choices go out through callbacks and come back as props.
 */
import { Pagination } from "../../../ui-kit/navigation/Pagination.tsx";
import { SingleSelect } from "../../../ui-kit/select/SingleSelect.tsx";

interface DatasetPagerProps {
  total: number;
  pageNo: number;
  pageSize: number;
  pageSizes: number[];
  onPageChange(pageNo: number): void;
  /**
   * Which page follows a new size is up to the caller; both callers go back to page 1.
   */
  onPageSizeChange(pageSize: number): void;
}

/**
 * The select works with texts, so sizes go in as strings and are turned back into numbers on the
 * way out.
 */
export function DatasetPager({
  total,
  pageNo,
  pageSize,
  pageSizes,
  onPageChange,
  onPageSizeChange,
}: DatasetPagerProps) {
  return (
    <div className="flex flex-wrap items-center justify-end gap-3">
      <span className="text-muted-foreground">共 {total} 条</span>
      <Pagination className="w-auto" showTotal={false} {...{ total, pageNo, pageSize, onPageChange }} />
      <div className="w-28">
        <SingleSelect
          aria-label="每页条数"
          options={pageSizes.map((size) => ({ value: String(size), label: `${size} 条/页`, searchText: String(size) }))}
          value={String(pageSize)}
          onChange={(size) => onPageSizeChange(Number(size))}
        />
      </div>
    </div>
  );
}

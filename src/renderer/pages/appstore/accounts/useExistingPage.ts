import { useEffect } from "react";

interface AccountPaging {
  pageNo: number;
  pageSize: number;
  /** Undefined until the page is there. */
  totalNum: number | undefined;
  onPageChange(pageNo: number): void;
}

/** Leads back from a page that is no more: accounts are removed in the console while this table is open. */
export function useExistingPage({ pageNo, pageSize, totalNum, onPageChange }: AccountPaging): void {
  const lastPage = totalNum === undefined ? pageNo : Math.max(1, Math.ceil(totalNum / pageSize));
  useEffect(() => {
    if (pageNo > lastPage) onPageChange(lastPage);
  }, [pageNo, lastPage, onPageChange]);
}

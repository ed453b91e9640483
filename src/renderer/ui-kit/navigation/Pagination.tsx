/*
 * Draws a pager for a page and page size that belong to the caller: it keeps neither, and asks for
 * changes through callbacks. The arrows and the page box share one path, `goTo`, which tells
 * `onPageChange` first and `onChange` second. A new page size takes another path, which also pulls
 * the page back into range. The number of pages is worked out anew on each render, and with a
 * single page the box gives way to a plain 1.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { useState } from "react";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { cn } from "../cn.ts";
import { Button } from "../controls/Button.tsx";
import { inputFrame } from "../controls/inputFrame.ts";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { SingleSelect } from "../select/SingleSelect.tsx";

export interface PaginationTexts {
  /**
   * Replaces the whole text, the size part included, which is why it gets both numbers. It is
   * asked only while the page size select is not shown.
   */
  total: (total: number, pageSize: number) => string;
  itemsPerPage: (count: number) => string;
}

export interface PaginationProps {
  total: number;
  /** The current page, from 1. */
  pageNo: number;
  pageSize: number;
  onPageChange: (page: number) => void;
  /**
   * Told of the new size before any page change that follows from it.
   */
  onPageSizeChange?: (size: number) => void;
  /** Follows either of the two callbacks above. */
  onChange?: (page: number, size: number) => void;
  showTotal?: boolean;
  showPageSizeChange?: boolean;
  pageSizeOptions?: readonly number[];
  /** What the select shows while `pageSize` is 0, as before a first answer. */
  defaultPageSize?: number;
  locale?: Partial<PaginationTexts>;
  className?: string;
}

export function Pagination({
  total,
  pageNo,
  pageSize,
  onPageChange,
  onPageSizeChange,
  onChange,
  showTotal = true,
  showPageSizeChange = false,
  pageSizeOptions = [10, 20, 50, 100],
  defaultPageSize = 20,
  locale,
  className,
}: PaginationProps) {
  const texts = useKitTexts();
  const totalText = fillPlaceholders(texts.total, { total });
  const sizeText = (count: number) => fillPlaceholders(texts.itemsPerPage, { count });
  const pageCount = countPages(total, pageSize);

  function goTo(page: number) {
    onPageChange(page);
    onChange?.(page, pageSize);
  }

  // Keeps the page where it still exists. On page 5 of 101 items, size 50 leaves 3 pages, so page
  // 3 is asked for; size 10 gives 11 pages, and only the size changes.
  function changePageSize(size: number) {
    onPageSizeChange?.(size);
    // Counts with the new size, because `pageCount` still rests on the old one until the owner
    // renders again.
    const page = Math.min(pageNo, countPages(total, size));
    if (page !== pageNo) onPageChange(page);
    onChange?.(page, size);
  }

  return (
    <nav
      aria-label={texts.pagination}
      className={cn(
        "flex w-full flex-wrap items-center gap-x-4 gap-y-2 text-sm",
        showTotal || showPageSizeChange ? "justify-between" : "justify-center",
        className,
      )}
    >
      {showPageSizeChange && (
        <div className="flex items-center gap-2 whitespace-nowrap text-muted-foreground">
          {totalText}
          <PageSizeSelect
            size={pageSize || defaultPageSize}
            sizes={pageSizeOptions}
            labelOf={locale?.itemsPerPage ?? sizeText}
            onChange={changePageSize}
          />
        </div>
      )}
      {showTotal && !showPageSizeChange && (
        <span className="text-muted-foreground">
          {locale?.total?.(total, pageSize) ?? totalText + sizeText(pageSize)}
        </span>
      )}
      <div className="flex items-center gap-1">
        <Button
          variant="ghost"
          size="icon"
          aria-label={texts.previousPage}
          disabled={pageNo <= 1 || pageCount === 1}
          onClick={() => goTo(pageNo - 1)}
        >
          <CaretLeftIcon size={16} weight="bold" className="text-gray-600" />
        </Button>
        {pageCount === 1 ? (
          <span className="grid size-8 place-items-center">1</span>
        ) : (
          <PageBox page={pageNo} pageCount={pageCount} onGoTo={goTo} />
        )}
        <Button
          variant="ghost"
          size="icon"
          aria-label={texts.nextPage}
          disabled={pageNo >= pageCount}
          onClick={() => goTo(pageNo + 1)}
        >
          <CaretRightIcon size={16} weight="bold" className="text-gray-600" />
        </Button>
      </div>
    </nav>
  );
}

function PageSizeSelect({
  size,
  sizes,
  labelOf,
  onChange,
}: {
  size: number;
  sizes: readonly number[];
  labelOf: (size: number) => string;
  onChange: (size: number) => void;
}) {
  const texts = useKitTexts();
  // A size that is not on offer is added in numeric order, so the select has an option for its
  // value: 25 lands between 20 and 50. The sort works on a fresh array and leaves the caller's
  // list alone.
  const choices = sizes.includes(size) ? sizes : [...sizes, size].sort((a, b) => a - b);
  // The select deals in strings, so sizes go in through `String` and come back through `Number`.
  const options = choices.map((choice) => ({
    value: String(choice),
    label: labelOf(choice),
    searchText: labelOf(choice),
  }));
  // Room for the longest label, not just the chosen one, keeps the width steady when the choice
  // changes. "100 items/page" has 14 characters, which makes 19ch.
  const longestLabel = Math.max(0, ...options.map((option) => option.label.length));
  return (
    <div style={{ minWidth: `${longestLabel + 5}ch` }}>
      <SingleSelect
        aria-label={texts.pageSize}
        options={options}
        value={String(size)}
        onChange={(chosen) => chosen !== null && onChange(Number(chosen))}
      />
    </div>
  );
}

/**
 * Typing changes only the text; Enter is what asks for the page. Leaving the box tidies the text
 * and calls nobody.
 */
function PageBox({ page, pageCount, onGoTo }: { page: number; pageCount: number; onGoTo: (page: number) => void }) {
  const texts = useKitTexts();
  // The text is kept together with the page it was typed for, so that a text from an earlier page
  // can be told apart.
  const [entry, setEntry] = useState({ page, text: String(page) });
  const write = (text: string | number) => setEntry({ page, text: String(text) });
  // When the page changes from outside, as by an arrow, the typed text is dropped. React renders
  // again at once after a state change made here, and by then the two pages match, so it does not
  // loop.
  if (entry.page !== page) write(page);

  // Fractions are cut off: 2.5 becomes 2, while 0.5 becomes 0 and is refused below, as is an
  // emptied box.
  const typedPage = Math.trunc(Number(entry.text));
  // Stays undefined when there is no page to go to. A number past the end means the last page: 9
  // of 6 gives 6.
  const wantedPage = Number.isFinite(typedPage) && typedPage >= 1 ? Math.min(typedPage, pageCount) : undefined;

  return (
    <>
      <input
        type="number"
        aria-label={texts.currentPage}
        aria-valuemin={1}
        aria-valuemax={pageCount}
        className={cn(
          inputFrame({}),
          "field-sizing-content h-8 min-w-8 max-w-20 px-1.5 text-center [&::-webkit-inner-spin-button]:appearance-none",
        )}
        value={entry.text}
        onChange={(event) => write(event.target.value)}
        onFocus={() => write(page)}
        onBlur={() => write(wantedPage ?? page)}
        onKeyDown={withoutComposingKeys((event) => {
          if (event.key !== "Enter") return;
          // Enter in a field would otherwise submit a form around it.
          event.preventDefault();
          if (wantedPage === undefined) return;
          // Shows the page really asked for. With page 6 of 6 open and 9 typed, the page does not
          // change, so nothing else would correct the text.
          write(wantedPage);
          onGoTo(wantedPage);
        })}
      />
      <span className="mx-1 whitespace-nowrap text-muted-foreground">/ {pageCount}</span>
    </>
  );
}

/**
 * An empty list still counts as one page. 101 items at 20 each give 5.05, rounded up to 6.
 */
function countPages(total: number, pageSize: number): number {
  return Math.max(1, Math.ceil(total / pageSize));
}

/*
 * Runs a select on the combobox primitive but does the searching itself. The search text narrows
 * the options to the shown ones, whose values are the primitive's items and whose rows fill the
 * list. A long list is left to RowsInView, which hears of each highlight through its handle.
 * Pressing a row hands the choice to onChoose, as an array for a single select too, and closing
 * the popup empties the search.
 */
import { Combobox } from "@base-ui/react/combobox";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { type KeyboardEvent, memo, useEffect, useMemo, useRef, useState } from "react";
import { isComposingKey } from "../isComposingKey.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { NoOptions } from "../picker/NoOptions.tsx";
import { useLatest } from "../useLatest.ts";
import { drawOptionRow, type OptionRow } from "./drawOptionRow.tsx";
import { RowsInView, type RowsInViewHandle } from "./RowsInView.tsx";
import { type SelectOption, searchOptions } from "./SelectOption.ts";
import type { SelectPrimitiveProps } from "./SelectPrimitiveProps.ts";

interface Props extends SelectPrimitiveProps {
  multiple: boolean;
  showSearch?: boolean;
  onSearch?: (text: string) => void;
}

/** Beyond this, opening and each key would take noticeably longer with every row drawn. */
const MOST_ROWS_DRAWN = 100;

/** A multi-select, or any select with a search box. The focus stays in the box, or on the list, while a highlight moves. */
export function OnComboboxPrimitive(props: Props) {
  const { options, optionRender, chosenValues, onChoose, multiple, showSearch, disabled, open, onOpenChange } = props;
  const [search, changeSearch] = useSearchText(open, props.onSearch);
  const shown = useMemo(() => searchOptions(options, search), [options, search]);
  const items = useMemo(() => shown.map(({ value }) => value), [shown]);
  const list = useRef<HTMLDivElement>(null);
  // Goes by all options and not by the matches, so that typing doesn't switch the way of drawing
  // halfway. With 100 options each match is drawn, with 101 RowsInView takes over.
  const virtualized = options.length > MOST_ROWS_DRAWN;
  const rows = useRef<RowsInViewHandle>(null);
  const drawRow = (option: SelectOption, index: number) => (
    <Row key={option.value} count={shown.length} {...{ option, index, optionRender, multiple }} />
  );

  // `filter` is null because the items are already the matches. A value change that doesn't come
  // from pressing an item is cancelled, so the choice stays as it is. The flattening makes ["a"]
  // of "a", leaves ["a", "b"] as it is and turns null into an empty array.
  return (
    <Combobox.Root<string, boolean>
      {...{ items, virtualized, multiple, disabled, open, onOpenChange }}
      autoHighlight
      loopFocus={false}
      filter={null}
      onItemHighlighted={(_value, { index, reason }) =>
        rows.current?.highlight({ index, byPointer: reason === "pointer" })
      }
      inputValue={search}
      onInputValueChange={(text) => changeSearch(text)}
      value={multiple ? chosenValues : (chosenValues[0] ?? null)}
      onValueChange={(value, details) =>
        details.reason === "item-press" ? onChoose([value ?? []].flat()) : details.cancel()
      }
    >
      {props.children}
      <Combobox.Portal>
        <Combobox.Positioner {...props.positioner}>
          <Combobox.Popup role="presentation" initialFocus={showSearch ? undefined : list} {...props.popup}>
            {showSearch && <SearchBox />}
            {shown.length === 0 && <NoOptions />}
            <Combobox.List ref={list} onKeyDown={toggleBySpace} {...props.list}>
              {virtualized ? <RowsInView ref={rows} options={shown} drawRow={drawRow} /> : shown.map(drawRow)}
            </Combobox.List>
          </Combobox.Popup>
        </Combobox.Positioner>
      </Combobox.Portal>
    </Combobox.Root>
  );
}

/** Ends with the popup. An owner that loads options for it has to hear that too, or they would stay narrowed. */
function useSearchText(open: boolean, onSearch: Props["onSearch"]) {
  const [search, setSearch] = useState("");
  function change(text: string): void {
    // Keeps onSearch quiet when nothing changes, as when a select mounts closed and the effect
    // below clears a text that is already empty.
    if (text === search) return;
    setSearch(text);
    onSearch?.(text);
  }
  // `change` is a new function on each render. Through the ref the effect runs only when `open`
  // changes, yet compares with the latest text.
  const latestChange = useLatest(change);
  useEffect(() => {
    if (!open) latestChange.current("");
  }, [open, latestChange]);
  return [search, change] as const;
}

function SearchBox() {
  const texts = useKitTexts();
  return (
    <div className="relative mx-1 mt-1 flex h-7 shrink-0 items-center">
      <MagnifyingGlassIcon size={16} className="pointer-events-none absolute left-2 text-gray-500" />
      <Combobox.Input
        aria-label={texts.search}
        placeholder={texts.search}
        className="size-full min-w-0 bg-transparent pr-2 pl-8 outline-none"
        onKeyDown={(event) => {
          // Without a match to take, Enter would close the popup and lose the text.
          const takesNothing = event.key === "Enter" && !event.currentTarget.hasAttribute("aria-activedescendant");
          // The input names the highlighted row in aria-activedescendant, so without that
          // attribute Enter has nothing to take.
          if (takesNothing || isComposingKey(event)) event.preventBaseUIHandler();
        }}
      />
    </div>
  );
}

/**
 * memo compares the props one by one, so the fields are passed singly; a row object made anew for
 * each render would defeat it. `count` covers all matches, so aria-setsize holds even where only
 * some rows are drawn.
 */
const Row = memo(function Row({ count, ...row }: OptionRow & { count: number }) {
  const { option, index } = row;
  return (
    <Combobox.Item
      value={option.value}
      index={index}
      aria-posinset={index + 1}
      aria-setsize={count}
      disabled={option.disabled}
      render={drawOptionRow(row)}
    />
  );
});

/** The primitive expects a text field, where Space is a letter. */
function toggleBySpace(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== " ") return;
  // Space would otherwise scroll the list.
  event.preventDefault();
  // Clicking the row takes the same way as a press by pointer. Without a highlight nothing
  // happens.
  event.currentTarget.querySelector<HTMLElement>("[data-highlighted]")?.click();
}

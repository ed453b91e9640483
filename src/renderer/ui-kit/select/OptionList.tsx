/*
 * Filters the options by the search text, draws the matches as a listbox and hands each pick to
 * onChoose. Every render works out the shown rows, the enabled ones among them and the highlighted
 * one from two pieces of state, so a row that is filtered out or disabled loses its highlight
 * without clean-up. Keys and clicks meet in choose; what a pick does to chosenValues is for the
 * owner to settle.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { type KeyboardEvent, useEffect, useState } from "react";
import { cn } from "../cn.ts";
import { Checkbox } from "../controls/Checkbox.tsx";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { keepInView } from "../picker/keepInView.ts";
import { NoOptions } from "../picker/NoOptions.tsx";
import { neighbourOf } from "../picker/neighbourOf.ts";
import { useLatest } from "../useLatest.ts";
import { type OptionRenderer, type SelectOption, searchOptions } from "./SelectOption.ts";
import { useTypeToFind } from "./useTypeToFind.ts";

export interface OptionListProps {
  /**
   * Goes on the listbox and is the stem of the row ids, as in id-0, so it has to be unique in the
   * page.
   */
  id: string;
  label?: string;
  options: readonly SelectOption[];
  chosenValues: readonly string[];
  multiple: boolean;
  showSearch?: boolean;
  onSearch?: (text: string) => void;
  optionRender?: OptionRenderer;
  /**
   * Gets the one value that was picked, even if it is chosen already, and not the resulting
   * selection.
   */
  onChoose: (value: string) => void;
}

/**
 * The inside of a select's popup. The focus stays in the search box (or on the list) while a highlight moves.
 * Search text and highlight live here, so they end with the popup.
 */
export function OptionList({
  id,
  label,
  options,
  chosenValues,
  multiple,
  showSearch = false,
  onSearch,
  optionRender,
  onChoose,
}: OptionListProps) {
  const texts = useKitTexts();
  const [search, setSearch] = useState("");
  // Kept by value and not by position, so the highlight follows its option when the rows shift. A
  // single select starts on its chosen value, a multiple one on none.
  const [highlight, setHighlight] = useState({ value: multiple ? undefined : chosenValues[0], byPointer: false });
  const typeToFind = useTypeToFind();
  const shown = searchOptions(options, search);
  const enabled = shown.filter((option) => !option.disabled);
  const highlighted = enabled.find((option) => option.value === highlight.value);

  function changeSearch(text: string) {
    // Clearing a search that is already empty, as after a pick or at unmount, must not reach
    // onSearch.
    if (text === search) return;
    setSearch(text);
    onSearch?.(text);
  }
  // An owner that loads options for the search text has to hear that it is gone, or they would stay narrowed.
  const latestChangeSearch = useLatest(changeSearch);
  // The ref is read when the cleanup runs. A changeSearch captured at mount would still see an
  // empty search and return at once.
  useEffect(() => () => latestChangeSearch.current(""), [latestChangeSearch]);

  function choose(option: SelectOption) {
    // Disabled rows keep their click handler, so they are turned away here.
    if (option.disabled) return;
    onChoose(option.value);
    if (multiple) changeSearch("");
  }

  function handleKey(event: KeyboardEvent) {
    // In the search box every other key edits the text.
    if (showSearch && !["ArrowDown", "ArrowUp", "Enter"].includes(event.key)) return;
    // A space in the middle of typing, as in "united k", counts as a letter here. With nothing
    // typed just before, no option is found for it, and it picks the highlighted row below.
    const next = neighbourOf(enabled, highlighted, event.key) ?? typeToFind(event, enabled, highlighted);
    if (!next && event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    event.stopPropagation();
    if (next) setHighlight({ value: next.value, byPointer: false });
    else if (highlighted) choose(highlighted);
  }

  // Goes to whichever element has the focus. The active id counts positions in shown, as the row
  // ids do: with a disabled row between two others, the third is id-2, though it is second in
  // enabled.
  const focusHolder = {
    "aria-activedescendant": highlighted && `${id}-${shown.indexOf(highlighted)}`,
    onKeyDown: withoutComposingKeys<Element>(handleKey),
    tabIndex: 0,
  };

  return (
    <>
      {showSearch && (
        <label className="mx-1 mt-1 flex h-7 shrink-0 items-center gap-2 px-2">
          <MagnifyingGlassIcon size={16} className="shrink-0 text-gray-500" />
          <input
            type="text"
            aria-label={texts.search}
            aria-controls={id}
            placeholder={texts.search}
            className="w-full min-w-0 bg-transparent outline-none"
            value={search}
            onChange={(event) => changeSearch(event.target.value)}
            {...focusHolder}
          />
        </label>
      )}
      <div
        id={id}
        role="listbox"
        aria-label={label}
        aria-multiselectable={multiple || undefined}
        className="relative overflow-y-auto overscroll-contain p-1 outline-none"
        onMouseDown={(event) => event.preventDefault()}
        {...(showSearch ? { tabIndex: -1 } : focusHolder)}
      >
        {shown.length === 0 && <NoOptions />}
        {shown.map((option, index) => {
          const state = {
            index,
            selected: chosenValues.includes(option.value),
            highlighted: option === highlighted,
            disabled: Boolean(option.disabled),
          };
          // Only a highlight that the pointer didn't set gets keepInView. The highlighted row
          // drops its pointer handler, so further moves over it set no new state.
          return (
            // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the list has the focus and the keys
            <div
              key={option.value}
              ref={state.highlighted && !highlight.byPointer ? keepInView : undefined}
              id={`${id}-${index}`}
              role="option"
              aria-selected={state.selected}
              aria-disabled={option.disabled}
              data-index={index}
              data-highlighted={state.highlighted || undefined}
              className="flex min-h-8 select-none items-center gap-2 rounded-md px-2 aria-disabled:cursor-not-allowed aria-selected:font-medium aria-disabled:opacity-50 data-highlighted:bg-accent"
              onPointerMove={
                state.highlighted || state.disabled
                  ? undefined
                  : () => setHighlight({ value: option.value, byPointer: true })
              }
              onClick={() => choose(option)}
            >
              <div className="flex min-w-0 flex-1 items-center gap-2">
                {optionRender ? optionRender(option, state) : <OptionLabel option={option} />}
              </div>
              <ChosenMark multiple={multiple} selected={state.selected} disabled={state.disabled} />
            </div>
          );
        })}
      </div>
    </>
  );
}

function OptionLabel({ option }: { option: SelectOption }) {
  return (
    <>
      {option.icon && <span className="flex shrink-0">{option.icon}</span>}
      <span className="truncate">{option.label}</span>
    </>
  );
}

/**
 * In a single select the tick of an unchosen row is invisible but still takes its space, so the
 * labels have the same room. The checkbox is inert, since the row itself takes the click.
 */
function ChosenMark({ multiple, selected, disabled }: { multiple: boolean; selected: boolean; disabled: boolean }) {
  return (
    <span inert aria-hidden className={cn("flex shrink-0", !multiple && !selected && "invisible")}>
      {multiple ? (
        <Checkbox checked={selected} disabled={disabled} tabIndex={-1} />
      ) : (
        <CheckIcon size={14} weight="bold" className="text-primary" />
      )}
    </span>
  );
}

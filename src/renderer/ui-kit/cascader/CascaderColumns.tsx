/*
 * Draws the open columns of a cascader and works out where a key moves within them. It keeps no
 * state: the browsed path comes in as a prop, decides which columns exist and which rows are
 * highlighted, and clicks go back out with the full path of their row. `browseByKey` is the
 * keyboard's counterpart, a plain function from one browsed path to the next. The trigger calls
 * `rowId` as well, to name the highlighted row, so both sides must build ids the same way.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { Checkbox } from "../controls/Checkbox.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { keepInView } from "../picker/keepInView.ts";
import { neighbourOf } from "../picker/neighbourOf.ts";
import {
  type CascaderOption,
  type CascaderPath,
  type CascaderSelection,
  isLeaf,
  optionsAlong,
  pathKey,
} from "./cascaderPaths.ts";

export interface CascaderColumnsProps {
  id: string;
  options: readonly CascaderOption[];
  browsed: CascaderPath;
  /** Given in multiple mode, where each row has a checkbox. */
  selection?: CascaderSelection;
  onPress: (option: CascaderOption, path: CascaderPath) => void;
  onToggle: (path: CascaderPath) => void;
}

/** The roots, then the children of each option along the browsed path. The focus stays on the cascader's trigger. */
export function CascaderColumns({ id, options, browsed, selection, onPress, onToggle }: CascaderColumnsProps) {
  const texts = useKitTexts();
  // Preventing the default of mousedown keeps a press from moving the focus off the trigger. Each
  // column is keyed by its parent's path, so browsing from one branch to another mounts a new
  // column instead of reusing the old one with its scroll position.
  return (
    <div id={id} role="menu" className="flex divide-x divide-border" onMouseDown={(event) => event.preventDefault()}>
      {columnsOf(options, browsed).map((column, depth) => (
        // biome-ignore lint/a11y/useSemanticElements: the group of a menu is no fieldset
        <div
          key={pathKey(browsed.slice(0, depth))}
          role="group"
          tabIndex={-1}
          className="relative max-h-53 min-w-32.5 max-w-64 overflow-y-auto overscroll-contain p-1"
        >
          {column.map((option) => {
            const path = [...browsed.slice(0, depth), option.value];
            // In the last column `browsed[depth]` can be undefined, and then no row matches.
            const highlighted = option.value === browsed[depth];
            // Undefined without a selection, and then the row has no checkbox. The checkbox stops
            // its click from bubbling, as the row would otherwise take it as a press too and, on a
            // leaf, pick a second time.
            const state = selection?.stateOf(path);
            return (
              // biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the trigger has the focus and the keys
              <div
                key={pathKey(path)}
                ref={highlighted ? keepInView : undefined}
                id={rowId(id, path)}
                role="menuitem"
                aria-disabled={option.disabled}
                aria-expanded={isLeaf(option) ? undefined : highlighted}
                data-highlighted={highlighted || undefined}
                className="flex h-9 select-none items-center gap-2 rounded-md px-2 not-aria-disabled:hover:bg-gray-50 aria-disabled:cursor-not-allowed aria-disabled:opacity-50 data-highlighted:bg-accent! data-highlighted:font-medium"
                onClick={() => !option.disabled && onPress(option, path)}
              >
                {state && (
                  <Checkbox
                    aria-label={fillPlaceholders(texts.selectOption, { label: option.label })}
                    tabIndex={-1}
                    checked={state === "checked"}
                    indeterminate={state === "indeterminate"}
                    disabled={option.disabled}
                    onClick={(event) => event.stopPropagation()}
                    onChange={() => onToggle(path)}
                  />
                )}
                <span className="flex-1 truncate">{option.label}</span>
                {!isLeaf(option) && <CaretRightIcon size={12} weight="bold" className="shrink-0 text-gray-500" />}
              </div>
            );
          })}
        </div>
      ))}
    </div>
  );
}

/**
 * The encoding removes spaces and quotes, as an id may hold no whitespace: the path A, A2 ends in
 * "%5B%22A%22%2C%22A2%22%5D".
 */
export function rowId(menuId: string, path: CascaderPath): string {
  return `${menuId}-${encodeURIComponent(pathKey(path))}`;
}

/** The browsed path after an arrow key, Home or End; undefined for any other key. */
export function browseByKey(
  options: readonly CascaderOption[],
  browsed: CascaderPath,
  key: string,
): CascaderPath | undefined {
  const along = optionsAlong(options, browsed);
  const current = along.at(-1);
  const parents = along.slice(0, -1);
  const pathTo = (...steps: CascaderOption[]) => steps.map((step) => step.value);

  // At the roots the path is returned unchanged rather than undefined, so the caller still treats
  // the key as handled.
  if (key === "ArrowLeft") return parents.length > 0 ? pathTo(...parents) : browsed;
  if (key === "ArrowRight") {
    // Goes to the first enabled child; a leaf, or a branch whose children are all disabled, stays
    // where it is.
    const child = current?.children?.find((option) => !option.disabled);
    return child ? pathTo(...along, child) : browsed;
  }
  // Disabled options are dropped before the neighbour is looked up, so the one after A is B and
  // not X. With nothing browsed, the siblings are the roots.
  const siblings = (parents.at(-1)?.children ?? options).filter((option) => !option.disabled);
  const next = neighbourOf(siblings, current, key);
  return next && pathTo(...parents, next);
}

function columnsOf(options: readonly CascaderOption[], browsed: CascaderPath): Array<readonly CascaderOption[]> {
  // Browsing A, A2 gives the roots, A's children and an empty list for the leaf A2, which is
  // dropped. Only the last option along a path can lack children, so the index of a column still
  // equals its depth.
  return [options, ...optionsAlong(options, browsed).map((option) => option.children ?? [])].filter(
    (column) => column.length > 0,
  );
}

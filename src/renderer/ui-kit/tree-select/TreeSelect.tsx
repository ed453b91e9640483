/*
 * Joins a trigger that shows the chosen nodes, a popup with the tree, a cross that clears the
 * choice and a hidden input for forms. The options are turned into an index, on which selection,
 * expansion and drawing all work. A choice in the tree and a click on a tag's cross take the same
 * path: the new values are committed, and the selection that comes back yields the tags, the check
 * marks and the input's value.
 */
import {
  type FocusEvent,
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useMemo,
  useRef,
  useState,
} from "react";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { Picker, PickerPopup, PickerTrigger } from "../picker/Picker.tsx";
import { PickerCaret } from "../picker/PickerCaret.tsx";
import { Tag, TagCounter } from "../picker/Tag.tsx";
import { TagRow } from "../picker/TagRow.tsx";
import { type TreeEnd, TreePanel, type TreePanelHandle, type TreePanelLook } from "./TreePanel.tsx";
import { type TreeNode, type TreeNodeMeta, TreeSelectIndex } from "./TreeSelectIndex.ts";
import { toggleNode, topMostNodes } from "./treeSelection.ts";
import { type ExpansionProps, useTreeExpansion } from "./useTreeExpansion.ts";
import { type TreeValueProps, useTreeValue } from "./useTreeValue.ts";

/** Further attributes and the ref go to the trigger. */
interface CommonProps
  extends ExpansionProps,
    TreePanelLook,
    Omit<HTMLAttributes<HTMLElement>, "defaultValue" | "onChange" | "prefix" | "children"> {
  ref?: Ref<HTMLElement>;
  /**
   * Keep the same array while the tree is the same. A new one is indexed afresh and, with
   * `expandAll` and no `expandedKeys`, reopens the parents that the user folded.
   */
  options: readonly TreeNode[];
  placeholder?: string;
  disabled?: boolean;
  error?: boolean;
  selectedLabelRender?: (node: TreeNode) => ReactNode;
  prefix?: ReactNode;
  /**
   * With a name, a hidden input carries the whole selection joined by commas, such as "A,A1,A2",
   * even where a single tag A stands for it.
   */
  name?: string;
  dropdownClassName?: string;
}

export type TreeSelectProps = CommonProps & TreeValueProps;

/** Chooses one node of a tree or, with `multiple`, several, where a checked node checks all below it. */
export function TreeSelect(props: TreeSelectProps) {
  const texts = useKitTexts();
  // Of these only `multiple` is used below. The others are listed to keep them off the trigger's
  // attributes; the hooks for value and expansion get them through `props`.
  const {
    multiple = false,
    value,
    defaultValue,
    onChange,
    expandAll,
    defaultExpandedKeys,
    expandedKeys,
    onExpandedKeysChange,
    ...withoutState
  } = props;
  // `onKeyDown` must not stay in `triggerProps`: they are spread after the trigger's own handler
  // and would replace it. `onBlur` and `className` belong to the outer element.
  const {
    options,
    placeholder = texts.selectPlaceholder,
    disabled = false,
    error,
    showSearch,
    searchPlaceholder,
    notFoundContent,
    optionRender,
    selectedLabelRender = (node) => node.label,
    prefix,
    name,
    className,
    dropdownClassName,
    onBlur,
    onKeyDown,
    ...triggerProps
  } = withoutState;

  const treeId = useId();
  const index = useMemo(() => new TreeSelectIndex(options), [options]);
  const [selection, commit] = useTreeValue(index, props);
  // Only an arrow key on the trigger sets `enteredAt`. Other ways of opening leave it out, and the
  // panel then falls back to its Tab stop.
  const [popup, setPopup] = useState<{ open: boolean; enteredAt?: TreeEnd }>({ open: false });
  // A closed popup reveals nothing, so each opening takes the whole selection as new and unfolds
  // its ancestors, even those folded last time.
  const { expansion, toggle } = useTreeExpansion(index, popup.open ? selection : [], props);
  const panel = useRef<TreePanelHandle>(null);
  const clearable = selection.length > 0 && !disabled;

  // Serves the tags' crosses too: a tagged node is fully checked, so toggling it unchecks all
  // below it. With A, A1 and A2 selected, removing the tag A leaves nothing. In single mode the
  // popup closes even if the node was chosen before.
  function choose(meta: TreeNodeMeta) {
    commit(multiple ? toggleNode(index, selection, meta) : [meta.value]);
    if (!multiple) setPopup({ open: false });
  }

  function handleKey(event: KeyboardEvent<HTMLElement>) {
    onKeyDown?.(event);
    if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
    event.preventDefault();
    const end = event.key === "ArrowDown" ? "first" : "last";
    // In an open popup the focus goes straight to a row, past the search box. A popup just opening
    // prefers the search box.
    if (popup.open) panel.current?.focusEnd(end);
    else setPopup({ open: true, enteredAt: end });
  }

  function handleBlur(event: FocusEvent<HTMLElement>) {
    const next = event.relatedTarget;
    // `next` is null when the focus goes to no element of the page; then neither check holds and
    // `onBlur` is called. The popup is recognised by its attribute, as it need not lie inside this
    // element in the DOM.
    const staysInside = event.currentTarget.contains(next) || next?.closest(`[data-tree-popup="${treeId}"]`);
    if (!staysInside) onBlur?.(event);
  }

  const popupElement = (
    <PickerPopup
      role="presentation"
      data-tree-popup={treeId}
      initialFocus={() => panel.current?.entryElement(popup.enteredAt) ?? false}
      className={cn(
        "flex max-h-[min(--spacing(60),var(--available-height))] w-(--anchor-width) flex-col overflow-hidden",
        dropdownClassName,
      )}
    >
      <TreePanel
        ref={panel}
        id={treeId}
        onChoose={choose}
        onToggleExpansion={toggle}
        {...{ index, multiple, selection, expansion, showSearch, searchPlaceholder, notFoundContent, optionRender }}
      />
    </PickerPopup>
  );

  // For the selection A, A1, A2 this is A alone. Single mode shows just the first entry, or the
  // placeholder if there is none.
  const shownNodes = topMostNodes(index, selection);
  return (
    // React hands the blur events of the popup up to this element too.
    <div role="none" className={cn("w-full", className)} onBlur={handleBlur}>
      <Picker
        open={popup.open}
        onOpenChange={(open) => setPopup({ open })}
        disabled={disabled}
        error={error}
        popup={popupElement}
      >
        <PickerTrigger
          aria-haspopup="tree"
          aria-controls={popup.open ? treeId : undefined}
          className={cn(multiple && shownNodes.length > 0 && !hasContent(prefix) && "pl-1.5")}
          onKeyDown={handleKey}
          {...triggerProps}
        >
          {hasContent(prefix) && <span className="flex shrink-0 items-center text-gray-500">{prefix}</span>}
          {multiple ? (
            <TagRow
              placeholder={placeholder}
              tags={shownNodes.map((meta) => (
                <Tag
                  key={meta.order}
                  removeLabel={fillPlaceholders(texts.treeRemove, { label: meta.node.label })}
                  disabled={disabled}
                  onRemove={() => choose(meta)}
                >
                  {selectedLabelRender(meta.node)}
                </Tag>
              ))}
              renderCounter={({ length }) => (
                <TagCounter
                  count={length}
                  role="img"
                  aria-label={fillPlaceholders(texts.moreSelected, { count: length })}
                />
              )}
            />
          ) : (
            <span className={cn("flex-1 truncate", !shownNodes[0] && "text-gray-500")}>
              {shownNodes[0] ? selectedLabelRender(shownNodes[0].node) : placeholder}
            </span>
          )}
          <PickerCaret hidden={clearable} />
        </PickerTrigger>
        {clearable && <ClearButton label={texts.treeClear} onClear={() => commit([])} />}
      </Picker>
      {name !== undefined && <input type="hidden" name={name} value={selection.join(",")} />}
    </div>
  );
}

/*
 * Renders a trigger with a popup of option columns, and turns clicks and keys into one chosen path
 * or a list of checked ones. Two thin wrappers hold the value and give the shared shell their
 * callbacks for picking and clearing. The shell itself holds only whether the popup is open and
 * which path is being browsed. Row clicks come in through `press` and keys through `handleKey`;
 * when they amount to a choice, `onPick` takes the path back to the wrapper, which works out the
 * new value.
 */
import { type HTMLAttributes, type KeyboardEvent, type ReactNode, type Ref, useId, useState } from "react";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { NoOptions } from "../picker/NoOptions.tsx";
import { Picker, type PickerChangeCause, PickerPopup, PickerTrigger } from "../picker/Picker.tsx";
import { PickerCaret } from "../picker/PickerCaret.tsx";
import { Tag } from "../picker/Tag.tsx";
import { useControllableState } from "../useControllableState.ts";
import { browseByKey, CascaderColumns, rowId } from "./CascaderColumns.tsx";
import {
  type CascaderOption,
  type CascaderPath,
  CascaderSelection,
  isLeaf,
  labelsAlong,
  optionsAlong,
  pathKey,
} from "./cascaderPaths.ts";

/** Further attributes go to the trigger. */
interface CommonProps extends Omit<HTMLAttributes<HTMLElement>, "defaultValue" | "onChange" | "children"> {
  /** Reaches a hidden input, for form libraries that want one. */
  ref?: Ref<HTMLInputElement>;
  options: readonly CascaderOption[];
  placeholder?: string;
  disabled?: boolean;
  error?: boolean;
  showClear?: boolean;
}

interface ValueProps<Value> {
  value?: Value | null;
  defaultValue?: Value;
  onChange?: (value: Value) => void;
}

/**
 * Leaving `multiple` out counts as false, so the flag alone tells the compiler whether the value
 * is one path or a list.
 */
type SingleProps = CommonProps & ValueProps<CascaderPath> & { multiple?: false };
type MultipleProps = CommonProps & ValueProps<CascaderPath[]> & { multiple: true };
export type CascaderProps = SingleProps | MultipleProps;

/** Walks down a tree column by column, to one leaf or, with `multiple`, to any number of subtrees. */
export function Cascader(props: CascaderProps) {
  // The modes are separate components, so switching `multiple` on a mounted cascader starts it
  // afresh, with its popup closed.
  return props.multiple ? <MultipleCascader {...props} /> : <SingleCascader {...props} />;
}

function SingleCascader({ multiple, value, defaultValue = [], onChange, ...props }: SingleProps) {
  // Null becomes an empty path while undefined is passed on as it is, so that the hook can tell
  // the two apart.
  const [path, setPath] = useControllableState(value === null ? [] : value, defaultValue, onChange);
  // The path A, A2 gives "A > A2". One that cannot be followed to its end gives an empty text, and
  // with it the placeholder, yet still counts as a value that can be cleared.
  const text = labelsAlong(props.options, path).join(" > ");
  return (
    <CascaderShell {...props} startPath={path} hasValue={path.length > 0} onPick={setPath} onClear={() => setPath([])}>
      {text === "" ? undefined : <span className="truncate">{text}</span>}
    </CascaderShell>
  );
}

function MultipleCascader({ multiple, value, defaultValue = [], onChange, ...props }: MultipleProps) {
  const texts = useKitTexts();
  const [paths, setPaths] = useControllableState(value === null ? [] : value, defaultValue, onChange);
  // Built anew on each render and never changed: `toggled` and `without` return the next value
  // instead.
  const selection = new CascaderSelection(props.options, paths);
  // With all of A checked there is one chip for A and none for A1 or A2. A path that cannot be
  // followed has no label and gets no chip.
  const chips = selection.topMostPaths().map((path) => {
    const label = labelsAlong(props.options, path).at(-1);
    return (
      label !== undefined && (
        <Tag
          key={pathKey(path)}
          removeLabel={fillPlaceholders(texts.removeOption, { label })}
          labelClassName="max-w-35"
          disabled={props.disabled}
          onRemove={() => setPaths(selection.without(path))}
        >
          {label}
        </Tag>
      )
    );
  });
  return (
    <CascaderShell
      {...props}
      startPath={[]}
      selection={selection}
      hasValue={chips.length > 0}
      onPick={(path) => setPaths(selection.toggled(path))}
      onClear={() => setPaths([])}
    >
      {chips.length > 0 ? chips : undefined}
    </CascaderShell>
  );
}

interface ShellProps extends CommonProps {
  /** The columns open down to this path. */
  startPath: CascaderPath;
  /**
   * Its presence is what tells the shell it is in multiple mode: picks then leave the popup open,
   * and Enter on a branch toggles it instead of opening its column.
   */
  selection?: CascaderSelection;
  hasValue: boolean;
  /** A leaf was chosen, or an option's check toggled. */
  onPick: (path: CascaderPath) => void;
  onClear: () => void;
  /** What the trigger shows of the value; without it, the placeholder. */
  children: ReactNode;
}

function CascaderShell({
  ref,
  options,
  placeholder,
  disabled = false,
  error,
  showClear = false,
  className,
  startPath,
  selection,
  hasValue,
  onPick,
  onClear,
  onKeyDown,
  children,
  ...triggerProps
}: ShellProps) {
  const texts = useKitTexts();
  const menuId = useId();
  const [open, setOpen] = useState(false);
  // The highlighted row in each column, from the roots down. It moves without touching the value,
  // and empty means that nothing is highlighted.
  const [browsed, setBrowsed] = useState<CascaderPath>([]);
  const clearable = showClear && hasValue && open && !disabled;

  function changeOpen(next: boolean, cause: PickerChangeCause) {
    // A close reported with the cause "key" is refused, since `handleKey` decides what a key does
    // in the open popup.
    setOpen(next || cause === "key");
    // Other causes leave the browsed path alone, so only opening by the trigger jumps to the
    // current value.
    if (cause === "trigger") setBrowsed(next ? startPath : []);
  }

  function press(option: CascaderOption, path: CascaderPath) {
    setBrowsed(path);
    if (!isLeaf(option)) return;
    onPick(path);
    // The cause has to be "trigger" here: "key" would hold the popup open and keep the browsed
    // path.
    if (!selection) changeOpen(false, "trigger");
  }

  function handleKey(event: KeyboardEvent<HTMLElement>) {
    onKeyDown?.(event);
    // Takes effect with the next render; the lines below still see the old path.
    if (event.key === "Escape") setBrowsed([]);
    const current = optionsAlong(options, browsed).at(-1);
    const activates = open && current && !current.disabled && (event.key === "Enter" || event.key === " ");
    // With a single value, Enter or Space on a branch acts as ArrowRight: on A it moves to A1.
    const descends = activates && !selection && !isLeaf(current);
    const next = browseByKey(options, browsed, descends ? "ArrowRight" : event.key);
    if (next || activates) event.preventDefault();
    // An empty path is truthy too, so ArrowLeft or ArrowRight on a closed cascader with nothing
    // browsed still opens it.
    if (next) {
      setOpen(true);
      setBrowsed(next);
    } else if (activates) {
      if (selection) onPick(browsed);
      else press(current, browsed);
    }
  }

  const popup = (
    <PickerPopup role="presentation" className={cn("overflow-hidden", options.length === 0 && "w-(--anchor-width)")}>
      {options.length === 0 ? (
        <NoOptions />
      ) : (
        <CascaderColumns id={menuId} {...{ options, browsed, selection }} onPress={press} onToggle={onPick} />
      )}
    </PickerPopup>
  );

  // `triggerProps` is spread last, so a caller can replace the ARIA attributes; `className` and
  // `onKeyDown` were taken out before and are combined with the trigger's own.
  return (
    <Picker
      {...{ open, disabled, error, popup }}
      onOpenChange={changeOpen}
      className={cn("min-h-11 min-w-32.5", className)}
    >
      <input ref={ref} hidden readOnly tabIndex={-1} />
      <PickerTrigger
        aria-haspopup="menu"
        aria-controls={open ? menuId : undefined}
        aria-activedescendant={open && browsed.length > 0 ? rowId(menuId, browsed) : undefined}
        className={cn("py-1.5", selection && hasValue && "pl-2")}
        onKeyDown={handleKey}
        {...triggerProps}
      >
        <div className="flex min-w-0 flex-1 flex-wrap gap-1">
          {children ?? <span className="truncate text-gray-500">{placeholder ?? texts.cascaderPlaceholder}</span>}
        </div>
        <PickerCaret hidden={clearable} />
      </PickerTrigger>
      {clearable && (
        <ClearButton
          label={texts.clear}
          onClear={() => {
            onClear();
            // The popup stays open after clearing, so without this the old path would remain
            // highlighted.
            setBrowsed([]);
          }}
        />
      )}
    </Picker>
  );
}

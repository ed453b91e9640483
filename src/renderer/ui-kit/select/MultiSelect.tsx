/*
 * Builds a select for several values from SelectShell and a row of tags. The list, the tags'
 * crosses, erasing and the handle's clear() all pass a whole new array to setChosen, which
 * useControllableState provides. Whether the popup is open is kept here and shared by the shell
 * and the handle. Tags without room in the row move to a dropdown behind the counter.
 */
import { type ReactElement, type Ref, type SyntheticEvent, useImperativeHandle, useRef, useState } from "react";
import { fillPlaceholders } from "#shared/i18n/textLookup.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { Dropdown } from "../overlays/Dropdown.tsx";
import { Tag, TagCounter } from "../picker/Tag.tsx";
import { TagRow } from "../picker/TagRow.tsx";
import { useControllableState } from "../useControllableState.ts";
import { optionText } from "./SelectOption.ts";
import { type CommonSelectProps, SelectShell } from "./SelectShell.tsx";

export interface MultiSelectHandle {
  /** The trigger. */
  readonly control: HTMLElement | null;
  focus(): void;
  blur(): void;
  open(): void;
  close(): void;
  clear(): void;
}

export interface MultiSelectProps extends CommonSelectProps {
  ref?: Ref<MultiSelectHandle>;
  multiple: true;
  /** In the order in which they were chosen. */
  value?: string[];
  defaultValue?: string[];
  onChange?: (values: string[]) => void;
}

export function MultiSelect({ ref, value, defaultValue = [], onChange, placeholder, ...props }: MultiSelectProps) {
  const texts = useKitTexts();
  const [chosen, setChosen] = useControllableState(value, defaultValue, onChange);
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLElement>(null);
  const remove = (removed: string) => setChosen(chosen.filter((kept) => kept !== removed));

  // Without a dependency list the handle is renewed after each render, so open() goes by the
  // current `disabled`.
  useImperativeHandle(ref, () => ({
    // A getter, so that the element is looked up when asked for and not when the handle is made.
    get control() {
      return trigger.current;
    },
    focus: () => trigger.current?.focus(),
    blur: () => trigger.current?.blur(),
    open: () => setOpen(!props.disabled),
    close: () => setOpen(false),
    clear: () => setChosen([]),
  }));

  const optionByValue = new Map(props.options.map((option) => [option.value, option]));
  // A chosen value without an option gets no tag but stays chosen: of a, x and b, where no option
  // has the value x, a and b are drawn, in the order of choice.
  const tags = chosen
    .flatMap((chosenValue) => optionByValue.get(chosenValue) ?? [])
    .map((option) => (
      <Tag
        key={option.value}
        removeLabel={fillPlaceholders(texts.removeOption, { label: optionText(option) })}
        disabled={props.disabled}
        onRemove={() => remove(option.value)}
      >
        {option.label}
      </Tag>
    ));

  return (
    <SelectShell
      {...props}
      triggerRef={trigger}
      open={open}
      onOpenChange={setOpen}
      chosenValues={chosen}
      onChoose={setChosen}
      onErase={() => setChosen(chosen.slice(0, -1))}
    >
      <TagRow
        data-select-tag-container="true"
        tags={tags}
        placeholder={placeholder ?? texts.selectPlaceholder}
        renderCounter={(hidden) => <HiddenTags tags={hidden} />}
      />
    </SelectShell>
  );
}

/** The counter, which lists the tags it stands for while the pointer rests on it. */
function HiddenTags({ tags }: { tags: readonly ReactElement[] }) {
  // React events bubble along the component tree, so a press on the counter or on a tag in its
  // dropdown would reach the select's trigger as well.
  const keepFromTrigger = (event: SyntheticEvent) => event.stopPropagation();
  return (
    <div role="none" className="flex shrink-0" onClick={keepFromTrigger} onMouseDown={keepFromTrigger}>
      <Dropdown
        role="dialog"
        trigger="hover"
        placement="top"
        className="flex"
        dropdownClassName="flex max-h-21.5 min-w-0 max-w-66 flex-wrap gap-1"
        content={tags}
      >
        <span tabIndex={-1} className="flex outline-none">
          <TagCounter count={tags.length} />
        </span>
      </Dropdown>
    </div>
  );
}

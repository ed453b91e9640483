import { partition } from "es-toolkit";
import { Children, isValidElement, type ReactNode } from "react";

export interface SelectOption {
  /** Unique within its list. */
  value: string;
  label: ReactNode;
  disabled?: boolean;
  icon?: ReactNode;
  /** Searched beside the label's own text. */
  searchText?: string;
}

export type OptionRenderer = (
  option: SelectOption,
  state: { index: number; selected: boolean; highlighted: boolean; disabled: boolean },
) => ReactNode;

/** The words by which an option is named and found by typing. */
export function optionText(option: SelectOption): string {
  return plainText(option.label) || option.searchText || option.value;
}

/** Disabled matches come last, since Enter takes the first. */
export function searchOptions(options: readonly SelectOption[], search: string): readonly SelectOption[] {
  const wanted = search.trim().toLowerCase();
  if (wanted === "") return options;
  const matches = options.filter((option) =>
    [optionText(option), option.searchText].some((text) => text?.toLowerCase().includes(wanted)),
  );
  return partition(matches, (option) => !option.disabled).flat();
}

function plainText(node: ReactNode): string {
  return Children.toArray(node)
    .map((child) => (isValidElement<{ children?: ReactNode }>(child) ? plainText(child.props.children) : String(child)))
    .join("");
}

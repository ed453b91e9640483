import { uniqBy } from "es-toolkit";

export type CascaderValue = string | number;

export interface CascaderOption {
  /** Unique among its siblings. */
  value: CascaderValue;
  label: string;
  children?: readonly CascaderOption[];
  disabled?: boolean;
}

/** The values from a root down to an option. */
export type CascaderPath = CascaderValue[];

/** Tells the number 1 from the text "1". */
export function pathKey(path: CascaderPath): string {
  return JSON.stringify(path);
}

export function isLeaf(option: CascaderOption): boolean {
  return !option.children?.length;
}

/** The options along a path, as far as it can be followed. */
export function optionsAlong(roots: readonly CascaderOption[], path: CascaderPath): CascaderOption[] {
  const option = roots.find((candidate) => candidate.value === path[0]);
  return option ? [option, ...optionsAlong(option.children ?? [], path.slice(1))] : [];
}

/** The labels along a path; none when it leads nowhere. */
export function labelsAlong(roots: readonly CascaderOption[], path: CascaderPath): string[] {
  const options = optionsAlong(roots, path);
  return options.length === path.length ? options.map((option) => option.label) : [];
}

/** The checked options of a cascader in multiple mode, where a checked option stands for its whole subtree. */
export class CascaderSelection {
  private readonly paths: CascaderPath[];
  private readonly keys: Set<string>;

  constructor(
    private readonly roots: readonly CascaderOption[],
    value: readonly CascaderPath[],
  ) {
    this.paths = uniqBy(
      value.flatMap((path) => [path, ...this.descendantsOf(path)]),
      pathKey,
    );
    this.keys = new Set(this.paths.map(pathKey));
  }

  /** The value that is handed out: the paths that no shorter one covers. */
  topMostPaths(): CascaderPath[] {
    return topMost(this.paths);
  }

  /** Only leaves count: an option between is in the set only if it was checked as a whole. */
  stateOf(path: CascaderPath): "checked" | "unchecked" | "indeterminate" {
    const leaves = leavesBelow(this.optionAt(path), path);
    const checkedCount = leaves.filter((candidate) => this.keys.has(pathKey(candidate))).length;
    if (checkedCount === 0) return "unchecked";
    return checkedCount === leaves.length ? "checked" : "indeterminate";
  }

  /** The value after a click on the option's checkbox. */
  toggled(path: CascaderPath): CascaderPath[] {
    return this.stateOf(path) === "checked" ? this.without(path) : topMost(uniqBy([...this.paths, path], pathKey));
  }

  /** The value without this subtree, and without the ancestors that stood for it. */
  without(path: CascaderPath): CascaderPath[] {
    return topMost(this.paths.filter((kept) => !startsWith(kept, path) && !startsWith(path, kept)));
  }

  private descendantsOf(path: CascaderPath): CascaderPath[] {
    return pathsBelow(this.optionAt(path), path);
  }

  private optionAt(path: CascaderPath): CascaderOption | undefined {
    return optionsAlong(this.roots, path)[path.length - 1];
  }
}

function pathsBelow(option: CascaderOption | undefined, path: CascaderPath): CascaderPath[] {
  return (option?.children ?? []).flatMap((child) => {
    const childPath = [...path, child.value];
    return [childPath, ...pathsBelow(child, childPath)];
  });
}

/** A leaf's own path for a leaf. */
function leavesBelow(option: CascaderOption | undefined, path: CascaderPath): CascaderPath[] {
  if (!option?.children?.length) return [path];
  return option.children.flatMap((child) => leavesBelow(child, [...path, child.value]));
}

function topMost(paths: CascaderPath[]): CascaderPath[] {
  const keys = new Set(paths.map(pathKey));
  return paths.filter((path) => !path.some((_, length) => length > 0 && keys.has(pathKey(path.slice(0, length)))));
}

function startsWith(path: CascaderPath, prefix: CascaderPath): boolean {
  return prefix.every((value, depth) => path[depth] === value);
}

export type TreeValue = string | number;

export interface TreeNode {
  /** Unique across the whole tree; of nodes with the same value only the first counts. */
  value: TreeValue;
  label: string;
  children?: readonly TreeNode[];
  disabled?: boolean;
  /** False makes the node a mere heading for its children. */
  selectable?: boolean;
}

export interface TreeNodeMeta {
  node: TreeNode;
  value: TreeValue;
  parentValue: TreeValue | null;
  /** Roots are 1. */
  level: number;
  /** The depth-first position. */
  order: number;
  childValues: TreeValue[];
  /** Root first. */
  ancestorValues: TreeValue[];
  selectable: boolean;
  /** The node or one of its ancestors is disabled. */
  effectivelyDisabled: boolean;
  /** The values that can be chosen below the node, depth first. */
  descendantSelectableValues: TreeValue[];
  /** The same, after the node's own value if that can be chosen. */
  subtreeSelectableValues: TreeValue[];
}

/** Everything that selection, search and keyboard ask about a tree, worked out once per list of options. */
export class TreeSelectIndex {
  /** In depth-first order. */
  readonly metaByValue = new Map<TreeValue, TreeNodeMeta>();
  readonly rootValues: TreeValue[];

  constructor(options: readonly TreeNode[]) {
    this.rootValues = this.add(options, undefined).map((meta) => meta.value);
  }

  /** The known ones among these values, each once, in depth-first order. */
  metasOf(values: Iterable<TreeValue>): TreeNodeMeta[] {
    return [...new Set(values)].flatMap((value) => this.metaByValue.get(value) ?? []).sort((a, b) => a.order - b.order);
  }

  sort(values: Iterable<TreeValue>): TreeValue[] {
    return this.metasOf(values).map((meta) => meta.value);
  }

  parentValues(): TreeValue[] {
    return [...this.metaByValue.values()].filter((meta) => meta.childValues.length > 0).map((meta) => meta.value);
  }

  private add(nodes: readonly TreeNode[], parent: TreeNodeMeta | undefined): TreeNodeMeta[] {
    return nodes.flatMap((node) => {
      if (this.metaByValue.has(node.value)) return [];
      const meta: TreeNodeMeta = {
        node,
        value: node.value,
        parentValue: parent?.value ?? null,
        level: (parent?.level ?? 0) + 1,
        order: this.metaByValue.size,
        childValues: [],
        ancestorValues: parent ? [...parent.ancestorValues, parent.value] : [],
        selectable: node.selectable !== false,
        effectivelyDisabled: Boolean(node.disabled || parent?.effectivelyDisabled),
        descendantSelectableValues: [],
        subtreeSelectableValues: [],
      };
      this.metaByValue.set(node.value, meta);
      const children = this.add(node.children ?? [], meta);
      meta.childValues = children.map((child) => child.value);
      meta.descendantSelectableValues = children.flatMap((child) => child.subtreeSelectableValues);
      meta.subtreeSelectableValues = [...(canBeChosen(meta) ? [meta.value] : []), ...meta.descendantSelectableValues];
      return [meta];
    });
  }
}

export function canBeChosen(meta: TreeNodeMeta): boolean {
  return meta.selectable && !meta.effectivelyDisabled;
}

import { type Components, toJsxRuntime } from "hast-util-to-jsx-runtime";
import { type ComponentType, createContext, memo, use } from "react";
import { Fragment, jsx, jsxs } from "react/jsx-runtime";
import type { MarkdownElement, MarkdownNode } from "./markdownTree.ts";

/** What draws each tag. */
export interface MarkdownElements {
  /** These draw only the visible part of their element, and take it from the tree themselves. */
  virtualized: Record<string, ComponentType<{ node: MarkdownElement }>>;
  plain: Partial<Components>;
}

/** A context, since the elements themselves hold content. */
export const MarkdownElementsContext = createContext<MarkdownElements>({ virtualized: {}, plain: {} });

/** Draws nodes of a tree that has been sanitized. */
export const MarkdownContent = memo(function MarkdownContent({ nodes }: { nodes: MarkdownNode[] }) {
  const { virtualized, plain } = use(MarkdownElementsContext);
  const components = { ...plain, ...virtualized };
  return toJsxRuntime({ type: "root", children: nodes }, { Fragment, jsx, jsxs, components, passNode: true });
});

/** A row of the document or of a quote. */
export const MarkdownBlock = memo(function MarkdownBlock({ node }: { node: MarkdownNode | undefined }) {
  const { virtualized } = use(MarkdownElementsContext);
  if (!node) return null;
  const Virtualized = node.type === "element" ? virtualized[node.tagName] : undefined;
  return (
    <div className="flow-root pb-4">
      {Virtualized ? <Virtualized node={node as MarkdownElement} /> : <MarkdownContent nodes={[node]} />}
    </div>
  );
});

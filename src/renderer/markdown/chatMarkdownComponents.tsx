import { type ComponentProps, cloneElement, isValidElement } from "react";
import type { Components, ExtraProps } from "streamdown";
import { cn } from "../ui-kit/cn.ts";
import { ChatImage, ChatLink } from "./LinkedFiles.tsx";
import { styled } from "./styled.tsx";

const CELL = "whitespace-nowrap border-border border-r border-b px-3 py-1.5 last:border-r-0";

/** The renderer draws a code block's frame, header and body itself; these classes reach into them. */
const CODE_BLOCK = cn(
  "*:my-0 *:gap-0 *:rounded-md *:bg-background *:p-0",
  // Else a block counts as 200 px high until it is scrolled to, and the thread jumps.
  "*:[content-visibility:visible]!",
  "**:data-[streamdown=code-block-header]:select-none **:data-[streamdown=code-block-header]:border-b **:data-[streamdown=code-block-header]:px-2",
  "**:data-[streamdown=code-block-actions]:select-none **:data-[streamdown=code-block-actions]:-mt-1 **:data-[streamdown=code-block-actions]:border-0 **:data-[streamdown=code-block-actions]:bg-background! **:data-[streamdown=code-block-actions]:py-0",
  "**:data-[streamdown=code-block-body]:border-0 **:data-[streamdown=code-block-body]:p-3 **:data-[streamdown=code-block-body]:text-xs/5",
);

/** Markdown for a narrow column: small headings, little air. */
export const chatMarkdownComponents: Components = {
  h1: styled("h1", "pt-2 font-semibold text-base first:pt-0"),
  h2: styled("h2", "pt-2 font-semibold text-base first:pt-0"),
  h3: styled("h3", "pt-1 font-semibold first:pt-0"),
  h4: styled("h4", "font-semibold"),
  h5: styled("h4", "font-semibold"),
  h6: styled("h4", "font-semibold"),
  p: styled("p", ""),
  ul: styled("ul", "list-outside list-disc space-y-1 pl-5"),
  ol: styled("ol", "list-outside list-decimal space-y-1 pl-6"),
  li: MarkdownItem,
  hr: styled("hr", "my-4 border-border"),
  strong: styled("strong", "font-semibold"),
  inlineCode: styled("code", "rounded-sm bg-gray-100 px-1 py-0.5 font-mono text-xs"),
  blockquote: styled("blockquote", "space-y-2 border-gray-300 border-l-2 bg-gray-50 px-3 py-1.5"),
  a: ChatLink,
  img: ChatImage,
  pre: MarkdownCodeBlock,
  table: MarkdownTable,
  thead: styled("thead", "bg-gray-50"),
  tbody: styled("tbody", "*:last:*:border-b-0"),
  tr: styled("tr", ""),
  th: styled("th", cn(CELL, "text-left font-medium text-muted-foreground")),
  td: styled("td", CELL),
};

/** "12500. So much was sold" is an item, too. Outside, so long a number would lose its first digits at the edge. */
function MarkdownItem({ node: _node, className, ...props }: ComponentProps<"li"> & ExtraProps) {
  const position = Number(props.value) > 999 && "list-inside";
  return <li {...props} className={cn("space-y-1 marker:text-gray-500 has-[>input]:list-none", position, className)} />;
}

function MarkdownCodeBlock({ children }: ComponentProps<"pre"> & ExtraProps) {
  if (!isValidElement<{ "data-block"?: string }>(children))
    return <pre className="overflow-x-auto font-mono text-xs/5">{children}</pre>;
  return <div className={CODE_BLOCK}>{cloneElement(children, { "data-block": "true" })}</div>;
}

function MarkdownTable({ children }: ComponentProps<"table"> & ExtraProps) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled with the keys too
    <div tabIndex={0} className="focus-ring surface-sheet overflow-x-auto rounded-md border border-border">
      <table className="w-full border-separate border-spacing-0">{children}</table>
    </div>
  );
}

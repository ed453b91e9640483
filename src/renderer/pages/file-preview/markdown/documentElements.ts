import { styled } from "../../../markdown/styled.tsx";
import { DocumentImage, DocumentLink } from "./besideDocument.tsx";
import { MarkdownCodeBlock } from "./MarkdownCodeBlock.tsx";
import type { MarkdownElements } from "./MarkdownContent.tsx";
import { MarkdownQuoteBlock } from "./MarkdownQuoteBlock.tsx";
import { MarkdownVirtualList } from "./MarkdownVirtualList.tsx";
import { MarkdownVirtualTable } from "./table/MarkdownVirtualTable.tsx";

/** Markdown for a page of its own. */
export const documentElements: MarkdownElements = {
  virtualized: {
    pre: MarkdownCodeBlock,
    ul: MarkdownVirtualList,
    ol: MarkdownVirtualList,
    blockquote: MarkdownQuoteBlock,
    table: MarkdownVirtualTable,
  },
  plain: {
    a: DocumentLink,
    img: DocumentImage,
    h1: styled("h1", "font-semibold text-[26px]/10"),
    h2: styled("h2", "pt-3 font-semibold text-[20px]/8"),
    h3: styled("h3", "pt-2 font-semibold text-[17px]/8"),
    h4: styled("h4", "font-semibold"),
    h5: styled("h5", "font-semibold"),
    h6: styled("h6", "font-semibold"),
    hr: styled("hr", "my-3 border-border"),
    strong: styled("strong", "font-semibold"),
    code: styled("code", "rounded-sm bg-gray-100 px-1 py-0.5 font-mono text-[13px]"),
  },
};

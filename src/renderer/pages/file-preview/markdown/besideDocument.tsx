import { toFilePreviewPathUrl } from "@korvane/protocol";
import { loadable } from "@korvane/shell/page";
import { type ComponentProps, createContext, use } from "react";
import { MarkdownImage } from "../../../markdown/MarkdownImage.tsx";
import { MarkdownLink } from "../../../markdown/MarkdownLink.tsx";
import { resolveBeside } from "./resolveBeside.ts";

/** The file that relative addresses start from. */
export const DocumentPath = createContext("");

export function DocumentImage({ src = "", ...props }: ComponentProps<"img">) {
  const path = resolveBeside(use(DocumentPath), src);
  return <MarkdownImage {...props} src={src} localSrc={path && loadable(toFilePreviewPathUrl(path))} />;
}

export function DocumentLink({ href = "", ...props }: ComponentProps<"a">) {
  const path = resolveBeside(use(DocumentPath), href);
  return <MarkdownLink {...props} href={path ? `file://${new URL(toFilePreviewPathUrl(path)).pathname}` : href} />;
}

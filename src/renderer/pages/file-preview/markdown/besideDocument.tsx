/*
 * Draws a document's images and links, with relative addresses resolved from the path in
 * DocumentPath. An image gets a local address beside its src, and a link opens its file through
 * LinkedFileOpener if there is one.
 */
import { toFilePreviewPathUrl } from "@korvane/protocol";
import { loadable } from "@korvane/shell/page";
import { type ComponentProps, createContext, type MouseEvent, use } from "react";
import { LinkedFileOpener } from "../../../markdown/linkedFileContexts.ts";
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
  const openFile = use(LinkedFileOpener);
  function open(event: MouseEvent) {
    // Web addresses and anchors give no path, so this handler leaves their clicks alone. The
    // default is prevented only when the file is opened here instead.
    if (!path || !openFile) return;
    event.preventDefault();
    openFile(path);
  }
  return <MarkdownLink {...props} href={href} onClick={open} />;
}

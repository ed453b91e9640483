import { toFilePreviewPathUrl } from "@korvane/protocol";
import { loadable } from "@korvane/shell/page";
import { type ComponentProps, type MouseEvent, use } from "react";
import type { ExtraProps } from "streamdown";
import { pageSettings } from "../shell/pageSettings.ts";
import { LinkedFileOpener, NamedFiles } from "./linkedFileContexts.ts";
import { MarkdownImage } from "./MarkdownImage.tsx";
import { MarkdownLink } from "./MarkdownLink.tsx";

export function ChatLink({ href = "", ...props }: ComponentProps<"a"> & ExtraProps) {
  const openFile = use(LinkedFileOpener);
  const path = pathNamedBy(href, use(NamedFiles));

  function open(event: MouseEvent) {
    if (!path || !openFile) return;
    event.preventDefault();
    openFile(path);
  }

  const look = "wrap-anywhere focus-ring rounded-sm text-primary hover:underline";
  return <MarkdownLink {...props} href={href} className={look} onClick={open} />;
}

export function ChatImage({ node: _node, src = "", ...props }: ComponentProps<"img"> & ExtraProps) {
  const path = pathNamedBy(src, use(NamedFiles));
  return <MarkdownImage {...props} src={src} localSrc={path && loadable(toFilePreviewPathUrl(path))} />;
}

/** The file that an address names. Merely looking at another machine's would tell that one who the user is. */
function pathNamedBy(address: string, knownPaths: readonly string[]): string | undefined {
  try {
    const path = decodeURIComponent(address).replace(/^~(?=[\\/])/, () => pageSettings().homeDir);
    if (/^(\/(?![\\/])|[a-z]:[\\/](?![\\/]))/i.test(path)) return path;
    const end = `/${path.replaceAll("\\", "/").replace(/^\.\//, "")}`;
    return path ? knownPaths.findLast((known) => known.replaceAll("\\", "/").endsWith(end)) : undefined;
  } catch {
    // A malformed escape names no file.
    return undefined;
  }
}

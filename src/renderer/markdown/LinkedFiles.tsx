/*
 * Turns the links and pictures of a chat text into files on this machine where they name one. Both
 * components ask `usePathNamedBy`, which searches the paths and the project folder given by
 * context. Where it finds none, the address goes on unchanged to `MarkdownLink` or
 * `MarkdownImage`.
 */
import { toFilePreviewPathUrl } from "@korvane/protocol";
import { loadable } from "@korvane/shell/page";
import { minBy } from "es-toolkit";
import { type ComponentProps, type MouseEvent, use } from "react";
import type { ExtraProps } from "streamdown";
import { useTranslation } from "../i18n/useTranslation.ts";
import { pageSettings } from "../shell/pageSettings.ts";
import { toast } from "../ui-kit/feedback/toast.ts";
import { LinkedFileOpener, NamedFiles, ProjectFolder } from "./linkedFileContexts.ts";
import { MarkdownImage } from "./MarkdownImage.tsx";
import { MarkdownLink } from "./MarkdownLink.tsx";

/** A place in the text, or an address elsewhere. */
const NO_FILE = /^(#|\/\/|[a-z][\w+.-]*:|$)/i;

export function ChatLink({ href = "", ...props }: ComponentProps<"a"> & ExtraProps) {
  const { t } = useTranslation("common");
  const openFile = use(LinkedFileOpener);
  const path = usePathNamedBy(href);

  function open(event: MouseEvent) {
    // The path is asked first because `c:/a.md` looks like an address with the scheme "c:" to
    // `NO_FILE`.
    if (!openFile || (!path && NO_FILE.test(href))) return;
    event.preventDefault();
    if (path) openFile(path);
    else toast.error({ title: t("fileNotFound"), description: href });
  }

  const look = "wrap-anywhere focus-ring rounded-sm text-primary hover:underline";
  return <MarkdownLink {...props} href={href} className={look} onClick={open} />;
}

export function ChatImage({ node: _node, src = "", ...props }: ComponentProps<"img"> & ExtraProps) {
  const path = usePathNamedBy(src);
  return <MarkdownImage {...props} src={src} localSrc={path && loadable(toFilePreviewPathUrl(path))} />;
}

/** The file that an address names. Merely looking at another machine's would tell that one who the user is. */
function usePathNamedBy(address: string): string | undefined {
  const knownPaths = use(NamedFiles);
  const project = use(ProjectFolder);
  try {
    const path = decodeURIComponent(address).replace(/^~(?=[\\/])/, () => pageSettings().homeDir);
    if (/^(\/(?![\\/])|[a-z]:[\\/](?![\\/]))/i.test(path)) return path;
    // The slash in front makes whole names match: "sum.md" finds "/a/sum.md" but not
    // "/a/mysum.md".
    const end = `/${withSlashes(path).replace(/^\.\//, "")}`;
    const named = path ? knownPaths.filter((it) => withSlashes(it).endsWith(end)) : [];
    const newest = withSlashes(named.at(-1) ?? "");
    // Keeps the files whose folder also holds the last match. If that is "/a/2026/sum.md", then
    // "/a/sum.md" stays, as its folder "/a/" begins the path, and "/b/sum.md" goes.
    const around = named.filter((it) => newest.startsWith(withSlashes(it).slice(0, 1 - end.length)));
    // Of "sum.md" and "2026/sum.md", the first is meant.
    return minBy(around, (it) => it.length) ?? (project && !NO_FILE.test(path) ? project + end : undefined);
  } catch {
    // A malformed escape names no file.
    return undefined;
  }
}

const withSlashes = (path: string) => path.replaceAll("\\", "/");

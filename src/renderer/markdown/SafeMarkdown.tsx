import { useMemo } from "react";
import { type Components, defaultRehypePlugins, Streamdown, type StreamdownProps } from "streamdown";
import { useTranslation } from "../i18n/useTranslation.ts";
import { MarkdownImage } from "./MarkdownImage.tsx";
import { MarkdownLink } from "./MarkdownLink.tsx";

export type SafeMarkdownProps = Omit<StreamdownProps, "rehypePlugins" | "allowedTags" | "linkSafety">;

type HtmlSteps = NonNullable<StreamdownProps["rehypePlugins"]>;
type Sanitizer = [step: () => undefined, allowed: { tagNames: string[]; protocols: Record<string, string[]> }];

const HTML_STEPS = htmlSteps();
const CONTROLS = { code: { download: false }, table: false };

/**
 * The one way to show Markdown that somebody else wrote. Nothing in it runs, a link asks before it opens, and a
 * foreign picture before it loads. Give `components` the same object each time, or every block is drawn anew.
 */
export function SafeMarkdown({ components, ...props }: SafeMarkdownProps) {
  const { t } = useTranslation("chat");
  const elements = useMemo<Components>(() => ({ a: MarkdownLink, img: MarkdownImage, ...components }), [components]);
  return (
    <Streamdown
      controls={CONTROLS}
      translations={{ copyCode: t("message.copy"), copied: t("message.copied") }}
      {...props}
      components={elements}
      rehypePlugins={HTML_STEPS}
    />
  );
}

/** Raw HTML is parsed first, so that the sanitizer sees all that will be drawn. */
function htmlSteps(): HtmlSteps {
  const [sanitize, allowed] = defaultRehypePlugins.sanitize as unknown as Sanitizer;
  const { href = [], src = [] } = allowed.protocols;
  const ours = {
    ...allowed,
    // These two would load a picture past `MarkdownImage`.
    tagNames: allowed.tagNames.filter((name) => name !== "picture" && name !== "source"),
    strip: ["script", "style"],
    protocols: { ...allowed.protocols, href: [...href, "file", "FILE"], src: [...src, "data"] },
  };
  return [defaultRehypePlugins.raw, [sanitize, ours], defaultRehypePlugins.undoubleClobberPrefix] as HtmlSteps;
}

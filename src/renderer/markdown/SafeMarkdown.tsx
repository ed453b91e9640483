import { useMemo } from "react";
import { type Components, Streamdown, type StreamdownProps } from "streamdown";
import { useTranslation } from "../i18n/useTranslation.ts";
import { ErrorBoundary } from "../shell/errors/ErrorBoundary.tsx";
import { MarkdownImage } from "./MarkdownImage.tsx";
import { MarkdownLink } from "./MarkdownLink.tsx";
import { extendedSyntax } from "./markdownSyntax.ts";
import { safeHtmlSteps } from "./safeHtmlSteps.ts";

export type SafeMarkdownProps = Omit<StreamdownProps, "rehypePlugins" | "allowedTags" | "linkSafety">;

const HTML_STEPS = safeHtmlSteps();
const CONTROLS = { code: { download: false }, table: false };

/**
 * The one way to show Markdown that somebody else wrote. Nothing in it runs, a link asks before it opens, and a
 * foreign picture before it loads. Give `components` the same object each time, or every block is drawn anew.
 */
export function SafeMarkdown({ components, ...props }: SafeMarkdownProps) {
  const { t } = useTranslation("chat");
  const elements = useMemo<Components>(() => ({ a: MarkdownLink, img: MarkdownImage, ...components }), [components]);
  return (
    <ErrorBoundary
      context={{ scope: "markdown" }}
      // What is nested too deeply to be drawn still reads as it was written, and takes nothing else with it.
      fallback={() => <div className={`whitespace-pre-wrap ${props.className ?? ""}`}>{props.children}</div>}
    >
      <Streamdown
        controls={CONTROLS}
        translations={{ copyCode: t("message.copy"), copied: t("message.copied") }}
        remarkPlugins={extendedSyntax}
        // A finished text means what it says: ending its marks would add some that are there already.
        parseIncompleteMarkdown={props.isAnimating ?? false}
        {...props}
        components={elements}
        rehypePlugins={HTML_STEPS}
      />
    </ErrorBoundary>
  );
}

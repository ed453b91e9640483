/*
 * Shows a text file in a frame with a switch between preview and source. The length picks the way
 * it is drawn: short content becomes Markdown or one plain block, long content goes to viewers
 * inside a box of fixed height. In a short preview, a file that isn't Markdown is wrapped in a
 * code fence, so that one renderer serves both.
 */
import { CodeIcon } from "@phosphor-icons/react/Code";
import { EyeIcon } from "@phosphor-icons/react/Eye";
import { useMemo, useState } from "react";
import { parseMarkdownIntoBlocks } from "streamdown";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../markdown/ChatMarkdown.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { useGrowingCount } from "../../../ui-kit/useGrowingCount.ts";
import { MarkdownDocument } from "../../file-preview/markdown/MarkdownViewer.tsx";
import { VirtualText } from "../../file-preview/virtual/VirtualText.tsx";
import { withoutFrontMatter } from "./SkillDetailItem.ts";
import { extensionOfPath, isMarkdownFile } from "./skillFiles.ts";

type DisplayMode = "preview" | "source";

/**
 * The order is that of the buttons. The marker behind them moves by its own width for "source", so
 * it fits exactly two modes with the preview first.
 */
const MODES = [
  { mode: "preview", labelKey: "previewItem", Icon: EyeIcon },
  { mode: "source", labelKey: "viewItemSource", Icon: CodeIcon },
] as const;

/** Longer than this, a file is drawn only where the reader is: parsing it in one go would stop the window. */
const LONG_FILE = 30_000;
/** Each may be a table. */
const BLOCKS_A_FRAME = 10;

interface SkillDocumentPanelProps {
  fileName: string;
  content: string;
  /** It is only the beginning of the file. */
  truncated?: boolean;
}

/**
 * Exactly 30,000 characters still count as short. The chosen mode is kept here, above both ways of
 * drawing, so it outlasts a change from one to the other.
 */
export function SkillDocumentPanel({ fileName, content, truncated = false }: SkillDocumentPanelProps) {
  const { t } = useTranslation("skills");
  const [shown, show] = useState<DisplayMode>("preview");
  return (
    <section aria-label={fileName} className="rounded-lg border border-border">
      <div className="flex h-11 items-center justify-between gap-2 border-border border-b pr-2 pl-4">
        <h2 className="truncate font-medium">{fileName}</h2>
        {truncated && <Badge variant="warning">{t("common:truncatedPreview")}</Badge>}
        <div className="relative ml-auto flex shrink-0">
          <span
            className={cn(
              "absolute size-7 rounded-md bg-gray-100 transition-transform duration-200 motion-reduce:transition-none",
              shown === "source" && "translate-x-full",
            )}
          />
          {MODES.map(({ mode, labelKey, Icon }) => (
            <IconButton
              key={mode}
              label={t(labelKey, { title: fileName })}
              aria-pressed={mode === shown}
              onClick={() => show(mode)}
              className="relative hover:bg-transparent hover:text-foreground aria-pressed:text-foreground"
            >
              <Icon size={16} />
            </IconButton>
          ))}
        </div>
      </div>
      <div className="p-4">
        {content.length > LONG_FILE ? (
          <div className="h-[70vh]">
            <LongDocument fileName={fileName} content={content} mode={shown} />
          </div>
        ) : shown === "preview" ? (
          <ShortDocument source={asMarkdown(fileName, content)} />
        ) : (
          <pre className="wrap-anywhere select-text whitespace-pre-wrap font-mono text-xs/5">{content}</pre>
        )}
      </div>
    </section>
  );
}

function ShortDocument({ source }: { source: string }) {
  // Kept between renders, because each step of the growing count renders again and would otherwise
  // parse the whole source anew.
  const blocks = useMemo(() => parseMarkdownIntoBlocks(source), [source]);
  const count = useGrowingCount(blocks.length, BLOCKS_A_FRAME);
  // The part drawn so far is cut between blocks, never inside one, so a table or a code block
  // doesn't appear half parsed.
  return <ChatMarkdown>{blocks.slice(0, count).join("")}</ChatMarkdown>;
}

function LongDocument({ fileName, content, mode }: { fileName: string; content: string; mode: DisplayMode }) {
  // Only Markdown has a preview of its own here. Any other long file looks the same in both modes,
  // and the source of a Markdown file keeps its front matter.
  if (mode === "preview" && isMarkdownFile(fileName)) return <MarkdownDocument source={withoutFrontMatter(content)} />;
  return <VirtualText content={content} lineHeight={20} positionKey="skill-file" className="font-mono text-xs" />;
}

/** Read as Markdown, front matter would become a heading, and so would a script's comments. */
function asMarkdown(fileName: string, content: string): string {
  if (isMarkdownFile(fileName)) return withoutFrontMatter(content);
  // A fence ends at a run of backticks at least as long as itself, so this one is made one longer
  // than the longest run inside. Content with a run of four gets five; content with no run of
  // three or more starts from two and gets the usual three.
  const longestFence = content.match(/`{3,}/g)?.reduce((a, b) => (a.length > b.length ? a : b)) ?? "``";
  return `${longestFence}\`${extensionOfPath(fileName)}\n${content}\n${longestFence}\``;
}

import { useTranslation } from "../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../markdown/ChatMarkdown.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";

/** Each of these draws nothing without a text. */
interface TextProps {
  children: string | null | undefined;
  className?: string;
}

/** Laying out more than this as Markdown would hold the window for seconds. */
const MAX_MARKDOWN_LENGTH = 200_000;
const BLOCK_OF_LINES = /.{1,10000}[^\n]*\n?/gs;

export function CodeText({ children, className }: TextProps) {
  return <PlainText className={cn("font-mono text-xs/5", className)}>{children}</PlainText>;
}

export function PlainText({ children, className }: TextProps) {
  if (!children) return null;
  return <pre className={cn("wrap-break-word whitespace-pre-wrap font-sans", className)}>{inBlocks(children)}</pre>;
}

/** Of a long text, the browser then lays out only the blocks in view. All of it can still be selected. */
function inBlocks(text: string) {
  const blocks = [...text.matchAll(BLOCK_OF_LINES)];
  if (blocks.length === 1) return text;
  return blocks.map(({ 0: block, index }) => (
    <span
      key={index}
      className="block [content-visibility:auto]"
      style={{ containIntrinsicHeight: `auto ${block.split("\n").length}lh` }}
    >
      {block}
    </span>
  ));
}

export function MarkdownText({ children }: TextProps) {
  if (!children) return null;
  return children.length > MAX_MARKDOWN_LENGTH ? (
    <PlainText>{children}</PlainText>
  ) : (
    <ChatMarkdown>{children}</ChatMarkdown>
  );
}

export function Caption({ children, className }: TextProps) {
  if (!children) return null;
  return <p className={cn("wrap-anywhere text-muted-foreground text-xs", className)}>{children}</p>;
}

export function EmptyNote({ children }: { children: string }) {
  return (
    <p className="rounded-lg border border-border border-dashed px-4 py-6 text-center text-muted-foreground">
      {children}
    </p>
  );
}

/** Stands where the result of a running call will be. */
export function Waiting({ text }: { text: "running" | "searching" | "fetching" | "waitingForAnswers" }) {
  const { t } = useTranslation("chat");
  return <LoadingState text={t(`tool.${text}`)} className="flex-1" />;
}

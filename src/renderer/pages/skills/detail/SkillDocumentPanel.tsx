import { CodeIcon } from "@phosphor-icons/react/Code";
import { EyeIcon } from "@phosphor-icons/react/Eye";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../markdown/ChatMarkdown.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { withoutFrontMatter } from "./SkillDetailItem.ts";
import { extensionOfPath, isMarkdownFile } from "./skillFiles.ts";

type DisplayMode = "preview" | "source";

const MODES = [
  { mode: "preview", labelKey: "previewItem", Icon: EyeIcon },
  { mode: "source", labelKey: "viewItemSource", Icon: CodeIcon },
] as const;

export function SkillDocumentPanel({ fileName, content }: { fileName: string; content: string }) {
  const { t } = useTranslation("skills");
  const [shown, show] = useState<DisplayMode>("preview");
  return (
    <section aria-label={fileName} className="rounded-lg border border-border">
      <div className="flex h-11 items-center justify-between gap-2 border-border border-b pr-2 pl-4">
        <h2 className="truncate font-medium">{fileName}</h2>
        <div className="relative flex shrink-0">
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
        {shown === "preview" ? (
          <ChatMarkdown>{asMarkdown(fileName, content)}</ChatMarkdown>
        ) : (
          <pre className="wrap-anywhere select-text whitespace-pre-wrap font-mono text-xs/5">{content}</pre>
        )}
      </div>
    </section>
  );
}

/** Read as Markdown, front matter would become a heading, and so would a script's comments. */
function asMarkdown(fileName: string, content: string): string {
  if (isMarkdownFile(fileName)) return withoutFrontMatter(content);
  const longestFence = content.match(/`{3,}/g)?.reduce((a, b) => (a.length > b.length ? a : b)) ?? "``";
  return `${longestFence}\`${extensionOfPath(fileName)}\n${content}\n${longestFence}\``;
}

/*
 * Shows a card for a file that a tool handled, with a button that reveals it on disk when its path
 * is known. Reading tools and skills also get the content below the card; other tools get the card
 * alone. The file record comes from resultData or, failing that, from the result text, and without
 * one nothing is drawn.
 */
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderOpenIcon } from "@phosphor-icons/react/FolderOpen";
import { asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { useRevealLocalFile } from "../../../chat/runtime/ChatProvider.tsx";
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { LocalPicture } from "../parts/LocalPicture.tsx";
import { Caption, CodeText, EmptyNote, MarkdownText } from "../parts/texts.tsx";
import type { ResultViewProps } from "../ResultViewProps.ts";
import { asText } from "../resultValues.ts";

/** A file that was read, written or edited, or one of a skill's. */
export function FileResultView({
  toolName,
  resultContent,
  resultData,
  summary,
}: ResultViewProps & { toolName: string }) {
  // React needs the same hooks on every render, so this must stay above the early return.
  const reveal = useRevealLocalFile();
  const file = fileRecordIn(resultData) ?? fileRecordIn(resultContent);
  if (!file) return null;
  const path = asText(file.path);
  // Both separators are split on, and empty parts are passed over: "C:\docs\a.md" gives "a.md" and
  // "/tmp/x/" gives "x". The path "/" has no such part and stands for itself.
  const name = asText(file.filename) || path?.split(/[\\/]/).findLast(Boolean) || path || "文件";

  // TypeScript does not carry the null check above into a function declaration, hence the file?.
  // in each test. An image is drawn for read with a known path, and shows nothing otherwise.
  function content() {
    if (file?.kind === "pdf") return <EmptyNote>PDF 文件可在工作台中打开预览</EmptyNote>;
    if (file?.kind === "binary") return <EmptyNote>二进制文件不支持内联预览</EmptyNote>;
    if (file?.kind === "image")
      return (
        toolName === "read" && path && <LocalPicture path={path} alt={`${name} 预览`} className="max-h-80 max-w-full" />
      );
    // The extension decides, whatever its case, so "README.MD" is rendered as Markdown. The
    // capital in Text matters: JSX would take a lower-case name for an HTML tag.
    const Text = /\.(md|mdx|markdown)$/i.test(name) ? MarkdownText : CodeText;
    return <Text>{asText(file?.content) ?? resultContent}</Text>;
  }

  return (
    <section aria-label={`${name} 文件预览`} className="space-y-3">
      <div className="flex items-center gap-3 rounded-md bg-gray-50 p-3">
        <FileIcon aria-hidden size={24} className="shrink-0 text-gray-500" />
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-medium">{name}</h3>
          {toolName !== "skill" && (
            <>
              <Caption>{summary || actionLine(toolName, file)}</Caption>
              <Caption>{detailLine(toolName, file)}</Caption>
            </>
          )}
        </div>
        {path && (
          <Button variant="outline" size="sm" onClick={() => reveal(path)}>
            <FolderOpenIcon aria-hidden size={16} />
            打开所在目录
          </Button>
        )}
      </div>
      {(toolName === "read" || toolName === "skill") && content()}
    </section>
  );
}

/** The record may have been written as JSON more than once. */
function fileRecordIn(value: unknown): LooseRecord | undefined {
  // Each call removes one layer of JSON, so a record encoded twice is reached on the second parse.
  if (typeof value === "string") return fileRecordIn(parseJson(value));
  const record = asRecord(value);
  // A skill's file may come without a path, so a filename together with content is accepted too; a
  // filename alone is not.
  const isSkillFile = typeof record.filename === "string" && typeof record.content === "string";
  return typeof record.path === "string" || isSkillFile ? record : undefined;
}

/**
 * Used when the call has no summary. Tools other than write and edit are described as having read
 * the file.
 */
function actionLine(toolName: string, { created }: LooseRecord): string {
  if (toolName === "write") return created === true ? "已创建文件" : "已更新文件";
  return toolName === "edit" ? "已完成编辑" : "已读取文件";
}

/**
 * A write without a byte count, or an edit without a replacement count, falls through to the kind:
 * "text" then reads "类型：text".
 */
function detailLine(toolName: string, { bytesWritten, replacements, kind }: LooseRecord): string {
  if (toolName === "write" && typeof bytesWritten === "number") return `${bytesWritten} B`;
  if (toolName === "edit" && typeof replacements === "number") return `${replacements} 处替换`;
  return asText(kind) ? `类型：${kind}` : "文件结果";
}

/*
 * Lists the tools that a search found, each with its name, description, a copy button and a badge
 * for its origin. Text without an items array is printed as it is, while an array that yields no
 * named tool gets a note that nothing matched. Those two cases must stay apart: the first is an
 * unknown shape, the second an answer.
 */
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { asRecord, firstExactText, recordsIn } from "#shared/looseRecords.ts";
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { copyTextToClipboard } from "../../../shell/copyTextToClipboard.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Rows } from "../parts/Rows.tsx";
import { EmptyNote, PlainText, Waiting } from "../parts/texts.tsx";
import type { ResultViewProps } from "../ResultViewProps.ts";

export function ToolSearchResultView({ resultContent, isRunning }: ResultViewProps) {
  const { t } = useTranslation("chat");
  if (isRunning && !resultContent) return <Waiting text="searching" />;
  const { items } = asRecord(parseJson(resultContent));
  if (!Array.isArray(items)) return <PlainText>{resultContent}</PlainText>;
  // Returning an empty array from flatMap drops the item, so a tool without a name never reaches
  // the rows, which need one to show and copy.
  const tools = recordsIn(items).flatMap((item) => {
    const name = firstExactText(item, "name");
    return name ? { name, description: firstExactText(item, "description") } : [];
  });
  if (tools.length === 0) return <EmptyNote>{t("tool.noMatchingTools")}</EmptyNote>;
  // The copied name keeps its prefix: "mcp:search" is copied whole, and the same prefix brings up
  // the MCP badge. A failed copy is ignored.
  return (
    <Rows items={tools}>
      {({ name, description }) => (
        <div className="flex items-center gap-2">
          <div className="min-w-0 flex-1">
            <p className="font-mono text-xs/5">{name}</p>
            {description && <p className="text-muted-foreground">{description}</p>}
          </div>
          <IconButton label={t("tool.copyToolName")} onClick={() => copyTextToClipboard(name).catch(() => {})}>
            <CopyIcon aria-hidden size={16} />
          </IconButton>
          {name.startsWith("dunmere:") && <Badge>Dunmere</Badge>}
          {name.startsWith("mcp:") && <Badge>MCP</Badge>}
        </div>
      )}
    </Rows>
  );
}

/*
 * Shows a JSON result as an indented tree, with the whole value available below it as raw JSON.
 * JsonTreeView calls itself for each member and stops at limits on depth and width, so a huge
 * result cannot flood the panel; the raw part is not cut by them. Text that does not parse to an
 * object or array is printed as it is.
 */
import { asRecord } from "#shared/looseRecords.ts";
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Rows } from "../parts/Rows.tsx";
import { CodeText, Waiting } from "../parts/texts.tsx";
import type { ResultViewProps } from "../ResultViewProps.ts";
import { RawJson } from "./RawJson.tsx";

/**
 * Depths 0 to 5 are drawn, and whatever lies at depth 6 becomes an ellipsis, even a plain number.
 */
const MAX_DEPTH = 6;
const MAX_ENTRIES = 100;

export function ToolActionResultView({ resultContent, isRunning }: ResultViewProps) {
  const { t } = useTranslation("chat");
  if (isRunning && !resultContent) return <Waiting text="running" />;
  const value = parseJson(resultContent);
  if (value === null || typeof value !== "object") return <CodeText>{resultContent}</CodeText>;
  return (
    <>
      <div className="flex items-center gap-2">
        <h3 className="font-semibold">{t("tool.result")}</h3>
        {asRecord(value).truncated === true && <Badge variant="warning">{t("tool.resultTruncated")}</Badge>}
      </div>
      <div className="font-mono text-xs/5">
        <JsonTreeView value={value} depth={0} />
      </div>
      <RawJson title={t("tool.rawJson")} value={value} />
    </>
  );
}

function JsonTreeView({ value, depth }: { value: unknown; depth: number }) {
  if (depth >= MAX_DEPTH) return "…";
  // Scalars have no entries here, so they share the next line with empty objects and arrays, which
  // print as {} and [].
  const entries = value !== null && typeof value === "object" ? Object.entries(value) : [];
  if (entries.length === 0) return <span className="text-muted-foreground">{JSON.stringify(value)}</span>;
  // One entry more than the limit is taken so that its presence can be seen: of 101 or more
  // entries, the one at index 100 is drawn as an ellipsis, while exactly 100 show no ellipsis.
  return (
    <Rows items={entries.slice(0, MAX_ENTRIES + 1)} look="tree">
      {([key, member], index) =>
        index === MAX_ENTRIES ? (
          "…"
        ) : (
          <>
            <span className="font-medium">{Array.isArray(value) ? `[${key}]` : key}</span>{" "}
            <JsonTreeView value={member} depth={depth + 1} />
          </>
        )
      }
    </Rows>
  );
}

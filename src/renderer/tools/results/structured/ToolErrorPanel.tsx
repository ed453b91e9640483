/*
 * Shows a failed result as an alert, with a button beneath it that copies diagnostics. The alert
 * uses the normalized texts, while the diagnostics are made from the raw output, and only when the
 * button is pressed.
 */
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import type { NormalizedToolResult } from "../../../chat/runtime/tools/normalizeToolResult.ts";
import { CopyButton } from "../parts/CopyButton.tsx";
import { PlainText } from "../parts/texts.tsx";
import { diagnosticsText } from "./diagnosticsText.ts";

/**
 * An empty errorText gives way to content, and that to a fixed sentence, so the alert is never
 * blank.
 */
export function ToolErrorPanel({ result: { summary, errorText, content, raw } }: { result: NormalizedToolResult }) {
  return (
    <>
      <div role="alert" className="flex gap-2 rounded-md bg-destructive-tint p-3 text-destructive">
        <WarningCircleIcon aria-hidden size={16} weight="fill" className="mt-0.5 shrink-0" />
        <div className="min-w-0 flex-1 space-y-1">
          <PlainText className="font-semibold">{summary}</PlainText>
          <PlainText>{errorText || content || "Tool execution failed."}</PlainText>
        </div>
      </div>
      <CopyButton label="复制诊断" getText={() => diagnosticsText(raw)} />
    </>
  );
}

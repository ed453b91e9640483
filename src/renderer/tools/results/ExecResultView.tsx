/*
 * Shows how a command run ended: badges for the exit, a timeout and truncation, then the output,
 * then the diagnostics. The run record is looked for first in resultData and then in resultContent
 * read as JSON, and asRun decides whether either qualifies. Content that yields no record is
 * printed as plain text.
 */
import { isPlainObject } from "@korvane/protocol";
import { parseJson, textOf } from "../../chat/runtime/tools/toolArguments.ts";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import { CopyButton } from "./parts/CopyButton.tsx";
import { Caption, CodeText, Waiting } from "./parts/texts.tsx";
import type { ResultViewProps } from "./ResultViewProps.ts";
import { asText } from "./resultValues.ts";

const ERROR_BLOCK = "rounded-md bg-destructive-tint p-3 text-destructive";

export function ExecResultView({ resultContent, resultData, isRunning }: ResultViewProps) {
  if (isRunning && !resultContent) return <Waiting text="running" />;
  const run = asRun(resultData) ?? asRun(parseJson(resultContent));
  if (!run) return <CodeText>{resultContent}</CodeText>;

  // Trimming makes output of nothing but whitespace empty, so it counts as no output below.
  const [stdout, stderr] = [asText(run.stdout)?.trim(), asText(run.stderr)?.trim()];
  const error = asText(run.error);
  // A null or undefined code counts as 0 and brings up no exit badge by itself; a non-empty error
  // still does.
  const exitCode = run.exitCode ?? 0;
  // Decides whether the diagnostics block is drawn, and is what its button copies: with both parts
  // present, stderr and error under their labels with a blank line between.
  const diagnostics = [stderr && `stderr:\n${stderr}`, error && `error:\n${error}`].filter(Boolean).join("\n\n");
  return (
    <>
      <div className="flex gap-1.5 empty:hidden">
        {(exitCode !== 0 || Boolean(error)) && <Badge variant="error">exit {textOf(exitCode)}</Badge>}
        {run.timedOut === true && <Badge variant="warning">timed out</Badge>}
        {run.truncated === true && <Badge>truncated</Badge>}
      </div>
      {stdout && (
        <div className="space-y-1">
          <CopyButton label="复制输出" getText={() => stdout} />
          <CodeText className="rounded-md bg-gray-50 p-3">{stdout}</CodeText>
        </div>
      )}
      {!stdout && !diagnostics && <Caption>(no output)</Caption>}
      {diagnostics && (
        <div className="space-y-1">
          <div className="flex items-center">
            {stderr && <Caption>stderr</Caption>}
            <CopyButton label="复制诊断" getText={() => diagnostics} />
          </div>
          <CodeText className={ERROR_BLOCK}>{stderr}</CodeText>
          <CodeText className={ERROR_BLOCK}>{error}</CodeText>
        </div>
      )}
    </>
  );
}

/**
 * The key alone qualifies a value, so a run whose exitCode is null is still accepted.
 */
function asRun(value: unknown) {
  return isPlainObject(value) && "exitCode" in value ? value : undefined;
}

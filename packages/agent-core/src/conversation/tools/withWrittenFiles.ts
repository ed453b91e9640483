import { existsSync } from "node:fs";
import { type Operation, previewFile, type ToolScope } from "./Tool.ts";

/** A command may run what the agent has written since the last one, under any name or none. The card names it. */
export function withWrittenFiles(
  operation: Operation | undefined,
  { run, past, toolCallId }: ToolScope,
): Operation | undefined {
  if (!operation || operation.isAllowed) return operation;
  const files = past.filesWrittenFor(toolCallId).filter((path) => existsSync(path));
  const rows = files.map((path) => previewFile(path, run.say("labels.writtenFile")));
  const [target, ...others] = operation.targets;
  return {
    ...operation,
    targets: [{ ...target, targetItemList: [...(target?.targetItemList ?? []), ...rows] }, ...others],
  };
}

import { rmSync } from "node:fs";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { ifValid, nonEmptyText, openRecord } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";

const StoredTestTag = openRecord({ tag: nonEmptyText });

/** The tag by which the services know a developer's requests. The agent and the pages get it when they start. */
export function readTestTag(path: string): string | null {
  return ifValid(StoredTestTag, readJsonFile(path))?.tag ?? null;
}

export function writeTestTag(path: string, tag: string, log: Logger): void {
  try {
    replaceFileSync(path, JSON.stringify({ tag }));
  } catch (error) {
    log.warn("[test-tag] failed to persist tag:", error);
  }
}

export function clearTestTag(path: string): void {
  try {
    rmSync(path);
  } catch {
    // Most often there was none; one that stays is only a developer's label.
  }
}

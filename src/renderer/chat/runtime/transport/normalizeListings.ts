/*
 * Fills the gaps in session summaries and context strips, so that readers find a value or an
 * explicit null in place of a missing field. Only null and undefined are replaced; an empty string
 * or false stays as given.
 */
import type { ChatContextStrip, ChatSessionSummary } from "@korvane/protocol";
import { BEGINNING_OF_TIME } from "./normalizeSessionDetail.ts";

export type SessionListItem = Pick<
  ChatSessionSummary,
  "sessionId" | "title" | "status" | "updatedAt" | "archived" | "awaitsPlanDecision"
>;

interface StripFile {
  fileName: string;
  mimeType: string | null;
  filePath: string | null;
}

export interface SessionContextStrip {
  artifacts: (StripFile & { artifactId: string })[];
  inputFiles: (StripFile & { inputFileId: string })[];
}

/**
 * The plan flag is added only when it is true. Otherwise the key is absent, not false.
 */
export function normalizeSessionListItem(item: Partial<ChatSessionSummary>): SessionListItem {
  return {
    sessionId: item.sessionId ?? "",
    title: item.title ?? "",
    status: item.status ?? "completed",
    updatedAt: item.updatedAt ?? BEGINNING_OF_TIME,
    archived: item.archived ?? false,
    ...(item.awaitsPlanDecision && { awaitsPlanDecision: true }),
  };
}

export function normalizeContextStrip({ artifacts, inputFiles }: Partial<ChatContextStrip>): SessionContextStrip {
  return {
    artifacts: (artifacts ?? []).map((file) => ({ artifactId: file.artifactId ?? "", ...toStripFile(file) })),
    inputFiles: (inputFiles ?? []).map((file) => ({ inputFileId: file.inputFileId ?? "", ...toStripFile(file) })),
  };
}

/**
 * Picks just these three fields, so whatever else a file carries is dropped and the id set beside
 * the spread can't be overwritten.
 */
function toStripFile({ fileName, mimeType, filePath }: Partial<StripFile>): StripFile {
  return { fileName: fileName ?? "", mimeType: mimeType ?? null, filePath: filePath ?? null };
}

import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { basename, extname } from "node:path";
import type { ChatArtifact } from "@korvane/protocol";
import type { Run } from "./Run.ts";

const MIME_TYPES: Record<string, string> = {
  ".csv": "text/csv",
  ".docx": "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ".gif": "image/gif",
  ".html": "text/html",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".json": "application/json",
  ".md": "text/markdown",
  ".pdf": "application/pdf",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain",
  ".webp": "image/webp",
  ".xlsx": "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
};

/** Notes the files that a tool made or changed as the turn's, a sub-agent's also as those of the turn that waits for it. */
export function recordArtifacts(run: Run, paths: string[]): ChatArtifact[] {
  const { store, session, turn, services } = run;
  const results = paths.filter((path) => store.folder.isResult(session, path));
  if (run.parent) recordArtifacts(run.parent, results);
  const at = services.surroundings.timestamp();
  return results.flatMap((filePath) => {
    const stats = statSync(filePath, { throwIfNoEntry: false });
    if (!stats) return [];
    // A file written twice is one artifact.
    const place = `${turn.sessionId} ${store.folder.toStoredJson(filePath)}`;
    const artifact: ChatArtifact = {
      artifactId: `artifact_${createHash("sha256").update(place).digest("hex").slice(0, 24)}`,
      turnId: turn.id,
      status: "ready",
      fileName: basename(filePath),
      mimeType: MIME_TYPES[extname(filePath).toLowerCase()] ?? null,
      sizeBytes: stats.size,
      filePath,
      downloadUrl: null,
      previewUrl: null,
      errorCode: null,
      errorMessage: null,
      createdAt: at,
      updatedAt: at,
    };
    store.artifacts.save(turn, artifact.artifactId, artifact);
    return artifact;
  });
}

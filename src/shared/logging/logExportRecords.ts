import { strictRecord, z } from "@korvane/protocol";

/** Becomes a folder's name. */
const scopeSegment = z
  .string()
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  .regex(/^(?!\.\.?$)[^<>:"/\\|?*\x00-\x1f\x7f]+$/, "Invalid log scope segment")
  .nullable();

/** Whose agent logs are included beside the global ones. */
export const LogScope = strictRecord({ accountId: scopeSegment, companyId: scopeSegment });
export type LogScope = z.infer<typeof LogScope>;

export const LogExportRequest = strictRecord({ range: z.enum(["1h", "24h", "7d", "all"]), scope: LogScope });
export type LogExportRequest = z.infer<typeof LogExportRequest>;

interface FileTotals {
  fileCount: number;
  totalBytes: number;
}

export interface LogInventory extends FileTotals {
  sources: (FileTotals & { id: string; label: string; directory: string; latestAt: number | null })[];
}

export type LogExportResult =
  | {
      status: "saved";
      filePath: string;
      bytesWritten: number;
      includedFiles: number;
      includedLines: number;
      truncated: boolean;
    }
  | { status: "canceled" }
  | { status: "empty"; reason: string };

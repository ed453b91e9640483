const TRANSIENT_CODES = new Set(["EACCES", "EBUSY", "ENOTEMPTY", "EPERM"]);

/** The system's code of an error, such as "ENOENT". */
export function systemErrorCode(error: unknown): string | undefined {
  const code = typeof error === "object" && error !== null && "code" in error ? error.code : undefined;
  return typeof code === "string" ? code : undefined;
}

export function isMissingFileError(error: unknown): boolean {
  return systemErrorCode(error) === "ENOENT";
}

/** What a virus scanner or an indexer causes while it holds a file for a moment. */
export function isTransientFileError(error: unknown): boolean {
  return TRANSIENT_CODES.has(systemErrorCode(error) ?? "");
}

export async function retryTransientFileOp<Result>(operation: () => Promise<Result>, retries = 8): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation();
    } catch (error) {
      if (attempt === retries || !isTransientFileError(error)) throw error;
      await new Promise((resolve) => setTimeout(resolve, Math.min(100 * 2 ** attempt, 1000)));
    }
  }
}

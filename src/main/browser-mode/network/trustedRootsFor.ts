import { readFile } from "node:fs/promises";
import { isLoopbackHost } from "@korvane/settings";

/**
 * The `ca` of a TLS connection to this host. Undefined means the built-in roots; on this machine, and only here,
 * the extra root takes their place. Its file is read every time, since it may be written after we have started.
 */
export async function trustedRootsFor(hostname: string, extraCaPath: string): Promise<string[] | undefined> {
  if (!extraCaPath || !isLoopbackHost(hostname)) return undefined;
  // Without the file, the connection fails on its certificate, which is what the caller tells.
  const extraRoot = await readFile(extraCaPath, "utf8").catch(() => undefined);
  return extraRoot ? [extraRoot] : undefined;
}

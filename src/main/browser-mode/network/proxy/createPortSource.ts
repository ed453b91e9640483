import { readJsonFile, replaceFileSync } from "@korvane/files";

/** Below the ports that systems hand out by themselves. */
const PORTS = { first: 21_001, last: 30_999 };

/**
 * Gives each proxy the next port, and goes on from there in the next run. A browser that is slow to end, or has outlived
 * its run, must not find another store's road behind its own port.
 */
export function createPortSource(path: string): () => number {
  const lastUsed = Number(readJsonFile(path));
  let next = lastUsed >= PORTS.first && lastUsed < PORTS.last ? Math.floor(lastUsed) + 1 : PORTS.first;
  return () => {
    const port = next;
    next = port === PORTS.last ? PORTS.first : port + 1;
    try {
      replaceFileSync(path, String(port));
    } catch {
      // A full disk must not close the store's road. In this run the port stays used all the same.
    }
    return port;
  };
}

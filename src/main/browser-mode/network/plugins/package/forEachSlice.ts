import { setImmediate as pause } from "node:timers/promises";
import { throwIfCancelled } from "../ManagedPluginError.ts";

const SLICE_BYTES = 1024 * 1024;

/** Goes through a package with pauses: the traffic of every open store shares this loop. */
export async function forEachSlice(
  bytes: Buffer,
  signal: AbortSignal,
  use: (slice: Buffer, offset: number) => void,
): Promise<void> {
  for (let offset = 0; offset < bytes.length; offset += SLICE_BYTES) {
    use(bytes.subarray(offset, offset + SLICE_BYTES), offset);
    await pause();
    throwIfCancelled(signal);
  }
}

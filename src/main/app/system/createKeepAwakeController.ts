import { replaceFileSync } from "@korvane/files";
import { openRecord, z } from "@korvane/protocol";
import type { Power } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import { readPreferenceFile } from "./readPreferenceFile.ts";

export interface KeepAwakeController {
  /** Whether the display is really being kept awake, whatever the file says. */
  getEnabled(): boolean;
  /** Throws, and leaves things as they were, when the system refuses or the choice can't be stored. */
  setEnabled(enabled: boolean): boolean;
  dispose(): void;
}

const StoredKeepAwake = openRecord({ enabled: z.boolean() });

export function createKeepAwakeController(path: string, power: Power, log: Logger): KeepAwakeController {
  let blocker: number | undefined;
  const getEnabled = () => blocker !== undefined && power.isBlocking(blocker);

  function block(enabled: boolean): void {
    if (blocker !== undefined) power.stopBlocker(blocker);
    blocker = undefined;
    if (enabled) blocker = power.startBlocker();
  }

  function setEnabled(enabled: boolean): boolean {
    if (enabled === getEnabled()) return enabled;
    block(enabled);
    try {
      replaceFileSync(path, JSON.stringify({ enabled }));
    } catch (error) {
      block(!enabled);
      throw error;
    }
    return getEnabled();
  }

  const stored = readPreferenceFile(path, StoredKeepAwake, (error) =>
    log.warn("[keep-awake] failed to read preference", error),
  );
  try {
    block(stored?.enabled ?? false);
  } catch (error) {
    // The switch then shows off, and the user can try again.
    log.warn("[keep-awake] failed to restore blocker", error);
  }
  return { getEnabled, setEnabled, dispose: () => block(false) };
}

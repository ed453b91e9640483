import type { ChatTurnMode } from "@korvane/protocol";
import { useMemo, useState } from "react";
import { withEntry, withoutEntry } from "./state/copyOnWrite.ts";

type Modes = ReadonlyMap<string, ChatTurnMode>;

/** The mode that each composer has asked for, by "draft:" and a scope, or "session:" and an id. */
export interface ComposerModeMap {
  modes: Modes;
  setMode(key: string, mode: ChatTurnMode | null | undefined): void;
  clearModes(keys: readonly string[]): void;
  /** A mode that `toKey` has already holds. */
  migrateMode(fromKey: string, toKey: string): void;
}

export function useComposerModeMap(): ComposerModeMap {
  const [modes, setModes] = useState<Modes>(new Map());
  const [operations] = useState<Omit<ComposerModeMap, "modes">>({
    setMode: (key, mode) => setModes((held) => (mode ? withEntry(held, key, mode) : withoutEntry(held, key))),
    clearModes: (keys) => setModes((held) => keys.reduce((left, key) => withoutEntry(left, key), held)),
    migrateMode: (fromKey, toKey) =>
      setModes((held) => {
        const mode = held.get(fromKey);
        if (!mode || fromKey === toKey) return held;
        return withoutEntry(withEntry(held, toKey, held.get(toKey) ?? mode), fromKey);
      }),
  });
  return useMemo(() => ({ modes, ...operations }), [modes, operations]);
}

import { createContext, type ReactNode, use, useEffect, useLayoutEffect, useMemo, useState } from "react";
import { useLatest } from "../../ui-kit/useLatest.ts";
import { KeepFieldInUse } from "./KeepFieldInUse.tsx";

interface KeptValues {
  byName: Map<string, unknown>;
  /** Which mounting of the pages is on show. */
  mounting: number;
}

const KeptValuesContext = createContext<KeptValues>({ byName: new Map(), mounting: 0 });

interface LastingStateProviderProps {
  /** What is kept belongs to this account and company. */
  scopeKey: string;
  /** A new number says that the children are mounted anew. */
  mounting: number;
  children: ReactNode;
}

export function LastingStateProvider({ scopeKey, mounting, children }: LastingStateProviderProps) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another company has other values
  const kept = useMemo<KeptValues>(() => ({ byName: new Map(), mounting: 0 }), [scopeKey]);
  // By the time that the effects of what has gone are cleaned up, this says why it went.
  useLayoutEffect(() => {
    kept.mounting = mounting;
  }, [kept, mounting]);
  return (
    <KeptValuesContext value={kept}>
      <KeepFieldInUse mounting={mounting}>{children}</KeepFieldInUse>
    </KeptValuesContext>
  );
}

/** What is kept in a place outlives the place, too: a page that gives way to another one shows it again when it comes back. */
export function LastingPlace({ children }: { children: ReactNode }) {
  const { byName } = use(KeptValuesContext);
  const place = useMemo<KeptValues>(() => ({ byName, mounting: 0 }), [byName]);
  useLayoutEffect(
    () => () => {
      place.mounting++;
    },
    [place],
  );
  return <KeptValuesContext value={place}>{children}</KeptValuesContext>;
}

/**
 * `useState` for what a user types: an agent restart mounts the pages anew, and then this is still there. Whoever closes
 * the form or leaves its page ends it (but see `LastingPlace`), which `onEnd` is told. No two on screen have the same name.
 */
export function useLastingState<Value>(name: string, initial: Value | (() => Value), onEnd?: (last: Value) => void) {
  const [kept] = useState(use(KeptValuesContext));
  const state = useState<Value>(kept.byName.has(name) ? (kept.byName.get(name) as Value) : initial);
  const latest = useLatest({ value: state[0], onEnd });
  useEffect(() => void kept.byName.set(name, state[0]), [kept, name, state[0]]);
  useEffect(() => {
    const { mounting } = kept;
    return () => {
      if (kept.mounting !== mounting) return;
      kept.byName.delete(name);
      latest.current.onEnd?.(latest.current.value);
    };
  }, [kept, name, latest]);
  return state;
}

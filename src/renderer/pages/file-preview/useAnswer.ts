import { useEffect, useState } from "react";

export type Answer<Value> =
  | { state: "waiting" }
  | { state: "answered"; value: Value }
  /** Without a message when what was thrown is no error. */
  | { state: "failed"; message: string | undefined };

/**
 * Asks once for each path, and drops an answer that comes too late. `ask` must stay the same function. Another `occasion`
 * to ask again leaves the last answer until the next one comes.
 */
export function useAnswer<Value>(ask: (path: string) => Promise<Value>, path: string, occasion = ""): Answer<Value> {
  const [last, setLast] = useState<{ path: string; answer: Answer<Value> }>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: see `occasion`
  useEffect(() => {
    let isWanted = true;
    const keep = (answer: Answer<Value>) => isWanted && setLast({ path, answer });
    ask(path).then(
      (value) => keep({ state: "answered", value }),
      (error) => keep({ state: "failed", message: error instanceof Error ? error.message : undefined }),
    );
    return () => {
      isWanted = false;
    };
  }, [ask, path, occasion]);
  return last?.path === path ? last.answer : { state: "waiting" };
}

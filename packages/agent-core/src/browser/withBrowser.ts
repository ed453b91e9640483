import { setTimeout as pause } from "node:timers/promises";
import { type BrowserToolName, DIRECT_RUNTIME_KEY, targetFromStoreId } from "@korvane/protocol";
import type { Run } from "../turn/Run.ts";
import { type BrowserCall, BrowserCallError, type BrowserLine } from "./BrowserLine.ts";

/** Long, since a browser that isn't running is launched first, and perhaps installed. */
const TIME_LIMIT_MS = 120_000;
const RETRY_PAUSE_MS = 250;

export type AskBrowser = (tool: BrowserToolName, params?: object) => Promise<unknown>;

/** Does one tool call's work in the named store's browser, else in the session's, until the run ends or time is up. */
export async function withBrowser<Result>(
  { line, run, storeId }: { line: BrowserLine; run: Run; storeId: string | undefined },
  work: (ask: AskBrowser) => Promise<Result>,
): Promise<Result> {
  const { session, say } = run;
  const target = { ...targetFromStoreId(storeId ?? session.storeId ?? DIRECT_RUNTIME_KEY), sessionId: session.id };
  const limit = new AbortController();
  const signal = AbortSignal.any([run.signal, limit.signal]);
  const timer = setTimeout(() => limit.abort(), TIME_LIMIT_MS);
  try {
    return await work((tool, params = {}) => callWhenUp(line, { target, tool, params }, signal));
  } catch (cause) {
    if (!limit.signal.aborted) throw cause;
    throw new Error(say("The browser did not answer within two minutes.", "浏览器在两分钟内没有响应。"), { cause });
  } finally {
    clearTimeout(timer);
  }
}

/** A browser that another call is launching, or that is just ending, refuses before it has done anything. */
async function callWhenUp(line: BrowserLine, call: BrowserCall, signal: AbortSignal): Promise<unknown> {
  for (;;) {
    try {
      return await line.call(call, signal);
    } catch (error) {
      if (!(error instanceof BrowserCallError) || error.code !== "CDP_UNAVAILABLE") throw error;
      await pause(RETRY_PAUSE_MS, undefined, { signal });
    }
  }
}

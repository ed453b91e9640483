/*
 * Runs a step through `retryStep`, marking its failure text with "[inbox]".
 */
import { retryStep } from "../retryStep.ts";

export function retryInboxStep(failureText: string, signal: AbortSignal, step: () => Promise<unknown>) {
  return retryStep(`[inbox] ${failureText}`, signal, step);
}

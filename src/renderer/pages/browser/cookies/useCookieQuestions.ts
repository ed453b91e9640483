import { create } from "zustand";
import type { CookieDecision } from "#shared/browser-mode/runtimeStates.ts";
import { stopAll } from "../../../shell/stopAll.ts";

/** The stores whose launches wait to hear whether to go on without their cookies, oldest first. */
export const useCookieQuestions = create<{ storeIds: string[] }>(() => ({ storeIds: [] }));

/** A question goes as soon as its launch has moved on or ended, for whatever reason. */
export function followCookieQuestions(): () => void {
  return stopAll(
    window.browserModeAPI.onCookieFetchFailed((storeId) =>
      useCookieQuestions.setState(({ storeIds }) => ({ storeIds: [...new Set([...storeIds, storeId])] })),
    ),
    window.browserModeAPI.onEvent((event) => {
      if (!("target" in event) || event.type === "runtime:plugins") return;
      if (event.target.kind === "store") dropQuestion(event.target.storeId);
    }),
    () => useCookieQuestions.setState({ storeIds: [] }),
  );
}

export function answerCookieQuestion(storeId: string, decision: CookieDecision): void {
  window.browserModeAPI.cookieDecision(storeId, decision).then(
    () => dropQuestion(storeId),
    (error) => console.warn("[browser-page] the cookie decision wasn't delivered", error),
  );
}

function dropQuestion(storeId: string): void {
  useCookieQuestions.setState(({ storeIds }) => ({ storeIds: storeIds.filter((other) => other !== storeId) }));
}

/*
 * Lines that tell of a wait: for the model's first sign, for the connection, or for another try
 * after a failed one. All have the role "status", so that screen readers announce them without
 * taking the focus.
 */
import { useEffect } from "react";
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { WorkingMark } from "../../../ui-kit/brand/WorkingMark.tsx";
import { useDelayedFlag } from "../../../ui-kit/feedback/useDelayedFlag.ts";
import type { ModelRetryStatus } from "../../runtime/state/ChatRuntimeState.ts";
import { useNow } from "./turn/useNow.ts";

/**
 * After 20 seconds, PlanningLine says that the model is late.
 */
const USUAL_WAIT_MS = 20_000;

/** Stands where the turn's header will, until the turn has something to show. */
export function PlanningLine() {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  // The condition holds from the start, so the delay runs from when the line appears.
  const isLate = useDelayedFlag(true, USUAL_WAIT_MS);
  return (
    <p role="status" className="mt-2 flex items-center gap-2 font-medium text-sm">
      <WorkingMark />
      <span className="shimmer">{isLate ? texts("modelIsLate") : t("message.planning")}</span>
    </p>
  );
}

/** It stays in view, however far the thread is scrolled. */
export function ReconnectingLine() {
  const { t } = useTranslation("chat");
  return (
    <p
      role="status"
      className="surface-frame sticky top-0 z-10 -mx-4 -mt-2 mb-2 px-4 py-1 text-muted-foreground text-sm"
    >
      {t("message.connectionRecovering")}
    </p>
  );
}

export function ModelRetryLine({ turnId, retryNumber, maxRetries, goesOnAt = 0 }: ModelRetryStatus) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  // Rounded up, so that 2,300 ms left reads as 3 seconds and the countdown doesn't show 0. Without
  // a time, goesOnAt is 0, the result isn't positive, and the wording without seconds is used.
  const seconds = Math.ceil((goesOnAt - useNow(goesOnAt > 0)) / 1000);
  // Logged in an effect that depends on these values, as the countdown renders the line again and
  // would otherwise repeat the message.
  useEffect(() => {
    console.info("[chat-model-retry] status rendered", { turnId, retryNumber, maxRetries });
  }, [turnId, retryNumber, maxRetries]);
  return (
    <p role="status" className="shimmer w-fit text-sm">
      {seconds > 0
        ? texts("modelRetryIn", { seconds, retryNumber, maxRetries })
        : t("message.modelRetry", { retryNumber, maxRetries })}
    </p>
  );
}

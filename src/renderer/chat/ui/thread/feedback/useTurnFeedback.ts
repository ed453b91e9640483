import { createContext, useMemo, useState } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts } from "../../../../i18n/useTranslation.ts";
import { toast } from "../../../../ui-kit/feedback/toast.ts";
import { useLatest } from "../../../../ui-kit/useLatest.ts";
import type { FeedbackContext, FeedbackValue } from "../../../runtime/transport/ChatTransport.ts";
import type { FeedbackSubmission } from "./FeedbackDialog.tsx";

export type SendFeedback = (
  turnId: string,
  value: FeedbackValue,
  tags?: string[],
  reason?: string,
  context?: FeedbackContext,
) => Promise<void> | void;

export interface TurnRatings {
  /** By turn: the ratings given here, which hold over the stored ones. */
  given: ReadonlyMap<string, { value: FeedbackValue }>;
  rate(turnId: string, value: "up" | "unrated"): void;
  /** Opens the dialog. Only its submission is a dislike. */
  askWhy(turnId: string, context?: FeedbackContext): void;
}

/** None where answers can't be rated. */
export const TurnRatingsContext = createContext<TurnRatings | null>(null);

const TURN_END: FeedbackContext = { feedbackSurface: "turn_end", terminalStatus: "completed" };

/** A thread's ratings, and its one feedback dialog while that is open. */
export function useTurnFeedback(onFeedback: SendFeedback | undefined) {
  const t = useTexts(chatControlTexts);
  const send = useLatest(onFeedback);
  const [given, setGiven] = useState<TurnRatings["given"]>(new Map());
  const [asking, setAsking] = useState<{ turnId: string; context: FeedbackContext }>();

  const ratings = useMemo<TurnRatings>(
    () => ({
      given,
      askWhy: (turnId, context = TURN_END) => setAsking({ turnId, context }),
      async rate(turnId, value) {
        const rating = { value };
        setGiven((held) => new Map(held).set(turnId, rating));
        try {
          await send.current?.(turnId, value, undefined, undefined, TURN_END);
        } catch {
          // The stored rating shows again, unless a newer one has been given meanwhile.
          setGiven((held) => new Map([...held].filter(([, other]) => other !== rating)));
          toast.error(t("feedbackSubmitFailed"));
        }
      },
    }),
    [given, send, t],
  );

  const dialog = asking && {
    onClose: () => setAsking((open) => (open === asking ? undefined : open)),
    async onSubmit({ tags, reason }: FeedbackSubmission) {
      await send.current?.(asking.turnId, "down", tags, reason, asking.context);
      setGiven((held) => new Map(held).set(asking.turnId, { value: "down" }));
    },
  };
  return { ratings, dialog };
}
